import { Signal } from '#shared/signal';

export type SavingStatus = 'dirty' | 'saving' | 'saved' | 'error';
/** The status of one key. `idle` and `saved` both mean that it has nothing to save. */
type ReportedStatus = SavingStatus | 'idle';
type Flush = (endsStep: boolean) => unknown;

const failureMessage = 'Failed to save changes. Please resolve the errors before continuing.';
const timeoutMessage = 'Timed out while waiting for changes to save.';

/** Knows which things on the page are unsaved, by key, and how to save them at once. */
export class SavingRegister {
  globalStatus: SavingStatus = 'saved';
  lastFailure = '';
  private readonly statuses = new Map<string, SavingStatus>();
  private readonly handlers = new Map<string, Flush>();
  private readonly changed = new Signal();
  private waiters: { resolve: () => void; reject: (error: Error) => void }[] = [];

  readonly subscribe = this.changed.subscribe;

  readonly reportStatus = (key: string, status: ReportedStatus, failure?: string) => {
    if (failure) this.lastFailure = failure;
    if (this.statuses.get(key) === status) return;
    if (status === 'idle' || status === 'saved') this.statuses.delete(key);
    else this.statuses.set(key, status);
    this.update();
  };

  /** Registers how to save a key. The returned function removes the handler and the status of the key. */
  readonly registerSaveHandler = (key: string, flush: Flush) => {
    this.handlers.set(key, flush);
    return () => {
      if (this.handlers.get(key) === flush) this.handlers.delete(key);
      this.reportStatus(key, 'saved');
    };
  };

  /**
   * Saves everything. Rejects when a save fails or the timeout passes (in milliseconds; 0 for none). While a model writes,
   * there may always be something new to save. With `onlyPresent`, that is not waited for.
   */
  readonly ensureSaved = async ({ timeout = 20_000, onlyPresent = false } = {}): Promise<'saved'> => {
    if (timeout <= 0) return this.saveAll(onlyPresent);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const limit = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error(timeoutMessage)), timeout);
    });
    return Promise.race([this.saveAll(onlyPresent), limit]).finally(() => clearTimeout(timer));
  };

  /**
   * Sends all unsaved changes before it returns. The program answers in order, so whatever the page asks next finds them
   * stored. Each field reports its own failure.
   */
  readonly saveNow = () => void this.saveAll().catch(() => undefined);

  /**
   * Saves everything before a model reads the story. Returns whether that has succeeded. The writer may be in the middle
   * of a sentence, so no undo step ends.
   */
  readonly saveForModel = () => this.flushAll(false);

  readonly resetStatuses = () => {
    this.statuses.clear();
    this.update();
  };

  private async saveAll(onlyPresent = false): Promise<'saved'> {
    if (!(await this.flushAll(true)) || this.globalStatus === 'error') throw new Error(failureMessage);
    if (this.globalStatus !== 'saved' && !onlyPresent) {
      await new Promise<void>((resolve, reject) => this.waiters.push({ resolve, reject }));
    }
    return 'saved';
  }

  private async flushAll(endsStep: boolean): Promise<boolean> {
    const results = await Promise.allSettled([...this.handlers.values()].map(async (save) => save(endsStep)));
    const failures = results.filter((result) => result.status === 'rejected');
    for (const { reason } of failures) console.error('Failed to flush pending save handler', reason);
    return failures.length === 0;
  }

  private update() {
    const present = new Set(this.statuses.values());
    const next = (['saving', 'error', 'dirty'] as const).find((status) => present.has(status)) ?? 'saved';
    if (next === this.globalStatus) return;
    this.globalStatus = next;
    if (next === 'saved' || next === 'error') this.settleWaiters(next);
    this.changed.emit();
  }

  private settleWaiters(outcome: 'saved' | 'error') {
    const waiters = this.waiters;
    this.waiters = [];
    for (const { resolve, reject } of waiters) {
      if (outcome === 'saved') resolve();
      else reject(new Error(failureMessage));
    }
  }
}
