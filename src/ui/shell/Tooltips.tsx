import { Tooltip } from '@mui/material';
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react';

/** In milliseconds. */
const showAfter = 500;

/**
 * Says of what is under the pointer, or was reached by the keyboard, what it has as `data-tooltip`. There is one for all
 * that stands around an open novel: each of the library's own renders a second time as soon as it is on the page, and
 * the text would wait for all of them.
 */
export function Tooltips() {
  const [told, setTold] = useState<Element | null>(null);
  const text = useTooltipOf(told);
  useEffect(() => {
    let near: Element | null = null;
    let timer: ReturnType<typeof setTimeout>;
    const hide = () => {
      clearTimeout(timer);
      setTold(null);
    };
    const approach = (target: EventTarget | null) => {
      const next = target instanceof Element ? target.closest('[data-tooltip]') : null;
      if (next === near) return;
      near = next;
      hide();
      if (next) timer = setTimeout(setTold, showAfter, next);
    };
    const end = new AbortController();
    const on = { signal: end.signal, capture: true };
    document.addEventListener('pointerover', ({ target }) => approach(target), on);
    // Out of the window nothing else comes under the pointer.
    document.addEventListener('pointerout', ({ relatedTarget }) => approach(relatedTarget), on);
    document.addEventListener(
      'focusin',
      ({ target }) => (target as Element).matches(':focus-visible') && approach(target),
      on,
    );
    document.addEventListener('pointerdown', hide, on);
    document.addEventListener('keydown', hide, on);
    return () => {
      end.abort();
      clearTimeout(timer);
    };
  }, []);
  if (!told || !text) return null;
  return (
    <Tooltip open title={text} slotProps={{ popper: { anchorEl: told } }}>
      <span />
    </Tooltip>
  );
}

/** As it is at this moment: some tell how far something is. */
function useTooltipOf(element: Element | null) {
  const subscribe = useCallback(
    (onChange: () => void) => {
      const observer = new MutationObserver(onChange);
      if (element) observer.observe(element, { attributeFilter: ['data-tooltip'] });
      return () => observer.disconnect();
    },
    [element],
  );
  return useSyncExternalStore(subscribe, () => element?.getAttribute('data-tooltip'));
}
