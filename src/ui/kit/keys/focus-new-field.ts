import type { Editor, TiptapEditorHTMLElement } from '@tiptap/core';
import type { EditorState, Selection } from '@tiptap/pm/state';
import { isAnswerDue } from '../bridge';
import { isDefaultName } from '../records/default-names';
import { ignoreSecondClick } from './draw-at-once';
import { forgetKeysFor, holdKeys, pressKeysIn, type Wait } from './key-queue';
import { isWriting } from './writing-place';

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

/** For a field that stands on the page as soon as the writer has asked for it. */
export function enterDrawn(selector: string) {
  ignoreSecondClick();
  const field = document.querySelector<HTMLElement>(selector);
  // The part of the page that shows it may still be fetched.
  if (!field) return enterNext(selector);
  enterField(field, true);
  field.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
}

/** How many pictures the page may draw without a field, and how many as long as the program still owes it an answer. */
const longestWait = 120;
const passed = () => (isAnswerDue() ? 0.2 : 1);

/**
 * For a field that takes a moment to come. The writer's next keys wait for it, also when they are elsewhere by then.
 */
export function enterNext(selector: string) {
  const arrival = holdKeys('field', () => Boolean(document.activeElement?.matches(selector)));
  const lookSoon = (left: number) =>
    requestAnimationFrame(() => {
      if (!arrival.isOver && !enterWhenThere(selector, arrival, left <= 0)) lookSoon(left - passed());
    });
  lookSoon(longestWait);
}

/** Answers whether the waiting is over. */
function enterWhenThere(selector: string, arrival: Wait, isLastLook: boolean): boolean {
  const field = document.querySelector<HTMLElement>(selector);
  // Nobody can write behind an open menu or dialog.
  if (field?.closest('[aria-hidden="true"]')) return false;
  if (field?.matches('.summary-text')) {
    // The field of a summary comes when the pointer does.
    field.dispatchEvent(new PointerEvent('pointerover', { bubbles: true }));
    return false;
  }
  if (!field && !isLastLook) return false;
  if (!field) forgetKeysFor(arrival);
  else if (arrival.isLeft && isWriting()) pressKeysIn({ field, enter: () => enterField(field) }, arrival);
  else {
    enterField(field);
    field.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
  }
  arrival.end();
  return true;
}

/** How the writer has come to the manuscript to write there; null for who only follows a link into it. */
type WayBack = 'pointer' | 'keys';
let wayBack: WayBack | null = null;

/** For the way to a manuscript, which gives the writer their caret back: they may be typing before it does. */
export function writeOnArrival(
  way: WayBack = document.activeElement?.matches(':focus-visible') ? 'keys' : 'pointer',
) {
  wayBack = way;
  const from = document.activeElement;
  const isWritingThere = () =>
    document.activeElement !== from && Boolean(document.activeElement?.matches('.scene-text .ProseMirror'));
  const arrival = holdKeys('field', isWritingThere);
  const look = (left: number) => {
    if (!wayBack || left < 0) arrival.end();
    else if (!arrival.isOver) requestAnimationFrame(() => look(left - passed()));
  };
  look(longestWait);
}

/** Known once for each arrival. */
export function takeWayBack(): WayBack | null {
  const way = wayBack;
  wayBack = null;
  return way;
}

function enterField(field: HTMLElement, isNew = false) {
  const { editor } = field as TiptapEditorHTMLElement;
  if (editor) enterText(editor, edgeOfText(editor.state, 'end').head);
  else field.focus({ preventScroll: true });
  if (isTitle(field) && (isNew || isDefaultName(field.value))) field.select();
}

const isTitle = (field: HTMLElement) =>
  field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
