/*
 * Lays out a screen as a column at least as tall as the window, with the bar above a row of
 * optional sidebar and content. Bar, sidebar and content each have a separate error boundary, so
 * an error caught in one does not take the others with it.
 */
import { Box, type SxProps, type Theme } from '@mui/material';
import type { ComponentType, ReactNode } from 'react';
import { SkipNavigationButton } from 'react-admin';
import { texts } from '../i18n';
import { AppErrorBoundary } from '../kit/frame/AppErrorBoundary';

interface PageFrameProps {
  bar: ComponentType;
  sidebar?: ComponentType;
  /** The style of the column with the screen. */
  sx: SxProps<Theme>;
  children?: ReactNode;
}

/** The frame of every screen, with the bar of the window and a sidebar. */
export function PageFrame({ bar: Bar, sidebar: Sidebar, sx, children }: PageFrameProps) {
  // The skip button of react-admin looks for the id `main-content`, so the content column must
  // keep it. The caller's `sx` comes last there and overrides the column's defaults.
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', minHeight: '100vh', bgcolor: 'background.default' }}>
      <SkipNavigationButton />
      <AppErrorBoundary translate={texts.translate}>
        <Bar />
      </AppErrorBoundary>
      <Box component="main" sx={{ display: 'flex', flexGrow: 1, minWidth: 0 }}>
        {Sidebar && (
          <AppErrorBoundary translate={texts.translate}>
            <Sidebar />
          </AppErrorBoundary>
        )}
        <Box
          id="main-content"
          sx={
            [{ display: 'flex', flexDirection: 'column', flex: '1 1 0', minWidth: 0 }, sx] as SxProps<Theme>
          }
        >
          <AppErrorBoundary translate={texts.translate}>{children}</AppErrorBoundary>
        </Box>
      </Box>
    </Box>
  );
}
