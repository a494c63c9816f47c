import { useEffect } from 'react';

const takesClicks = 'button, a, input, textarea, select, label, [contenteditable], [tabindex], [draggable]';

/** A click on the empty page beside the text takes no caret away: whoever types on goes on writing. */
export function useStayingCaret() {
  useEffect(() => {
    const stay = (event: MouseEvent) => {
      const isWriting = document.activeElement?.matches('.scene-text .ProseMirror');
      const isOnPage = event.target instanceof Element && !event.target.closest(takesClicks);
      // Marked text is let go by such a click.
      if (isWriting && isOnPage && getSelection()?.isCollapsed) event.preventDefault();
    };
    document.addEventListener('mousedown', stay);
    return () => document.removeEventListener('mousedown', stay);
  }, []);
}
