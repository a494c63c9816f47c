import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { programFolder } from '#host';
import type { TextCheckLevel } from '#shared/records/textcheck';
import { logger } from '../storage/logging';
import {
  TextCheckRunCancelledError,
  type TextCheckWork,
  type TextCheckWorkerReady,
  type TextCheckWorkerReply,
} from './protocol';
import type { TextCheckRunInput, TextCheckRunOutput } from './runner';

const log = logger.child('TEXT_CHECK_WORKER_POOL');

const MAX_WORKERS = 4;
/** The number of workers that may fail to start, one after another, before the pool gives up. */
const MAX_FAILED_STARTS = 3;
/**
 * The time in milliseconds after which idle workers stop and free their memory. The first one stays longer, so that a
 * writer who pauses does not wait for a new one.
 */
const IDLE_TIMEOUTS_MS = { first: 300_000, others: 20_000 };
/** Limits the memory for short-lived objects. Otherwise each worker would keep about 25 MB for it. */
const RESOURCE_LIMITS = { maxYoungGenerationSizeMb: 3 };

export interface PoolOptions {
  workerPath: string;
  size?: number;
  idleTimes?: typeof IDLE_TIMEOUTS_MS;
}

interface Task {
  id: number;
  request: TextCheckWork;
  /** Whether the writer is typing and waits for the result. */
  urgent: boolean;
  resolve: (output?: TextCheckRunOutput) => void;
  reject: (error: unknown) => void;
}

interface Slot {
  index: number;
  worker: Worker;
  ready: boolean;
  /** The number of workers in this slot that have failed to start, one after another. */
  failedStarts: number;
  task?: Task;
  idleTimer?: NodeJS.Timeout;
}

/**
 * Runs checks in worker threads, so that the program stays responsive. Workers are started when they are needed, and
 * stopped when they are idle.
 */
export class TextCheckWorkerPool {
  private readonly slots = new Map<number, Slot>();
  /** The indexes of slots without a worker. */
  private readonly emptySlots: Set<number>;
  private readonly queue: Task[] = [];
  private nextId = 1;
  private disposed = false;

  constructor(private readonly options: PoolOptions) {
    const size = poolSize(options.size);
    this.emptySlots = new Set(Array.from({ length: size }, (_, index) => index));
    log.info('Text check worker pool initialized', { size, workerPath: options.workerPath });
  }

  static defaultWorkerPath(): string {
    return join(programFolder(), 'dist', 'main', 'textcheck-worker.js');
  }

  /** The maximum number of workers. */
  get size(): number {
    return this.slots.size + this.emptySlots.size;
  }

  /** Queues a check. Urgent checks run before all others. */
  async runTextCheck(input: TextCheckRunInput, { urgent = false } = {}): Promise<TextCheckRunOutput> {
    const output = await this.enqueue({ type: 'runTextCheck', input }, { urgent });
    if (!output) throw new Error('Text check worker returned no output for runTextCheck request');
    return output;
  }

  async warmup(locale: string, level: TextCheckLevel): Promise<void> {
    await this.enqueue({ type: 'warmup', locale, level });
  }

  /** Clears the caches of all workers. Resolves when they have finished their current checks and have done so. */
  async resetCaches(): Promise<void> {
    if (this.disposed) throw disposedError();
    await Promise.all(
      [...this.slots.keys()].map((targetIndex) => this.enqueue({ type: 'resetCaches', targetIndex })),
    );
  }

  dispose() {
    if (this.disposed) return;
    this.disposed = true;
    const tasks = this.queue.splice(0);
    for (const { worker, task, idleTimer } of this.slots.values()) {
      clearTimeout(idleTimer);
      if (task) tasks.push(task);
      stop(worker);
    }
    this.slots.clear();
    for (const task of tasks) task.reject(disposedError());
  }

  private enqueue(request: TextCheckWork, { urgent = false } = {}): Promise<TextCheckRunOutput | undefined> {
    if (this.disposed) return Promise.reject(disposedError());
    return new Promise((resolve, reject) => {
      this.queue.push({ id: this.nextId++, request, urgent, resolve, reject });
      this.dispatch();
    });
  }

  private dispatch() {
    if (this.size === 0) return this.runQueueInProcess();
    for (const slot of this.slots.values()) {
      const task = slot.ready && !slot.task ? this.nextTaskFor(slot.index) : undefined;
      if (!task) continue;
      this.queue.splice(this.queue.indexOf(task), 1);
      slot.task = task;
      clearTimeout(slot.idleTimer);
      try {
        slot.worker.postMessage({ ...task.request, id: task.id });
      } catch (error) {
        slot.task = undefined;
        task.reject(error);
        queueMicrotask(() => this.dispatch());
      }
    }
    this.startWorkers();
  }

