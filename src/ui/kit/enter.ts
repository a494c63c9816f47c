import type { Editor, TiptapEditorHTMLElement } from '@tiptap/core';
import type { EditorState, Selection } from '@tiptap/pm/state';
import { isAnswerDue } from './bridge';
import { ignoreSecondClick } from './draw-at-once';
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

/** For what stands on the page as soon as the writer has asked for it. */
export function enterDrawn(selector: string) {
  ignoreSecondClick();
  const field = document.querySelector<HTMLElement>(selector);
  // The part of the page that shows it may still be fetched.
  if (!field) return enterNext(selector);
  enterField(field, true);
  field.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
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
  /** How many more of them the page may draw without it, once it knows all that it has asked for. */
  pictures?: number;
}

function enterPlace(place: NewPlace) {
  const { selector, wish, pictures = 120 } = place;
  if (wish !== latestWish()) return;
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
    return forgetEarlyKeys();
  }
  const enter = () => enterField(field);
  if (!isWriting()) {
    enter();
    field.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
  }
  typeEarlyKeys(field, enter);
}

function enterField(field: HTMLElement, isNew = false) {
  const { editor } = field as TiptapEditorHTMLElement;
  if (editor) enterText(editor, edgeOfText(editor.state, 'end').head);
  else field.focus({ preventScroll: true });
  if (isTitle(field) && (isNew || isNameOfNew(field.value))) field.select();
}

const isTitle = (field: HTMLElement) =>
  field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
