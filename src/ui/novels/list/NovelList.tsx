import { Box, CircularProgress } from '@mui/material';
import { keyframes } from '@mui/material/styles';
import { useState } from 'react';
import { ListBase } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { PageHeading } from '../PageHeading';
import { NovelListEmptyState } from './NovelListEmptyState';
import { NovelListToolbar, type NovelView } from './NovelListToolbar';
import { NovelGridView, NovelListView } from './NovelViews';

export const novelListDefaultSort = { field: 'updatedAt', order: 'DESC' } as const;

/** The list of all novels, which is the first page of the program. */
export function NovelList() {
  const text = useTexts('novels.list');
  const [view, setView] = useState<NovelView>('grid');
  return (
    <>
      <PageHeading title={text('title')} description={text('description')} />
      <ListBase
        resource="novels"
        sort={novelListDefaultSort}
        loading={<DelayedLoadingIndicator />}
        empty={<NovelListEmptyState />}
      >
        <NovelListToolbar view={view} onViewChange={setView} />
        {view === 'grid' ? <NovelGridView /> : <NovelListView />}
      </ListBase>
    </>
  );
}

/** Appears only after a delay. A CSS transition would have the browser lay out the page twice, hence the animation. */
const DelayedLoadingIndicator = () => (
  <Box sx={{ display: 'flex', justifyContent: 'center', py: 8, animation: `${appear} 0s 400ms both` }}>
    <CircularProgress />
  </Box>
);

const appear = keyframes({ from: { visibility: 'hidden' } });
