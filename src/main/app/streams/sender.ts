import type { Page } from '#host';

interface SenderOptions {
  /** The page that has made the request. */
  sender: Page;
  /** Whether the page can still receive the answer after a reload. */
  outlivesReload: boolean;
  /** Finds another page that shows the answer, when the last one has closed. */
  findOtherPage: () => Page | undefined;
  /** Called when no page shows the answer any more. */
  onDestroyed: () => void;
}

/**
 * Sends the pieces of an answer to the page that has made the request, until `cleanup` is called. Other pages that show
 * the answer load its text each time that it is saved.
 */
export function createSafeWebContentsSender(options: SenderOptions) {
  const { sender, outlivesReload, findOtherPage, onDestroyed } = options;
  let hasEnded = false;
  let stopWatching = outlivesReload ? sender.onGone(watchOtherPage) : sender.onLeft(watchOtherPage);

  function watchOtherPage() {
    stopWatching();
    const page = findOtherPage();
    if (page) stopWatching = page.onGone(watchOtherPage);
    else onDestroyed();
  }

  return {
    send(channel: string, payload: unknown) {
      if (!hasEnded) sender.send(channel, payload);
    },
    cleanup() {
      hasEnded = true;
      stopWatching();
    },
  };
}
