import * as channels from '#shared/channels/index';
import type { SearchIndexProgress, SearchIndexStatus } from '#shared/records/search';
import { Signal } from '#shared/signal';
import type { NovelSearchIndexService } from '../story/search/novel-index';
import type { Broadcast } from './broadcast';
import type { Router } from './router';

const NO_PROGRESS: SearchIndexProgress = {
  totalNovels: 0,
  processedNovels: 0,
  totalScenes: 0,
  processedScenes: 0,
  currentNovelTitle: null,
};

/**
 * Delays the start while the search index of the novels must be rebuilt. Pages show the progress, and offer to try
 * again after a failure.
 */
export class StartupReindex {
  private status: SearchIndexStatus = {
    phase: 'booting',
    progress: null,
    error: null,
    updatedAt: new Date().toISOString(),
  };
  private readonly completed = new Signal();
  private rebuild: Promise<void> | undefined;
  private isWaiting = false;

  constructor(
    private readonly index: NovelSearchIndexService,
    private readonly broadcast: Broadcast,
  ) {}

  serve(router: Router): void {
    router.answer(channels.searchIndex.getStatus, () => this.status);
    router.answer(channels.searchIndex.retryStartupRebuild, async () => {
      if (!this.isWaiting) return { success: false };
      await this.runRebuild();
      return { success: true };
    });
  }

  /** Resolves when the index is complete. If it must be rebuilt, the window opens first to show the progress. */
  async waitUntilReady(openWindow: () => Promise<void>): Promise<void> {
    if (!this.index.isStartupRebuildRequired()) return;
    await openWindow();
    this.isWaiting = true;
    const completion = new Promise<void>((resolve) => this.completed.subscribe(resolve));
    // The page sees a failure in the status.
    this.runRebuild().catch(() => {});
    await completion;
    this.isWaiting = false;
  }

  markReady(): void {
    this.updateStatus({ phase: 'ready', error: null });
  }

  /** Starts a rebuild, or returns the running one. */
  private runRebuild(): Promise<void> {
    this.rebuild ??= this.rebuildIndex().finally(() => {
      this.rebuild = undefined;
    });
    return this.rebuild;
  }

  private async rebuildIndex(): Promise<void> {
    this.updateStatus({ phase: 'reindexing', progress: NO_PROGRESS, error: null });
    try {
      await this.index.rebuildAllDocuments({
        onProgress: (progress) => this.updateStatus({ phase: 'reindexing', progress, error: null }),
      });
    } catch (error) {
      const message = error instanceof Error ? error.message : '';
      this.updateStatus({ phase: 'failed', error: message || 'Search index rebuild failed.' });
      throw error;
    }
    this.completed.emit();
  }

  private updateStatus(change: Partial<SearchIndexStatus>): void {
    this.status = { ...this.status, ...change, updatedAt: new Date().toISOString() };
    this.broadcast(channels.searchIndex.onStatus, this.status);
  }
}
