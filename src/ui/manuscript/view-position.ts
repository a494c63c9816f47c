import type { NovelViewPosition } from '#shared/records/novels';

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

/** The position at the top of the window; null while the scene there has no editor. */
export function findTopViewPosition({ withHeadings = true } = {}): ViewPosition | null {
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
    const blockId = block && blockIdOf(block);
    if (blockId) return withOffset({ entryType: 'node', entryId: blockId, sceneId: sceneId ?? null });
  }
  return null;
}

function withOffset(viewPosition: ViewPosition): ViewPosition {
  const position =
    viewPosition.entryType === 'node'
      ? { ...viewPosition, letter: letterAtTop(elementOf(viewPosition)!) }
      : viewPosition;
  return { ...position, offset: Math.round(headerBottom() - (topOf(position) ?? 0)) };
}

/** The index of the first letter in the first visible line of a block. */
function letterAtTop(block: Element): number | undefined {
  const { left } = block.getBoundingClientRect();
  const start = document.caretPositionFromPoint(left + 1, headerBottom() + 1);
  if (!start || !block.contains(start.offsetNode)) return;
  const before = new Range();
  before.setStart(block, 0);
  before.setEnd(start.offsetNode, start.offset);
  return before.toString().length || undefined;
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
  return top === undefined ? undefined : top - headerBottom() + offset;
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
export function scrollToViewPosition(
  position: ViewPosition | null,
  { behavior = 'auto' }: { behavior?: ScrollBehavior } = {},
): boolean {
  if (!position) return false;
  const top = scrollDistanceTo(position);
  if (top === undefined) {
    const scene = position.sceneId ? document.getElementById(`scene-${position.sceneId}`) : null;
    scene?.scrollIntoView({ block: 'start', behavior });
    return Boolean(scene);
  }
  window.scrollBy({ top, behavior });
  return true;
}

let heldTop: { position: ViewPosition | null; end: number } | null = null;

export const isTopHeld = () => heldTop !== null;

/** Keeps a position at the top of the window while the layout of the text changes. */
export function holdTop(top = findTopViewPosition()) {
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
