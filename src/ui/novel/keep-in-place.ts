import { distanceFromScreen } from './distance-from-screen';

const partsOfNovel = '.act, .chunk, .scene';

/**
 * Shows a part in this frame and from now on. The browser itself would show an act first, its chapters a frame later, and
 * so on, and until then each has only an estimated height.
 */
function showAtOnce(part: Element) {
  if (!(part instanceof HTMLElement) || part.style.contentVisibility) return;
  part.style.contentVisibility = 'visible';
  // The browser sends this event when it shows a part by itself. The outline, checks and highlights wait for it.
  const event = { skipped: false, bubbles: true };
  part.dispatchEvent(new ContentVisibilityAutoStateChangeEvent('contentvisibilityautostatechange', event));
}

/** Gives the parts in view, or at most this far from it, their real height. */
export function showPartsInView(distance = 0) {
  // An outer part comes first, and has its real height before the parts inside are measured.
  for (const part of document.querySelectorAll(partsOfNovel))
    if (distanceFromScreen(part) <= distance) showAtOnce(part);
}

/** Gives a part of the novel its real height, with everything around it. */
export function showPart(part: Element) {
  let shown = part.closest(partsOfNovel);
  while (shown) {
    showAtOnce(shown);
    shown = shown.parentElement!.closest(partsOfNovel);
  }
}

/** The place that is kept, and how the page was when it showed that place. */
let held: { distanceTo: () => number; scrollTop?: number; pageHeight?: number } | undefined;
export const release = () => {
  held = undefined;
};

/**
 * The part of a pixel by which the page could not scroll to the place, because it scrolls by whole ones. A new place is measured
 * without it. Otherwise these parts would add up while the writer types.
 */
export let partOfPixel = 0;

function scrollToPlace() {
  if (!held) return;
  const distance = held.distanceTo();
  const pixels = Math.round(distance);
  partOfPixel = distance - pixels;
  if (pixels) window.scrollBy({ top: pixels, behavior: 'instant' });
}

/** Call it when the layout of the page has changed. */
export function scrollBack() {
  scrollToPlace();
  if (held) Object.assign(held, { scrollTop: window.scrollY, pageHeight: document.body.scrollHeight });
}

/** Clicks and keys in the bars, menus and dialogs may change the layout of the text, but not the place. */
const aroundText = 'header, [data-tamberlyn-context-bar], .MuiModal-root';

/** Whether the writer's last move was a click or a key in the text of a scene. After a press on a button they may only read. */
let isInText = false;

for (const move of ['keydown', 'pointerdown', 'wheel'])
  globalThis.window?.addEventListener(
    move,
    ({ type, target }) => {
      const isWheel = type === 'wheel';
      const isWithin = (part: string) => target instanceof Element && target.closest(part) !== null;
      isInText = !isWheel && isWithin('.scene-text') && (target as HTMLElement).isContentEditable;
      // The text above may have grown since the page was last drawn. The line returns to its place before it is released.
      if (type === 'keydown') scrollBack();
      // The wheel scrolls the page even over the bars.
      if (isWheel || !isWithin(aroundText)) release();
    },
    { capture: true, passive: true },
  );
globalThis.window?.addEventListener('scroll', () => {
  // The browser itself also scrolls when the height of the page changes. `scrollBack` is called right after that.
  if (held?.scrollTop !== window.scrollY && held?.pageHeight === document.body.scrollHeight) release();
});

/**
 * Scrolls to a place and keeps it where it is on the screen while the layout of the page changes, until the writer types,
 * clicks or scrolls. `distanceTo` measures how far the page has to scroll. Returns a function that releases the place.
 */
export function keepInPlace(distanceTo: () => number): () => void {
  held = { distanceTo };
  scrollToPlace();
  // A smooth scroll that was under way moves the page once more.
  requestAnimationFrame(scrollBack);
  return release;
}

/** Whether the writer has gone to a line of a scene that the page does not keep yet. */
export const isAtNewLine = () => isInText && !held;

/** Whether the writer is at a place from which the page must not scroll away. */
export const mustStay = () => isInText || held !== undefined;

/** The distance from which the page jumps instead of scrolling smoothly, in heights of the window. */
const longWay = 2;

/** Scrolls a place within a part of the novel to the middle of the window. */
export function scrollToMiddle(part: Element | null, edgesOfPlace: () => { top: number; bottom: number }) {
  const distanceTo = () => {
    const { top, bottom } = edgesOfPlace();
    return (top + bottom - window.innerHeight) / 2;
  };
  const reach = longWay * window.innerHeight;
  // On the way, no part may change its height.
  showPartsInView(reach);
  if (part) showPart(part);
  if (Math.abs(distanceTo()) > reach) return void keepInPlace(distanceTo);
  release();
  window.scrollBy({ top: distanceTo(), behavior: 'smooth' });
}
