import { queryOptions, useQuery } from '@tanstack/react-query';
import { useLayoutEffect, useMemo } from 'react';
import { useLocale } from 'react-admin';
import type { LoreEntryOutline } from '#shared/records/lore';
import { bridge } from '../kit/bridge';
import { useChanges } from '../kit/records/pending-changes';

/** One reading serves all scenes that come near. A change of the lore makes every page read it again. */
const staleTime = 30_000;

/** All entries that the novel can use, in the order in which their names count. The long texts stay with the program. */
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

const nobody: readonly LoreEntryOutline[] = [];
const namesIn = (entries: readonly LoreEntryOutline[]) =>
  JSON.stringify(
    entries.map(({ id, name, aliases, aiVisibility, state }) => [id, name, aliases, aiVisibility, state]),
  );

/**
 * The same for the marks in texts. Every text is searched again for another list, so this one stays the same object,
 * with what is new in it, until somebody is called otherwise.
 */
export function useMarkedLore(novelId: string | null | undefined): readonly LoreEntryOutline[] {
  const { data = nobody } = useLoreOfNovel(novelId);
  const names = useMemo(() => namesIn(data), [data]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the names ask for another list
  const marked = useMemo(() => [...data], [names]);
  useLayoutEffect(() => {
    marked.splice(0, marked.length, ...data);
  }, [marked, data]);
  return marked;
}

/** The same as a writer looks for them. */
export function useLoreByName(novelId: string | null | undefined): LoreEntryOutline[] | undefined {
  const { data } = useLoreOfNovel(novelId);
  const locale = useLocale();
  return useMemo(() => {
    const { compare } = new Intl.Collator(locale);
    return data?.toSorted((one, other) => compare(one.name ?? '', other.name ?? ''));
  }, [data, locale]);
}
