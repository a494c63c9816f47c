import { AppBar, Box, type SxProps, type Theme, Toolbar } from '@mui/material';
import type { MouseEvent, ReactNode } from 'react';
import { bridge } from '../bridge';
import { keepFocus } from './keep-focus';

type Styles = SxProps<Theme>;
const listOf = (styles: Styles | undefined) => (Array.isArray(styles) ? styles : [styles]);

export interface WindowTitleBarProps {
  left?: ReactNode;
  center?: ReactNode;
  right?: ReactNode;
  appBarSx?: Styles;
  toolbarSx?: Styles;
  /** The writer can move the window by the middle of the bar too. */
  centerDragRegion?: boolean;
}

const drag = { WebkitAppRegion: 'drag' } as const;
export const noDrag = { WebkitAppRegion: 'no-drag' } as const;
/** Room for words beside the buttons. */
export const inWideBar = '@container (min-width: 960px)';
/** Beside an open sidebar in a narrow window every pixel counts. */
export const inTightBar = '@container (max-width: 480px)';

const barSx = (theme: Theme) => ({
  ...drag,
  zIndex: theme.zIndex.drawer + 1,
  color: 'text.primary',
  backgroundImage: 'none',
  // What scrolls below it would shine through as a smear.
  backgroundColor: theme.palette.background.default,
});

/** The strip at the top of a window: its handle, and the place of the page's controls. */
export function WindowTitleBar(props: WindowTitleBarProps) {
  const { left, center, right, appBarSx, toolbarSx, centerDragRegion = false } = props;
  return (
    <AppBar
      elevation={0}
      data-note-dialog-safe
      onMouseDown={keepFocus}
      onDoubleClick={toggleMaximize}
      sx={[barSx, ...listOf(appBarSx)] as Styles}
    >
      <Toolbar
        disableGutters
        sx={
          [
            {
              position: 'relative',
              // What stands in the bar looks at the bar's width, not at the window's.
              containerType: 'inline-size',
              width: '100%',
              maxWidth: 1420,
              mx: 'auto',
              px: 2,
              gap: 1.5,
              minHeight: 56,
            },
            ...listOf(toolbarSx),
          ] as Styles
        }
      >
        <Box sx={{ ...drag, position: 'absolute', inset: 0, pointerEvents: 'none' }} />
        <Box sx={{ ...slot, ...noDrag }}>{left}</Box>
        <Box sx={{ ...slot, ...(centerDragRegion ? drag : noDrag), flexGrow: 1, justifyContent: 'center' }}>
          {center}
        </Box>
        <Box sx={{ ...slot, ...noDrag, flexShrink: 0, justifyContent: 'flex-end' }}>{right}</Box>
      </Toolbar>
    </AppBar>
  );
}

const slot = {
  position: 'relative',
  display: 'flex',
  alignItems: 'center',
  minWidth: 0,
  [inTightBar]: { mx: '-4px' },
} as const;

const controls = '[data-window-chrome-skip], button, [role=link], input, textarea, select';

/** Only the bar itself: what it has opened floats over the page, and yet its events pass through here. */
function toggleMaximize({ target, currentTarget }: MouseEvent) {
  if (!(target instanceof Element) || !currentTarget.contains(target) || target.closest(controls)) return;
  bridge.windowControls?.toggleMaximize();
}
