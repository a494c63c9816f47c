import { countWords } from '#shared/documents/index';
import type { NovelRevision } from '#shared/records/revisions';
import type { StructureScene } from '../novel/novel-structure';
import type { ComparedTexts } from './compared-texts';
import { diffParagraphs } from './diff';
import { yieldToInput } from './yield-to-input';

export interface ChangeStats {
  wordsAdded: number;
  wordsRemoved: number;
  sectionsEdited: number;
}

interface RevisionStats extends ChangeStats {
  /** The number of words in the revision itself. */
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

interface CachedStats {
  /** The draft with which the revision's text was compared. */
  draft: string;
  stats: RevisionStats;
}

/**
 * Compares revisions with the draft. Most revisions share most texts, so each text is compared once, and again only
 * when the draft of its scene has changed.
 */
export class RevisionStatistics {
  private readonly cache = new Map<string, CachedStats>();
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly texts: ComparedTexts) {}

  /** Compares one revision after another, so that no text is read twice. */
  getStats(read: () => Promise<NovelRevision>, draft: Draft, signal: AbortSignal): Promise<RevisionStats> {
    const stats = this.last.then(async () => {
      signal.throwIfAborted();
      const revision = await read();
      await this.texts.readRevisions(Object.values(revision.sceneRevisionMap));
      await this.texts.readDrafts(draft.scenes);
      return this.compare(revision, draft);
    });
    // The next comparison does not depend on the success of this one.
    this.last = stats.catch(() => undefined);
    return stats;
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
      await yieldToInput();
    }
    return total;
  }

  private statsOf(key: string, before: string, now: string, language: string): RevisionStats {
    const cached = this.cache.get(key);
    if (cached?.draft === now) return cached.stats;
    const hasChanges = before.trim() !== now.trim();
    const stats = {
      wordCount: cached?.stats.wordCount ?? countWords(before, language),
      ...(hasChanges ? countChanges(diffParagraphs(before, now).stats, language) : noChanges),
      hasChanges,
    };
    this.cache.set(key, { draft: now, stats });
    return stats;
  }
}

const noChanges: ChangeStats = { wordsAdded: 0, wordsRemoved: 0, sectionsEdited: 0 };
