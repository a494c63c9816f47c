/*
 * Checks the arithmetic of bubbles, bars and cards with plain numbers, without rendering anything.
 * Bubble positions are limited to 950 by 600, and as a bubble is 50 wide, the window they stand
 * for measures 1000 by 650. Expected card edges follow from that larger size. The helper `layout`
 * fixes the values that most layout tests share.
 */
import { expect, test } from 'vitest';
import {
  bubblesOverlap,
  constrainDraggedPosition,
  findFreeFloaterSpot,
  separateFloaters,
  snapToEdge,
} from './bubbles';
import { computeFloaterLayout, computeResizeHandleRect, desiredCompactBarWidth } from './layout';

const bounds = { maxX: 950, maxY: 600 };

// A floater snaps within 20 pixels of an edge but leaves it only beyond 36. So 30 returns to 0
// when it comes from 0, while 37 is free. At the far edge the limit is 914: 920 goes back to 950
// and 913 stays.
test.each([
  [19, 500, 0],
  [21, 500, 21],
  [30, 0, 0],
  [37, 0, 37],
  [931, undefined, 950],
  [920, 950, 950],
  [913, 950, 913],
])('a floater dragged to %d from %s comes to %d', (value, previous, expected) => {
  expect(snapToEdge(value, previous, 0, 950)).toBe(expected);
  expect(
    constrainDraggedPosition(
      { x: value, y: 300 },
      bounds,
      previous === undefined ? undefined : { x: previous, y: 300 },
    ).x,
  ).toBe(expected);
});

test('new floaters fill the right edge downwards, then the next column', () => {
  const placed: { x: number; y: number }[] = [];
  for (let count = 0; count < 12; count += 1) placed.push(findFreeFloaterSpot(placed, bounds));
  expect(placed.slice(0, 2)).toEqual([
    { x: 906, y: 44 },
    { x: 906, y: 106 },
  ]);
  // The first column holds nine bubbles, from y 44 to 540 in steps of 62. The next step, 602, is
  // clamped to 600, just 60 from the last one, so the search moves left to 906 - 62 = 844.
  expect(placed[9]).toEqual({ x: 844, y: 44 });
  expect(findFreeFloaterSpot([], { maxX: 0, maxY: 0 })).toEqual({ x: 0, y: 0 });
});

test('bubbles push each other apart, and a locked one stays', () => {
  // Equal positions have no direction between them, so this pair is pushed along (1, 1). The first
  // pass leaves them about 61.1 apart, still under 62, and the second brings them to 62.5.
  const apart = separateFloaters(
    [
      { id: 'a', x: 300, y: 300 },
      { id: 'b', x: 300, y: 300 },
    ],
    bounds,
  );
  expect(bubblesOverlap(apart[0]!, apart[1]!)).toBe(false);
  expect(apart[1]!.x).toBeGreaterThan(apart[0]!.x);
  const many = Array.from({ length: 20 }, (_, index) => ({ id: String(index), x: 400 + index, y: 300 }));
  const [held, ...others] = separateFloaters(many, bounds, { lockedIds: ['0'] });
  expect(held).toEqual(many[0]);
  expect(others.every(({ x, y }) => x >= 0 && x <= 950 && y >= 0 && y <= 600)).toBe(true);
});

const layout = (x: number, mode: 'minimal' | 'compact' | 'extended', more = {}) =>
  computeFloaterLayout({ mode, x, y: 100, bounds, desiredCompactWidth: 200, ...more });

test('the bar opens to the side with more room, and changes sides only for clearly more', () => {
  expect(layout(10, 'compact').side).toBe('right');
  expect(layout(900, 'compact').side).toBe('left');
  // At 470 there are 470 pixels on the left and 480 on the right, too small a difference to change
  // sides. At 440 it is 440 against 510, and the bar turns.
  expect(layout(470, 'compact', { previousSide: 'left' }).side).toBe('left');
  expect(layout(440, 'compact', { previousSide: 'left' }).side).toBe('right');
  const narrow = computeFloaterLayout({ mode: 'compact', x: 20, y: 0, bounds: { maxX: 60, maxY: 60 } });
  expect([narrow.side, narrow.barRect!.width]).toEqual(['right', 66]);
});

