/*
 * Puts the main app bar above the pages outside a novel and centres them, at a width that depends
 * on the path.
 */
import type { ReactNode } from 'react';
import { matchPath, useLocation } from 'react-router';
import { belowTheBar, useScrollToTop } from '../kit/frame/scroll-to-top';
import { MainAppBar } from './bars/MainAppBar';
import { PageFrame } from './PageFrame';

const wideScreens = ['/prompts', '/chats'];

/** The frame of every page outside a novel. */
export function MainLayout({ children }: { children?: ReactNode }) {
  const { pathname } = useLocation();
  useScrollToTop(pathname);
  // `matchPath` compares the whole path here: `/chats` is 1280 pixels wide, but a path below it,
  // such as `/chats/5`, gets 960.
  const isWide = wideScreens.some((screen) => matchPath(screen, pathname));
  return (
    <PageFrame
      bar={MainAppBar}
      sx={{
        maxWidth: isWide ? 1280 : 960,
        mx: 'auto',
        mt: { xs: '56px', sm: '70px' },
        px: 2,
        pb: 4,
        ...(isWide ? {} : belowTheBar),
      }}
    >
      {children}
    </PageFrame>
  );
}
