/*
 * Checks `runCleanup` against a list that holds a failing task and one that adds another. Taken
 * from the end, 'windows' runs first, 'late' is added and runs next, the failure is only logged,
 * and 'lock' still runs last.
 */
import { expect, test } from 'vitest';
import { type CleanupTask, runCleanup } from './cleanup';

test('all tasks run in reverse order, even if one fails or adds another', async () => {
  const ended: string[] = [];
  const end = (name: string) => () => ended.push(name);
  const cleanupTasks: CleanupTask[] = [
    end('lock'),
    () => Promise.reject(new Error('The disk is full.')),
    async () => cleanupTasks.push(end('late')),
    end('windows'),
  ];
  await runCleanup(cleanupTasks);
  expect(ended).toEqual(['windows', 'late', 'lock']);
});
