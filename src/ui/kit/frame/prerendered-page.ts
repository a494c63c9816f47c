import type { ContextType } from 'react';
import {
  createPath,
  type UNSAFE_LocationContext as LocationContext,
  NavigationType,
  parsePath,
} from 'react-router';
import { Store } from '../store';

export type Place = ContextType<typeof LocationContext>;

/** The page that the writer is about to open. `NovelPages` renders it hidden, so that opening it is instant. */
export const prerenderedPage = new Store<Place | null>(null);

export const isAt = (place: Place, path: string) => createPath(place.location) === path;

export function prerenderPage(path: string) {
  const current = prerenderedPage.read();
  if (current && isAt(current, path)) return;
  const place = { pathname: '/', search: '', hash: '', ...parsePath(path) };
  const location = { ...place, state: null, key: `ahead-${crypto.randomUUID()}` };
  prerenderedPage.set({ location, navigationType: NavigationType.Pop });
}

/** Removes the hidden page. With a `novelId`, only a page of that novel is removed. */
export function dropPrerenderedPage(novelId?: string) {
  const address = prerenderedPage.read()?.location.pathname;
  if (address?.startsWith(novelId ? `/novels/${novelId}/` : '/')) prerenderedPage.set(null);
}
