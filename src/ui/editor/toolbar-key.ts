import type { Editor } from '@tiptap/core';
import type { KeyboardEvent, RefObject } from 'react';
import { enterPlace, lastPlace } from '../kit/keys/last-place';
import { useWindowListeners } from '../kit/window-events';

/** Alt+F10 leads from a text to its toolbar. */
export const isToolbarKey = ({ key, altKey }: Pick<KeyboardEvent, 'key' | 'altKey'>) =>
  key === 'F10' && altKey;

/** Focuses the first button of the toolbar within an element. */
export const enterToolbar = (container: HTMLElement | null) =>
  container?.querySelector<HTMLElement>('[role=toolbar] button:not(:disabled)')?.focus();

/** Leads from a toolbar back to its text. */
export function leaveToolbar(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== 'Escape') return;
  event.preventDefault();
  const toolbar = event.currentTarget;
  enterPlace(lastPlace((place) => !toolbar.contains(place)));
}

/** Leads to a toolbar that floats over the text of an editor. */
export const useToolbarKey = (editor: Editor, toolbar: RefObject<HTMLElement | null>) =>
  useWindowListeners({
    keydown(event) {
      if (!isToolbarKey(event) || !editor.isFocused) return false;
      enterToolbar(toolbar.current);
      return true;
    },
  });
