import { type QueryClient, queryOptions, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback } from 'react';
import type { NovelPreferences, NovelPreferencesInput } from '#shared/records/preferences';
import { bridge } from '../bridge';

/** The changed preferences. Fields that are left out keep their stored values. */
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

/** The changes that are still being saved. The page shows them already. */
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

/** Resolves when all changes have been saved. */
export const preferencesSaved = () => lastSave;

/**
 * Reads the current preferences, applies `change` and saves the result. Saves run one after another, so that two
 * screens that change different fields do not overwrite each other.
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
      // The page still shows the choice that could not be saved.
      void client.invalidateQueries({ queryKey: queryKey(novelId) });
      throw error;
    }
  });
  lastSave = save.catch(() => undefined);
  return save;
}

/**
 * The preferences of a novel, shared by all screens:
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
