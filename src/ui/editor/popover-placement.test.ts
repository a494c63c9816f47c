/*
 * Checks when a card is moved away from another popover, where it ends up, and how the penalties
 * of a place add up. The fixed rectangles put the card directly below its anchor in a window of
 * 1000 by 800 pixels.
 */
import { describe, expect, test } from 'vitest';
import {
  placePopoverAvoiding,
  popoverPlacementScore,
  rectAt,
  rectDistance,
  viewportOverflow,
} from './popover-placement';

const viewport = { width: 1000, height: 800 };
const anchorRect = rectAt(400, 300, 60, 20);
const popupRect = rectAt(400, 320, 320, 170);

test.each([
  ['stays', 12, true],
  ['moves', 11, false],
])('the card %s with the other popover %i pixels away', (_, distance, stays) => {
  const obstacleRect = rectAt(popupRect.right + distance, 320, 200, 200);
  const placed = placePopoverAvoiding({ anchorRect, popupRect, obstacleRect, viewport });
  // An unmoved card gives back the very same anchor object, so identity is compared here.
  expect(placed === anchorRect).toBe(stays);
});

describe('a card that is in the way', () => {
  test.each([
    ['right below the name', rectAt(400, 320, 340, 260)],
    ['at the right edge', rectAt(640, 250, 340, 260)],
  ])('moves clear of a popover %s and stays in the window', (_, obstacleRect) => {
    const placed = placePopoverAvoiding({ anchorRect, popupRect, obstacleRect, viewport });
    // The card keeps its offset from the anchor, so it moves by as much as the anchor did.
    const card = rectAt(
      popupRect.left + placed.left - anchorRect.left,
      popupRect.top + placed.top - anchorRect.top,
      popupRect.width,
      popupRect.height,
    );
    expect(rectDistance(card, obstacleRect)).toBeGreaterThanOrEqual(12);
    expect(viewportOverflow(card, viewport, 8)).toBe(0);
  });
});

test('a position is worst if it covers the other popover, then if it is too near, then at the window’s edge, then if it is far away', () => {
  const score = (x: number, y: number) =>
    popoverPlacementScore({
      candidate: rectAt(x, y, 100, 100),
      obstacleRect: rectAt(200, 200, 100, 100),
      viewport,
      margin: 8,
      minSeparation: 12,
      popupCenterX: x + 50,
      popupCenterY: y + 50,
    });
  expect(score(400, 200)).toBe(0);
  // The gap is 10 pixels, 2 less than the 12 required.
  expect(score(310, 200)).toBe(2 * 350);
  // One column of 100 pixels is covered, and the distance is 0.
  expect(score(299, 200)).toBe(100 * 1000 + 12 * 350);
  // The right edge is at 995, 3 pixels past the limit of 992.
  expect(score(895, 200)).toBe(3 * 50);
});
