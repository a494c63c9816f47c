import type { TiptapEditorHTMLElement } from '@tiptap/core';

const texts = 'input:not([type=checkbox], [type=radio]), textarea, [contenteditable="true"]';

export const isText = (target?: EventTarget | null): target is HTMLElement =>
  target instanceof Element && target.matches(texts);
export const isWriting = () => isText(document.activeElement);

/** Whether the writer is in a dialog or menu above the page. Shortcuts of the page would take the focus from there. */
export const isInDialog = () => Boolean(document.activeElement?.closest('.MuiModal-root'));

export interface WritingPlace {
  field: HTMLElement;
  enter: () => void;
}

/** Remembers the focused text field and its caret. Focusing a field alone would put the caret at its start. */
export function writingPlace(): WritingPlace | undefined {
  const field = document.activeElement;
  if (!isText(field)) return undefined;
  const selection = getSelection()!;
  // The browser moves a range when the text changes.
  const caret = selection.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
  const { editor } = field as TiptapEditorHTMLElement;
  const known = editor?.state;
  const enter = () => {
    // The browser loses a selection when the editor draws its words again.
    if (editor && editor.state.doc === known?.doc) {
      const { selection, tr } = editor.state;
      if (!selection.eq(known.selection)) editor.view.dispatch(tr.setSelection(known.selection));
      return editor.view.focus();
    }
    field.focus({ preventScroll: true });
    if (!caret || !field.contains(caret.startContainer)) return;
    selection.removeAllRanges();
    selection.addRange(caret);
    // Without this event, the editor of the text would notice the new selection only after the next key.
    document.dispatchEvent(new Event('selectionchange'));
  };
  return { field, enter };
}
