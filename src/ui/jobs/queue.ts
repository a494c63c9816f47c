import { useSyncExternalStore } from 'react';
import { toError } from '#shared/errors';
import { Signal } from '#shared/signal';
import { isAboutConnections } from '../i18n/failures';
import { messageOf, wordsOf } from '../kit/errors';
import {
  type AiJob,
  type AiJobEnd,
  type AiJobInput,
  type AiJobLabels,
  type AiJobSubphase,
  type AiJobView,
  errorKindOf,
  isAtWork,
  isFinished,
} from './job';

/**
 * All that this page asks of models. Each connection has a lane in which one job runs after the other; different
 * connections work side by side.
 */
const jobs = new Map<string, AiJob>();
const changed = new Signal();
let snapshot: { jobs: AiJobView[] } | undefined;

/** For jobs of which nobody knows yet on which connection they will run. */
export const DEFAULT_AI_JOB_LANE = '__default__';
/** Finished jobs that are kept. */
export const AI_JOB_HISTORY_LIMIT = 120;
const longestCancelling = 250;

export function enqueueAiJob(input: AiJobInput): string {
  const { id = crypto.randomUUID(), type, source, providerConnectionId = null } = input;
  const { providerLabel = null, modelLabel = null, retryOfJobId = null } = input;
  const laneKey = providerConnectionId ?? DEFAULT_AI_JOB_LANE;
  jobs.set(id, {
    ...{ id, type, source, providerConnectionId, providerLabel, modelLabel, retryOfJobId, laneKey, input },
    status: 'queued',
    subphase: null,
    createdAt: Date.now(),
    startedAt: null,
    finishedAt: null,
    errorMessage: null,
    isAboutConnections: false,
    controller: new AbortController(),
  });
  tell();
  startNext(laneKey);
  return id;
}

const jobsOf = (laneKey: string) => [...jobs.values()].filter((job) => job.laneKey === laneKey);
const waitingIn = (laneKey: string) => jobsOf(laneKey).filter(({ status }) => status === 'queued');

function startNext(laneKey: string) {
  const [next] = waitingIn(laneKey);
  if (next && !jobsOf(laneKey).some(isAtWork)) void run(next);
}

async function run(job: AiJob) {
  Object.assign(job, { status: 'running', subphase: 'preparing_context', startedAt: Date.now() });
  tell();
  const { signal } = job.controller;
  try {
    await job.input.run({ signal, report: (subphase) => report(job, subphase) });
    finish(job, { status: 'completed' });
  } catch (error) {
    // Another window may have ended it.
    const isCancelled = signal.aborted || toError(error).name === 'AbortError';
    finish(job, isCancelled ? { status: 'cancelled' } : { status: 'failed', error: toError(error) });
  }
}

function report(job: AiJob, subphase: AiJobSubphase) {
  if (job.status !== 'running' || job.subphase === subphase) return;
  job.subphase = subphase;
  tell();
}

/** The lane goes on before anybody hears of the end. */
function finish(job: AiJob, end: AiJobEnd) {
  if (isFinished(job)) return;
  const { status, error } = end;
  Object.assign(job, { status, subphase: null, finishedAt: Date.now() });
  job.errorMessage = error ? messageOf(error) : null;
  job.isAboutConnections = error !== undefined && isAboutConnections(wordsOf(error));
  job.errorKind = errorKindOf(error);
  forgetOldest();
  tell();
  startNext(job.laneKey);
  job.input.onEnd?.(end);
}

const endOf = ({ finishedAt, createdAt }: AiJob | AiJobView) => finishedAt ?? createdAt;

function forgetOldest() {
  const finished = [...jobs.values()].filter(isFinished).sort((a, b) => endOf(b) - endOf(a));
  for (const { id } of finished.slice(AI_JOB_HISTORY_LIMIT)) jobs.delete(id);
}

export const isWaiting = (id: string): boolean => jobs.get(id)?.status === 'queued';

/** Tells whether the job ends, or has ended, by this. */
export function cancelAiJob(id: string): boolean {
  const job = jobs.get(id);
  if (!job || isFinished(job)) return false;
  if (isAtWork(job) && job.input.allowCancelWhileRunning === false) return false;
  const wasWaiting = job.status === 'queued';
  job.status = 'cancelling';
  job.controller.abort();
  if (wasWaiting) finish(job, { status: 'cancelled' });
  else {
    tell();
    setTimeout(() => finish(job, { status: 'cancelled' }), longestCancelling);
  }
  return true;
}

/** Answers the new job, or null when there is nothing to try again. */
export async function retryAiJob(id: string): Promise<string | null> {
  const job = jobs.get(id);
  return (job && isFinished(job) && (await job.input.retry?.())) || null;
}

/** Tells whether anything is called differently now. The job stays in its lane. */
export function updateAiJobLabels(id: string, labels: Partial<AiJobLabels>): boolean {
  const job = jobs.get(id);
  const isNew =
    job && Object.entries(labels).some(([name, label]) => job[name as keyof AiJobLabels] !== label);
  if (!isNew) return false;
  Object.assign(job, labels);
  tell();
  return true;
}

/** The reply that is written in a chat, or else the one that waits. */
export function cancelActiveChatReplyJob(conversationId: string): boolean {
  const [reply] = [...jobs.values()]
    .filter((job) => !isFinished(job))
    .filter(({ source }) => source.kind === 'chat_reply' && source.conversationId === conversationId)
    .sort((a, b) => Number(isAtWork(b)) - Number(isAtWork(a)) || b.createdAt - a.createdAt);
  return reply ? cancelAiJob(reply.id) : false;
}

export function toAiJobView({ input, laneKey, controller: _, ...job }: AiJob): AiJobView {
  const isWaiting = job.status === 'queued';
  return {
    ...job,
    queuePosition: isWaiting ? waitingIn(laneKey).findIndex(({ id }) => id === job.id) + 1 : null,
    canCancel: isWaiting || (isAtWork(job) && input.allowCancelWhileRunning !== false),
    canRetry: isFinished(job) && Boolean(input.retry),
  };
}

/** What is at work, what waits, and what is over, the latest first. */
function inOrder(one: AiJobView, other: AiJobView): number {
  const group = (job: AiJobView) => (isAtWork(job) ? 0 : isFinished(job) ? 2 : 1);
  if (group(one) !== group(other)) return group(one) - group(other);
  if (isAtWork(one)) return (other.startedAt ?? other.createdAt) - (one.startedAt ?? one.createdAt);
  if (isFinished(one)) return endOf(other) - endOf(one);
  return one.queuePosition! - other.queuePosition! || one.createdAt - other.createdAt;
}

function tell() {
  snapshot = undefined;
  changed.emit();
}

/** Hears of every change; returns what ends the listening. */
const subscribeAiJobs = changed.subscribe;

export function listAiJobs() {
  snapshot ??= { jobs: [...jobs.values()].map(toAiJobView).sort(inOrder) };
  return snapshot;
}

/** Renders again whenever a job changes. */
export const useAiJobs = () => useSyncExternalStore(subscribeAiJobs, listAiJobs);
