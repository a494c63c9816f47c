import type { Editor, TiptapEditorHTMLElement } from '@tiptap/core';
import type { EditorState, Selection } from '@tiptap/pm/state';
import { isAnswerDue } from './bridge';
import {
  forgetEarlyKeys,
  isWriting,
  keepEarlyKeys,
  latestWish,
  typeEarlyKeys,
  type Wish,
} from './early-keys';
import { isNameOfNew } from './names-of-new';

/** The first or the last place of a text where a caret can be seen: not in what is folded. */
export function edgeOfText({ doc, selection }: EditorState, side: 'start' | 'end'): Selection {
  // Imported, the class would bring all that texts stand on to pages that have none, and to the start.
  const Places = selection.constructor as typeof Selection;
  const direction = side === 'start' ? 1 : -1;
  const blocks = side === 'start' ? doc.children : doc.children.toReversed();
  let edge = side === 'start' ? 0 : doc.content.size;
  for (const block of blocks) {
    if (!block.attrs.collapsed) return Places.near(doc.resolve(edge), direction);
    edge += direction * block.nodeSize;
  }
  return side === 'start' ? Places.atStart(doc) : Places.atEnd(doc);
}

/** At once: the editor's own command waits for the next frame, when the writer may be typing elsewhere. */
export function enterText(editor: Editor, position = edgeOfText(editor.state, 'start').head) {
  editor.commands.setTextSelection(position);
  editor.view.focus();
}

/** What the writer has asked for on this page, until they are in it. */
const beginnings = new Map<Wish, Promise<void>>();

const written = () => [...beginnings].flatMap(([{ keys }, arrival]) => (keys.length ? arrival : []));

/** The writer has begun to write in something that is still to come. */
export const isBegun = () => written().length > 0;

/** In milliseconds. A page that nobody sees draws nothing new. */
const longestBeginning = 5000;

/** For whoever leaves the page: what was typed for something new goes there first. */
export const untilBegun = () =>
  Promise.race([Promise.all(written()), new Promise((resolve) => setTimeout(resolve, longestBeginning))]);

/** The writer need not wait for what they add: their next keys are for it, also if they add something else before it comes. */
export async function enterNew(
  adding: Promise<{ id: string } | null>,
  place: (id: string) => string,
  wish = keepEarlyKeys(),
) {
  let arrive = () => {};
  beginnings.set(wish, new Promise<void>((resolve) => (arrive = resolve)));
  const onArrival = () => {
    beginnings.delete(wish);
    arrive();
  };
  let added: { id: string } | null = null;
  try {
    added = await adding;
  } finally {
    if (added) enterPlace({ selector: place(added.id), wish, onArrival });
    else {
      forgetEarlyKeys(wish);
      onArrival();
    }
  }
}

/** The same for a place that the page draws without asking the program. */
export function enterNext(selector: string, pictures?: number) {
  keepEarlyKeys();
  enterWhenThere(selector, pictures);
}

/** How the writer has come to the manuscript to write there; null for who only follows a link into it. */
type WayBack = 'pointer' | 'keys';
let wayBack: WayBack | null = null;

/** For the way to a manuscript, which gives the writer their caret back: they may be typing before it does. */
export function writeOnArrival(
  way: WayBack = document.activeElement?.matches(':focus-visible') ? 'keys' : 'pointer',
) {
  wayBack = way;
  enterNext('.scene-text .ProseMirror:focus', 300);
}

/** Known once for each arrival. */
export function takeWayBack(): WayBack | null {
  const way = wayBack;
  wayBack = null;
  return way;
}

/** Puts the writer into something that is about to appear, at its end, unless they already write elsewhere by then. */
export const enterWhenThere = (selector: string, pictures?: number) =>
  enterPlace({ selector, pictures, wish: latestWish() });

interface NewPlace {
  selector: string;
  wish: Wish;
  /** Of something new: nothing else is ever found there, and its name is not the writer's. Told also if it never comes. */
  onArrival?: () => void;
  /** How many more of them the page may draw without it, once it knows all that it has asked for. */
  pictures?: number;
}

function enterPlace(place: NewPlace) {
  const { selector, wish, onArrival, pictures = 120 } = place;
  const isNew = Boolean(onArrival);
  const isLatest = wish === latestWish();
  if (!isLatest && !isNew) return;
  const field = document.querySelector<HTMLElement>(selector);
  const tryAgain = (left: number) =>
    void requestAnimationFrame(() => enterPlace({ ...place, pictures: left }));
  // Nobody can write behind an open menu or dialog. What was typed before waits until it has closed.
  if (field?.closest('[aria-hidden="true"]')) return tryAgain(pictures);
  const isOnItsWay = field?.matches('.summary-text');
  // The field of a summary comes when the pointer does.
  if (isOnItsWay) field?.dispatchEvent(new PointerEvent('pointerover', { bubbles: true }));
  if (!field || isOnItsWay) {
    if (isAnswerDue()) return tryAgain(pictures);
    if (pictures > 0) return tryAgain(pictures - 1);
    forgetEarlyKeys(wish);
    return onArrival?.();
  }
  const enter = () => enterField(field, isNew);
  if (isLatest && !isWriting()) {
    enter();
    field.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
  }
  typeEarlyKeys(wish, field, enter);
  onArrival?.();
}

function enterField(field: HTMLElement, isNew = false) {
  const { editor } = field as TiptapEditorHTMLElement;
  if (editor) enterText(editor, edgeOfText(editor.state, 'end').head);
  else field.focus({ preventScroll: true });
  if (isTitle(field) && (isNew || isNameOfNew(field.value))) field.select();
}

const isTitle = (field: HTMLElement) =>
  field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
