import { afterKeys, beginDestination, holdKeys, isTextDue, typeLater, type Wait } from './key-queue';
import { forgetPlaces } from './last-place';

interface PageChange {
  /** Resolves when all keys from before the change have been handled. */
  earlierKeys: Promise<void>;
  /** Holds the later keys until the new page is shown. */
  laterKeys?: Wait;
}
let change: PageChange | undefined;
/** Whether the writer is leaving the page. */
export const isPageChanging = () => change !== undefined;

/**
 * Call it when the writer goes to another page. Later keys wait for that page. Resolves when all earlier keys have been
 * handled. The old page must stay until then.
 */
export function beginPageChange(): Promise<void> {
  clearTimeout(giveUp);
  if (change) return change.earlierKeys;
  forgetPlaces();
  const newChange: PageChange = { earlierKeys: Promise.resolve() };
  change = newChange;
  newChange.earlierKeys = new Promise((resolve) =>
    afterKeys(() => {
      // The page may have changed before the earlier keys were handled.
      if (change === newChange) newChange.laterKeys = holdKeys('page');
      resolve();
    }),
  );
  return newChange.earlierKeys;
}

/** Ends the wait for a page: the new one is shown, or the old one stays. */
export function endPageChange() {
  clearTimeout(giveUp);
  change?.laterKeys?.end();
  change = undefined;
}

/** The time after which keys stop waiting for a page, in milliseconds. The browser may not have changed the page. */
const longestWait = 2000;
let giveUp: ReturnType<typeof setTimeout> | undefined;

/** Holds keys from the moment when the writer goes back or forward. The browser notifies the page a little later. */
export function beginHistoryNavigation(event: Event, direction: 'back' | 'forward' | undefined) {
  const canGo = direction === 'back' ? navigation.canGoBack : navigation.canGoForward;
  if (!direction || !canGo) return;
  if (isTextDue()) {
    event.preventDefault();
    return typeLater(() => {
      beginHistoryNavigation(event, direction);
      history[direction]();
    });
  }
  // The next keys are for the other page, not for a field that is about to appear on this one.
  beginDestination();
  beginPageChange();
  giveUp = setTimeout(endPageChange, longestWait);
}
