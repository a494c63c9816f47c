/*
 * Starts one program with a plain page and checks how answers travel from handlers on its router
 * to calls made inside that page. The tests share this instance, so each registers the answers it
 * needs before the page asks for them. Code passed to evaluate runs in the page, reaches the
 * channels through globalThis, and hands back only small results to compare.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Bridge, chat, novels, series } from '#shared/channels/index';
import type { Series } from '#shared/records/series';
import { MessageFiles } from '../src/host/message-files';
import { startProgram } from './support/program';
import { eventually } from './support/waiting';

let running: Awaited<ReturnType<typeof startProgram>>;
beforeAll(async () => {
  running = await startProgram({ pageFolder: join(import.meta.dirname, 'support/plain-page') });
});
afterAll(() => running.stop());

/**
 * Each title holds over 1000 characters, so the list exceeds two million. The quotes, line break
 * and Cyrillic letter would expose faulty escaping or encoding.
 */
const manuscript = Array.from({ length: 2000 }, (_, index) => ({
  id: String(index),
  title: `"Ж" \n ${'word '.repeat(200)}`,
}));

// Delayed answers are not sent in the order of the requests.
const inOrder = test.skipIf(process.env.LATE_ANSWERS);

inOrder('a very long answer arrives unchanged and in order', async () => {
  const { router, dataFolder } = running.program;
  router.answer(series.getList, () => ({ data: manuscript as unknown as Series[], total: 2000 }));
  router.answer(novels.getOne, () => ({ data: null }));
  const { order, text } = await running.page.evaluate(async () => {
    const order: string[] = [];
    const scope = globalThis as unknown as Bridge;
    // Both requests start before either is awaited, so a small answer overtaking the large one
    // would put 'small' first.
    const [list] = await Promise.all([
      scope.series.getList(undefined).finally(() => order.push('large')),
      scope.novels.getOne('a').finally(() => order.push('small')),
    ]);
    return { order, text: JSON.stringify(list.data) };
  });
  expect(order).toEqual(['large', 'small']);
  // Comparing to a boolean keeps a failure from printing both huge strings.
  expect(text === JSON.stringify(manuscript)).toBe(true);
  await eventually(() => expect(readdirSync(join(dataFolder, 'browser/Parcels'))).toEqual([]));
});

test('deeply nested answers arrive, and so do long ones whose file cannot be written or read', async () => {
  const { router } = running.program;
  const deep = JSON.parse('['.repeat(3000) + ']'.repeat(3000));
  router.answer(novels.getOne, () => ({ data: deep }));
  router.answer(series.getList, () => ({ data: manuscript as unknown as Series[], total: 2000 }));
  const ask = () =>
    running.page.evaluate(async () => {
      const scope = globalThis as unknown as Bridge;
      const [{ data }, { total }] = await Promise.all([
        scope.novels.getOne('a'),
        scope.series.getList(undefined),
      ]);
      let depth = 0;
      // Each step moves to the first element; the innermost empty array gives undefined and ends
      // the loop, so '[[]]' counts 2.
      for (let inner: unknown = data; Array.isArray(inner); [inner] = inner) depth += 1;
      return { depth, total };
    });
  const writeFile = vi.spyOn(MessageFiles.prototype, 'write');
  // Null simulates a failed write, while the second value names a file this test never creates.
  // Each replaces one write call only.
  for (const file of [null, { name: 'gone', path: join(running.dataDir, 'gone') }]) {
    writeFile.mockReturnValueOnce(file);
    expect(await ask()).toEqual({ depth: 3000, total: 2000 });
  }
  // Two rounds of two answers make just two writes, so not every answer uses a file.
  expect(writeFile).toHaveBeenCalledTimes(2);
  writeFile.mockRestore();
});

test('an error in the handling of a message does not affect other requests', async () => {
  const { router } = running.program;
  router.answer(novels.getOne, () => ({ data: null }));
  router.onMessage(chat.abort, () => {
    throw new Error('Nothing to abort.');
  });
  const answers = await running.page.evaluate(() => {
    const scope = globalThis as unknown as Bridge;
    return Promise.all(
      Array.from({ length: 50 }, () => {
        // The throwing call is not awaited; Promise.all would reject if any neighbouring getOne
        // failed.
        scope.chat.abort({ conversationId: 'a' });
        return scope.novels.getOne('a');
      }),
    );
  });
  expect(answers).toHaveLength(50);
});
