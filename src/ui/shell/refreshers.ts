import { type Query, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useRef } from 'react';
import { useMatch } from 'react-router';
import { bridge } from './bridge';

/** The novel that the page's location names, whatever the screen. */
export function useOpenNovelId(): string | null {
  const inMainWindow = useMatch('/novels/:novelId/*');
  const inChatWindow = useMatch('/chat-window/:novelId/:conversationId');
  return (inMainWindow ?? inChatWindow)?.params.novelId ?? null;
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
      client.invalidateQueries({ predicate: ({ queryKey }) => !kept.includes(String(queryKey[0])) });
    },
    [client],
  );
}

/** Lore that belongs to a series has no novel and may show in any. */
export function LoreChangeRefresher() {
  const novelId = useOpenNovelId();
  const refresh = useRefresh();
  useEffect(() => {
    if (!novelId) return;
    return bridge.loreEvents?.onChange((change) => {
      if (change.novelId && change.novelId !== novelId) return;
      refresh(change.entity === 'lore_match' ? 'mentions' : 'lore');
    });
  }, [novelId, refresh]);
  return null;
}

export function NoteChangeRefresher() {
  const novelId = useOpenNovelId();
  const refresh = useRefresh();
  useEffect(() => {
    if (!novelId) return;
    return bridge.noteEvents?.onChange((change) => {
      if (change.novelId === novelId) refresh('notes');
    });
  }, [novelId, refresh]);
  return null;
}

/** On every page: a prompt that changes in one window is the same in all of them. */
export function PromptChangeRefresher() {
  const client = useQueryClient();
  useEffect(
    () => bridge.prompts?.onChange(() => client.invalidateQueries({ queryKey: ['prompts'] })),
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
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => {
    const unsubscribe = bridge.novelStructureEvents?.onChange((change) => {
      if (change.novelId !== novelId) {
        client.invalidateQueries({ predicate: (query) => showsStructureOf(change.novelId, query) });
        return;
      }
      clearTimeout(timer.current);
      timer.current = setTimeout(() => refresh('structure'), burstPause);
    });
    return () => {
      unsubscribe?.();
      clearTimeout(timer.current);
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
