import { Tooltip } from '@mui/material';
import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useWindowListeners } from '../kit/window-events';

/** The time before a tooltip appears, in milliseconds. */
const showAfter = 500;

/**
 * Shows the `data-tooltip` of the element that has the pointer or the focus. All elements around an open novel share
 * this tooltip. The library's tooltips render twice each, which would delay the text.
 */
export function Tooltips() {
  const [anchor, setAnchor] = useState<Element | null>(null);
  const text = useTooltipOf(anchor);
  const hovered = useRef<Element>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const hide = () => {
    clearTimeout(timer.current);
    setAnchor(null);
  };
  const hover = (target: EventTarget | null) => {
    const next = target instanceof Element ? target.closest('[data-tooltip]') : null;
    if (next === hovered.current) return;
    hovered.current = next;
    hide();
    if (next) timer.current = setTimeout(setAnchor, showAfter, next);
  };
  const listeners = {
    pointerover: ({ target }: Event) => hover(target),
    // When the pointer leaves the window, there is no `pointerover` for another element.
    pointerout: ({ relatedTarget }: PointerEvent) => hover(relatedTarget),
    focusin({ target }: Event) {
      if ((target as Element).matches(':focus-visible')) hover(target);
    },
    pointerdown: hide,
    keydown: hide,
  };
  useWindowListeners(listeners, { capture: true });
  if (!anchor || !text) return null;
  return (
    <Tooltip open title={text} slotProps={{ popper: { anchorEl: anchor } }}>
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
