/*
 * Checks how pending changes are layered over a cached list and how long each one lasts. The first
 * test has two changes under way at once, refuses the later, stores the earlier and renders the
 * names between these steps. The second follows the answers of finished changes through weak
 * references.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { QueryClient, QueryClientProvider, QueryObserver, useQueryClient } from '@tanstack/react-query';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test, vi } from 'vitest';
import { change, useChanges, withFields, withNew } from './pending-changes';

interface Note {
  id: string;
  name: string;
}
const queryKey = ['notes', 'getList'];

function Names() {
  const notes = useQueryClient().getQueryData<Note[]>(queryKey)!;
  const show = useChanges<Note[]>('notes', 'weir');
  return show(notes)
    .map(({ name }) => name)
    .join();
}

test('a change is shown until the stored list contains it, and a refused one disappears alone', async () => {
  const client = new QueryClient();
  const shown = () =>
    renderToStaticMarkup(
      <QueryClientProvider client={client}>
        <Names />
      </QueryClientProvider>,
    );
  const oars = { id: 'oars', name: 'Oars' };
  const net = { id: 'net', name: 'Net' };
  client.setQueryData(queryKey, [oars]);
  let answerReading: ((notes: Note[]) => void) | undefined;
  const queryFn = () => new Promise<Note[]>((resolve) => (answerReading = resolve));
  // The data was set just now and counts as fresh for 30 seconds, so subscribing reads nothing.
  // `answerReading` stays undefined until a stored change makes the list read again.
  const list = new QueryObserver(client, { queryKey, queryFn, staleTime: 30_000 });
  const unsubscribe = list.subscribe(() => {});

  let answer = () => {};
  let refuse = (_: Error) => {};
  const creating = new Promise<void>((resolve) => (answer = resolve));
  const renaming = new Promise<void>((_, reject) => (refuse = reject));
  change(client, ['notes', 'weir'], withNew(net), () => creating);
  // Changes apply in the order they were sent: `[oars]` gains Net, then this one renames it to
  // Nets. The refusal also reaches the returned promise, so it is caught here.
  change(client, ['notes'], withFields<Note>('net', { name: 'Nets' }), () => renaming).catch(() => {});
  expect(shown()).toBe('Oars,Nets');
  refuse(new Error('disk full'));
  await vi.waitFor(() => expect(shown()).toBe('Oars,Net'));

  answer();
  await vi.waitFor(() => expect(answerReading).toBeDefined());
  // The cache still holds only Oars here, so Net comes from the pending change.
  expect(shown()).toBe('Oars,Net');
  answerReading!([oars, net]);
  await vi.waitFor(() => expect(client.isMutating()).toBe(0));
  expect(shown()).toBe('Oars,Net');
  unsubscribe();
});

test('the answers to earlier changes do not stay in memory', async () => {
  setFlagsFromString('--expose-gc');
  // V8 adds `gc` only to contexts that are created after the flag is set.
  const collectGarbage = runInNewContext('gc') as () => void;
  const client = new QueryClient();
  const answers: WeakRef<object>[] = [];
  for (const name of ['Oars', 'Net', 'Boat']) {
    await change(client, ['notes'], withFields<Note>('oars', { name }), async () => {
      const answer = { name };
      answers.push(new WeakRef(answer));
      return answer;
    });
    await vi.waitFor(() => expect(client.isMutating()).toBe(0));
  }
  await vi.waitFor(() => {
    collectGarbage();
    expect(answers[0]!.deref()).toBeUndefined();
  });
});
