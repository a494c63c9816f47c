import { Box, CircularProgress } from '@mui/material';
import { keyframes } from '@mui/material/styles';
import { useState } from 'react';
import { ListBase, useTranslate } from 'react-admin';
import { PageHeading } from '../PageHeading';
import { NovelListEmptyState } from './NovelListEmptyState';
import { NovelListToolbar, type NovelView } from './NovelListToolbar';
import { NovelGridView, NovelListView } from './NovelViews';

export const novelListDefaultSort = { field: 'updatedAt', order: 'DESC' } as const;

/** The page on which the program opens: the writer's shelf. */
export function NovelList() {
  const translate = useTranslate();
  const [view, setView] = useState<NovelView>('grid');
  return (
    <>
      <PageHeading
        title={translate('novels.list.title')}
        description={translate('novels.list.description')}
      />
      <ListBase
        resource="novels"
        sort={novelListDefaultSort}
        loading={<ShelfIsComing />}
        empty={<NovelListEmptyState />}
      >
        <NovelListToolbar view={view} onViewChange={setView} />
        {view === 'grid' ? <NovelGridView /> : <NovelListView />}
      </ListBase>
    </>
  );
}

/** Shows only when there is something to wait for. A transition would have the page laid out twice. */
const ShelfIsComing = () => (
  <Box sx={{ display: 'flex', justifyContent: 'center', py: 8, animation: `${appear} 0s 400ms both` }}>
    <CircularProgress />
  </Box>
);

const appear = keyframes({ from: { visibility: 'hidden' } });
