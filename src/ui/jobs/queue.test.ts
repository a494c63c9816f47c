/*
 * Drives the real queue with promises that the tests settle themselves, and checks order,
 * cancelling, retrying, history and memory. The queue belongs to its module, so its jobs outlive a
 * single test: `start` notes how to end each job, and the cleanup ends those still open, which
 * would otherwise block their lane for the next test. Finished jobs may stay in the list, so most
 * checks look a job up by its id.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { afterEach, expect, test, vi } from 'vitest';
import { LlmUserFacingError } from '#shared/errors';
import type { AiJobEnd, AiJobInput, AiJobSource } from './job';
import {
  AI_JOB_HISTORY_LIMIT,
  cancelActiveChatReplyJob,
  cancelAiJob,
  enqueueAiJob,
  listAiJobs,
  retryAiJob,
  updateAiJobLabels,
} from './queue';
import { runSceneSummaryJob, startChatReplyJob } from './start-jobs';

const source: AiJobSource = { kind: 'scene_summary', label: 'The Weir', novelId: 'novel', sceneId: 'scene' };

/** Starts a job that ends when the test settles it. */
function start(lane: string | null, input: Partial<AiJobInput> = {}) {
  // Records each call of `onEnd`, so that a test can see that it came exactly once.
  const ends: AiJobEnd[] = [];
  // Empty functions until the promise below is created. Its constructor runs the callback at once,
  // so the real ones are in place before `settle` is used.
  let settle = { resolve: () => {}, reject: (_: unknown) => {} };
  const done = new Promise<void>((resolve, reject) => {
    settle = { resolve, reject };
  });
  // Ignores the abort signal, so a cancelled job goes on until the test settles it or the queue
  // stops waiting.
  const run = vi.fn(() => done);
  const id = enqueueAiJob({
    type: 'scene_beat_generation',
    source,
    providerConnectionId: lane,
    run,
    // `input` is spread after this line, so a test that brings its own `onEnd` leaves `ends`
    // empty.
    onEnd: (end) => ends.push(end),
    ...input,
  });
  endings.push(settle.resolve);
  return { id, ends, run, ...settle };
}

