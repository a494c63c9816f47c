import { type QueryClient, queryOptions, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback } from 'react';
import type { NovelPreferences, NovelPreferencesInput } from '#shared/records/preferences';
import { bridge } from '../bridge';

/** What changes; members left out keep their stored values. */
export type PreferencesChange = Omit<NovelPreferencesInput, 'novelId'>;
type Change = PreferencesChange | ((current: NovelPreferences | null) => PreferencesChange);

const queryKey = (novelId: string | null | undefined) => ['novelPreferences', 'getOne', { id: novelId }];

async function read(novelId: string): Promise<NovelPreferences | null> {
  return (await bridge.novelPreferences.get(novelId)).data;
}

interface Waiting {
  novelId: string;
  change: Change;
}

/** On their way to the program. What a writer has chosen is shown at once. */
const unsaved = new Set<Waiting>();

const changesOf = (change: Change, current: NovelPreferences | null) =>
  change instanceof Function ? change(current) : change;

const asChosen = (current: NovelPreferences | null, { novelId, change }: Waiting) =>
  ({ rememberViewPosition: true, ...current, ...changesOf(change, current), novelId }) as NovelPreferences;

const withUnsaved = (novelId: string, stored: NovelPreferences | null) =>
  [...unsaved].filter((waiting) => waiting.novelId === novelId).reduce(asChosen, stored);

export const preferencesQuery = (novelId: string | null | undefined) =>
  queryOptions({
    queryKey: queryKey(novelId),
    queryFn: async () => withUnsaved(novelId!, await read(novelId!)),
  });

let lastSave: Promise<unknown> = Promise.resolve();

export const arePreferencesUnsaved = () => unsaved.size > 0;

/** Ends when nothing is on its way any more. */
export const preferencesSaved = () => lastSave;

/**
 * Reads the newest preferences, lets `change` build on them, and saves. One save follows the other, so that two
 * screens changing members of the same settings never undo each other's work.
 */
export function saveNovelPreferences(
  client: QueryClient,
  novelId: string,
  change: Change,
): Promise<NovelPreferences> {
  const waiting = { novelId, change };
  const shown = client.getQueryData<NovelPreferences | null>(queryKey(novelId));
  unsaved.add(waiting);
  if (shown !== undefined) client.setQueryData(queryKey(novelId), asChosen(shown, waiting));
  const save = lastSave.then(async () => {
    try {
      const changes = change instanceof Function ? change(await read(novelId)) : change;
      const { data } = await bridge.novelPreferences.save({ ...changes, novelId });
      unsaved.delete(waiting);
      client.setQueryData(queryKey(novelId), withUnsaved(novelId, data));
      return data;
    } catch (error) {
      unsaved.delete(waiting);
      // The page shows a choice that is not kept.
      void client.invalidateQueries({ queryKey: queryKey(novelId) });
      throw error;
    }
  });
  lastSave = save.catch(() => undefined);
  return save;
}

/**
 * A novel's preferences, the same for every screen that reads them:
 *
 *     const { preferences, save } = useNovelPreferences(novelId);
 *     await save((current) => ({ formatSettings: { ...current?.formatSettings, textSize: 'lg' } }));
 */
export function useNovelPreferences(novelId: string | null | undefined) {
  const client = useQueryClient();
  const query = useQuery({ ...preferencesQuery(novelId), enabled: Boolean(novelId) });
  const save = useCallback(
    (change: Change) => saveNovelPreferences(client, novelId!, change),
    [client, novelId],
  );
  const { data: preferences = null, isLoading, error, refetch } = query;
  return { preferences, isLoading, error, refetch, save };
}
