import { Tooltip } from '@mui/material';
import { useState } from 'react';
import { useWindowListeners } from '../window-events';

/** A control that shows no word, and has neither a tooltip nor a title that would say more than its name. */
function iconAt(target: EventTarget | null): Element | null {
  const control =
    target instanceof Element && target.closest<HTMLElement>(':is(button, a)[aria-label]:not([title])');
  // biome-ignore lint/performance/useDomNodeTextContent: a narrow bar hides the text of some buttons
  return control && !/\p{L}/u.test(control.innerText) && !control.closest('[data-tooltip]') ? control : null;
}

/** Shows the name of the icon under the pointer. A tooltip for each icon would make long lists slow. */
export function IconNames() {
  const [icon, setIcon] = useState<Element | null>(null);
  const [isOpen, setOpen] = useState(false);
  const show = (found: Element | null) => {
    // The tooltip keeps its text and its place while it fades out.
    if (found) setIcon(found);
    setOpen(found !== null);
  };
  useWindowListeners({
    pointerover: ({ target }) => show(iconAt(target)),
    focusin: ({ target }) => show((target as Element).matches(':focus-visible') ? iconAt(target) : null),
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
      title={icon?.ariaLabel}
      slotProps={{
        popper: { anchorEl: icon },
        transition: { style: { transitionDelay: isOpen ? '500ms' : '0ms' } },
      }}
    >
      <span />
    </Tooltip>
  );
}
