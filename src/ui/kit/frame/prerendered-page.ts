import type { ContextType } from 'react';
import { type UNSAFE_LocationContext as LocationContext, NavigationType, parsePath } from 'react-router';
import { Store } from '../store';

/**
 * The page that the writer is about to open. `NovelPages` renders it hidden. A long novel then appears some 130 ms
 * sooner after the click.
 */
export const prerenderedPage = new Store<ContextType<typeof LocationContext> | null>(null);

export function prerenderPage(path: string) {
  const location = {
    pathname: '/',
    search: '',
    hash: '',
    state: null,
    key: crypto.randomUUID(),
    ...parsePath(path),
  };
  prerenderedPage.set({ location, navigationType: NavigationType.Push });
}
