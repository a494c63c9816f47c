import type { Editor } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { Selection } from '@tiptap/pm/state';
import { forgetEarlyKeys, isWriting, typeEarlyKeys } from '../shell/early-keys';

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

/** Puts the writer into something that is about to appear, unless they already write elsewhere by then. */
export function enterWhenThere(selector: string, attempts = 120) {
  const field = document.querySelector<HTMLElement>(selector);
  // Nobody can write behind an open menu or dialog. What was typed before waits until it has closed.
  if (field?.closest('[aria-hidden="true"]')) {
    requestAnimationFrame(() => enterWhenThere(selector, attempts));
    return;
  }
  if (!field) {
    if (attempts > 0) requestAnimationFrame(() => enterWhenThere(selector, attempts - 1));
    else forgetEarlyKeys();
    return;
  }
  if (!isWriting()) {
    field.focus();
    if (field instanceof HTMLTextAreaElement) field.select();
    field.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
  }
  typeEarlyKeys(field);
}
