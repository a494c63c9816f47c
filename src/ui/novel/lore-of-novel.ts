import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useLocale } from 'react-admin';
import type { LoreEntryOutline } from '#shared/records/lore';
import { bridge } from '../shell/bridge';

/** One reading serves all scenes that come near. A change of the lore makes every page read it again. */
const staleTime = 30_000;

/** All entries that the novel can use, in the order in which their names count. The long texts stay with the program. */
export const useLoreOfNovel = (novelId: string | null | undefined) =>
  useQuery({
    queryKey: ['loreEntries', 'getOutline', { novelId }],
    queryFn: async () => (await bridge.loreEntries.getOutline(novelId!)).data,
    enabled: Boolean(novelId),
    staleTime,
  });

/** The same as a writer looks for them. */
export function useLoreByName(novelId: string | null | undefined): LoreEntryOutline[] | undefined {
  const { data } = useLoreOfNovel(novelId);
  const locale = useLocale();
  return useMemo(() => {
    const { compare } = new Intl.Collator(locale);
    return data?.toSorted((one, other) => compare(one.name ?? '', other.name ?? ''));
  }, [data, locale]);
}
