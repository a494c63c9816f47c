/*
 * Calls `children` only when the open novel has a structure. Before that it shows a loading sign,
 * a failure notice or a notice that the novel was not found, checked in that order.
 */
import { Box } from '@mui/material';
import type { ReactNode } from 'react';
import { Loading } from 'react-admin';
import { useScrollToTop } from '../kit/frame/scroll-to-top';
import { LoadFailure, NovelNotFound } from '../kit/notices/Notices';
import { useNovelEditor } from '../novel/NovelEditorProvider';
import type { NovelStructure } from '../novel/novel-structure';

/** A page about the revisions of the open novel. */
export function RevisionsPage({ children }: { children: (novel: NovelStructure) => ReactNode }) {
  useScrollToTop();
  const { novelStructure, isLoading, error } = useNovelEditor();
  if (isLoading) return <Loading />;
  if (error) return <LoadFailure text="novels.manuscript.novelEdit.failedToLoadStructure" error={error} />;
  if (!novelStructure) return <NovelNotFound />;
  // The key mounts the content anew when another novel opens, so no state inside carries over from
  // the previous one.
  return (
    <Box
      key={novelStructure.id}
      sx={{
        pt: 'calc(var(--tamber-appbar-height, 70px) + 24px)',
        pb: 6,
        // A title may be one long word.
        '& :is(h1, h2, h3, h4, p)': { overflowWrap: 'anywhere' },
      }}
    >
      {children(novelStructure)}
    </Box>
  );
}
