import type { Editor } from '@tiptap/core';

/** At once: the editor's own command waits for the next frame, when the writer may be typing elsewhere. */
export function enterText(editor: Editor, position: number) {
  editor.commands.setTextSelection(position);
  editor.view.focus();
}

/** Puts the writer into something that is about to appear, to go on writing there. */
export function enterWhenThere(selector: string, attempts = 120) {
  const field = document.querySelector<HTMLElement>(selector);
  if (!field) {
    if (attempts > 0) requestAnimationFrame(() => enterWhenThere(selector, attempts - 1));
    return;
  }
  field.focus();
  if (field instanceof HTMLTextAreaElement) field.select();
  field.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
}
