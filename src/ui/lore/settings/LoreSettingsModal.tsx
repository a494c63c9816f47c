/*
 * Shows the lore settings in a dialog with one tab for the categories and one for the custom
 * details. The dialog has no state for being open: it is open as long as the parent renders it,
 * and closing it just calls onClose.
 */
import Close from '@mui/icons-material/Close';
import { Box, Dialog, DialogTitle, IconButton, Tab, Tabs } from '@mui/material';
import { useState } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { CategoriesTab } from './CategoriesTab';
import { CustomDetailsTab } from './CustomDetailsTab';

/**
 * The names are also parts of text keys and element ids. A further name would need its own branch
 * below, where everything but categories shows the custom details.
 */
const tabs = ['categories', 'customDetails'] as const;
export type LoreSettingsTab = (typeof tabs)[number];

interface LoreSettingsModalProps {
  onClose: () => void;
  initialTab: LoreSettingsTab;
  initialDetailId?: string;
}

/** The settings of the lore. */
export function LoreSettingsModal({ onClose, initialTab, initialDetailId }: LoreSettingsModalProps) {
  const text = useTexts('lore.settingsModal');
  // The prop counts for the first render only. A later change of it does not switch the tab.
  const [tab, setTab] = useState(initialTab);
  // Only the panel of the current tab is mounted. Leaving the custom details therefore drops their
  // search and choice, and coming back starts again from initialDetailId.
  return (
    <Dialog
      open
      onClose={onClose}
      maxWidth="md"
      fullWidth
      aria-labelledby="lore-settings-title"
      slotProps={{ paper: { sx: { height: '85vh', maxHeight: 900 } } }}
    >
      <DialogTitle id="lore-settings-title" sx={{ display: 'flex', alignItems: 'center', pb: 0 }}>
        {text('title')}
        <IconButton aria-label={text('closeAriaLabel')} onClick={onClose} sx={{ ml: 'auto' }}>
          <Close />
        </IconButton>
      </DialogTitle>
      <Tabs value={tab} onChange={(_, next) => setTab(next)} sx={{ px: 3, flexShrink: 0 }}>
        {tabs.map((name) => (
          <Tab
            key={name}
            value={name}
            id={`lore-settings-tab-${name}`}
            aria-controls={`lore-settings-tabpanel-${name}`}
            label={text(`tabs.${name}`)}
          />
        ))}
      </Tabs>
      <Box
        role="tabpanel"
        id={`lore-settings-tabpanel-${tab}`}
        aria-labelledby={`lore-settings-tab-${tab}`}
        sx={{ flexGrow: 1, minHeight: 0, display: 'flex' }}
      >
        {tab === 'categories' ? <CategoriesTab /> : <CustomDetailsTab initialDetailId={initialDetailId} />}
      </Box>
    </Dialog>
  );
}
