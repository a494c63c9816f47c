import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { programFolder } from '#host';
import type { TextCheckLevel } from '#shared/records/textcheck';
import { logger } from '../storage/logging';
import {
  TextCheckRunCancelledError,
  type TextCheckWorkerReady,
  type TextCheckWorkerReply,
  type TextCheckWorkerRequest,
} from './protocol';
import type { TextCheckRunInput, TextCheckRunOutput } from './runner';

const log = logger.child('TEXT_CHECK_WORKER_POOL');

const MOST_WORKERS = 4;
/** A worker that dies so often before it could take a request will not come up. */
const START_ATTEMPTS = 3;
/**
 * How long the first worker waits for more work, and how long the others, before they go and give their memory back:
 * in milliseconds. A writer looks up from the text for longer than a pile of checks stays away.
 */
const IDLE_TIMES = { first: 300_000, others: 20_000 };
/** Without a limit, a worker keeps some 25 MB of room for what each check throws away again. */
const LIMITS = { maxYoungGenerationSizeMb: 3 };

export interface PoolOptions {
  workerPath: string;
  size?: number;
  idleTimes?: typeof IDLE_TIMES;
  /** Runs a check in this process, for the case that no worker can start. */
  runInProcess?: (input: TextCheckRunInput) => Promise<TextCheckRunOutput>;
}

type Request = TextCheckWorkerRequest extends infer R
  ? R extends { id: number }
    ? Omit<R, 'id'>
    : never
  : never;

interface Task {
  id: number;
  request: Request;
  /** Somebody is typing and waits for it. */
  urgent: boolean;
  resolve: (output?: TextCheckRunOutput) => void;
  reject: (error: unknown) => void;
}

interface Slot {
  index: number;
  worker: Worker;
  ready: boolean;
  /** How many workers have died here, one after another, before they were ready. */
  failedStarts: number;
  task?: Task;
  rest?: NodeJS.Timeout;
}

/**
 * Runs checks on a few threads, each with one check at a time, so that the program goes on answering. Workers come with
 * the work and go when nothing is left to do.
 */
export class TextCheckWorkerPool {
  private readonly slots = new Map<number, Slot>();
  /** The places whose worker has not come yet, or is gone again. */
  private readonly vacant: Set<number>;
  private readonly queue: Task[] = [];
  private nextId = 1;
  private disposed = false;

  constructor(private readonly options: PoolOptions) {
    const size = poolSize(options.size);
    this.vacant = new Set(Array.from({ length: size }, (_, index) => index));
    log.info('Text check worker pool initialized', { size, workerPath: options.workerPath });
  }

  static defaultWorkerPath(directory = join(programFolder(), 'dist', 'main')): string {
    return join(directory, 'textcheck-worker.js');
  }

  /** How many workers there can be at once. */
  get size(): number {
    return this.slots.size + this.vacant.size;
  }

  /** Checks wait in line; urgent ones go before the others. */
  async runTextCheck(input: TextCheckRunInput, urgent = false): Promise<TextCheckRunOutput> {
    const output = await this.enqueue({ type: 'runTextCheck', input }, urgent);
    if (!output) throw new Error('Text check worker returned no output for runTextCheck request');
    return output;
  }

  async warmup(locale: string, level: TextCheckLevel): Promise<void> {
    await this.enqueue({ type: 'warmup', locale, level });
  }

  /** Resolves when every worker has finished what it was doing and has forgotten its tools. */
  async resetCaches(): Promise<void> {
    const indexes = this.disposed ? [0] : [...this.slots.keys()];
    await Promise.all(indexes.map((targetIndex) => this.enqueue({ type: 'resetCaches', targetIndex })));
  }

  dispose() {
    if (this.disposed) return;
    this.disposed = true;
    const tasks = this.queue.splice(0);
    for (const { worker, task, rest } of this.slots.values()) {
      clearTimeout(rest);
      if (task) tasks.push(task);
      stop(worker);
    }
    this.slots.clear();
    const cancelled = new TextCheckRunCancelledError('Text check worker pool disposed');
    for (const task of tasks) task.reject(cancelled);
  }

