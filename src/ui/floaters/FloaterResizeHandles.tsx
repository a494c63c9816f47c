/*
 * Lays invisible buttons over the edges and corners of an open card. A press on one hands its id,
 * such as `ne`, to `resizeFloater` together with the card's rectangle. The same id selects the
 * cursor and the mark drawn on hover.
 */
import { ButtonBase } from '@mui/material';
import type { FloaterResizeHandle } from '#shared/records/windows';
import { useTexts } from '../i18n/use-texts';
import { resizeFloater } from './drag-and-resize';
import type { OverlayFloater } from './floaters';
import type { FloaterLayout } from './layout';
import type { FloaterOverlay } from './overlay';
import { rectStyle } from './rect-style';

interface FloaterResizeHandlesProps {
  floater: OverlayFloater;
  /**
   * Must have a `cardRect`: the press handler relies on it, and the page renders the handles only
   * for a floater with a card.
   */
  layout: FloaterLayout;
  overlay: FloaterOverlay;
}

/** Handles for resizing, along the edges and corners of a card. */
export function FloaterResizeHandles({ floater, layout, overlay }: FloaterResizeHandlesProps) {
  const translate = useTexts();
  const name = floater.label ?? floater.initials;
  // The handles work by pointer alone, so `tabIndex` keeps them out of the tab order.
  return layout.resizeHandleRects.map(({ id, x, y, width, height }) => (
    <ButtonBase
      key={id}
      aria-label={translate('floaters.resize', { name, side: translate(`floaters.sides.${id}`) })}
      tabIndex={-1}
      onPointerDown={(event) => resizeFloater(event, floater, layout.cardRect!, id, overlay)}
      style={rectStyle({ left: x, top: y, width, height })}
      sx={{
        pointerEvents: 'auto',
        touchAction: 'none',
        cursor: cursors[id],
        '&::after': { content: '""', position: 'absolute', opacity: 0, ...glyphOf(id) },
        '&:hover::after, &:active::after': { opacity: 1 },
      }}
    />
  ));
}

const cursors: Record<FloaterResizeHandle, string> = {
  n: 'ns-resize',
  s: 'ns-resize',
  e: 'ew-resize',
  w: 'ew-resize',
  ne: 'nesw-resize',
  sw: 'nesw-resize',
  nw: 'nwse-resize',
  se: 'nwse-resize',
};

/**
 * Turns the letters of a handle id into CSS sides.
 */
const sides = { n: 'top', s: 'bottom', e: 'right', w: 'left' } as const;

/** The mark that a handle shows on hover: a bar for an edge, a bracket for a corner. */
function glyphOf(id: FloaterResizeHandle) {
  // `ne` gives `top` and `right`, while `e` gives `right` and undefined. Corner ids start with `n`
  // or `s`, so `first` is the vertical side there.
  const [first, second] = [...id].map((letter) => sides[letter as keyof typeof sides]);
  if (second) {
    // For `ne` this is `borderTopRightRadius`, the corner where the two lines meet.
    const corner = `border${first === 'top' ? 'Top' : 'Bottom'}${second === 'left' ? 'Left' : 'Right'}Radius`;
    const lines = { [`${first}`]: 0, [second]: 0, [corner]: 10, width: 14, height: 14 };
    const line = '2px solid currentColor';
    return { ...lines, [`border-${first}`]: line, [`border-${second}`]: line };
  }
  // For `n`, the bar is 2px high at the top and ends 12px before both corners. For `e`, it is 2px
  // wide at the right.
  const isHorizontal = first === 'top' || first === 'bottom';
  return {
    [`${first}`]: 0,
    backgroundColor: 'currentColor',
    ...(isHorizontal ? { left: 12, right: 12, height: 2 } : { top: 12, bottom: 12, width: 2 }),
  };
}
