import { Box, Card, CardActionArea, Typography } from '@mui/material';
import { type ReactNode, useEffect, useState } from 'react';
import { RecordContextProvider, useListContext, useLocaleState, useRecordContext } from 'react-admin';
import type { Novel } from '#shared/records/novels';
import { useTexts } from '../../i18n/use-texts';
import { returnToWriting } from '../../kit/keys/focus-new-field';
import { useLateNavigate } from '../../kit/saving/UnsavedChangesGuard';
import { coverOf } from '../covers';
import { cancelPrerender, prepareNovel, prerenderNovel } from '../open-path';

export function NovelGridView() {
  return (
    <Novels
      sx={{
        display: 'grid',
        gridTemplateColumns: 'repeat(auto-fill, 240px)',
        justifyContent: 'space-between',
        gap: 3,
      }}
    >
      <NovelGridCard />
    </Novels>
  );
}

export function NovelListView() {
  return (
    <Novels sx={{ display: 'flex', flexDirection: 'column', gap: 1.5 }}>
      <NovelListCard />
    </Novels>
  );
}

/** Renders `children` as the card of each novel. */
function Novels({ sx, children }: { sx: object; children: ReactNode }) {
  const text = useTexts('novels.list');
  const { data: novels = [], error } = useListContext<Novel>();
  if (error) return <Typography color="error">{text('couldNotLoad')}</Typography>;
  if (novels.length === 0) {
    return (
      <Typography color="text.secondary" sx={{ textAlign: 'center', py: 8 }}>
        {text('noNovelsFound')}
      </Typography>
    );
  }
  return (
    <Box sx={sx}>
      {novels.map((novel) => (
        <RecordContextProvider key={novel.id} value={novel}>
          {children}
        </RecordContextProvider>
      ))}
    </Box>
  );
}

function NovelGridCard() {
  const novel = useRecordContext<Novel>();
  const opening = useNovelOpening(novel);
  if (!novel) return null;
  return (
    <Card elevation={0} sx={{ width: 240, backgroundColor: 'transparent', overflow: 'visible' }}>
      <CardActionArea {...opening} sx={gridAction}>
        <Cover novel={novel} width={240} height={320} />
        <Box sx={{ py: 1.5 }}>
          <NovelTitle novel={novel} />
          <LastChange novel={novel} />
        </Box>
      </CardActionArea>
    </Card>
  );
}

/** The style of a card in the grid. Under the pointer, only the cover rises, and the card stays invisible. */
const gridAction = {
  borderRadius: 1.5,
  '& .MuiCardActionArea-focusHighlight': { display: 'none' },
  '& img': { transition: 'transform 160ms ease, box-shadow 160ms ease' },
  '&:hover img': { transform: 'translateY(-4px)', boxShadow: 8 },
  '@media (prefers-reduced-motion: reduce)': { '& img': { transition: 'none' } },
};

function NovelListCard() {
  const novel = useRecordContext<Novel>();
  const opening = useNovelOpening(novel);
  if (!novel) return null;
  return (
    <Card variant="outlined">
      <CardActionArea {...opening} sx={{ display: 'flex', justifyContent: 'flex-start', gap: 2, p: 1.5 }}>
        <Cover novel={novel} width={60} height={80} />
        <Box sx={{ minWidth: 0 }}>
          <NovelTitle novel={novel} />
          <LastChange novel={novel} />
        </Box>
      </CardActionArea>
    </Card>
  );
}

function Cover({ novel, width, height }: { novel: Novel; width: number; height: number }) {
  return (
    <Box
      component="img"
      src={coverOf(novel)}
      alt=""
      // The cover appears in the same frame as the title.
      decoding="sync"
      sx={{
        display: 'block',
        flexShrink: 0,
        width,
        height,
        objectFit: 'cover',
        borderRadius: 1,
        boxShadow: 2,
      }}
    />
  );
}

function NovelTitle({ novel }: { novel: Novel }) {
  return (
    <Typography sx={{ fontWeight: 700, lineHeight: 1.35, overflowWrap: 'anywhere' }}>
      {novel.title}
    </Typography>
  );
}

function LastChange({ novel }: { novel: Novel }) {
  const [locale] = useLocaleState();
  return (
    <Typography variant="body2" color="text.secondary">
      {formatLastChange(novel.updatedAt, locale)}
    </Typography>
  );
}

/** The weekday and time of the last change. Empty if the stored date is invalid. */
function formatLastChange(updatedAt: string, locale: string): string {
  try {
    const format = new Intl.DateTimeFormat(locale, { weekday: 'long', hour: 'numeric', minute: 'numeric' });
    return format.format(new Date(updatedAt));
  } catch {
    return '';
  }
}

/**
 * The properties of a card that opens its novel. The page is prerendered when the card gets the pointer or focus. If the
 * novel still takes a moment, the card fades, and keys that are pressed meanwhile wait for the manuscript.
 */
function useNovelOpening(novel: Novel | undefined) {
  const navigate = useLateNavigate();
  const [isOpening, setOpening] = useState(false);
  const opening = () => ({ novelId: novel!.id, fallbackViewPosition: novel!.viewPosition });
  const prerender = () => prerenderNovel(opening());
  const cancel = () => cancelPrerender(novel!.id);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a card shows the same novel until it goes away
  useEffect(() => cancel, []);
  return {
    onPointerEnter: prerender,
    onPointerLeave: cancel,
    onFocus: prerender,
    onBlur: cancel,
    onClick: () => {
      returnToWriting();
      setOpening(true);
      navigate(prepareNovel(opening())).finally(() => setOpening(false));
    },
    'aria-busy': isOpening,
    style: { opacity: isOpening ? 0.5 : 1, transition: 'opacity 300ms 200ms' },
  };
}
