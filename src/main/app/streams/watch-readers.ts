import type { Page } from '#host';

interface Readers {
  /** The page that has asked. */
  page: Page;
  /** Whether that page can still receive the answer after a reload. */
  outlivesReload: boolean;
  /** Finds another page that shows the answer, when the last one has closed. */
  findOtherPage: () => Page | undefined;
  /** Called when no page shows the answer any more. */
  onUnread: () => void;
}

/** Watches whether any page still shows an answer. Returns a function that ends it. */
export function watchReaders({ page, outlivesReload, findOtherPage, onUnread }: Readers): () => void {
  let stopWatching = outlivesReload ? page.onGone(watchOther) : page.onLeft(watchOther);
  function watchOther() {
    stopWatching();
    const other = findOtherPage();
    if (other) stopWatching = other.onGone(watchOther);
    else onUnread();
  }
  return () => stopWatching();
}
