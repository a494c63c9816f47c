import { Paper, type Theme } from '@mui/material';
import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useRef } from 'react';
import { useNovelEditorLayout } from '../kit/frame/NovelEditorLayout';
import { focusAfterDeletion } from '../kit/keys/focus-after-deletion';
import { isInsidePopoverSurface } from './popover-surfaces';

/** The scene's text that the writer has left for the sidebar, to look something up by mouse. */
let textLeft: HTMLElement | null = null;

/** For the sidebar. */
export const leavesText = {
  onMouseDownCapture() {
    const { activeElement } = document;
    if (activeElement?.matches('.scene-text .ProseMirror')) textLeft = activeElement as HTMLElement;
  },
  onClickCapture({ detail }: MouseEvent) {
    const isByKey = detail === 0;
    if (isByKey) textLeft = null;
  },
};

interface CardBesideSidebarProps {
  label: string;
  onClose: () => void;
  children: ReactNode;
}

/** A press there is about the sidebar and the bar, not about the text behind the card. */
const frame = ['aside:not(.outline-panel)', '[data-note-dialog-safe]'];
/** In pixels. */
const width = 550;
const gap = 16;

/**
 * Holds a note or a lore entry beside the list that it was chosen from, over the text, until the writer goes back
 * there.
 */
export function CardBesideSidebar({ label, onClose, children }: CardBesideSidebarProps) {
  const card = useRef<HTMLDivElement>(null);
  const close = useRef(onClose);
  close.current = onClose;
  useEffect(() => {
    const closeElsewhere = (event: Event) => {
      if (!isInsidePopoverSurface(event, card.current, frame)) close.current();
    };
    // A key leads there too, to the search in the manuscript, and the card would hide it.
    const closeOverBar = ({ target }: Event) => {
      if ((target as Element).closest('[data-tamberlyn-context-bar]')) close.current();
    };
    document.addEventListener('mousedown', closeElsewhere);
    document.addEventListener('focusin', closeOverBar);
    return () => {
      textLeft = null;
      document.removeEventListener('mousedown', closeElsewhere);
      document.removeEventListener('focusin', closeOverBar);
    };
  }, []);
  const { isResizing } = useNovelEditorLayout();
  const leave = (event: KeyboardEvent) => {
    // The key closes nothing else.
    event.stopPropagation();
    event.preventDefault();
    onClose();
    if (textLeft?.isConnected) textLeft.focus({ preventScroll: true });
    else backToList();
  };
  return (
    <Paper
      ref={card}
      role="dialog"
      aria-label={label}
      elevation={8}
      onKeyDown={(event) => closes(event) && leave(event)}
      // The text itself would take the key without doing anything with it.
      onKeyDownCapture={(event) => closesFromText(event) && leave(event)}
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
 * The writer goes on in the list that something was chosen from, beside its entry when that has left the list. Who
 * writes elsewhere already stays there.
 */
export function backToList(list = document.querySelector('aside [role=tabpanel]:not([hidden])')) {
  if (!document.activeElement?.matches('body, [role=dialog] *, [data-lore-entry] *')) return;
  const place =
    list?.querySelector<HTMLElement>('[data-stop][aria-current]') ??
    list?.querySelector<HTMLElement>('[data-stop][tabindex="0"]') ??
    list?.querySelector<HTMLElement>('button');
  place?.focus();
  focusAfterDeletion(place);
}

/** While the text offers something to choose, the key puts that away. */
function closesFromText({ key, target, currentTarget, nativeEvent }: KeyboardEvent<HTMLElement>): boolean {
  const text = (target as HTMLElement).closest('.ProseMirror');
  const isOwn = text && currentTarget.contains(text) && !text.hasAttribute('aria-activedescendant');
  return key === 'Escape' && Boolean(isOwn) && !nativeEvent.isComposing;
}

/** In a toolbar and in a menu the key has another meaning. */
function closes({ key, target, currentTarget, defaultPrevented }: KeyboardEvent<HTMLElement>): boolean {
  const field = target as HTMLElement;
  const isOwn = currentTarget.contains(field) && !field.closest('.ProseMirror, [role=toolbar]');
  return key === 'Escape' && isOwn && !defaultPrevented;
}
