import { countWords } from '#shared/documents/index';
import type { NovelRevision } from '#shared/records/revisions';
import type { StructureScene } from '../novel/novel-structure';
import { breathe } from './breath';
import type { ComparedTexts } from './compared-texts';
import { diffParagraphs } from './diff';

/** The way from one text to another, in numbers. */
export interface ChangeStats {
  wordsAdded: number;
  wordsRemoved: number;
  sectionsEdited: number;
}

export interface RevisionStats extends ChangeStats {
  /** Of the revision itself. */
  wordCount: number;
  hasChanges: boolean;
}

export function countChanges(
  stats: ReturnType<typeof diffParagraphs>['stats'],
  language: string,
): ChangeStats {
  const wordsIn = (pieces: string[]) => pieces.reduce((sum, piece) => sum + countWords(piece, language), 0);
  return {
    wordsAdded: wordsIn(stats.addedText),
    wordsRemoved: wordsIn(stats.removedText),
    sectionsEdited: stats.sectionsEdited,
  };
}

interface Draft {
  scenes: readonly StructureScene[];
  language: string;
}

interface Kept {
  /** What the revision's text was compared with. */
  draft: string;
  stats: RevisionStats;
}

interface Question {
  read: () => Promise<NovelRevision>;
  draft: Draft;
  signal: AbortSignal;
  answer: (stats: RevisionStats) => void;
  fail: (reason: unknown) => void;
}

/** So many revisions are read together. */
const atOnce = 10;

/**
 * How the revisions of a novel differ from its draft. Most scenes are the same in most revisions: each text is compared
 * once, and again when the draft of its scene has changed. Who asks first is answered first.
 */
export class RevisionStatistics {
  private readonly kept = new Map<string, Kept>();
  private questions: Question[] = [];
  private isWorking = false;

  constructor(private readonly texts: ComparedTexts) {}

  of(read: Question['read'], draft: Draft, signal: AbortSignal): Promise<RevisionStats> {
    return new Promise((answer, fail) => {
      this.questions.push({ read, draft, signal, answer, fail });
      if (!this.isWorking) void this.work();
    });
  }

  private async work() {
    this.isWorking = true;
    // All that ask in the same moment.
    await Promise.resolve();
    while (this.questions.length) {
      const questions = this.questions.splice(0, atOnce).filter(({ signal }) => !signal.aborted);
      try {
        await this.answer(questions);
      } catch (reason) {
        for (const { fail } of questions) fail(reason);
      }
    }
    this.isWorking = false;
  }

  private async answer(questions: Question[]) {
    const revisions = await Promise.all(
      questions.map(({ read, fail }) =>
        read().catch((reason) => {
          fail(reason);
          return null;
        }),
      ),
    );
    await this.texts.readRevisions(
      revisions.flatMap((revision) => Object.values(revision?.sceneRevisionMap ?? {})),
    );
    const answers: (() => void)[] = [];
    for (const [index, { draft, answer }] of questions.entries()) {
      const revision = revisions[index];
      if (!revision) continue;
      await this.texts.readDrafts(draft.scenes);
      const stats = await this.compare(revision, draft);
      answers.push(() => answer(stats));
    }
    // Together, so that they are drawn together.
    for (const tell of answers) tell();
  }

  private async compare({ sceneRevisionMap }: NovelRevision, { scenes, language }: Draft) {
    const present = new Set(scenes.map(({ id }) => id));
    const total: RevisionStats = { ...noChanges, wordCount: 0, hasChanges: false };
    for (const sceneId of new Set([...Object.keys(sceneRevisionMap), ...present])) {
      const revisionId = sceneRevisionMap[sceneId];
      const before = revisionId ? this.texts.revision(revisionId) : '';
      const now = present.has(sceneId) ? this.texts.draft(sceneId) : '';
      const stats = this.statsOf(revisionId ?? sceneId, before, now, language);
      total.wordCount += stats.wordCount;
      total.wordsAdded += stats.wordsAdded;
      total.wordsRemoved += stats.wordsRemoved;
      total.sectionsEdited += stats.sectionsEdited;
      total.hasChanges ||= stats.hasChanges;
      await breathe();
    }
    return total;
  }

  private statsOf(key: string, before: string, now: string, language: string): RevisionStats {
    const kept = this.kept.get(key);
    if (kept?.draft === now) return kept.stats;
    const hasChanges = before.trim() !== now.trim();
    const stats = {
      wordCount: kept?.stats.wordCount ?? countWords(before, language),
      ...(hasChanges ? countChanges(diffParagraphs(before, now).stats, language) : noChanges),
      hasChanges,
    };
    this.kept.set(key, { draft: now, stats });
    return stats;
  }
}

const noChanges: ChangeStats = { wordsAdded: 0, wordsRemoved: 0, sectionsEdited: 0 };
