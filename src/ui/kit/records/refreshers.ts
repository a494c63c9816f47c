import { type Query, type QueryClient, type QueryFilters, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect } from 'react';
import { useMatch } from 'react-router';
import { bridge } from '../bridge';

/** The novel that the page's location names, whatever the screen. */
export function useOpenNovelId(): string | null {
  const inMainWindow = useMatch('/novels/:novelId/*');
  const inChatWindow = useMatch('/chat-window/:novelId/:conversationId');
  return (inMainWindow ?? inChatWindow)?.params.novelId ?? null;
}

/** After a change: what the page shows is read again at once, and all else when it is next asked for. */
export async function readAgain(client: QueryClient, filters: QueryFilters): Promise<void> {
  const begun = client.getQueryCache().findAll({ ...filters, fetchStatus: 'fetching' });
  // These go on to their end, and may have begun before the change.
  const unstopped = begun.filter((query) => query.state.data === undefined || !query.isActive());
  await Promise.allSettled([
    client.invalidateQueries({ ...filters, refetchType: 'active' }),
    ...unstopped.map(async (query) => {
      await query.fetch();
      await client.invalidateQueries({ predicate: (other) => other === query });
    }),
  ]);
}

/** What the page reads since news have come. */
const readings = new Set<Promise<unknown>>();

function afterNews(reading: Promise<unknown>) {
  readings.add(reading);
  reading.then(() => readings.delete(reading));
}

/**
 * After a change of these records: resolves when the page has read them since. News of it have come before its answer, and
 * have them read. Of what nobody tells, this asks for itself.
 */
export async function untilRead(client: QueryClient, name: string): Promise<void> {
  let letGo = () => {};
  const isShownAgain = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  unread.add(letGo);
  await Promise.race([isShownAgain, readSince(client, name)]);
  unread.delete(letGo);
}

/** Changes that the page has not read yet. An undo may have taken them back, and has everything read. */
const unread = new Set<() => void>();

async function readSince(client: QueryClient, name: string) {
  if (!readings.size) await readAgain(client, { queryKey: [name] });
  // A reading that is overtaken by the next one ends without it.
  while (readings.size) await Promise.all(readings);
}

const story = ['acts', 'loreEntries', 'loreFields', 'notes', 'labels', 'prompts'];

/** Reads everything on the page again. Resolves when it shows the story as it is by then. */
export async function showStoryAgain(client: QueryClient): Promise<void> {
  const known = [...unread];
  client.invalidateQueries();
  const isOfStory = ({ queryKey }: Query) => story.includes(String(queryKey[0]));
  await client.refetchQueries({ type: 'active', predicate: isOfStory }, { cancelRefetch: false });
  for (const letGo of known) letGo();
  // The page is drawn anew in the next turn.
  await new Promise((resolve) => setTimeout(resolve));
}

/** The long lists of the story. One is read again only when its own records have changed. */
const longLists = {
  structure: ['acts', 'chapters', 'scenes'],
  lore: ['loreEntries', 'loreFields', 'loreFieldSelectOptions'],
  notes: ['notes'],
};

/** Reads again what the page shows, but for the long lists of other records. */
function useRefresh() {
  const client = useQueryClient();
  return useCallback(
    (changed: keyof typeof longLists | 'mentions') => {
      const kept = Object.entries(longLists).flatMap(([kind, lists]) => (kind === changed ? [] : lists));
      return readAgain(client, { predicate: ({ queryKey }) => !kept.includes(String(queryKey[0])) });
    },
    [client],
  );
}

/** For a change in another novel than the one that is open, or while none is. */
function useRefreshOfOthers() {
  const client = useQueryClient();
  return useCallback(
    (changed: 'lore' | 'notes') =>
      readAgain(client, {
        type: 'inactive',
        predicate: ({ queryKey }) => longLists[changed].includes(String(queryKey[0])),
      }),
    [client],
  );
}

/** Lore that belongs to a series has no novel and may show in any. */
export function LoreChangeRefresher() {
  const novelId = useOpenNovelId();
  const refresh = useRefresh();
  const refreshOthers = useRefreshOfOthers();
  useEffect(
    () =>
      bridge.loreEvents?.onChange(({ novelId: changedId, entity }) => {
        const isShown = novelId && (!changedId || changedId === novelId);
        if (isShown) afterNews(refresh(entity === 'lore_match' ? 'mentions' : 'lore'));
        else if (entity !== 'lore_match') refreshOthers('lore');
      }),
    [novelId, refresh, refreshOthers],
  );
  return null;
}

export function NoteChangeRefresher() {
  const novelId = useOpenNovelId();
  const refresh = useRefresh();
  const refreshOthers = useRefreshOfOthers();
  useEffect(
    () =>
      bridge.noteEvents?.onChange((change) => {
        if (change.novelId === novelId) afterNews(refresh('notes'));
        else refreshOthers('notes');
      }),
    [novelId, refresh, refreshOthers],
  );
  return null;
}

/** On every page: a prompt that changes in one window is the same in all of them. */
export function PromptChangeRefresher() {
  const client = useQueryClient();
  useEffect(
    () => bridge.prompts?.onChange(() => afterNews(readAgain(client, { queryKey: ['prompts'] }))),
    [client],
  );
  return null;
}

const burstPause = 150;

/** Chat tools change the structure in bursts: one refresh follows the last change. */
export function NovelStructureRefresher() {
  const novelId = useOpenNovelId();
  const refresh = useRefresh();
  const client = useQueryClient();
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let begin = () => {};
    const refreshNow = () => {
      timer = undefined;
      begin();
    };
    const unsubscribe = bridge.novelStructureEvents?.onChange((change) => {
      if (change.novelId !== novelId) {
        readAgain(client, { predicate: (query) => showsStructureOf(change.novelId, query) });
        return;
      }
      if (!timer)
        afterNews(new Promise<void>((resolve) => (begin = resolve)).then(() => refresh('structure')));
      clearTimeout(timer);
      timer = setTimeout(refreshNow, burstPause);
    });
    return () => {
      unsubscribe?.();
      if (!timer) return;
      // The writer leaves the novel, and may be back at once.
      clearTimeout(timer);
      refreshNow();
    };
  }, [novelId, refresh, client]);
  return null;
}

function showsStructureOf(novelId: string, { queryKey }: Query): boolean {
  const [resource, operation, params] = queryKey as [
    string,
    string,
    { id?: string; filter?: { novelId?: string } }?,
  ];
  if (resource === 'acts' && operation === 'getList') return params?.filter?.novelId === novelId;
  return resource === 'novels' && operation === 'getOne' && params?.id === novelId;
}
