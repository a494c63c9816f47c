import { Tooltip } from '@mui/material';
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react';

/** The time before a tooltip appears, in milliseconds. */
const showAfter = 500;

/**
 * Shows the `data-tooltip` of the element that has the pointer or the focus. All elements around an open novel share
 * this tooltip. The library's tooltips render twice each, which would delay the text.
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
    // When the pointer leaves the window, there is no `pointerover` for another element.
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

/** The current tooltip of an element. It may change while it is shown, for example to tell the progress of a task. */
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
