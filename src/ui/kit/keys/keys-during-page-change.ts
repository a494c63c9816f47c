import { afterKeys, holdKeys, type Wait } from './key-queue';
import { historyWay } from './replay-key';

interface Way {
  typed: Promise<void>;
  arrival?: Wait;
}
let way: Way | undefined;

/**
 * The writer goes to another page, and their keys from here on are for that one. Resolves when the keys from before
 * have done their work: until then the page has to stay.
 */
export function beginPageChange(): Promise<void> {
  if (way) {
    // The writer has changed their mind, perhaps after a click back into their text.
    if (way.arrival) way.arrival = holdKeys('page');
    return way.typed;
  }
  const begun: Way = { typed: Promise.resolve() };
  way = begun;
  begun.typed = new Promise((resolve) =>
    afterKeys(() => {
      if (way === begun) begun.arrival = holdKeys('page');
      resolve();
    }),
  );
  return begun.typed;
}

/** The page is there, or the old one stays. */
export function endPageChange() {
  way?.arrival?.end();
  way = undefined;
}

/** In milliseconds. The browser may have led nowhere. */
const longestWay = 2000;

/** It takes the browser a moment to tell the page that the writer goes back or forward. */
function setOutThroughHistory(way: 'back' | 'forward' | undefined) {
  if (!(way === 'back' && navigation.canGoBack) && !(way === 'forward' && navigation.canGoForward)) return;
  beginPageChange();
  const giveUp = setTimeout(endPageChange, longestWay);
  window.addEventListener('popstate', () => clearTimeout(giveUp), { once: true });
}

globalThis.window?.addEventListener('keydown', (event) => {
  if (!event.defaultPrevented) setOutThroughHistory(historyWay(event));
});
globalThis.window?.addEventListener('mouseup', ({ button }) =>
  setOutThroughHistory(button === 3 ? 'back' : button === 4 ? 'forward' : undefined),
);
