/*
 * Runs a list in which one ending rejects and another pushes a new one, which is popped next and
 * so runs before the lock.
 */
import { expect, test } from 'vitest';
import { type Ending, runEndings } from './endings';

test('everything ends, the latest first, whatever fails or still opens meanwhile', async () => {
  const ended: string[] = [];
  const end = (name: string) => () => ended.push(name);
  const endings: Ending[] = [
    end('lock'),
    () => Promise.reject(new Error('The disk is full.')),
    async () => endings.push(end('late')),
    end('windows'),
  ];
  await runEndings(endings);
  expect(ended).toEqual(['windows', 'late', 'lock']);
});
