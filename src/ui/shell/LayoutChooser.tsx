import type { ReactNode } from 'react';
import { useLocation } from 'react-router';
import { isPageOfNovel } from './areas';
import { NovelPages } from './NovelPages';
import { LoreChangeRefresher, NoteChangeRefresher, NovelStructureRefresher } from './refreshers';
import { SavingStatusProvider } from './SavingStatusProvider';
import { UnsavedChangesGuard } from './UnsavedChangesGuard';

/** Stays while the location changes, and so does what is not saved yet. */
export function LayoutChooser({ ofNovel, others }: { ofNovel: ReactNode; others: ReactNode }) {
  const { pathname } = useLocation();
  return (
    <SavingStatusProvider>
      <UnsavedChangesGuard />
      <LoreChangeRefresher />
      <NoteChangeRefresher />
      <NovelStructureRefresher />
      {!isPageOfNovel(pathname) && others}
      <NovelPages>{ofNovel}</NovelPages>
    </SavingStatusProvider>
  );
}
