import { Box, Typography } from '@mui/material';
import { visuallyHidden } from '@mui/utils';
import { useRef, useState } from 'react';
import { useTexts } from '../i18n/use-texts';
import { leaveCard } from '../novel/CardBesideSidebar';
import { LoreEntryDetail } from './LoreEntryDetail';
import { LoreSidebarList } from './LoreSidebarList';

/** The lore on a page of its own. */
export function LorePage() {
  const translate = useTexts();
  const [entryId, setEntryId] = useState<string | null>(null);
  const list = useRef<HTMLDivElement>(null);
  const close = () => setEntryId(null);
  return (
    <Box
      sx={{
        containerType: 'inline-size',
        boxSizing: 'border-box',
        height: '100vh',
        pt: 'var(--tamber-appbar-height, 70px)',
      }}
    >
      <Typography component="h1" sx={visuallyHidden}>
        {translate('system.novelSidebar.lore')}
      </Typography>
      <Box sx={{ display: 'flex', gap: 2, height: '100%', [oneColumn]: { flexDirection: 'column' } }}>
        <Box ref={list} sx={{ ...scrolled, flex: '1 1 33%', minWidth: 260, p: 2 }}>
          <LoreSidebarList activeEntryId={entryId} onSelectEntry={setEntryId} />
        </Box>
        <Box sx={{ ...scrolled, flex: '2 1 67%', minWidth: 0 }}>
          {entryId ? (
            <LoreEntryDetail
              activeEntryId={entryId}
              onClose={() => leaveCard(close, list.current)}
              onDeleted={close}
            />
          ) : (
            <NothingChosen />
          )}
        </Box>
      </Box>
    </Box>
  );
}

/** Reserves room for the scroll bar, so that the content does not move when it becomes taller than the window. */
const scrolled = { overflowY: 'auto', scrollbarGutter: 'stable' };
/** A narrow page shows the list above the entry, because side by side there would be no room to write. */
const oneColumn = '@container (max-width: 600px)';

function NothingChosen() {
  const text = useTexts('lore.loreView');
  return (
    <Box sx={{ textAlign: 'center', pt: '20vh', px: 2 }}>
      <Typography variant="h6" component="p">
        {text('selectEntry')}
      </Typography>
      <Typography color="text.secondary">{text('createEntry')}</Typography>
    </Box>
  );
}
