import { queryOptions, useQuery } from '@tanstack/react-query';
import { useLayoutEffect, useMemo } from 'react';
import { useLocale } from 'react-admin';
import type { LoreEntryOutline } from '#shared/records/lore';
import { bridge } from '../kit/bridge';
import { useChanges } from '../kit/records/pending-changes';

/** The time for which the lore counts as current, in milliseconds. A change of the lore has it read again anyway. */
const staleTime = 30_000;

/** All entries of a novel without their long texts. */
export const loreQuery = (novelId: string | null | undefined) =>
  queryOptions({
    queryKey: ['loreEntries', 'getOutline', { novelId }],
    queryFn: async () => (await bridge.loreEntries.getOutline(novelId!)).data,
    staleTime,
  });

export function useLoreOfNovel(novelId: string | null | undefined) {
  const select = useChanges<LoreEntryOutline[]>('loreEntries');
  return useQuery({ ...loreQuery(novelId), enabled: Boolean(novelId), select });
}

const noEntries: readonly LoreEntryOutline[] = [];
const namesIn = (entries: readonly LoreEntryOutline[]) =>
  JSON.stringify(
    entries.map(({ id, name, aliases, aiVisibility, state }) => [id, name, aliases, aiVisibility, state]),
  );

/**
 * The entries for highlighting names in texts. If two share a name, the first one counts. A new list has every text
 * searched again, so this one stays the same array until a name changes. Other changes are written into it.
 */
export function useMarkedLore(novelId: string | null | undefined): readonly LoreEntryOutline[] {
  const { data = noEntries } = useLoreOfNovel(novelId);
  const names = useMemo(() => namesIn(data), [data]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the names ask for another list
  const marked = useMemo(() => [...data], [names]);
  useLayoutEffect(() => {
    marked.splice(0, marked.length, ...data);
  }, [marked, data]);
  return marked;
}

export function useLoreByName(novelId: string | null | undefined): LoreEntryOutline[] | undefined {
  const { data } = useLoreOfNovel(novelId);
  const locale = useLocale();
  return useMemo(() => {
    const { compare } = new Intl.Collator(locale);
    return data?.toSorted((one, other) => compare(one.name ?? '', other.name ?? ''));
  }, [data, locale]);
}
