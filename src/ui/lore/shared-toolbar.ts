import type { Editor } from '@tiptap/core';
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { enterToolbar } from '../editor/toolbar-key';
import { createRequiredContext } from '../kit/required-context';
import { type RewriteTarget, useWindowListeners } from '../kit/window-events';

/** A text of the details tab, as the shared toolbar needs it. */
export interface RichField {
  key: string;
  label: string;
  target: Extract<RewriteTarget, { type: 'loreEntry' }>;
  editor: Editor;
}

const TOOLBAR_AREAS = [
  '[data-steady-rich-text-editor-root]',
  '[data-lore-shared-rich-text-toolbar]',
  // The menus and dialogs that the toolbar opens.
  '.MuiPopper-root',
  '.MuiDialog-root',
].join();

/** The state of the shared toolbar: the text that has the focus, and whether the toolbar is shown. */
export function useSharedToolbar() {
  const [active, setActive] = useState<RichField | null>(null);
  const [isShown, setShown] = useState(false);
  const bar = useRef<HTMLElement>(null);
  const leave = ({ target }: FocusEvent) => {
    if (!(target as Element).closest(TOOLBAR_AREAS)) setActive(null);
  };
  useWindowListeners({ focusin: leave }, { isOn: active !== null });
  // The editor is destroyed when its detail is removed.
  const present = active?.editor.isDestroyed ? null : active;
  return {
    active: present,
    isShown,
    enter: setActive,
    /** The element of the toolbar. */
    bar,
    hide: () => setShown(false),
    /** Shows the toolbar and focuses it, for Alt+F10 in a text. */
    showAndFocus() {
      flushSync(() => setShown(true));
      enterToolbar(bar.current);
    },
    /** Shows the toolbar for a text, or hides it again. */
    toggle(field: RichField) {
      const isOpen = isShown && present?.key === field.key;
      setShown(!isOpen);
      setActive(field);
      field.editor.view.focus();
    },
  };
}

export const [SharedToolbarContext, useDetailsToolbar] = createRequiredContext<
  ReturnType<typeof useSharedToolbar>
>('useDetailsToolbar must be used within a LoreDetailsTab');
