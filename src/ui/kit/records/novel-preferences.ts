/*
 * Reads the preferences of a novel through one shared query and saves changes to them. A change is
 * shown over the stored values while it is being saved, and only the changed fields are sent. The
 * hook joins both for a component.
 */
import { type QueryClient, queryOptions, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback } from 'react';
import type { NovelPreferences, NovelPreferencesInput } from '#shared/records/preferences';
import { changeSpellcheckSettings } from '#shared/textcheck/settings';
import { bridge } from '../bridge';
import { change, useChanges } from './pending-changes';

/** The changed preferences. Fields that are left out keep their stored values. */
type Change = Omit<NovelPreferencesInput, 'novelId'>;

const name = 'novelPreferences';

export const preferencesQuery = (novelId: string | null | undefined) =>
  queryOptions({
    queryKey: [name, 'getOne', { id: novelId }],
    // The query must not run without a novel, so whoever passes a null id has to disable it.
    queryFn: async () => (await bridge.novelPreferences.get(novelId!)).data,
  });

export async function saveNovelPreferences(
  client: QueryClient,
  novelId: string,
  fields: Change,
): Promise<void> {
  // The spellcheck settings are taken out because they are combined with the stored ones, while
  // the other fields simply replace theirs.
  const { spellcheckSettings: changedChecks, ...others } = fields;
  const show = (preferences: NovelPreferences | null) => {
    const checks = preferences?.spellcheckSettings;
    // Later entries win: a stored `rememberViewPosition` replaces the default `true`, and a
    // changed one replaces both.
    return {
      // A novel without stored preferences gets the program's default.
      rememberViewPosition: true,
      ...preferences,
      ...others,
      spellcheckSettings: changedChecks ? changeSpellcheckSettings(checks, changedChecks) : checks,
      novelId,
    } as NovelPreferences;
  };
  await change(client, [name, novelId], show, () => bridge.novelPreferences.save({ ...fields, novelId }));
}

/**
 * The preferences of a novel, shared by all screens:
 *
 *     const { preferences, save } = useNovelPreferences(novelId);
 *     await save({ outlineSidebarOpen: false });
 */
export function useNovelPreferences(novelId: string | null | undefined) {
  const client = useQueryClient();
  const select = useChanges<NovelPreferences | null>(name, novelId);
  // `select` lays the pending changes over the answer.
  const query = useQuery({ ...preferencesQuery(novelId), enabled: Boolean(novelId), select });
  // The function stays the same until the client or the novel changes. It may only be called when
  // there is a novel.
  const save = useCallback(
    (fields: Change) => saveNovelPreferences(client, novelId!, fields),
    [client, novelId],
  );
  // `preferences` is null until an answer has come. Without a novel it stays null and `isLoading`
  // is false, since the query is disabled.
  const { data: preferences = null, isLoading, error, refetch } = query;
  return { preferences, isLoading, error, refetch, save };
}
