import { Activity, type ReactNode, useContext } from 'react';
import { UNSAFE_LocationContext as LocationContext } from 'react-router';
import { prerenderedPage } from '../kit/frame/prerendered-page';
import { useStore } from '../kit/store';
import { isPageOfNovel } from './areas';

/**
 * The pages of the open novel, or of the one that is rendered ahead. Effects of a hidden page run only when it opens.
 */
export function NovelPages({ children }: { children: ReactNode }) {
  const here = useContext(LocationContext);
  const isOpen = isPageOfNovel(here.location.pathname);
  const prerendered = useStore(prerenderedPage);
  const shown = isOpen ? here : prerendered;
  if (!shown) return null;
  return (
    <Activity mode={isOpen ? 'visible' : 'hidden'}>
      <LocationContext value={shown}>{children}</LocationContext>
    </Activity>
  );
}
