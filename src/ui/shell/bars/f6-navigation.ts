import { enterPlace, isInDialog, lastPlace } from '../../kit/keys/last-place';
import { useWindowListeners } from '../../kit/window-events';

/** The bars in the order in which F6 visits them. */
const bars = ['[data-tamberlyn-context-bar]', 'header[data-note-dialog-safe]', 'aside.MuiDrawer-root'];
const stops = 'a[href], button:not(:disabled), input';

const firstShown = (selector: string, container: ParentNode = document) =>
  [...container.querySelectorAll<HTMLElement>(selector)].find((element) => element.checkVisibility());

/** Lets F6 move the focus from the text to each bar and back to the text. With Shift, the order is reversed. */
export function useF6Navigation() {
  useWindowListeners({
    keydown(event) {
      const { activeElement } = document;
      if (event.key !== 'F6' || event.ctrlKey || event.altKey || event.metaKey || isInDialog()) return false;
      const shownBars = bars.map((bar) => firstShown(bar)).filter((bar) => bar !== undefined);
      // The text comes before the first bar and after the last one.
      const text = lastPlace((place) => place.matches('#main-content *') && !place.closest(bars.join()));
      const targets = [text, ...shownBars.map((bar) => firstShown(stops, bar))];
      const index = shownBars.findIndex((bar) => bar.contains(activeElement)) + 1;
      const target = targets.at((index + (event.shiftKey ? -1 : 1)) % targets.length);
      // The writer may have been in no text before.
      if (target) enterPlace(target);
      else (activeElement as HTMLElement).blur();
      return true;
    },
  });
}
