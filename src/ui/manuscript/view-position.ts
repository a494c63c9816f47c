import type { NovelViewPosition } from '#shared/records/novels';
import { getTrackedCaret } from '../editor/tracked-caret';
import { distanceFromScreen } from '../novel/distance-from-screen';

/**
 * A scroll position in the manuscript: a heading, or a block in the text of a scene. An empty `entryId` stands for the
 * scene as a whole.
 */
export type ViewPosition = Pick<NovelViewPosition, 'entryType' | 'entryId' | 'sceneId'> & {
  /** The index of the first letter in the line, within the text of the block. Without it, the first line counts. */
  letter?: number;
  /** The distance from the start of the line up to the lower edge of the bars, in pixels. */
  offset?: number;
};

/** The space between the bars and a block that a link has opened, in pixels. */
const spaceAbove = 40;
/** The room for a line at the lower edge of the window, in pixels. */
const lineRoom = 40;
/** The time for which the top line is held, in milliseconds. It is a little longer than the transitions of the text. */
const longestChange = 300;

let lastHeaderBottom = 88;

/** The lower edge of the bars, in pixels from the top of the window. */
export function headerBottom(): number {
  const bar = document.querySelector('[data-tamberlyn-context-bar]');
  // When the page closes, the bars are removed shortly before the text.
  if (bar) lastHeaderBottom = bar.getBoundingClientRect().bottom;
  return lastHeaderBottom;
}

/** The line with the caret, or the line at the top if the writer has scrolled away from the caret. */
export const findViewPosition = (options?: { withHeadings?: boolean }): ViewPosition | null =>
  findCaretPosition() ?? findTopViewPosition(options);

function findCaretPosition(): ViewPosition | null {
  const caret = getTrackedCaret();
  // A caret in a distant scene is not measured, because the browser has not laid out its text.
  if (!caret || distanceFromScreen(caret.editor.view.dom) > 0) return null;
  const { view } = caret.editor;
  const { top, bottom } = view.coordsAtPos(caret.from);
  if (top < headerBottom() || bottom > window.innerHeight) return null;
  const { node, offset } = view.domAtPos(caret.from);
  const block = [...view.dom.children].find((child) => child.contains(node));
  // At the end of a line, only the letter before the caret has a place.
  const letter = block && lettersBefore(block, node, offset) - 1;
  return block ? positionIn(caret.sceneId, block, letter) : null;
}

/** The position at the top of the window; null while the scene there has no editor. */
function findTopViewPosition({ withHeadings = true } = {}): ViewPosition | null {
  const line = headerBottom();
  const scenes = '[data-scene-id]';
  const headings = '[data-top-entry-type][data-entry-id]';
  const parts = document.querySelectorAll<HTMLElement>(withHeadings ? `${headings}, ${scenes}` : scenes);
  const cache = new Map<Element, boolean>();
  const isPassed = (element: Element): boolean => {
    const cached = cache.get(element);
    if (cached !== undefined) return cached;
    // Measuring the surrounding part first avoids a layout of scenes that the browser skips.
    const around = element.parentElement?.closest('.chunk, .act');
    const answer = (around ? isPassed(around) : false) || element.getBoundingClientRect().bottom <= line;
    cache.set(element, answer);
    return answer;
  };
  for (const part of parts) {
    if (isPassed(part)) continue;
    const { topEntryType, entryId, sceneId } = part.dataset;
    if (topEntryType && entryId) {
      return withOffset({
        entryType: topEntryType === 'chapter' ? 'chapter' : 'act',
        entryId,
        sceneId: null,
      });
    }
    const text = part.querySelector('.ProseMirror');
    if (!text) return null;
    const block = [...text.children].find((child) => child.getBoundingClientRect().bottom > line);
    const position = block && positionIn(sceneId!, block, letterAtTop(block));
    if (position) return position;
  }
  return null;
}

function positionIn(sceneId: string, block: Element, letter = 0): ViewPosition | null {
  const entryId = blockIdOf(block);
  if (!entryId) return null;
  return withOffset({ entryType: 'node', entryId, sceneId, letter: Math.max(letter, 0) || undefined });
}

const withOffset = (position: ViewPosition): ViewPosition => ({
  ...position,
  offset: Math.round(headerBottom() - (topOf(position) ?? 0)),
});

/** The index of the first letter in the first visible line of a block. */
function letterAtTop(block: Element): number {
  const { left } = block.getBoundingClientRect();
  const start = document.caretPositionFromPoint(left + 1, headerBottom() + 1);
  return start && block.contains(start.offsetNode) ? lettersBefore(block, start.offsetNode, start.offset) : 0;
}

