export const isText = (element: Element | null) =>
  Boolean(element?.matches('input, textarea, [contenteditable="true"]'));
export const isWriting = () => isText(document.activeElement);

export interface WritingPlace {
  field: HTMLElement;
  enter: () => void;
}

/** The text that the writer is in, with their caret: a text that gets the focus from a script begins at its start. */
export function writingPlace(): WritingPlace | undefined {
  if (!isWriting()) return undefined;
  const field = document.activeElement as HTMLElement;
  const selection = getSelection()!;
  // A range goes along when the text changes.
  const caret = selection.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
  const enter = () => {
    field.focus({ preventScroll: true });
    if (!caret || !field.contains(caret.startContainer)) return;
    selection.removeAllRanges();
    selection.addRange(caret);
    // The text's editor would hear of it only after the next key.
    document.dispatchEvent(new Event('selectionchange'));
  };
  return { field, enter };
}
