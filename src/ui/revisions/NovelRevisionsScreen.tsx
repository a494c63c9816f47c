/*
 * Shows a heading with a save button above a table of the novel's revisions. `RevisionTable`
 * settles the error, loading and empty states, and `Rows` then draws the entries in growing
 * portions and gives them one shared statistics object. Older revisions are requested only by a
 * click, and the button for that exists only while `showOlder` is there.
 */
import Save from '@mui/icons-material/BookmarkAddOutlined';
import { Alert, Box, Button, Paper, Typography } from '@mui/material';
import { useState } from 'react';
import type { RevisionEntry } from '#shared/records/revisions';
import { useTexts } from '../i18n/use-texts';
import { messageOf } from '../kit/errors';
import { focusAfterDeletion } from '../kit/keys/focus-after-deletion';
import { useGrowingList } from '../kit/lists/growing-list';
import { LoadingIndicator } from '../kit/lists/LoadingIndicator';
import type { NovelStructure } from '../novel/novel-structure';
import { ComparedTexts } from './compared-texts';
import { useRevisionHistory } from './history';
import { RevisionRow } from './RevisionRow';
import { RevisionsPage } from './RevisionsPage';
import { RevisionStatistics } from './revision-stats';
import { SaveRevisionButton } from './SaveRevisionButton';

/** The list of the novel's revisions, each with its differences from the current draft. */
export const NovelRevisionsScreen = () => (
  <RevisionsPage>
    {(novel) => (
      <>
        <Heading novel={novel} />
        <RevisionTable novel={novel} />
      </>
    )}
  </RevisionsPage>
);

function Heading({ novel }: { novel: NovelStructure }) {
  const text = useTexts('novels.revisions');
  // This key lies outside `novels.revisions`, so it needs a second translator without that prefix.
  // An empty title falls back to this text as well as a missing one.
  const untitled = useTexts()('novels.diffMock.untitledNovel');
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'flex-end', gap: 2, mb: 3 }}>
      <Box sx={{ flexGrow: 1 }}>
        <Typography variant="h5" component="h1" sx={{ fontWeight: 600 }}>
          {text('title')}
        </Typography>
        <Typography color="text.secondary">{text('subtitle', { title: novel.title || untitled })}</Typography>
        <Typography variant="body2" color="text.secondary">
          {text('whatIsCounted')}
        </Typography>
      </Box>
      <SaveRevisionButton
        novelId={novel.id}
        texts="revisions.actions.save"
        label={text('actions.saveRevision')}
        variant="contained"
        startIcon={<Save />}
      />
    </Box>
  );
}

function RevisionTable({ novel }: { novel: NovelStructure }) {
  const translate = useTexts();
  const { history, error, showOlder } = useRevisionHistory(novel.id);
  // Comes before the other checks, so an error also replaces rows that were already on the screen.
  if (error) return <Alert severity="error">{messageOf(error)}</Alert>;
  // A missing history means that it is still loading, whereas an empty array means that there are
  // no revisions.
  if (!history) {
    return (
      <Box role="status" sx={{ textAlign: 'center' }}>
        <LoadingIndicator />
        {translate('novels.revisions.loading')}
      </Box>
    );
  }
  // From here on the history has at least one entry, which `history.at(-1)!` below relies on.
  if (history.length === 0) return <Alert severity="info">{translate('novels.revisions.emptyState')}</Alert>;
  return (
    <>
      <Rows novel={novel} history={history} />
      {showOlder && <OlderButton key={history.at(-1)!.id} onClick={showOlder} />}
    </>
  );
}

/**
 * The parent keys this button by the id of the last revision in the list. When older ones are
 * appended, the key changes, so React removes this button and mounts a new one below the new rows.
 * The focus would be lost with the old button, so it has to be prepared before `onClick` starts
 * the loading.
 */
function OlderButton({ onClick }: { onClick: () => void }) {
  const translate = useTexts();
  return (
    <Box sx={{ textAlign: 'center', mt: 2 }}>
      <Button
        onClick={({ currentTarget }) => {
          // After the button goes away, the Tab key leads to the first of the rows that it has loaded.
          focusAfterDeletion(currentTarget);
          onClick();
        }}
      >
        {translate('novels.revisions.actions.showOlder')}
      </Button>
    </Box>
  );
}

const ROWS_PER_FRAME = 12;

/**
 * Expects the newest revision first, because the row at index 0 is marked as the latest.
 */
function Rows({ novel, history }: { novel: NovelStructure; history: RevisionEntry[] }) {
  const text = useTexts('novels.revisions');
  const shownEntries = useGrowingList(history, ROWS_PER_FRAME);
  // The initializer runs once per mount, so the rows keep the same statistics object across
  // renders. A plain `new` in the body would make another one each time the list grows.
  const [statistics] = useState(() => new RevisionStatistics(new ComparedTexts()));
  return (
    <Paper variant="outlined" sx={{ containerType: 'inline-size', overflow: 'hidden' }}>
      <Box component="table" aria-label={text('title')} sx={tableSx}>
        <thead>
          <tr>
            <th>{text('columns.revision')}</th>
            <th>{text('columns.details')}</th>
            <th>{text('columns.actions')}</th>
          </tr>
        </thead>
        <tbody>
          {shownEntries.map((entry, index) => (
            <RevisionRow
              key={entry.id}
              entry={entry}
              novel={novel}
              statistics={statistics}
              isLatest={index === 0}
            />
          ))}
        </tbody>
      </Box>
    </Paper>
  );
}

/**
 * The selectors name plain tags, so they also style the markup inside `RevisionRow`, which has to
 * keep to these tags. The `dl` fits as many columns of at least 155px as it can: 500px with gaps
 * of 12px gives three, as 3 × 155 + 2 × 12 = 489. Up to 680px, cells become stacked blocks.
 * `td:last-child` is repeated there because the more specific rule above would otherwise keep its
 * width of 230 and its alignment.
 */
const tableSx = {
  typography: 'body2',
  width: '100%',
  // Automatic column widths would make the browser measure all rows again for each number that is loaded.
  tableLayout: 'fixed',
  borderCollapse: 'collapse',
  '& th': { p: 2, textAlign: 'start' },
  '& td': { p: 2, verticalAlign: 'top', borderTop: 1, borderColor: 'divider' },
  '& th:first-of-type': { width: '22%' },
  '& th:last-child, & td:last-child': { width: 230, textAlign: 'end', whiteSpace: 'nowrap' },
  '& tr[aria-current]': { boxShadow: 'inset 3px 0 currentColor' },
  '& .MuiChip-outlinedInfo': { color: 'text.primary' },
  '& strong': { fontWeight: 600, overflowWrap: 'anywhere' },
  '& small': { display: 'block', typography: 'caption', color: 'text.secondary' },
  '& dl': {
    display: 'grid',
    gridTemplateColumns: 'repeat(auto-fill, minmax(155px, 1fr))',
    gap: 1.5,
    m: 0,
  },
  '& dl > :last-child': { gridColumn: 'span 2' },
  '& dt': { typography: 'caption', color: 'text.secondary' },
  '& dd': { m: 0 },
  '@container (max-width: 680px)': {
    '& thead': { display: 'none' },
    '& tr': { display: 'block', py: 1, borderTop: 1, borderColor: 'divider' },
    '& td, & td:last-child': { display: 'block', width: 'auto', border: 0, py: 1, textAlign: 'start' },
  },
};
