/*
 * Holds up the start until the novels' search index is rebuilt, and keeps one status that pages
 * can fetch or get pushed. `serve` has to run before `pass`, or no page could ask for a retry
 * during the wait. `pass` starts the first rebuild and waits for `release`, which a successful run
 * calls, be it the first or a retry.
 */
import * as channels from '#shared/channels/index';
import type { SearchIndexProgress, SearchIndexStatus } from '#shared/records/search';
import type { NovelSearchIndexService } from '../story/search/novel-index';
import type { Router } from './router';
import type { Broadcast } from './sending';

const NOTHING_DONE: SearchIndexProgress = {
  totalNovels: 0,
  processedNovels: 0,
  totalScenes: 0,
  processedScenes: 0,
  currentNovelTitle: null,
};

/**
 * Holds the start back while the novels' search index has to be made anew. The pages show the progress, and only
 * they can ask for another try.
 */
export class SearchGate {
  private status: SearchIndexStatus = {
    phase: 'booting',
    progress: null,
    error: null,
    updatedAt: new Date().toISOString(),
    count: 0,
  };
  private rebuild: Promise<void> | undefined;
  private isWaiting = false;

  constructor(
    private readonly index: NovelSearchIndexService,
    private readonly broadcast: Broadcast,
  ) {}

  serve(router: Router): void {
    router.answer(channels.searchIndex.getStatus, () => this.status);
    router.answer(channels.searchIndex.retryStartupRebuild, async () => {
      // Refused before `pass` has opened the window and after the wait is over.
      if (!this.isWaiting) return { success: false };
      await this.runRebuild();
      return { success: true };
    });
  }

  /** Resolves once the index is whole. The window opens first when that takes a rebuild. */
  async pass(openWindow: () => Promise<void>): Promise<void> {
    if (!this.index.isStartupRebuildRequired()) return;
    await openWindow();
    this.isWaiting = true;
    await new Promise<void>((release) => {
      this.release = release;
      // A failure is already in the status. The promise stays pending, so the start goes on only
      // after a retry succeeds.
      this.runRebuild().catch(() => {});
    });
    this.isWaiting = false;
  }

  open(): void {
    this.tell({ phase: 'ready', error: null });
  }

  private release = () => {};

  /** A second wish joins the rebuild that runs. */
  private runRebuild(): Promise<void> {
    // Cleared after success and failure alike; otherwise a retry would get the old, failed promise
    // back.
    this.rebuild ??= this.rebuildIndex().finally(() => {
      this.rebuild = undefined;
    });
    return this.rebuild;
  }

  private async rebuildIndex(): Promise<void> {
    this.tell({ phase: 'reindexing', progress: NOTHING_DONE, error: null });
    try {
      await this.index.rebuildAllDocuments({
        onProgress: (progress) => this.tell({ phase: 'reindexing', progress, error: null }),
      });
    } catch (error) {
      const message = error instanceof Error ? error.message : '';
      // `progress` is left out, so the status keeps the numbers reached before the failure.
      this.tell({ phase: 'failed', error: message || 'Search index rebuild failed.' });
      throw error;
    }
    this.release();
  }

  private tell(change: Partial<SearchIndexStatus>): void {
    // Rises by one with each status sent: 0 at first, 1 in the first broadcast.
    const count = this.status.count + 1;
    this.status = { ...this.status, ...change, updatedAt: new Date().toISOString(), count };
    this.broadcast(channels.searchIndex.onStatus, this.status);
  }
}
