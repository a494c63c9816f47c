import type { FloaterRect } from './layout';

/**
 * Puts a box exactly there, counted from the corner of what it lies in. For `style`: a floater that is dragged would
 * leave a rule in the style sheet for every place on its way.
 */
export const placeAt = ({ left, top, width, height }: FloaterRect, inside = { left: 0, top: 0 }) =>
  ({ position: 'absolute', left: left - inside.left, top: top - inside.top, width, height }) as const;
