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

export interface RevisionStats extends ChangeStats {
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

interface StatsRequest {
  read: () => Promise<NovelRevision>;
  draft: Draft;
  signal: AbortSignal;
  resolve: (stats: RevisionStats) => void;
  reject: (reason: unknown) => void;
}

const REVISIONS_PER_BATCH = 10;

/**
 * Compares revisions with the draft. Most revisions share most texts, so each text is compared once, and again only
 * when the draft of its scene has changed.
 */
export class RevisionStatistics {
  private readonly cache = new Map<string, CachedStats>();
  private requests: StatsRequest[] = [];
  private isRunning = false;

  constructor(private readonly texts: ComparedTexts) {}

  getStats(read: StatsRequest['read'], draft: Draft, signal: AbortSignal): Promise<RevisionStats> {
    return new Promise((resolve, reject) => {
      this.requests.push({ read, draft, signal, resolve, reject });
      if (!this.isRunning) void this.run();
    });
  }

  private async run() {
    this.isRunning = true;
    // Requests that are made at the same time are answered together.
    await Promise.resolve();
    while (this.requests.length) {
      const batch = this.requests.splice(0, REVISIONS_PER_BATCH).filter(({ signal }) => !signal.aborted);
      try {
        await this.answerBatch(batch);
      } catch (reason) {
        for (const { reject } of batch) reject(reason);
      }
    }
    this.isRunning = false;
  }

  private async answerBatch(batch: StatsRequest[]) {
    const revisions = await Promise.all(
      batch.map(({ read, reject }) =>
        read().catch((reason) => {
          reject(reason);
          return null;
        }),
      ),
    );
    await this.texts.readRevisions(
      revisions.flatMap((revision) => Object.values(revision?.sceneRevisionMap ?? {})),
    );
    const results: (() => void)[] = [];
    for (const [index, { draft, resolve }] of batch.entries()) {
      const revision = revisions[index];
      if (!revision) continue;
      await this.texts.readDrafts(draft.scenes);
      const stats = await this.compare(revision, draft);
      results.push(() => resolve(stats));
    }
    // All results are delivered at once, so that the page is drawn once.
    for (const deliver of results) deliver();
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
