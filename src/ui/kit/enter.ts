import type { Editor, TiptapEditorHTMLElement } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { Selection } from '@tiptap/pm/state';
import { forgetEarlyKeys, isWriting, keepEarlyKeys, latestWish, typeEarlyKeys } from './early-keys';
import { isNameOfNew } from './names-of-new';

/** The first or the last place of a text where a caret can be seen: not in what is folded. */
export function edgeOfText(doc: Node, side: 'start' | 'end'): Selection {
  const direction = side === 'start' ? 1 : -1;
  const blocks = side === 'start' ? doc.children : doc.children.toReversed();
  let edge = side === 'start' ? 0 : doc.content.size;
  for (const block of blocks) {
    if (!block.attrs.collapsed) return Selection.near(doc.resolve(edge), direction);
    edge += direction * block.nodeSize;
  }
  return side === 'start' ? Selection.atStart(doc) : Selection.atEnd(doc);
}

/** At once: the editor's own command waits for the next frame, when the writer may be typing elsewhere. */
export function enterText(editor: Editor, position = edgeOfText(editor.state.doc, 'start').head) {
  editor.commands.setTextSelection(position);
  editor.view.focus();
}

/** The writer need not wait for what they add: their next keys are for it. */
export async function enterNew(adding: Promise<{ id: string } | null>, place: (id: string) => string) {
  keepEarlyKeys();
  let added: { id: string } | null = null;
  try {
    added = await adding;
  } finally {
    if (added) enterWhenThere(place(added.id));
    else forgetEarlyKeys();
  }
}

/** The same for a place that the page draws without asking the program. */
export function enterNext(selector: string, attempts?: number) {
  keepEarlyKeys();
  enterWhenThere(selector, attempts);
}

/** For the way to a manuscript, which gives the writer their caret back: they may be typing before it does. */
export const writeOnArrival = () => enterNext('.scene-text .ProseMirror:focus', 60);

const isTitle = (field: HTMLElement) =>
  field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;

/** Puts the writer into something that is about to appear, at its end, unless they already write elsewhere by then. */
export function enterWhenThere(selector: string, attempts = 120, wish = latestWish()) {
  if (wish !== latestWish()) return;
  const field = document.querySelector<HTMLElement>(selector);
  const tryAgain = (left: number) => void requestAnimationFrame(() => enterWhenThere(selector, left, wish));
  // Nobody can write behind an open menu or dialog. What was typed before waits until it has closed.
  if (field?.closest('[aria-hidden="true"]')) return tryAgain(attempts);
  const isOnItsWay = field?.matches('.summary-text');
  // The field of a summary comes when the pointer does.
  if (isOnItsWay) field?.dispatchEvent(new PointerEvent('pointerover', { bubbles: true }));
  if (!field || isOnItsWay) return attempts > 0 ? tryAgain(attempts - 1) : forgetEarlyKeys();
  if (!isWriting()) {
    const { editor } = field as TiptapEditorHTMLElement;
    if (editor) enterText(editor, edgeOfText(editor.state.doc, 'end').head);
    else field.focus();
    if (isTitle(field) && isNameOfNew(field.value)) field.select();
    field.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
  }
  typeEarlyKeys(field);
}
