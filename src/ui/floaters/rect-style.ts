import type { FloaterRect } from './layout';

/**
 * Styles for a box at a fixed position inside another one. They belong into `style`, not `sx`, which would add a CSS
 * rule for every position of a drag.
 */
export const rectStyle = ({ left, top, width, height }: FloaterRect, container = { left: 0, top: 0 }) =>
  ({ position: 'absolute', left: left - container.left, top: top - container.top, width, height }) as const;
