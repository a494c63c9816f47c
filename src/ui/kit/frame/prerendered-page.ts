import type { ContextType } from 'react';
import {
  createPath,
  type UNSAFE_LocationContext as LocationContext,
  NavigationType,
  parsePath,
} from 'react-router';
import { Signal } from '#shared/signal';

export type Place = ContextType<typeof LocationContext>;

/** The page that the writer is about to open. `NovelPages` renders it hidden, so that opening it is instant. */
let prerendered: Place | null = null;
let drawings = 0;
const changed = new Signal();

export const onPrerenderChange = changed.subscribe;
export const prerenderedPage = () => prerendered;

export const isAt = (place: Place, path: string) => createPath(place.location) === path;

export function prerenderPage(path: string) {
  if (prerendered && isAt(prerendered, path)) return;
  drawings += 1;
  const place = { pathname: '/', search: '', hash: '', ...parsePath(path) };
  const location = { ...place, state: null, key: `ahead-${drawings}` };
  prerendered = { location, navigationType: NavigationType.Pop };
  changed.emit();
}

/** Removes the hidden page. With a `novelId`, only a page of that novel is removed. */
export function dropPrerenderedPage(novelId?: string) {
  if (!prerendered?.location.pathname.startsWith(novelId ? `/novels/${novelId}/` : '/')) return;
  prerendered = null;
  changed.emit();
}
