/*
 * Checks the changed `setQueryData` on a real query client with three orders of reading and
 * writing. In the last two, a stale time of 30 seconds would make `fetchQuery` return the cached
 * value if a copy from a list counted as a fresh read.
 */
import { QueryClient } from '@tanstack/react-query';
import { expect, test } from 'vitest';
import { keepNewestAnswers } from './newest-answers';

const queryKey = ['novels', 'getOne', { id: 'weir' }];

test('a read that began before a record was stored does not bring the old record back', async () => {
  const client = keepNewestAnswers(new QueryClient());
  const answers: ((title: string) => void)[] = [];
  const read = { queryKey, queryFn: () => new Promise<string>((resolve) => answers.push(resolve)) };
  client.setQueryData(queryKey, 'Weir');
  const reading = client.fetchQuery(read);
  // This write starts the running read again, so `queryFn` has been called twice. The answer to
  // the first call is ignored, and `reading` ends with that of the second.
  client.setQueryData(queryKey, 'The Weir');
  answers[0]!('Weir');
  answers[1]!('The Weir');
  expect(await reading).toBe('The Weir');
  expect(client.getQueryData(queryKey)).toBe('The Weir');
});

test('a record that is known only from a list is still read', async () => {
  const client = keepNewestAnswers(new QueryClient());
  client.setQueryData<string>(queryKey, (known) => known ?? 'from the list');
  const read = { queryKey, queryFn: () => 'as it is now', staleTime: 30_000 };
  expect(await client.fetchQuery(read)).toBe('as it is now');
});

test('a changed record is read again even if a list contains it already', async () => {
  const client = keepNewestAnswers(new QueryClient());
  client.setQueryData(queryKey, 'Weir');
  await client.invalidateQueries({ queryKey });
  // The function returns the known "Weir" unchanged, so nothing is written and the query stays
  // invalidated.
  client.setQueryData<string>(queryKey, (known) => known ?? 'The Weir');
  const read = { queryKey, queryFn: () => 'The Weir', staleTime: 30_000 };
  expect(await client.fetchQuery(read)).toBe('The Weir');
});
