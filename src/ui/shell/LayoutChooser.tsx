import type { ReactNode } from 'react';
import { useLocation } from 'react-router';
import { isPageOfNovel } from './areas';
import { MainLayout } from './MainLayout';
import { part } from './parts';
import { LoreChangeRefresher, NoteChangeRefresher, NovelStructureRefresher } from './refreshers';
import { SavingStatusProvider } from './SavingStatusProvider';
import { UnsavedChangesGuard } from './UnsavedChangesGuard';

const NovelLayout = part(() => import('./NovelLayout'), 'NovelLayout');

/** Stays while the location changes, and so does what is not saved yet. */
export function LayoutChooser({ children }: { children: ReactNode }) {
  const { pathname } = useLocation();
  const Layout = isPageOfNovel(pathname) ? NovelLayout : MainLayout;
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
