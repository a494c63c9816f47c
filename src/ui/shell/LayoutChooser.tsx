import type { ReactNode } from 'react';
import { matchPath, useLocation } from 'react-router';
import { MainLayout } from './MainLayout';
import { part } from './parts';
import { LoreChangeRefresher, NoteChangeRefresher, NovelStructureRefresher } from './refreshers';
import { SavingStatusProvider } from './SavingStatusProvider';
import { UnsavedChangesGuard } from './UnsavedChangesGuard';

const NovelLayout = part(() => import('./NovelLayout'), 'NovelLayout');
const novelRoutes = ['manuscript/*', 'settings/*', 'storyboard', 'lore', 'chats', 'diff', 'revisions'];

/** Stays while the location changes, and so does what is not saved yet. */
export function LayoutChooser({ children }: { children: ReactNode }) {
  const { pathname } = useLocation();
  const isNovelRoute = novelRoutes.some((route) => matchPath(`/novels/:novelId/${route}`, pathname));
  const Layout = isNovelRoute ? NovelLayout : MainLayout;
  return (
    <SavingStatusProvider>
      <UnsavedChangesGuard />
      <LoreChangeRefresher />
      <NoteChangeRefresher />
      <NovelStructureRefresher />
      <Layout>{children}</Layout>
    </SavingStatusProvider>
  );
}
