import { Paper, type Theme } from '@mui/material';
import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useRef } from 'react';
import { useNovelEditorLayout } from '../kit/frame/NovelEditorLayout';
import { focusAfterDeletion } from '../kit/keys/focus-after-deletion';
import { useWindowListeners } from '../kit/window-events';
import { isInsidePopoverSurface } from './popover-surfaces';

/** The text of a scene in which the writer was before they clicked in the sidebar. */
let textBefore: HTMLElement | null = null;

/** The event handlers of the sidebar that remember this text. */
export const rememberLeftText = {
  onMouseDownCapture() {
    const { activeElement } = document;
    if (activeElement?.matches('.scene-text .ProseMirror')) textBefore = activeElement as HTMLElement;
  },
  onClickCapture({ detail }: MouseEvent) {
    // A writer who opens a card by a key came through the sidebar and returns there.
    const isByKey = detail === 0;
    if (isByKey) textBefore = null;
  },
};

interface CardBesideSidebarProps {
  label: string;
  onClose: () => void;
  children: ReactNode;
}

/** The parts of the page in which a click does not close the card. */
const frame = ['aside:not(.outline-panel)', '[data-note-dialog-safe]'];
/** The width of the card, in pixels. */
const width = 550;
const gap = 16;

/** Shows a note or a lore entry beside the sidebar, above the text. It closes when the writer returns to the text. */
export function CardBesideSidebar({ label, onClose, children }: CardBesideSidebarProps) {
  const card = useRef<HTMLDivElement>(null);
  /** Whether words of the card are being dragged into a text. The card stays, so that one undo takes them back. */
  const isDragged = useRef(false);
  useWindowListeners({
    mousedown(event) {
      if (!isInsidePopoverSurface(event, card.current, frame)) onClose();
    },
    // A key may also lead to the text or its toolbar, such as F6 or Ctrl+F. The card would hide them.
    focusin({ target }) {
      if (!isDragged.current && (target as Element).closest('#main-content')) onClose();
    },
  });
  useEffect(
    () => () => {
      // The item in the list that has closed the card would take the next letters.
      if (document.activeElement?.matches('aside [data-stop]')) textBefore?.focus({ preventScroll: true });
      textBefore = null;
    },
    [],
  );
  const { isResizing } = useNovelEditorLayout();
  const closeCard = (event: KeyboardEvent) => {
    // Escape must not close anything else.
    event.stopPropagation();
    event.preventDefault();
    onClose();
    returnFromCard();
  };
  return (
    <Paper
      ref={card}
      role="dialog"
      aria-label={label}
      elevation={8}
      onDragStart={() => {
        isDragged.current = true;
      }}
      onDragEnd={() => {
        isDragged.current = false;
      }}
      onKeyDown={(event) => closes(event) && closeCard(event)}
      // An editor in the card would swallow the key, so it is handled before.
      onKeyDownCapture={(event) => closesFromText(event) && closeCard(event)}
      sx={{
        position: 'fixed',
        top: 80,
        left: `min(var(--ra-sidebar-width) + ${gap}px, 100vw - ${width + gap}px)`,
        width,
        maxWidth: `calc(100vw - ${2 * gap}px)`,
        maxHeight: 'calc(100vh - 100px)',
        overflowY: 'auto',
        scrollbarGutter: 'stable',
        zIndex: 1250,
        transition: ({ transitions }: Theme) =>
          isResizing ? 'none' : transitions.create('left', { duration: 200, easing: 'ease-out' }),
      }}
    >
      {children}
    </Paper>
  );
}

/**
 * Returns the focus to the text in which the writer was, or else to the list from which an entry was opened, unless they
 * are already typing elsewhere. If the entry is no longer in the list, its first stop gets the focus.
 */
export function returnFromCard(list = document.querySelector('aside [role=tabpanel]:not([hidden])')) {
  if (!document.activeElement?.matches('body, [role=dialog] *, [data-lore-entry] *')) return;
  if (textBefore?.isConnected) return textBefore.focus({ preventScroll: true });
  const target =
    list?.querySelector<HTMLElement>('[data-stop][aria-current]') ??
    list?.querySelector<HTMLElement>('[data-stop][tabindex="0"]') ??
    list?.querySelector<HTMLElement>('button');
  target?.focus();
  // The list may still show an entry that was just deleted. When it disappears, the next one gets the focus.
  focusAfterDeletion(target);
}

/** Whether Escape in an editor closes the card. With an open slash menu, it closes that menu instead. */
function closesFromText({ key, target, currentTarget, nativeEvent }: KeyboardEvent<HTMLElement>): boolean {
  const text = (target as HTMLElement).closest('.ProseMirror');
  const isOwn = text && currentTarget.contains(text) && !text.hasAttribute('aria-activedescendant');
  return key === 'Escape' && Boolean(isOwn) && !nativeEvent.isComposing;
}

/** Whether Escape outside of an editor closes the card. Toolbars and menus handle the key themselves. */
function closes({ key, target, currentTarget, defaultPrevented }: KeyboardEvent<HTMLElement>): boolean {
  const field = target as HTMLElement;
  const isOwn = currentTarget.contains(field) && !field.closest('.ProseMirror, [role=toolbar]');
  return key === 'Escape' && isOwn && !defaultPrevented;
}