  private enqueue(request: Request, urgent = false): Promise<TextCheckRunOutput | undefined> {
    if (this.disposed)
      return Promise.reject(new TextCheckRunCancelledError('Text check worker pool disposed'));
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
      clearTimeout(slot.rest);
      try {
        slot.worker.postMessage({ ...task.request, id: task.id });
      } catch (error) {
        slot.task = undefined;
        task.reject(error);
        queueMicrotask(() => this.dispatch());
      }
    }
    this.callWorkers();
  }

  /** One for every check that waits, but for those that are about to be taken. */
  private callWorkers() {
    const waiting = this.queue.filter(({ request }) => request.type !== 'resetCaches').length;
    const coming = [...this.slots.values()].filter(({ ready }) => !ready).length;
    for (const index of [...this.vacant].sort().slice(0, Math.max(0, waiting - coming))) {
      this.vacant.delete(index);
      this.startWorker(index);
    }
  }

  private letRest(slot: Slot) {
    clearTimeout(slot.rest);
    if (slot.task) return;
    const { first, others } = this.options.idleTimes ?? IDLE_TIMES;
    const leave = () => {
      stop(slot.worker);
      this.slots.delete(slot.index);
      this.vacant.add(slot.index);
    };
    slot.rest = setTimeout(leave, slot.index === 0 ? first : others).unref();
  }

  /** First come, first served, but a typing writer's first; nothing overtakes the reset of its own worker. */
  private nextTaskFor(index: number): Task | undefined {
    const open = this.queue.filter(
      ({ request }) => request.type !== 'resetCaches' || request.targetIndex === index,
    );
    const reset = open.findIndex(({ request }) => request.type === 'resetCaches');
    const beforeReset = reset === -1 ? open : open.slice(0, Math.max(1, reset));
    return beforeReset.find(({ urgent }) => urgent) ?? beforeReset[0];
  }

  private startWorker(index: number, failedStarts = 0) {
    const worker = new Worker(this.options.workerPath, { resourceLimits: LIMITS });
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
    this.letRest(slot);
  }

  private replaceWorker(slot: Slot, error: unknown) {
    clearTimeout(slot.rest);
    stop(slot.worker);
    slot.task?.reject(error);
    slot.task = undefined;
    const failedStarts = slot.ready ? 0 : slot.failedStarts + 1;
    if (failedStarts < START_ATTEMPTS) this.startWorker(slot.index, failedStarts);
    else this.giveUp(slot.index);
    this.dispatch();
  }

  private giveUp(index: number) {
    this.slots.delete(index);
    const isForIt = ({ request }: Task) => request.type === 'resetCaches' && request.targetIndex === index;
    for (const task of this.queue.filter(isForIt)) {
      this.queue.splice(this.queue.indexOf(task), 1);
      task.resolve();
    }
    if (this.size === 0) log.warn('No text check worker can start; checks run in the main process');
  }

  private runQueueInProcess() {
    const { runInProcess } = this.options;
    for (const { request, resolve, reject } of this.queue.splice(0)) {
      if (request.type !== 'runTextCheck') resolve();
      else if (runInProcess) runInProcess(request.input).then(resolve, reject);
      else reject(new Error('No text check worker can start'));
    }
  }
}

/** One core is left to the program. */
export function poolSize(wanted: number | undefined, cores = availableParallelism()): number {
  if (wanted !== undefined && Number.isFinite(wanted) && wanted >= 1) return Math.floor(wanted);
  return Math.min(MOST_WORKERS, Math.max(1, cores - 1));
}

function stop(worker: Worker) {
  worker.removeAllListeners();
  // A worker that is being stopped may still report a failure, and nobody needs to hear it.
  worker.on('error', () => {});
  void worker.terminate();
}
