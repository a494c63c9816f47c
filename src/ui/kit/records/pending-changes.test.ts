/*
 * Checks how pending changes are laid over cached data and when they go away. The promises that
 * stand for saving and reading are settled by hand, so that each test decides the order in which
 * the answers arrive.
 */
import { QueryClient, QueryObserver } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import { change, shownOf, withFields, withNew } from './pending-changes';

interface Note {
  id: string;
  name: string;
}
const queryKey = ['notes', 'getList'];

test('a change is shown until the stored list contains it, and a refused one disappears alone', async () => {
  const client = new QueryClient();
  const shown = () =>
    shownOf(['notes', 'weir'], client.getQueryData<Note[]>(queryKey)!)
      .map(({ name }) => name)
      .join();
  const oars = { id: 'oars', name: 'Oars' };
  const net = { id: 'net', name: 'Net' };
  client.setQueryData(queryKey, [oars]);
  let answerReading: ((notes: Note[]) => void) | undefined;
  const queryFn = () => new Promise<Note[]>((resolve) => (answerReading = resolve));
  // The subscription keeps the list in use, so that it can be read again when it is invalidated.
  // The data has just been set and counts as fresh for 30 seconds, so subscribing alone reads
  // nothing.
  const list = new QueryObserver(client, { queryKey, queryFn, staleTime: 30_000 });
  const unsubscribe = list.subscribe(() => {});

  let answer = () => {};
  let refuse = (_: Error) => {};
  const creating = new Promise<void>((resolve) => (answer = resolve));
  const renaming = new Promise<void>((_, reject) => (refuse = reject));
  change(client, ['notes', 'weir'], withNew(net), () => creating);
  // This renames a note that exists only through the pending creation, so the changes have to
  // apply in the order in which they were made. The shorter key covers the list of "weir" too.
  change(client, ['notes'], withFields<Note>('net', { name: 'Nets' }), () => renaming).catch(() => {});
  expect(shown()).toBe('Oars,Nets');
  refuse(new Error('disk full'));
  await vi.waitFor(() => expect(shown()).toBe('Oars,Net'));

  answer();
  await vi.waitFor(() => expect(answerReading).toBeDefined());
  // The creation has been saved, but the cached list still holds only "Oars". Dropping the change
  // now would make the net vanish until the new list arrives.
  expect(shown()).toBe('Oars,Net');
  // The list now contains the net itself, which must appear once and not twice.
  answerReading!([oars, net]);
  await vi.waitFor(() => expect(client.isFetching()).toBe(0));
  expect(shown()).toBe('Oars,Net');
  unsubscribe();
});

test('a change whose answer overtakes that of an earlier one stays until both are over', async () => {
  const client = new QueryClient();
  const name = () => shownOf(['notes'], [{ id: 'oars', name: 'Oars' }])[0]!.name;
  let answerFirst = () => {};
  const renamed = (to: string) => withFields<Note>('oars', { name: to });
  change(client, ['notes'], renamed('Oar'), () => new Promise<void>((resolve) => (answerFirst = resolve)));
  // The second renaming is over at once while the first still waits for its answer.
  await change(client, ['notes'], renamed('Rudder'), async () => {});
  // Lets work that is already queued run first, so that a change dropped too early would be
  // noticed.
  await new Promise((resolve) => setTimeout(resolve));
  expect(name()).toBe('Rudder');
  answerFirst();
  // `name` always starts from the same fixed list, so "Oars" comes back once neither change is
  // left.
  await vi.waitFor(() => expect(name()).toBe('Oars'));
});
