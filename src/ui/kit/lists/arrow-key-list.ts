import { type FocusEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';

export interface ListStop {
  'data-stop': string;
  tabIndex: 0 | -1;
}

const stops = '[data-stop]';
const stopAt = (target: EventTarget) => (target as Element).closest<HTMLElement>(stops);

/**
 * Makes a list a single stop for the Tab key. The arrow keys move between its items:
 *
 *     const { list, stopOf } = useArrowKeyList(ids, selectedId);
 *     <div {...list}>{ids.map((id) => <button key={id} {...stopOf(id)}>…
 */
export function useArrowKeyList(ids: readonly string[], selectedId: string | null = null) {
  const [reachedId, setReachedId] = useState<string | null>(null);
  const stopId = [reachedId, selectedId].find((id) => id !== null && ids.includes(id)) ?? ids[0];
  const container = useRef<HTMLDivElement>(null);
  const isListed = selectedId !== null && ids.includes(selectedId);
  useEffect(() => {
    // The selected item may be new or chosen on another screen, and thus out of view.
    const selected = isListed && container.current?.querySelector(`[data-stop="${CSS.escape(selectedId)}"]`);
    if (selected) selected.scrollIntoView({ block: 'nearest' });
  }, [isListed, selectedId]);
  return {
    list: {
      ref: container,
      onKeyDown: stepThrough,
      onFocus: ({ target }: FocusEvent) => setReachedId(stopAt(target)?.dataset.stop ?? stopId ?? null),
    },
    stopOf: (id: string): ListStop => ({ 'data-stop': id, tabIndex: id === stopId ? 0 : -1 }),
  };
}

function stepThrough(event: KeyboardEvent<HTMLElement>) {
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>(stops)];
  const at = all.indexOf(stopAt(event.target)!);
  const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: all.length - 1 }[event.key];
  if (next === undefined || at < 0) return;
  event.preventDefault();
  all[next]?.focus();
}
