/*
 * Puts the state indicators, the caller's own buttons, the theme button, the support menu and the
 * window buttons in a row. One state value names the open dialog, so the two dialogs are never
 * open together. The indicator, the support menu and a page event all open the providers through
 * the same handler.
 */
import { Box, type Theme, useMediaQuery } from '@mui/material';
import { type ReactNode, useState } from 'react';
import { WindowControlButtons } from '../../kit/bars/WindowControlButtons';
import { inTightBar, inWideBar } from '../../kit/bars/WindowTitleBar';
import { part } from '../../kit/frame/lazy-parts';
import { usePageEvent } from '../../kit/window-events';
import { ProvidersDialog } from '../../models/providers-dialog';
import { PromptCollectionDialog } from '../../prompts/prompt-collection';
import { SavingIndicator } from './SavingIndicator';
import { SupportMenu } from './SupportMenu';
import { ThemeToggleButton } from './ThemeToggleButton';

/**
 * Comes from a dynamic import, so its place in the bar has a fixed width that does not depend on
 * it being there.
 */
const AppStateIndicator = part(() => import('../../jobs/AppStateIndicator'), 'AppStateIndicator');

/** The right end of both app bars, with the dialogs that its buttons open. */
export function BarEnd({ supportTooltip, children }: { supportTooltip: string; children?: ReactNode }) {
  // Below the `lg` breakpoint of the theme, the theme button is left out to save room.
  const isLarge = useMediaQuery((theme: Theme) => theme.breakpoints.up('lg'));
  // Null when both dialogs are closed. Opening one replaces the other's name, so no separate
  // closing step is needed.
  const [openDialog, setOpenDialog] = useState<'providers' | 'promptCollection' | null>(null);
  const openProviders = () => setOpenDialog('providers');
  const close = () => setOpenDialog(null);
  // Lets code that has no access to this component's callbacks open the dialog.
  usePageEvent('tamberlyn:open-llm-providers-dialog', openProviders);
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, [inTightBar]: { gap: '4px' } }}>
      <Box sx={indicatorPlace}>
        <AppStateIndicator onOpenProviders={openProviders} />
      </Box>
      <SavingIndicator />
      {children}
      {isLarge && <ThemeToggleButton />}
      <SupportMenu
        tooltip={supportTooltip}
        onOpenProviders={openProviders}
        onOpenPromptCollection={() => setOpenDialog('promptCollection')}
      />
      <WindowControlButtons />
      <ProvidersDialog open={openDialog === 'providers'} onClose={close} />
      <PromptCollectionDialog open={openDialog === 'promptCollection'} onClose={close} />
    </Box>
  );
}

/** The fixed width keeps the bar still when the text of the indicator changes. */
const indicatorPlace = {
  display: 'flex',
  justifyContent: 'flex-end',
  flexShrink: 0,
  width: 32,
  [inWideBar]: { width: 220 },
};
