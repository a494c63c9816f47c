import type { Editor } from '@tiptap/core';
import { createContext, useContext, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { enterToolbar } from '../editor/field/SteadyEditor';
import type { RewriteTarget } from '../kit/window-events';

/** A text of the details tab, for the toolbar that all of them share. */
export interface RichField {
  key: string;
  label: string;
  target: RewriteTarget;
  editor: Editor;
}

const ownPlaces = [
  '[data-steady-rich-text-editor-root]',
  '[data-lore-shared-rich-text-toolbar]',
  // What the toolbar opens.
  '.MuiPopper-root',
  '.MuiDialog-root',
].join();

/** Which text the writer is in, and whether its toolbar is shown. */
export function useSharedToolbar() {
  const [active, setActive] = useState<RichField | null>(null);
  const [isShown, setShown] = useState(false);
  const bar = useRef<HTMLElement>(null);
  useEffect(() => {
    if (!active) return;
    const leave = ({ target }: FocusEvent) => {
      if (!(target as Element).closest(ownPlaces)) setActive(null);
    };
    document.addEventListener('focusin', leave);
    return () => document.removeEventListener('focusin', leave);
  }, [active]);
  // The text may have gone with its detail.
  const present = active?.editor.isDestroyed ? null : active;
  return {
    active: present,
    isShown,
    enter: setActive,
    /** Where the toolbar stands. */
    bar,
    hide() {
      setShown(false);
      // At once, for the next letter, and without scrolling: the writer may have read on, far from the caret.
      present?.editor.view.focus();
    },
    /** By keyboard, from a text. */
    goThere() {
      flushSync(() => setShown(true));
      enterToolbar(bar.current);
    },
    /** For the button of a text: shows its toolbar, or puts it away again. */
    toggle(field: RichField) {
      const isOpen = isShown && present?.key === field.key;
      setShown(!isOpen);
      setActive(field);
      field.editor.view.focus();
    },
  };
}

export const SharedToolbarContext = createContext<ReturnType<typeof useSharedToolbar> | null>(null);

export function useToolbarOfDetails() {
  const toolbar = useContext(SharedToolbarContext);
  if (!toolbar) throw new Error('useToolbarOfDetails must be used within a LoreDetailsTab');
  return toolbar;
}
