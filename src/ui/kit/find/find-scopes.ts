import { useEffect, useRef } from 'react';
import { letterOf } from '#shared/keyboard';
import { isInDialog } from '../keys/last-place';
import { useWindowListeners } from '../window-events';

/** Decides which search Ctrl+F opens when the page has several: that of the part that the writer used last. */

/** The number of the last click or focus in each of these parts; 0 before the first. */
const lastUses = new Map<HTMLElement, number>();
let uses = 0;

function watchUses(root: HTMLElement): () => void {
  const mark = () => {
    uses += 1;
    lastUses.set(root, uses);
  };
  lastUses.set(root, 0);
  root.addEventListener('pointerdown', mark, true);
  root.addEventListener('focusin', mark);
  return () => {
    root.removeEventListener('pointerdown', mark, true);
    root.removeEventListener('focusin', mark);
    lastUses.delete(root);
  };
}

/** Whether Ctrl+F is for this part. With several parts of which the writer has used none, it is for none of them. */
function isUsedLast(root: HTMLElement | null): boolean {
  const visible = [...lastUses].filter(
    ([part]) => part.isConnected && part.checkVisibility({ visibilityProperty: true }),
  );
  const latest = Math.max(...visible.map(([, use]) => use));
  const usedLast = visible.filter(([, use]) => use === latest);
  return usedLast.length === 1 && usedLast[0]![0] === root;
}

/** Ctrl+F opens this search while the writer is in the part of the page that the ref is given to. */
export function useFindShortcut(open: () => void) {
  const root = useRef<HTMLDivElement>(null);
  useEffect(() => watchUses(root.current!), []);
  useWindowListeners({
    keydown(event) {
      const isFind = (event.ctrlKey || event.metaKey) && !event.shiftKey && letterOf(event) === 'f';
      if (!isFind || isInDialog() || !isUsedLast(root.current)) return false;
      open();
      return true;
    },
  });
  return root;
}
