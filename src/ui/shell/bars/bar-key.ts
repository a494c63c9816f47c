import { useEffect } from 'react';

/** In the order in which F6 leads through them. */
const bars = ['[data-tamberlyn-context-bar]', 'header[data-note-dialog-safe]', 'aside.MuiDrawer-root'];
const stops = 'a[href], button:not(:disabled), input';

const firstShown = (selector: string, within: ParentNode = document) =>
  [...within.querySelectorAll<HTMLElement>(selector)].find((element) => element.checkVisibility());

/** F6 leads from the text to each of the bars around it, and back to where the writer was; Shift turns it around. */
export function useBarKey() {
  useEffect(() => {
    let left: Element | null = null;
    const onKeyDown = (event: KeyboardEvent) => {
      const { activeElement } = document;
      if (event.key !== 'F6' || event.ctrlKey || event.altKey || event.metaKey) return;
      if (activeElement?.closest('.MuiModal-root')) return;
      event.preventDefault();
      const shown = bars.map((bar) => firstShown(bar)).filter((bar) => bar !== undefined);
      const at = shown.findIndex((bar) => bar.contains(activeElement));
      if (at < 0) left = activeElement;
      // The text comes before the first of them and after the last.
      const places = [left, ...shown.map((bar) => firstShown(stops, bar))];
      const place = places.at((at + (event.shiftKey ? 0 : 2)) % places.length);
      if (place instanceof HTMLElement && place.matches('body *')) place.focus();
      else (activeElement as HTMLElement).blur();
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);
}
