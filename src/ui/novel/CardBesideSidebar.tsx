import { Paper, type Theme } from '@mui/material';
import { type KeyboardEvent, type ReactNode, useRef } from 'react';
import { flushSync } from 'react-dom';
import { useNovelEditorLayout } from '../kit/frame/NovelEditorLayout';
import { focusAfterDeletion } from '../kit/keys/focus-after-deletion';
import { isModifier, isUsingMouse } from '../kit/keys/input';
import { isWriting, returnToPlace } from '../kit/keys/last-place';
import { directionOf } from '../kit/undo/direction';
import { usePageEvent, useWindowListeners } from '../kit/window-events';
import { isInsidePopoverSurface } from './popover-surfaces';

interface CardBesideSidebarProps {
  label: string;
  onClose: () => void;
  /** The buttons of the title bar that do not close the card. */
  safeButtons?: string;
  children: ReactNode;
}

/** The width of the card, in pixels. */
const width = 550;
const gap = 16;

/** Shows a note or a lore entry beside the sidebar, above the text. It closes when the writer returns to the text. */
export function CardBesideSidebar({ label, onClose, safeButtons = '*', children }: CardBesideSidebarProps) {
  const card = useRef<HTMLDivElement>(null);
  /** Whether words of the card are being dragged into a text. The card stays, because they leave it after the drop. */
  const isDragged = useRef(false);
  const frame = ['aside:not(.outline-panel)', `[data-note-dialog-safe] ${safeButtons}`];
  /**
   * The card would hide the text or toolbar to which a key leads, such as F6 or Ctrl+F. The writer may also be in the text
   * below the card, if that has opened to show what an undo has changed.
   */
  const closeForText = ({ target }: Pick<Event, 'target'>) => {
    if (!isDragged.current && (target as Element).closest('#main-content')) onClose();
  };
  useWindowListeners({
    mousedown(event) {
      if (isInsidePopoverSurface(event, card.current, frame)) return;
      onClose();
      // The press only closes the card, unless it leads into another text or begins to drag something.
      if ((event.target as Element).closest('[contenteditable], input, textarea, [draggable=true]')) return;
      event.preventDefault();
    },
    focusin: closeForText,
    // An undo may change what the card shows. After any other change, it closes the card by the event below.
    keydown: (event) => isModifier(event) || directionOf(event) || closeForText(event),
  });
  usePageEvent('tamberlyn:undoneOnPage', () => closeForText({ target: document.activeElement }));
  const { isResizing } = useNovelEditorLayout();
  const closeCard = (event: KeyboardEvent) => {
    // Escape must not close anything else.
    event.stopPropagation();
    event.preventDefault();
    leaveCard(onClose);
  };
  return (
    <Paper
      ref={card}
      role="dialog"
      tabIndex={-1}
      aria-label={label}
      elevation={8}
      // The handle of a block stops the event.
      onDragStartCapture={() => {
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
        outline: 'none',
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
 * Closes a card. The writer goes on where they were before, or else in the list from which they opened the entry. If that
 * is no longer in the list, the first stop gets the focus.
 */
export function leaveCard(
  close: () => void,
  list = document.querySelector('aside [role=tabpanel]:not([hidden])'),
) {
  // A press on a control of the card has left the focus in its text. A space in the next words would press the entry.
  const isInText = isUsingMouse() && isWriting();
  flushSync(close);
  const stop =
    list?.querySelector<HTMLElement>('[data-stop][aria-current]') ??
    list?.querySelector<HTMLElement>('[data-stop][tabindex="0"]') ??
    list?.querySelector<HTMLElement>('button');
  returnToPlace(isInText ? null : stop);
  // The list may still show an entry that was just deleted. When it disappears, the next one gets the focus.
  focusAfterDeletion();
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
