/*
 * Draws the grip at the right edge of the sidebar and passes the mouse press on; the drag itself
 * is handled by the caller.
 */
import { Box, type Theme } from '@mui/material';
import type { MouseEventHandler } from 'react';

export function SidebarResizeHandle({ onMouseDown }: { onMouseDown: MouseEventHandler }) {
  return <Box aria-hidden onMouseDown={onMouseDown} sx={handle} />;
}

/**
 * The toolbar height may be a number or a text such as `56px`, and both give 56. Anything
 * unreadable becomes 64.
 */
const handle = (theme: Theme) => ({
  position: 'absolute',
  top: 8,
  right: 0,
  width: 8,
  height: Number.parseInt(String(theme.mixins.toolbar.minHeight), 10) || 64,
  zIndex: theme.zIndex.drawer + 1,
  display: 'grid',
  placeItems: 'center',
  cursor: 'col-resize',
  '&::after': {
    content: '""',
    width: 4,
    height: 30,
    borderRadius: 4,
    backgroundColor: theme.palette.action.disabled,
    transition: 'background-color 0.2s',
  },
  '&:hover::after': { backgroundColor: theme.palette.divider },
});
