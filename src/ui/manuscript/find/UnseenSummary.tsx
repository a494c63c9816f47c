import { type RefObject, useLayoutEffect } from 'react';
import { findTextOccurrences } from '#shared/text-occurrences';
import { useOptionalNovelSearch } from './NovelSearchProvider';

interface UnseenSummaryProps {
  sceneId: string;
  summary: string;
  /** The scene on the page. */
  place: RefObject<HTMLElement | null>;
}

/** Stands for a summary that is too far away to be drawn, so that find knows it. */
export function UnseenSummary({ sceneId, summary, place }: UnseenSummaryProps) {
  const search = useOptionalNovelSearch();
  useLayoutEffect(
    () =>
      search?.register({
        sceneId,
        kind: 'summary',
        find: (options) => findTextOccurrences(summary, options),
        rectAt() {
          const { top = 0 } = place.current?.getBoundingClientRect() ?? {};
          return { top, bottom: top };
        },
        // Once it has come into view another text stands for it.
        enter: () => place.current?.scrollIntoView(),
      }),
    [search, sceneId, summary, place],
  );
  return null;
}
