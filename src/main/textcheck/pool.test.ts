/*
 * Tests the worker pool with real threads and a small script in a temporary folder that takes the
 * place of the checks. The text of a check tells the script what to do, and its replies name the
 * thread, which shows which worker ran it. Each test of the pool opens its own, which is disposed
 * afterwards. Two tests use the real checks, in this process and in the built worker, and the last
 * one tests the message handler without a thread.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, describe, expect, it } from 'vitest';
import { eventually } from '../../../test/support/waiting';
import { type PoolOptions, poolSize, TextCheckWorkerPool } from './pool';
import type { TextCheckRunInput, TextCheckRunOutput } from './runner';
import { handleTextCheckWorkerMessage } from './worker-messages';

const folder = mkdtempSync(join(tmpdir(), 'pool-'));
/**
 * The ending makes Node.js load the script as an ES module, which its import statement needs.
 */
const workerPath = join(folder, 'worker.mjs');
/** A test worker that follows its input: it exits, throws, waits, or replies with the id of its thread. */
writeFileSync(
  workerPath,
  `import { parentPort, threadId } from 'node:worker_threads';
  let resets = 0;
  parentPort.on('message', async ({ id, type, input }) => {
    const text = input?.text ?? '';
    if (text.startsWith('exit')) process.exit(Number(text.slice(4)));
    if (text === 'throw') return parentPort.postMessage({ id, ok: false, error: 'It was too much' });
    if (text === 'slow') await new Promise((resolve) => setTimeout(resolve, 100));
    if (type === 'resetCaches') resets++;
    parentPort.postMessage({ id, ok: true, type, output: type === 'runTextCheck' ? { text, threadId, resets } : undefined });
  });
  parentPort.postMessage({ ready: true });`,
);
afterAll(() => rmSync(folder, { recursive: true }));

type Echo = { text: string; threadId: number; resets: number };

describe('worker pool', () => {
  let pool: TextCheckWorkerPool;
  const open = (size: number, path = workerPath, idleTimes?: PoolOptions['idleTimes']) => {
    pool = new TextCheckWorkerPool({
      workerPath: path,
      size,
      idleTimes,
    });
  };
  const run = async (text: string, urgent = false) =>
    (await pool.runTextCheck({ text, locale: 'en-US' }, { urgent })) as unknown as Echo;
  afterEach(() => pool.dispose());

  it('leaves one core to the program', () => {
    open(1);
    // One core still gives one worker, three give two, and eight give seven, which the maximum
    // cuts to four. Below, 2.9 is rounded down, and the unusable sizes fall back to the default
    // for three cores, which is also two.
    expect([1, 2, 3, 8].map((cores) => poolSize(undefined, cores))).toEqual([1, 1, 2, 4]);
    expect([2.9, 0, -1, Number.NaN].map((size) => poolSize(size, 3))).toEqual([2, 2, 2, 2]);
  });

  it('uses several threads, and resets all of them', async () => {
    open(2);
    // While the second worker is still starting, the first one may run both checks.
    await eventually(async () => {
      const [first, second] = await Promise.all([run('slow'), run('slow')]);
      expect(first.threadId).not.toBe(second.threadId);
    });
    const order: string[] = [];
    const record = (name: string) => () => order.push(name);
    const before = run('slow').then(record('check'));
    // The reset is queued while the check runs, and each worker answers its own. The joint promise
    // resolves only after the busy worker has answered too.
    await Promise.all([before, pool.resetCaches().then(record('reset'))]);
    expect(order).toEqual(['check', 'reset']);
    const after = await Promise.all([run('slow'), run('slow')]);
    expect(after.map(({ resets }) => resets)).toEqual([1, 1]);
  });

  it('stops idle workers, the first one later than the others', async () => {
    open(2, workerPath, { first: 60_000, others: 1 });
    const { threadId: first } = await run('a');
    const threads = new Set([first]);
    // The first worker stays, so a third thread id means that the second worker was stopped and
    // replaced.
    await eventually(async () => {
      for (const { threadId } of await Promise.all([run('slow'), run('slow')])) threads.add(threadId);
      expect(threads.size).toBeGreaterThan(2);
    });
    expect((await run('a')).threadId).toBe(first);
  });

  it('starts a new worker after all have stopped', async () => {
    open(1, workerPath, { first: 1, others: 1 });
    const { threadId } = await run('a');
    await eventually(async () => expect((await run('a')).threadId).not.toBe(threadId));
  });

  it('runs urgent checks first', async () => {
    open(1);
    const order: string[] = [];
    // All four are queued before the new worker is ready. So the urgent one, although it comes
    // last, is taken first.
    const tasks = ['slow', 'a', 'b', 'draft'].map((text) =>
      run(text, text === 'draft').then(() => order.push(text)),
    );
    await Promise.all(tasks);
    expect(order).toEqual(['draft', 'slow', 'a', 'b']);
  });

  it('rejects only the check that has failed or has ended its worker', async () => {
    open(1);
    await expect(run('throw')).rejects.toThrow('It was too much');
    // Code 0 is no success here either, because the worker is gone without a reply. The next check
    // was still in the queue, so the replacement runs it.
    for (const code of [1, 0]) {
      const [lost, next] = await Promise.allSettled([run(`exit${code}`), run('next')]);
      expect(lost).toMatchObject({ reason: { message: `Text check worker exited with code ${code}` } });
      expect(next).toMatchObject({ value: { text: 'next' } });
    }
  });

  it('cancels everything when it is disposed', async () => {
    open(1);
    // No worker is ready yet, so these wait in the queue and are rejected from there.
    const tasks = [run('slow'), run('a'), pool.warmup('en-US', 'picky')];
    pool.dispose();
    const cancelled = { name: 'TextCheckRunCancelledError', message: 'Text check worker pool disposed' };
    for (const task of [...tasks, run('late'), pool.resetCaches()])
      await expect(task).rejects.toMatchObject(cancelled);
  });

  it('checks in this process when no worker can start', async () => {
    // Each of the two slots is given up after three failed starts. Then the pool has no slot left
    // and runs the queue itself.
    open(2, join(folder, 'missing.mjs'));
    const reset = pool.resetCaches();
    expect(await run('Teh end.')).toMatchObject({ words: { teh: { word: 'Teh' } } });
    await reset;
    await pool.warmup('en-US', 'picky');
  });

  it('checks with the built worker', async () => {
    const built = TextCheckWorkerPool.defaultWorkerPath();
    expect(existsSync(built), 'the program is built before its tests run').toBe(true);
    open(1, built);
    const input: TextCheckRunInput = { text: 'Teh end.', locale: 'en-US' };
    const { words }: TextCheckRunOutput = await pool.runTextCheck(input);
    expect(words).toMatchObject({ teh: { word: 'Teh' } });
  });
});

it('replies once to each valid request and ignores others', async () => {
  const replies: unknown[] = [];
  const reply = (answer: unknown) => replies.push(answer);
  for (const message of [
    null,
    { id: 'x', type: 'resetCaches' },
    { id: 1, type: 'sing' },
    { id: 2, type: 'resetCaches' },
    { id: 3, type: 'runTextCheck' },
  ]) {
    // Waiting for each call keeps the replies in the order of the messages. The cast lets
    // malformed ones through.
    await handleTextCheckWorkerMessage(message as never, reply);
  }
  expect(replies).toEqual([
    { id: 2, ok: true, type: 'resetCaches' },
    { id: 3, ok: false, error: expect.stringContaining('text') },
  ]);
});