  /** Starts a worker for each waiting check, except for those that a starting worker will take. */
  private startWorkers() {
    const waitingCount = this.queue.filter(({ request }) => request.type !== 'resetCaches').length;
    const startingCount = [...this.slots.values()].filter(({ ready }) => !ready).length;
    for (const index of [...this.emptySlots].sort().slice(0, Math.max(0, waitingCount - startingCount))) {
      this.emptySlots.delete(index);
      this.startWorker(index);
    }
  }

  private startIdleTimer(slot: Slot) {
    clearTimeout(slot.idleTimer);
    if (slot.task) return;
    const { first, others } = this.options.idleTimes ?? IDLE_TIMEOUTS_MS;
    const stopWorker = () => {
      stop(slot.worker);
      this.slots.delete(slot.index);
      this.emptySlots.add(slot.index);
    };
    slot.idleTimer = setTimeout(stopWorker, slot.index === 0 ? first : others).unref();
  }

  /** The next task for a worker: urgent ones first, then the oldest. No task overtakes a reset of this worker. */
  private nextTaskFor(index: number): Task | undefined {
    const open = this.queue.filter(
      ({ request }) => request.type !== 'resetCaches' || request.targetIndex === index,
    );
    const reset = open.findIndex(({ request }) => request.type === 'resetCaches');
    if (reset === 0) return open[0];
    const beforeReset = reset === -1 ? open : open.slice(0, reset);
    return beforeReset.find(({ urgent }) => urgent) ?? beforeReset[0];
  }

  private startWorker(index: number, failedStarts = 0) {
    const worker = new Worker(this.options.workerPath, { resourceLimits: RESOURCE_LIMITS });
    const slot: Slot = { index, worker, ready: false, failedStarts };
    this.slots.set(index, slot);
    worker.on('message', (reply: TextCheckWorkerReply | TextCheckWorkerReady) => this.takeReply(slot, reply));
    worker.on('error', (error) => {
      log.error('Text check worker error', { index, error });
      this.replaceWorker(slot, error);
    });
    worker.on('exit', (code) => {
      log.warn('Text check worker exited unexpectedly', { index, code });
      this.replaceWorker(slot, new Error(`Text check worker exited with code ${code}`));
    });
  }

  private takeReply(slot: Slot, reply: TextCheckWorkerReply | TextCheckWorkerReady) {
    if ('ready' in reply) {
      slot.ready = true;
      slot.failedStarts = 0;
    } else {
      const { task } = slot;
      if (!task || reply.id !== task.id) return;
      slot.task = undefined;
      if (reply.ok) task.resolve(reply.output);
      else task.reject(new Error(reply.error));
    }
    this.dispatch();
    this.startIdleTimer(slot);
  }

  private replaceWorker(slot: Slot, error: unknown) {
    clearTimeout(slot.idleTimer);
    stop(slot.worker);
    slot.task?.reject(error);
    slot.task = undefined;
    const failedStarts = slot.ready ? 0 : slot.failedStarts + 1;
    if (failedStarts < MAX_FAILED_STARTS) this.startWorker(slot.index, failedStarts);
    else this.removeSlot(slot.index);
    this.dispatch();
  }

  private removeSlot(index: number) {
    this.slots.delete(index);
    const isForIt = ({ request }: Task) => request.type === 'resetCaches' && request.targetIndex === index;
    for (const task of this.queue.filter(isForIt)) {
      this.queue.splice(this.queue.indexOf(task), 1);
      task.resolve();
    }
    if (this.size === 0)
      log.warn('Failed to initialize text check worker pool; falling back to inline checks');
  }

  /** Used when no worker can start. The checks are only loaded here then. */
  private async runQueueInProcess() {
    const tasks = this.queue.splice(0);
    const { runTextCheck } = await import('./runner');
    for (const { request, resolve, reject } of tasks) {
      if (request.type === 'runTextCheck') runTextCheck(request.input).then(resolve, reject);
      else resolve();
    }
  }
}

/** The number of workers. By default, one core is left for the program. */
export function poolSize(requestedSize: number | undefined, cores = availableParallelism()): number {
  if (requestedSize !== undefined && Number.isFinite(requestedSize) && requestedSize >= 1)
    return Math.floor(requestedSize);
  return Math.min(MAX_WORKERS, Math.max(1, cores - 1));
}

const disposedError = () => new TextCheckRunCancelledError('Text check worker pool disposed');

function stop(worker: Worker) {
  worker.removeAllListeners();
  // A worker that is being stopped may still report an error. Without a listener, that would end the program.
  worker.on('error', () => {});
  void worker.terminate();
}