const endings: (() => void)[] = [];
/**
 * `setImmediate` comes after the waiting promise callbacks, so the queue has reacted by then.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));
afterEach(async () => {
  vi.useRealTimers();
  // Resolving a promise that is already settled does nothing, so finished jobs need no exception.
  for (const end of endings.splice(0)) end();
  await settled();
});

const jobOf = ({ id }: { id: string }) => listAiJobs().jobs.find((job) => job.id === id)!;

test('one job at a time on a connection, in order; different connections side by side', async () => {
  const [first, second, third] = [start('study'), start('study'), start('study')];
  const otherJob = start('attic');
  expect([first, second, third, otherJob].map((job) => jobOf(job).status)).toEqual([
    ...['running', 'queued', 'queued'],
    'running',
  ]);
  // The running job does not count: the second job has position 1 and the third has 2, until the
  // second is cancelled.
  expect(jobOf(third).queuePosition).toBe(2);
  expect(cancelAiJob(second.id)).toBe(true);
  expect(jobOf(third).queuePosition).toBe(1);
  expect(second.ends).toEqual([{ status: 'cancelled' }]);
  // The new label does not change the lane. `otherJob` still occupies `attic`, and yet the third
  // job runs below as soon as the first has failed.
  expect(updateAiJobLabels(third.id, { providerConnectionId: 'attic' })).toBe(true);

  let wasNextRunning = false;
  // The queue starts the next job before it reports the end of the last one. `last` is declared
  // later, which works because the callback runs only after `resolve`.
  const watched = start('kitchen', { onEnd: () => (wasNextRunning = jobOf(last).status === 'running') });
  const last = start('kitchen');
  watched.resolve();
  first.reject(new LlmUserFacingError('Nobody answers.', 'timeout'));
  await settled();
  expect(wasNextRunning).toBe(true);
  expect(jobOf(first)).toMatchObject({
    status: 'failed',
    errorMessage: 'Nobody answers.',
    errorKind: 'timeout',
  });
  expect(jobOf(third).status).toBe('running');
  expect(second.run).not.toHaveBeenCalled();
});

// An answer that arrives after the cancelling still completes the job, while an error counts as
// the cancellation. If nothing comes, the queue gives up after at most 250 ms.
test.each([
  ['answers', (job: ReturnType<typeof start>) => job.resolve(), 'completed'],
  ['fails', (job: ReturnType<typeof start>) => job.reject(new Error('Aborted')), 'cancelled'],
  ['never answers', () => vi.advanceTimersByTime(250), 'cancelled'],
])('a cancelled job that %s makes way for the next one', async (_, end, status) => {
  // Only `setTimeout` is faked, because `settled` needs the real `setImmediate`.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const [running, next] = [start('study'), start('study')];
  expect(cancelAiJob(running.id)).toBe(true);
  expect(jobOf(running).status).toBe('cancelling');
  end(running);
  await settled();
  expect(jobOf(running)).toMatchObject({ status, errorMessage: null });
  // An answer after the end must neither change the status nor call `onEnd` a second time.
  running.resolve();
  await settled();
  expect(running.ends).toEqual([{ status }]);
  expect(jobOf(next).status).toBe('running');
});

test('a summary that is cancelled is null, whether it waits or has no answer yet', async () => {
  const abortSceneSummary = vi.fn();
  // The request never settles, so the null can come only from the cancelling.
  vi.stubGlobal('ai', { generateSceneSummary: () => new Promise(() => {}), abortSceneSummary });
  const payload = { sceneId: 'scene', promptId: 'prompt' };
  const summaries = [payload, payload].map((each) => runSceneSummaryJob({ source, payload: each }));
  // Jobs of earlier tests have ended and cannot be cancelled, so this reaches just the two
  // summaries.
  for (const { id } of listAiJobs().jobs.filter(({ canCancel }) => canCancel)) cancelAiJob(id);
  expect(await Promise.all(summaries)).toEqual([null, null]);
  // One call for two jobs: the waiting one never sent a request that would have to be aborted.
  expect(abortSceneSummary).toHaveBeenCalledOnce();
  vi.unstubAllGlobals();
});

test('only finished jobs with a `retry` function can be retried', async () => {
  const job = start('study', { retry: () => 'another' });
  // The job has a `retry` function but is still running, so the function is not used.
  expect(await retryAiJob(job.id)).toBeNull();
  job.reject(new Error('No'));
  await settled();
  expect(jobOf(job).canRetry).toBe(true);
  expect(await retryAiJob(job.id)).toBe('another');
  expect(await retryAiJob('nobody')).toBeNull();
});

test('another answer cannot be retried after the first one was deleted', async () => {
  vi.stubGlobal('chat', {
    sendMessage: (_: unknown, { onError }: { onError: (error: Error) => void }) => onError(new Error('No')),
    prepareAssistantRegeneration: () => Promise.reject(new Error('Chat message not found.')),
    getConversation: async () => ({ data: null }),
  });
  const callbacks = { onData: () => {}, onComplete: () => {}, onError: () => {} };
  const { jobId } = startChatReplyJob({
    payload: { conversationId: 'talk', branchId: 'branch', text: 'Who?', sourceAssistantMessageId: 'first' },
    source,
    callbacks: callbacks as never,
  });
  await settled();
  // Preparing the new answer rejects, but the caller gets null instead of an error.
  expect(await retryAiJob(jobId)).toBeNull();
  vi.unstubAllGlobals();
});

test('cancelling the reply of a chat stops the running one, not the waiting one', () => {
  const reply = {
    source: { kind: 'chat_reply', label: 'Talk', novelId: null, conversationId: 'talk', question: 'Who?' },
  } as const;
  const [written, waiting] = [start('study', reply), start('study', reply)];
  // No job belongs to this conversation, so there is nothing to cancel.
  expect(cancelActiveChatReplyJob('silence')).toBe(false);
  expect(cancelActiveChatReplyJob('talk')).toBe(true);
  expect([jobOf(written).status, jobOf(waiting).status]).toEqual(['cancelling', 'queued']);
});

test('the list keeps all unfinished jobs and the latest finished ones', async () => {
  const busy = start('study');
  // Each job has its own lane, so they all run at once and can all finish.
  const done = Array.from({ length: AI_JOB_HISTORY_LIMIT + 1 }, (_, index) => start(`lane ${index}`));
  for (const job of done) job.resolve();
  await settled();
  const { jobs } = listAiJobs();
  // One more job finishes than the history holds. With a limit of 2, three would finish and two
  // remain, which makes 3 with the unfinished one.
  expect(jobs).toHaveLength(AI_JOB_HISTORY_LIMIT + 1);
  expect(jobs[0]!.id).toBe(busy.id);
});

test('a finished job keeps no editor', async () => {
  /** An editor that only the job knows. */
  const startFor = (editor: object) => ({
    editor: new WeakRef(editor),
    job: start('study', { run: async () => editor, onEnd: () => editor }),
  });
  // The editor is created as an argument, so no variable of this test holds it and only the
  // functions of the job could keep it alive.
  const { editor, job } = startFor({});
  await settled();
  // The flag takes effect for contexts created afterwards, so `gc` is taken from a new one.
  setFlagsFromString('--expose-gc');
  const collectGarbage: () => void = runInNewContext('gc');
  // `collectGarbage` returns undefined, so `??` always goes on to read the reference. Polling
  // repeats this, as one collection may come too early.
  await expect.poll(() => collectGarbage() ?? editor.deref()).toBeUndefined();
  // The job is still in the list, so the editor was not freed merely because its job had been
  // removed.
  expect(jobOf(job).status).toBe('completed');
});
