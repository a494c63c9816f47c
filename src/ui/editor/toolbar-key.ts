import type { Editor } from '@tiptap/core';
import type { RefObject } from 'react';
import { useWindowListeners } from '../kit/window-events';

/** Alt+F10 leads from a text to its toolbar. */
export const isToolbarKey = ({ key, altKey }: Pick<KeyboardEvent, 'key' | 'altKey'>) =>
  key === 'F10' && altKey;

/** Focuses the first button of the toolbar within an element. */
export const enterToolbar = (container: HTMLElement | null) =>
  container?.querySelector<HTMLElement>('[role=toolbar] button:not(:disabled)')?.focus();

/** Leads to a toolbar that floats over the text of an editor. */
export const useToolbarKey = (editor: Editor, toolbar: RefObject<HTMLElement | null>) =>
  useWindowListeners({
    keydown(event) {
      if (!isToolbarKey(event) || !editor.isFocused) return false;
      enterToolbar(toolbar.current);
      return true;
    },
  });
