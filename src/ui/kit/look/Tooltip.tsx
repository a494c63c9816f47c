import { Tooltip as LibraryTooltip, type TooltipProps } from '@mui/material';
import { cloneElement, type PointerEvent, type ReactElement, type RefCallback } from 'react';

/**
 * The library's tooltip, which gets its element only when the pointer or the focus is on it. Otherwise all tooltips would
 * render once more before their page appears, and a novel would open 40 ms later.
 */
export const Tooltip = ({ children, ...tooltip }: TooltipProps) => (
  <LibraryTooltip {...tooltip}>
    <Target
      {...(children.props as object)}
      data-tooltip={tooltip.title ? true : undefined}
      ref={undefined}
      element={children}
    />
  </LibraryTooltip>
);

/** The element with the tooltip's listeners. It keeps its own ref; this `ref` tells the tooltip where to appear. */
function Target({ element, ref, ...props }: { element: ReactElement; ref?: RefCallback<Element> }) {
  const onPointerEnter = (event: PointerEvent) => ref?.(event.currentTarget);
  return cloneElement(element, { ...props, onPointerEnter } as object);
}
