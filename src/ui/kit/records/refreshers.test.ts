/*
 * Checks that `readAgain` does not settle for a read that began before the change, both for a
 * query with an observer and for one without.
 */
import { QueryClient, QueryObserver } from '@tanstack/react-query';
import { expect, test } from 'vitest';
import { readAgain } from './refreshers';

test.each([
  ['is on the page', true],
  ['is read ahead for the next page', false],
])(
  'a list that changes while it is first read contains the change afterwards, when it %s',
  async (_, isShown) => {
    const client = new QueryClient();
    const stored = ['Mira'];
    let answerFirst = () => {};
    const isFirstAnswered = new Promise<void>((resolve) => {
      answerFirst = resolve;
    });
    const list = {
      queryKey: ['loreEntries'],
      staleTime: 30_000,
      async queryFn() {
        // Copied before the wait, so this read lacks Tom although it ends after he was added.
        const read = [...stored];
        await isFirstAnswered;
        return read;
      },
    };
    const unsubscribe = isShown ? new QueryObserver(client, list).subscribe(() => {}) : () => {};
    const first = client.fetchQuery(list);
    stored.push('Tom');
    const change = readAgain(client, { queryKey: ['loreEntries'] });
    answerFirst();
    expect(await first).toEqual(['Mira']);
    await change;
    // Within the 30 seconds, `fetchQuery` would return the cached list, had `readAgain` not read
    // or invalidated it after the change.
    expect(await client.fetchQuery(list)).toEqual(['Mira', 'Tom']);
    unsubscribe();
  },
);
