import type { Editor, TiptapEditorHTMLElement } from '@tiptap/core';
import { focusFieldWhenReady } from './focus-new-field';
import { isPageChanging } from './page-change';
import { focusText } from './text-caret';

/** The summary of a scene, which becomes a field only when the writer enters it. The text of a scene keeps its caret itself. */
const summary = '.scene-summary [role=textbox]';
/** The editor with the focus. It leaves its element before that leaves the page. */
let editor: Editor | undefined;
/** Follows the part that has disappeared under the writer, until they go elsewhere. */
let followLost = () => false;
globalThis.window?.addEventListener('focusin', ({ target }) => {
  ({ editor } = target as TiptapEditorHTMLElement);
  followLost = () => false;
});

/** Leads the writer back to the part that an undo has taken from under them, after a redo has restored it. */
export const returnToRestored = () => followLost();

/**
 * An act, chapter or scene that moves to another list is drawn anew there. Call this when an element loses the focus. The
 * returned function leads the writer back to their caret in the same field, or from a button of a card to its handle. It
 * returns false if the part has not moved.
 */
export function followField(element: Element): () => boolean {
  const kind = ['scene', 'chapter', 'act'].find((name) => element.closest(`[data-${name}-id]`));
  const part = element.closest(`[data-${kind}-id]`);
  if (!part || isPageChanging()) return () => false;
  const title = `:is(input, textarea)[data-undo-scope="${kind}"]`;
  const field = [summary, title].find((selector) => element.matches(selector));
  const samePart = `[data-${kind}-id="${part.getAttribute(`data-${kind}-id`)}"]${field ? '' : ' > header'}`;
  const place = `${samePart} ${field ?? `.${kind}-drag-handle`}`;
  const { selectionStart, selectionEnd } = element as HTMLInputElement;
  const position = editor?.state.selection.head;
  const enter = (moved: TiptapEditorHTMLElement & Partial<HTMLInputElement>) => {
    if (moved.editor) return focusText(moved.editor, position);
    moved.focus({ preventScroll: true });
    moved.setSelectionRange?.(selectionStart, selectionEnd);
  };
  const follow = () => {
    if (part.isConnected) return false;
    followLost = follow;
    if (!document.querySelector(field === title ? place : samePart)) return false;
    focusFieldWhenReady(place, undefined, enter);
    return true;
  };
  return follow;
}
