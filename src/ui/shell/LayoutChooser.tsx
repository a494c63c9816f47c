import type { ReactNode } from 'react';
import { useLocation } from 'react-router';
import { LoreChangeRefresher, NoteChangeRefresher, NovelStructureRefresher } from '../kit/records/refreshers';
import { SavingStatusProvider } from '../kit/saving/SavingStatusProvider';
import { UnsavedChangesGuard } from '../kit/saving/UnsavedChangesGuard';
import { isPageOfNovel } from './areas';
import { NovelPages } from './NovelPages';

/** Chooses between the layouts of a novel and of all other pages. It stays mounted, so that unsaved changes survive. */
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
