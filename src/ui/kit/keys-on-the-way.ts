import { HeldKeys } from './undo/held-keys';

const heldKeys = new HeldKeys();
/** Where the writer was when they asked for something else. Who writes in another place by now goes on there. */
let left: Element | null = null;
let arrive = () => {};

// What a step of the history has held is pressed again for the text that it was typed in.
globalThis.window?.addEventListener(
  'keydown',
  (event) => {
    if (event.isTrusted && document.activeElement === left) heldKeys.hold(event);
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
  return arrive;
}