test.each(['left', 'right'] as const)('on the %s the parts of the bar do not overlap', (side) => {
  const { barRect, labelRect, avatarRect, ...rects } = layout(side === 'left' ? 900 : 10, 'compact', {
    showDialogueButton: true,
    showChatButton: true,
  });
  const { collapseButtonRect, toggleButtonRect, dialogueButtonRect, chatButtonRect } = rects;
  // The buttons keep this order from left to right on both sides; they are not mirrored with the
  // bar.
  const order = [toggleButtonRect, dialogueButtonRect, chatButtonRect].map((rect) => rect!.left);
  expect(order).toEqual([...order].sort((one, other) => one - other));
  const row = [
    collapseButtonRect,
    toggleButtonRect,
    dialogueButtonRect,
    chatButtonRect,
    labelRect,
    avatarRect,
  ]
    .map((rect) => rect!)
    .sort((one, other) => one.left - other.left);
  for (const [index, rect] of row.slice(1).entries())
    expect(rect.left).toBeGreaterThanOrEqual(row[index]!.left + row[index]!.width);
  // The collapse button sits at the end of the bar that points away from the bubble, so the gap is
  // measured from the left end or the right end.
  const outerEnd =
    side === 'left'
      ? collapseButtonRect!.left - barRect!.left
      : barRect!.left + barRect!.width - collapseButtonRect!.left - 18;
  expect(outerEnd).toBe(8);
});

// The card starts 48 below y, which overlaps the 50 pixel bar by 2. From y 350 it is shortened to
// end at 650, the bottom of the window. At y 600 it moves above, and 242 + 360 = 602 gives the
// same overlap.
test.each([
  ['as wished', 100, { top: 148, height: 360 }],
  ['lower near the bottom', 350, { top: 398, height: 252 }],
  ['above the bar at the bottom', 600, { top: 242, height: 360 }],
])('a card is %s', (_, y, card) => expect(layout(500, 'extended', { y }).cardRect).toMatchObject(card));

test('a card hangs centred below its bar, with handles around it', () => {
  const { barRect, cardRect, resizeHandleRects, hitTargetRect } = layout(500, 'extended', {
    desiredExtendedWidth: 100,
  });
  // The wish for 100 is raised to 320. Half the bar is 100 and half the card 160, which puts both
  // on one centre line.
  expect(cardRect).toEqual({ left: barRect!.left + 100 - 160, top: 148, width: 320, height: 360 });
  expect(resizeHandleRects.map(({ id }) => id)).toEqual(['n', 's', 'e', 'w', 'ne', 'nw', 'se', 'sw']);
  expect(hitTargetRect.height).toBe(50);
  // Centring gives way to the window here: 580 + 420 = 1000, its right edge.
  expect(layout(950, 'extended').cardRect).toMatchObject({ left: 580, width: 420 });
  const card = { left: 100, top: 100, width: 400, height: 300 };
  // The handle straddles the card's right edge at 500, and stops 16 short of each corner to leave
  // room for the corner handles.
  expect(computeResizeHandleRect(card, 'e')).toEqual({ id: 'e', x: 494, y: 116, width: 12, height: 268 });
  expect(computeResizeHandleRect(card, 'nw')).toEqual({ id: 'nw', x: 92, y: 92, width: 16, height: 16 });
});

test('a bar is as wide as its label asks, within limits', () => {
  const none = { showDialogueButton: false, showChatButton: false };
  // A label of 70 gives 161, and both buttons together add 46. Widths outside 152 to 260 are cut
  // to those limits.
  expect(desiredCompactBarWidth(70, none)).toBe(161);
  expect(desiredCompactBarWidth(70, { showDialogueButton: true, showChatButton: true })).toBe(207);
  expect([desiredCompactBarWidth(0, none), desiredCompactBarWidth(900, none)]).toEqual([152, 260]);
});
