import type { NovelViewPosition } from '#shared/records/novels';

/** What stands at the top of the manuscript: a heading, or one block of a scene's text. */
export type ViewPosition = Pick<NovelViewPosition, 'entryType' | 'entryId' | 'sceneId'> & {
  /** The line begins with this letter of the block's text; without it the block's first line is meant. */
  letter?: number;
  /** How far above the bars' lower edge that line begins, in pixels. */
  offset?: number;
};

/** Between the bars and a block that a link leads to. */
const spaceAbove = 40;
/** In milliseconds; a little longer than the text's transitions. */
const longestChange = 300;

let lastHeaderBottom = 88;

/** Where the text comes out from under the bars. The anchors of the manuscript keep the same distance. */
export function headerBottom(): number {
  const bar = document.querySelector('[data-tamberlyn-context-bar]');
  // The bars leave the page a moment before the text does.
  if (bar) lastHeaderBottom = bar.getBoundingClientRect().bottom;
  return lastHeaderBottom;
}

/** Null while the scene at the top has not come to life. */
export function findTopViewPosition({ withHeadings = true } = {}): ViewPosition | null {
  const line = headerBottom();
  const scenes = '[data-scene-id]';
  const headings = '[data-top-entry-type][data-entry-id]';
  const parts = document.querySelectorAll<HTMLElement>(withHeadings ? `${headings}, ${scenes}` : scenes);
  const passed = new Map<Element, boolean>();
  const isPassed = (element: Element): boolean => {
    const known = passed.get(element);
    if (known !== undefined) return known;
    // The browser need not look into what it passes over.
    const around = element.parentElement?.closest('.stretch, .act');
    const answer = (around ? isPassed(around) : false) || element.getBoundingClientRect().bottom <= line;
    passed.set(element, answer);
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

function withOffset(place: ViewPosition): ViewPosition {
  const position = place.entryType === 'node' ? { ...place, letter: letterAtTop(elementOf(place)!) } : place;
  return { ...position, offset: Math.round(headerBottom() - (topOf(position) ?? 0)) };
}

/** With which letter of a block the line begins that comes out from under the bars. */
function letterAtTop(block: Element): number | undefined {
  const { left } = block.getBoundingClientRect();
  const start = document.caretPositionFromPoint(left + 1, headerBottom() + 1);
  if (!start || !block.contains(start.offsetNode)) return;
  const before = new Range();
  before.setStart(block, 0);
  before.setEnd(start.offsetNode, start.offset);
  return before.toString().length || undefined;
}

/** Where the line of a position begins in the window. */
function topOf(position: ViewPosition): number | undefined {
  const element = elementOf(position);
  let left = position.letter ?? 0;
  const texts = left && element ? document.createTreeWalker(element, NodeFilter.SHOW_TEXT) : null;
  while (texts?.nextNode()) {
    const text = texts.currentNode as Text;
    if (left < text.length) {
      const letter = new Range();
      letter.setStart(text, left);
      letter.setEnd(text, left + 1);
      return letter.getBoundingClientRect().top;
    }
    left -= text.length;
  }
  return element?.getBoundingClientRect().top;
}

/** How far the page has to go until a position is where it was; undefined when it is not on the page. */
function wayTo(position: ViewPosition): number | undefined {
  const top = topOf(position);
  const offset = position.offset ?? (position.entryType === 'node' ? -spaceAbove : 0);
  return top === undefined ? undefined : top - headerBottom() + offset;
}

export const isAtTop = (position: ViewPosition): boolean => Math.abs(wayTo(position) ?? Infinity) < 1;

function elementOf({ entryType, entryId, sceneId }: ViewPosition): Element | null {
  if (entryType !== 'node') return document.getElementById(`${entryType}-${entryId}`);
  const scene = sceneId ? document.getElementById(`scene-${sceneId}`) : document;
  const named = scene?.querySelector(`.ProseMirror [data-id="${CSS.escape(entryId)}"]`);
  // In a scene that nobody has written in, the first line has another id each time.
  const first = entryId && sceneId ? scene?.querySelector('.ProseMirror > *') : null;
  return named?.closest('.ProseMirror > *') ?? first ?? null;
}

/** Sections and beats are drawn into an element that carries no id itself. */
const blockIdOf = (block: Element) =>
  block.getAttribute('data-id') ?? block.querySelector('[data-id]')?.getAttribute('data-id');

/** Whether there was something to scroll to. */
export function scrollToViewPosition(
  position: ViewPosition | null,
  { behavior = 'auto' }: { behavior?: ScrollBehavior } = {},
): boolean {
  if (!position) return false;
  const top = wayTo(position);
  if (top === undefined) {
    const scene = position.sceneId ? document.getElementById(`scene-${position.sceneId}`) : null;
    scene?.scrollIntoView({ block: 'start', behavior });
    return Boolean(scene);
  }
  window.scrollBy({ top, behavior });
  return true;
}

let held: { position: ViewPosition | null; end: number } | null = null;

export const isTopHeld = () => held !== null;

/** While the text takes another form, what stands at the top stays there. */
export function holdTop(top = findTopViewPosition()) {
  const isHeld = isTopHeld();
  // In the middle of one change the top is a little off: the next one keeps to the same place.
  held = { position: held?.position ?? top, end: performance.now() + longestChange };
  if (!isHeld) hold();
}

function hold() {
  if (!held) return;
  scrollToViewPosition(held.position);
  // A busy machine begins the text's transitions late.
  const isChanging = document.getAnimations().some((animation) => animation instanceof CSSTransition);
  if (isChanging || performance.now() < held.end) requestAnimationFrame(hold);
  else held = null;
}
