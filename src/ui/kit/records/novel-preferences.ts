import { type QueryClient, queryOptions, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback } from 'react';
import type { NovelPreferences, NovelPreferencesInput } from '#shared/records/preferences';
import { bridge } from '../bridge';
import { change, shownOf, useChanges } from './pending-changes';

/** The changed preferences. Fields that are left out keep their stored values. */
type PreferencesChange = Omit<NovelPreferencesInput, 'novelId'>;
type Change = PreferencesChange | ((current: NovelPreferences | null) => PreferencesChange);

const name = 'novelPreferences';

export const preferencesQuery = (novelId: string | null | undefined) =>
  queryOptions({
    queryKey: [name, 'getOne', { id: novelId }],
    queryFn: async () => (await bridge.novelPreferences.get(novelId!)).data,
  });

export async function saveNovelPreferences(
  client: QueryClient,
  novelId: string,
  wanted: Change,
): Promise<void> {
  const { queryKey, queryFn } = preferencesQuery(novelId);
  const cached = client.getQueryData(queryKey);
  const read = cached === undefined ? await client.fetchQuery({ queryKey, queryFn }) : cached;
  const fields = wanted instanceof Function ? wanted(shownOf([name, novelId], read)) : wanted;
  // A novel without stored preferences gets the program's default.
  const show = (preferences: NovelPreferences | null) =>
    ({ rememberViewPosition: true, ...preferences, ...fields, novelId }) as NovelPreferences;
  await change(client, [name, novelId], show, () => bridge.novelPreferences.save({ ...fields, novelId }));
}

/**
 * The preferences of a novel, shared by all screens:
 *
 *     const { preferences, save } = useNovelPreferences(novelId);
 *     await save((current) => ({ formatSettings: { ...current?.formatSettings, textSize: 'lg' } }));
 */
export function useNovelPreferences(novelId: string | null | undefined) {
  const client = useQueryClient();
  const select = useChanges<NovelPreferences | null>(name, novelId);
  const query = useQuery({ ...preferencesQuery(novelId), enabled: Boolean(novelId), select });
  const save = useCallback(
    (wanted: Change) => saveNovelPreferences(client, novelId!, wanted),
    [client, novelId],
  );
  const { data: preferences = null, isLoading, error, refetch } = query;
  return { preferences, isLoading, error, refetch, save };
}
