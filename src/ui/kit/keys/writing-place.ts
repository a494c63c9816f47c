import type { TiptapEditorHTMLElement } from '@tiptap/core';

const texts = 'input:not([type=checkbox], [type=radio]), textarea, [contenteditable="true"]';

export const isText = (element: Element | null): element is HTMLElement => Boolean(element?.matches(texts));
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
  const enter = () => {
    field.focus({ preventScroll: true });
    // A press on a handle has cleared the selection of the browser, but not that of the editor.
    if (!caret) return (field as TiptapEditorHTMLElement).editor?.view.focus();
    if (!field.contains(caret.startContainer)) return;
    selection.removeAllRanges();
    selection.addRange(caret);
    // Without this event, the editor of the text would notice the new selection only after the next key.
    document.dispatchEvent(new Event('selectionchange'));
  };
  return { field, enter };
}
