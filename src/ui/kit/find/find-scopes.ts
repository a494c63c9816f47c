import { useEffect, useRef, useState } from 'react';
import { letterOf } from '#shared/keyboard';
import { isInDialog } from '../keys/writing-place';
import { useWindowListeners } from '../window-events';

/** Decides which search Ctrl+F opens when the page has several: that of the part that the writer used last. */

interface Scope {
  root: HTMLElement;
  /** The number of the last click or focus inside; 0 before the first. */
  lastInteraction: number;
}

const scopes = new Map<string, Scope>();
let interactions = 0;

export const createFindShortcutScopeId = (): string => crypto.randomUUID();

export function registerFindShortcutScope(id: string, root: HTMLElement | null): () => void {
  if (!root) return () => {};
  const scope: Scope = { root, lastInteraction: 0 };
  const mark = () => {
    interactions += 1;
    scope.lastInteraction = interactions;
  };
  scopes.set(id, scope);
  root.addEventListener('pointerdown', mark, true);
  root.addEventListener('focusin', mark);
  return () => {
    root.removeEventListener('pointerdown', mark, true);
    root.removeEventListener('focusin', mark);
    if (scopes.get(id) === scope) scopes.delete(id);
  };
}

/** Whether Ctrl+F is for this part. With several parts of which the writer has used none, it is for none of them. */
export function isActiveFindShortcutScope(id: string): boolean {
  const visible = [...scopes].filter(
    ([, { root }]) => root.isConnected && root.checkVisibility({ visibilityProperty: true }),
  );
  const latest = Math.max(...visible.map(([, { lastInteraction }]) => lastInteraction));
  if (latest === 0) return visible.length === 1 && visible[0]![0] === id;
  return visible.some(([visibleId, { lastInteraction }]) => visibleId === id && lastInteraction === latest);
}

/** Ctrl+F opens this search while the writer is in the part of the page that the ref is given to. */
export function useFindShortcut(open: () => void) {
  const root = useRef<HTMLDivElement>(null);
  const [scope] = useState(createFindShortcutScopeId);
  useEffect(() => registerFindShortcutScope(scope, root.current), [scope]);
  useWindowListeners({
    keydown(event) {
      const isFind = (event.ctrlKey || event.metaKey) && !event.shiftKey && letterOf(event) === 'f';
      if (!isFind || isInDialog() || !isActiveFindShortcutScope(scope)) return false;
      open();
      return true;
    },
  });
  return root;
}
