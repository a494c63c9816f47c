import { isMacPlatform } from './platform';
import { HeldKeys } from './undo/held-keys';

const heldKeys = new HeldKeys();
/** Where the writer was when they asked for something else. Who writes in another place by now goes on there. */
let left: Element | null = null;
let arrive = () => {};
let onItsWay: Promise<void> | undefined;

/** Until the latest of it is there. */
export const untilArrived = () => onItsWay;

// What a step of the history has held is pressed again for the text that it was typed in.
globalThis.window?.addEventListener(
  'keydown',
  (event) => {
    if (event.isTrusted && document.activeElement === left && !wayThroughHistory(event)) heldKeys.hold(event);
  },
  true,
);

// Whoever clicks into the old place once more writes there for as long as it is left to them.
globalThis.window?.addEventListener(
  'mousedown',
  () => {
    left = null;
  },
  true,
);

/**
 * What the writer has asked for takes a moment to come. What they type from here on is for that, and not for the place
 * where they still are. Returns what tells that it has come, or that it will not.
 */
export function setOut(): () => void {
  arrive();
  left = document.activeElement;
  const way = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  heldKeys.during(way);
  onItsWay = way;
  return arrive;
}

/** The browser's own keys lead there, and the buttons at the side of a mouse. */
function wayThroughHistory({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) {
  const [back, forward] = isMacPlatform() ? ['[', ']'] : ['ArrowLeft', 'ArrowRight'];
  const isMeant = !ctrlKey && !shiftKey && (isMacPlatform() ? metaKey && !altKey : altKey && !metaKey);
  if (!isMeant) return undefined;
  return key === back ? 'back' : key === forward ? 'forward' : undefined;
}

/** In milliseconds. The browser may have led nowhere. */
const longestWay = 2000;

/** It takes the browser a moment to tell the page that the writer goes back or forward. */
function setOutThroughHistory(way: 'back' | 'forward' | undefined) {
  if (!(way === 'back' && navigation.canGoBack) && !(way === 'forward' && navigation.canGoForward)) return;
  const arrived = setOut();
  window.addEventListener('popstate', arrived, { once: true });
  setTimeout(arrived, longestWay);
}

globalThis.window?.addEventListener('keydown', (event) => {
  if (event.isTrusted && !event.defaultPrevented) setOutThroughHistory(wayThroughHistory(event));
});
globalThis.window?.addEventListener('mouseup', ({ button }) =>
  setOutThroughHistory(button === 3 ? 'back' : button === 4 ? 'forward' : undefined),
);
