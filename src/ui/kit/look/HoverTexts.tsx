import { Tooltip } from '@mui/material';
import { useState, useSyncExternalStore } from 'react';
import { useWindowListeners } from '../window-events';

/** A control that shows no word, and has neither a tooltip nor a title that would say more than its name. */
function iconAt(target: Element): Element | null {
  const control = target.closest<HTMLElement>(':is(button, a)[aria-label]:not([title])');
  // biome-ignore lint/performance/useDomNodeTextContent: a narrow bar hides the text of some buttons
  return control && !/\p{L}/u.test(control.innerText) && !control.closest('[data-tooltip]') ? control : null;
}

/** A text that does not fit into its line. */
function cutTextAt(target: Element): Element | null {
  const line = target.closest('.MuiTypography-noWrap, .MuiChip-label');
  return line && line.scrollWidth > line.clientWidth && !line.closest('[title], [data-tooltip]')
    ? line
    : null;
}

const findAt = (target: EventTarget | null) =>
  target instanceof Element ? (iconAt(target) ?? cutTextAt(target)) : null;

/**
 * Shows the name of the icon under the pointer, or the whole of a text that is cut off. A tooltip for each of them would
 * make long lists slow.
 */
export function HoverTexts() {
  const [place, setPlace] = useState<Element | null>(null);
  const [isOpen, setOpen] = useState(false);
  const show = (found: Element | null) => {
    // The tooltip keeps its text and its place while it fades out.
    if (found) setPlace(found);
    setOpen(found !== null);
  };
  // The name of an icon may tell a state, which can change while the pointer rests there.
  const text = useSyncExternalStore(
    (update) => {
      const observer = new MutationObserver(update);
      if (place && isOpen) observer.observe(place, { attributeFilter: ['aria-label'] });
      return () => observer.disconnect();
    },
    () => place?.ariaLabel ?? place?.textContent,
  );
  useWindowListeners({
    pointerover: ({ target }) => show(findAt(target)),
    focusin: ({ target }) => show((target as Element).matches(':focus-visible') ? findAt(target) : null),
    pointerout: ({ relatedTarget }) => relatedTarget || show(null),
    pointerdown: () => show(null),
    keydown: () => show(null),
  });
  return (
    <Tooltip
      // The empty element below must not get the name of the icon.
      describeChild
      disableHoverListener
      open={isOpen}
      title={text}
      slotProps={{
        popper: { anchorEl: place },
        transition: { style: { transitionDelay: isOpen ? '500ms' : '0ms' } },
      }}
    >
      <span />
    </Tooltip>
  );
}
