import { AppBar, Box, type SxProps, type Theme, Toolbar } from '@mui/material';
import type { MouseEvent, ReactNode } from 'react';
import { bridge } from '../bridge';

type Styles = SxProps<Theme>;
const listOf = (styles: Styles | undefined) => (Array.isArray(styles) ? styles : [styles]);

interface WindowTitleBarProps {
  left?: ReactNode;
  center?: ReactNode;
  right?: ReactNode;
  appBarSx?: Styles;
  toolbarSx?: Styles;
  /** Whether dragging the middle of the bar moves the window. */
  centerDragRegion?: boolean;
}

const drag = { WebkitAppRegion: 'drag' } as const;
export const noDrag = { WebkitAppRegion: 'no-drag' } as const;
/** The width from which buttons have text. */
export const inWideBar = '@container (min-width: 960px)';
/** The width below which gaps shrink, as beside an open sidebar in a narrow window. */
export const inTightBar = '@container (max-width: 480px)';

const barSx = (theme: Theme) => ({
  ...drag,
  zIndex: theme.zIndex.drawer + 1,
  color: 'text.primary',
  backgroundImage: 'none',
  // The page scrolls below the bar and would shine through.
  backgroundColor: theme.palette.background.default,
});

/** The bar at the top of a window. It moves the window when dragged, and holds the controls of the page. */
export function WindowTitleBar(props: WindowTitleBarProps) {
  const { left, center, right, appBarSx, toolbarSx, centerDragRegion = false } = props;
  return (
    <AppBar
      elevation={0}
      // A click on the bar does not close an open note.
      data-note-dialog-safe
      onDoubleClick={toggleMaximize}
      sx={[barSx, ...listOf(appBarSx)] as Styles}
    >
      <Toolbar
        disableGutters
        sx={
          [
            {
              position: 'relative',
              // The controls adapt to the width of the bar, not of the window.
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

/** Maximises the window on a double click on the bar. React also sends the events of menus that the bar has opened. */
function toggleMaximize({ target, currentTarget }: MouseEvent) {
  if (!(target instanceof Element) || !currentTarget.contains(target) || target.closest(controls)) return;
  bridge.windowControls.toggleMaximize();
}
