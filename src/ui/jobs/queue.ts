import { useEffect, useState } from 'react';
import { toError } from '#shared/errors';
import { isAboutConnections } from '../i18n/failures';
import { messageOf, rawMessageOf } from '../kit/errors';
import { Store, useStore } from '../kit/store';
import {
  type AiJob,
  type AiJobEnd,
  type AiJobInput,
  type AiJobLabels,
  type AiJobSubphase,
  type AiJobView,
  errorKindOf,
  isActive,
  isFinished,
} from './job';

/**
 * The queue of this page's AI requests. Each connection has a lane that runs one job at a time. Lanes run in parallel.
 */
const jobs = new Map<string, AiJob>();
const shownJobs = new Store<{ jobs: AiJobView[] }>({ jobs: [] });

/** The lane for jobs whose connection is not known yet. */
const DEFAULT_AI_JOB_LANE = '__default__';
export const AI_JOB_HISTORY_LIMIT = 120;
/** The time in which a cancelled job can end by itself. After that, its lane no longer waits for it. */
const CANCEL_TIMEOUT_MS = 250;

export function enqueueAiJob(input: AiJobInput): string {
  const { id = crypto.randomUUID(), type, source, providerConnectionId = null } = input;
  const { providerLabel = null, modelLabel = null, run, onEnd, retry } = input;
  const laneKey = providerConnectionId ?? DEFAULT_AI_JOB_LANE;
  jobs.set(id, {
    ...{ id, type, source, providerConnectionId, providerLabel, modelLabel, laneKey, retry },
    status: 'queued',
    subphase: null,
    createdAt: Date.now(),
    startedAt: null,
    finishedAt: null,
    errorMessage: null,
    isAboutConnections: false,
    work: { run, onEnd, controller: new AbortController() },
  });
  notifyListeners();
  startNext(laneKey);
  return id;
}

const jobsInLane = (laneKey: string) => [...jobs.values()].filter((job) => job.laneKey === laneKey);
const queuedJobs = (laneKey: string) => jobsInLane(laneKey).filter(({ status }) => status === 'queued');

function startNext(laneKey: string) {
  const [next] = queuedJobs(laneKey);
  if (next && !jobsInLane(laneKey).some(isActive)) void start(next);
}

async function start(job: AiJob) {
  Object.assign(job, { status: 'running', subphase: 'preparing_context', startedAt: Date.now() });
  notifyListeners();
  const { run, controller } = job.work!;
  const { signal } = controller;
  let end: AiJobEnd = { status: 'completed' };
  try {
    await run({ signal, report: (subphase) => report(job, subphase) });
  } catch (error) {
    // The request may have been cancelled in another window.
    const isCancelled = signal.aborted || toError(error).name === 'AbortError';
    end = isCancelled ? { status: 'cancelled' } : { status: 'failed', error: toError(error) };
  }
  finish(job, end);
}

function report(job: AiJob, subphase: AiJobSubphase) {
  if (job.status !== 'running' || job.subphase === subphase) return;
  job.subphase = subphase;
  notifyListeners();
}

/** Ends a job. The next job of its lane starts first, so that an error in `onEnd` cannot hold it up. */
function finish(job: AiJob, end: AiJobEnd) {
  if (isFinished(job)) return;
  const { status, error } = end;
  const { onEnd } = job.work!;
  Object.assign(job, { status, subphase: null, finishedAt: Date.now(), work: null });
  job.errorMessage = error ? messageOf(error) : null;
  job.isAboutConnections = error !== undefined && isAboutConnections(rawMessageOf(error));
  job.errorKind = errorKindOf(error);
  trimHistory();
  notifyListeners();
  startNext(job.laneKey);
  onEnd?.(end);
}

const endTime = ({ finishedAt, createdAt }: AiJob | AiJobView) => finishedAt ?? createdAt;

function trimHistory() {
  const finished = [...jobs.values()].filter(isFinished).sort((a, b) => endTime(b) - endTime(a));
  for (const { id } of finished.slice(AI_JOB_HISTORY_LIMIT)) jobs.delete(id);
}

export const isWaiting = (id: string): boolean => jobs.get(id)?.status === 'queued';

/** Returns false when the job has already finished. */
export function cancelAiJob(id: string): boolean {
  const job = jobs.get(id);
  if (!job || isFinished(job)) return false;
  if (job.status === 'queued') finish(job, { status: 'cancelled' });
  else {
    job.status = 'cancelling';
    job.work!.controller.abort();
    notifyListeners();
    setTimeout(() => finish(job, { status: 'cancelled' }), CANCEL_TIMEOUT_MS);
  }
  return true;
}

/** Returns the id of the new job, or null when the job cannot be retried. */
export async function retryAiJob(id: string): Promise<string | null> {
  const job = jobs.get(id);
  return (job && isFinished(job) && (await job.retry?.())) || null;
}

/** Returns whether a label has changed. The job stays in its lane, even if the connection is another one now. */
export function updateAiJobLabels(id: string, labels: Partial<AiJobLabels>): boolean {
  const job = jobs.get(id);
  const isNew =
    job && Object.entries(labels).some(([name, label]) => job[name as keyof AiJobLabels] !== label);
  if (!isNew) return false;
  Object.assign(job, labels);
  notifyListeners();
  return true;
}

/** Finds the running reply of a chat, or else the latest waiting one. */
export const findChatReplyJob = (conversationId: string): AiJob | undefined =>
  [...jobs.values()]
    .filter((job) => !isFinished(job))
    .filter(({ source }) => source.kind === 'chat_reply' && source.conversationId === conversationId)
    .sort((a, b) => Number(isActive(b)) - Number(isActive(a)) || b.createdAt - a.createdAt)[0];

export function cancelActiveChatReplyJob(conversationId: string): boolean {
  const reply = findChatReplyJob(conversationId);
  return reply ? cancelAiJob(reply.id) : false;
}

function toAiJobView({ retry, laneKey, work: _, ...job }: AiJob): AiJobView {
  const isQueued = job.status === 'queued';
  return {
    ...job,
    queuePosition: isQueued ? queuedJobs(laneKey).findIndex(({ id }) => id === job.id) + 1 : null,
    canCancel: !isFinished(job),
    canRetry: isFinished(job) && Boolean(retry),
  };
}

/** Sorts the running jobs before the waiting ones, and those before the finished ones. */
function compareJobs(one: AiJobView, other: AiJobView): number {
  const group = (job: AiJobView) => (isActive(job) ? 0 : isFinished(job) ? 2 : 1);
  if (group(one) !== group(other)) return group(one) - group(other);
  if (isActive(one)) return (other.startedAt ?? other.createdAt) - (one.startedAt ?? one.createdAt);
  if (isFinished(one)) return endTime(other) - endTime(one);
  return one.queuePosition! - other.queuePosition! || one.createdAt - other.createdAt;
}

function notifyListeners() {
  shownJobs.set({ jobs: [...jobs.values()].map(toAiJobView).sort(compareJobs) });
}

export const listAiJobs = shownJobs.read;
export const useAiJobs = () => useStore(shownJobs);

/** The time in milliseconds, every second, to show how long a job has taken. */
export function useClock(): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return now;
}
