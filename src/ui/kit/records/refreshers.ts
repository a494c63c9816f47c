import { type Query, type QueryClient, type QueryFilters, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { bridge } from '../bridge';
import { useOpenNovelId } from '../open-novel-id';

/** Reads queries again after a change: those on the page at once, all others when they are next needed. */
export async function readAgain(client: QueryClient, filters: QueryFilters): Promise<void> {
  const runningQueries = client.getQueryCache().findAll({ ...filters, fetchStatus: 'fetching' });
  // Invalidating restarts only queries that are on the page and have data. The others may have begun before the change,
  // so they are read once more after that.
  const notRestarted = runningQueries.filter((query) => query.state.data === undefined || !query.isActive());
  await Promise.allSettled([
    client.invalidateQueries({ ...filters, refetchType: 'active' }),
    ...notRestarted.map(async (query) => {
      await query.fetch();
      await client.invalidateQueries({ predicate: (other) => other === query });
    }),
  ]);
}

/** Resolves when the page has read these records after a change of its own, also if a newer read has replaced that. */
export async function untilReadAgain(client: QueryClient, name: string): Promise<void> {
  const records = { queryKey: [name], type: 'active' } as const;
  await readAgain(client, records);
  while (client.isFetching(records))
    await client.refetchQueries({ ...records, fetchStatus: 'fetching' }, { cancelRefetch: false });
}

const queriesOf = (names: string[]): QueryFilters => ({
  predicate: ({ queryKey }) => names.includes(String(queryKey[0])),
});

/** The lists of records whose changes can be undone. */
export const storyLists = ['acts', 'loreEntries', 'loreFields', 'notes', 'labels', 'prompts'];

/** Reads everything on the page again. Resolves when the page shows the current story. */
export async function readStoryAgain(client: QueryClient): Promise<void> {
  client.invalidateQueries();
  // These reads have just begun. By default, they would be cancelled and begin again.
  await client.refetchQueries({ type: 'active', ...queriesOf(storyLists) }, { cancelRefetch: false });
  // The page renders the new data in the next task.
  await new Promise((resolve) => setTimeout(resolve));
}

/** The long lists of the story. Reading them takes time, so each is read again only when its own records change. */
const longLists = {
  structure: ['acts', 'chapters', 'scenes'],
  lore: ['loreEntries', 'loreFields', 'loreFieldSelectOptions'],
  notes: ['notes'],
};

/** Reads the page again after a change, except for the long lists of other records. */
function refresh(client: QueryClient, changed: keyof typeof longLists) {
  const kept = Object.entries(longLists).flatMap(([kind, lists]) => (kind === changed ? [] : lists));
  return readAgain(client, { predicate: ({ queryKey }) => !kept.includes(String(queryKey[0])) });
}

/** Marks lists as outdated after a change in a novel that is not open. */
const refreshElsewhere = (client: QueryClient, changed: 'lore' | 'notes') =>
  readAgain(client, { type: 'inactive', ...queriesOf(longLists[changed]) });

/**
 * The queries that depend on which texts mention an entry. After a change of a name, the program reports new mentions
 * many times in a row. Reading more each time would delay the writer's keys.
 */
const mentionQueries = ['loreMatches', 'promptPreview'];

/** Reads lore again when it changes. An event without a novel is about lore of a series, which any novel may show. */
export function LoreChangeRefresher() {
  const novelId = useOpenNovelId();
  const client = useQueryClient();
  useEffect(
    () =>
      bridge.loreEvents.onChange(({ novelId: changedId, entity }) => {
        const isShown = novelId && (!changedId || changedId === novelId);
        if (entity === 'lore_match') {
          if (isShown) readAgain(client, queriesOf(mentionQueries));
        } else if (isShown) refresh(client, 'lore');
        else refreshElsewhere(client, 'lore');
      }),
    [novelId, client],
  );
  return null;
}

export function NoteChangeRefresher() {
  const novelId = useOpenNovelId();
  const client = useQueryClient();
  useEffect(
    () =>
      bridge.noteEvents.onChange((change) => {
        if (change.novelId === novelId) refresh(client, 'notes');
        else refreshElsewhere(client, 'notes');
      }),
    [novelId, client],
  );
  return null;
}

export function PromptChangeRefresher() {
  const client = useQueryClient();
  useEffect(() => bridge.prompts.onChange(() => void readAgain(client, { queryKey: ['prompts'] })), [client]);
  return null;
}

/** Reads the settings of the writing checks again. They are also changed in the windows of chats. */
export function PreferencesChangeRefresher() {
  const client = useQueryClient();
  useEffect(
    () => bridge.novelPreferences.onChange(() => void readAgain(client, { queryKey: ['novelPreferences'] })),
    [client],
  );
  return null;
}

const burstPause = 150;

/**
 * Reads the structure again when it changes. Chat tools make many changes in a row, so it waits for the last of them.
 */
export function NovelStructureRefresher() {
  const novelId = useOpenNovelId();
  const client = useQueryClient();
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const refreshNow = () => {
      timer = undefined;
      refresh(client, 'structure');
    };
    const unsubscribe = bridge.novelStructureEvents.onChange((change) => {
      if (change.novelId !== novelId) {
        readAgain(client, { predicate: (query) => showsStructureOf(change.novelId, query) });
        return;
      }
      clearTimeout(timer);
      timer = setTimeout(refreshNow, burstPause);
    });
    return () => {
      unsubscribe();
      if (!timer) return;
      // The writer leaves the novel and may return at once. Without this, they would find the old structure.
      clearTimeout(timer);
      refreshNow();
    };
  }, [novelId, client]);
  return null;
}

function showsStructureOf(novelId: string, { queryKey }: Query): boolean {
  const [resource, operation, params] = queryKey as [
    string,
    string,
    { id?: string; filter?: { novelId?: string } }?,
  ];
  if (resource === 'acts' && operation === 'getList') return params?.filter?.novelId === novelId;
  return resource === 'novels' && operation === 'open' && params?.id === novelId;
}
