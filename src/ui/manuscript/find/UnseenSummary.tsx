import { type RefObject, useLayoutEffect } from 'react';
import { findTextOccurrences } from '#shared/text-occurrences';
import { useOptionalNovelSearch } from './NovelSearchProvider';

interface UnseenSummaryProps {
  sceneId: string;
  summary: string;
  /** The scene on the page. */
  container: RefObject<HTMLElement | null>;
}

/** Adds a summary to the search that is too far from the screen to be rendered. */
export function UnseenSummary({ sceneId, summary, container }: UnseenSummaryProps) {
  const search = useOptionalNovelSearch();
  useLayoutEffect(
    () =>
      search?.register({
        sceneId,
        kind: 'summary',
        find: (options) => findTextOccurrences(summary, options),
        rectAt() {
          const { top = 0 } = container.current?.getBoundingClientRect() ?? {};
          return { top, bottom: top };
        },
        // In view, the summary is rendered and its own field replaces this entry.
        enter: () => container.current?.scrollIntoView(),
      }),
    [search, sceneId, summary, container],
  );
  return null;
}
