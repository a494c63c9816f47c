import type { Editor } from '@tiptap/core';
import { type RefObject, useEffect } from 'react';

/** Alt+F10 leads from a text to the toolbar that floats over it. */
export function useToolbarKey(editor: Editor, toolbar: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const { dom } = editor.view;
    const enter = (event: KeyboardEvent) => {
      if (event.key !== 'F10' || !event.altKey) return;
      event.preventDefault();
      toolbar.current?.querySelector<HTMLElement>('button:not(:disabled)')?.focus();
    };
    dom.addEventListener('keydown', enter);
    return () => dom.removeEventListener('keydown', enter);
  }, [editor, toolbar]);
}