function lettersBefore(block: Element, node: Node, offset: number): number {
  const before = new Range();
  before.setStart(block, 0);
  before.setEnd(node, offset);
  return before.toString().length;
}

/** The top of a position's line in the window. */
function topOf(position: ViewPosition): number | undefined {
  const element = elementOf(position);
  let lettersLeft = position.letter ?? 0;
  const texts = lettersLeft && element ? document.createTreeWalker(element, NodeFilter.SHOW_TEXT) : null;
  while (texts?.nextNode()) {
    const text = texts.currentNode as Text;
    if (lettersLeft < text.length) {
      const letter = new Range();
      letter.setStart(text, lettersLeft);
      letter.setEnd(text, lettersLeft + 1);
      return letter.getBoundingClientRect().top;
    }
    lettersLeft -= text.length;
  }
  return element?.getBoundingClientRect().top;
}

/** The distance to scroll until a position is at its place; undefined when it is not on the page. */
function scrollDistanceTo(position: ViewPosition): number | undefined {
  const top = topOf(position);
  const offset = position.offset ?? (position.entryType === 'node' ? -spaceAbove : 0);
  // The window may be lower now than when the position was found.
  const lowest = headerBottom() + lineRoom - window.innerHeight;
  return top === undefined ? undefined : top - headerBottom() + Math.max(offset, lowest);
}

export const isAtTop = (position: ViewPosition): boolean =>
  Math.abs(scrollDistanceTo(position) ?? Infinity) < 1;

function elementOf({ entryType, entryId, sceneId }: ViewPosition): Element | null {
  if (entryType !== 'node') return document.getElementById(`${entryType}-${entryId}`);
  const scene = sceneId ? document.getElementById(`scene-${sceneId}`) : document;
  const named = scene?.querySelector(`.ProseMirror [data-id="${CSS.escape(entryId)}"]`);
  // In an empty scene, the first block gets a new id each time.
  const first = entryId && sceneId ? scene?.querySelector('.ProseMirror > *') : null;
  return named?.closest('.ProseMirror > *') ?? first ?? null;
}

/** The id of a block. The outer element of sections and beats has none, so it is read from inside. */
const blockIdOf = (block: Element) =>
  block.getAttribute('data-id') ?? block.querySelector('[data-id]')?.getAttribute('data-id');

/** Scrolls to a position. Returns false if it is not on the page. */
export function scrollToViewPosition(position: ViewPosition | null): boolean {
  if (!position) return false;
  const scene = position.sceneId ? document.getElementById(`scene-${position.sceneId}`) : null;
  const element = elementOf(position) ?? scene;
  if (!element) return false;
  // Until then the scene has its estimated height, and a place further down would lie in the next one.
  showAtOnce(element);
  const top = scrollDistanceTo(position);
  if (top === undefined) element.scrollIntoView({ block: 'start' });
  else window.scrollBy({ top });
  return true;
}

/** Shows a scene in this frame. The browser itself would show its act first, its chapter a frame later, and so on. */
export function showAtOnce(element: Element) {
  for (
    let part = element.closest<HTMLElement>('.scene, .chunk, .act');
    part;
    part = part.parentElement!.closest('.chunk, .act')
  ) {
    if (part.style.contentVisibility) continue;
    part.style.contentVisibility = 'visible';
    // The browser sends this event when it shows a part by itself. The outline, checks and highlights wait for it.
    part.dispatchEvent(
      new ContentVisibilityAutoStateChangeEvent('contentvisibilityautostatechange', {
        skipped: false,
        bubbles: true,
      }),
    );
  }
}

let heldTop: { position: ViewPosition | null; end: number } | null = null;

export const isTopHeld = () => heldTop !== null;

/** Keeps a position at the top of the window while the layout of the text changes. */
export function holdTop(top = findViewPosition()) {
  const isHeld = isTopHeld();
  // During a change, the top line is not exact. A second change therefore keeps the position of the first.
  heldTop = { position: heldTop?.position ?? top, end: performance.now() + longestChange };
  if (!isHeld) hold();
}

function hold() {
  if (!heldTop) return;
  scrollToViewPosition(heldTop.position);
  // On a busy machine, the transitions may start late.
  const isChanging = document.getAnimations().some((animation) => animation instanceof CSSTransition);
  if (isChanging || performance.now() < heldTop.end) requestAnimationFrame(hold);
  else heldTop = null;
}
