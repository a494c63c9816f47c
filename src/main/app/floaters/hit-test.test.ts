/*
 * Checks hit testing on three floaters that have passed through `readHitTargets`, as sent ones do,
 * and then the correction of bad values.
 */
import { expect, test } from 'vitest';
import { hitTestFloaters, NO_HOVER, readHitTargets } from './hit-test';

const box = (part: string, x: number, y: number, width: number, height: number) => ({
  [`${part}X`]: x,
  [`${part}Y`]: y,
  [`${part}Width`]: width,
  [`${part}Height`]: height,
});

/** The second floater is on top. Its body covers buttons of the first. */
const floaters = readHitTargets([
  {
    id: 'below',
    x: 0,
    y: 0,
    size: 40,
    closeX: 100,
    closeY: 0,
    closeSize: 20,
    ...box('chat', 130, 0, 20, 20),
  },
  {
    id: 'above',
    x: 300,
    y: 0,
    size: 40,
    ...box('hit', 90, 0, 100, 50),
    closeX: 110,
    closeY: 0,
    closeSize: 20,
    ...box('dialogue', 160, 0, 20, 20),
    ...box('card', 400, 0, 50, 50),
    resizeHandles: [{ id: 'x', x: 500, y: 0, width: 0, height: 10 }, 'nonsense'],
  },
  { id: 'closed', x: 600, y: 0, size: 10, closeX: 700, closeY: 0 },
]);

// Each row has a name, a point and the expected buttons; null means that nothing is hit. The
// bubble has radius 20 around (20, 20): (6, 6) gives 196 + 196 = 392, within 400, but (1, 1) gives
// 722.
test.each([
  ["a lower floater's button under the body of a higher one", 105, 10, { closeFloaterId: 'below' }],
  ['two close buttons that overlap', 115, 10, { closeFloaterId: 'above' }],
  ['the right and bottom edge of a button', 150, 20, { chatFloaterId: 'below' }],
  ['a button for dialogue', 170, 10, { dialogueFloaterId: 'above' }],
  ['a body', 95, 45, {}],
  ['a bubble', 6, 6, {}],
  ['a card', 450, 50, {}],
  ['a handle without a width', 501, 10, {}],
  ['the corner beside a bubble', 1, 1, null],
  ['a close button without a size', 700, 0, null],
])('%s', (_, x, y, hover) => {
  expect(hitTestFloaters(x, y, floaters)).toEqual({ ...NO_HOVER, ...hover, overTarget: hover !== null });
});

test('invalid values are corrected', () => {
  // The unknown id becomes `se`, the width 0 becomes 1, and the text among the handles is dropped.
  expect(floaters[1]?.resizeHandles).toEqual([{ id: 'se', x: 500, y: 0, width: 1, height: 10 }]);
  expect(readHitTargets('nonsense')).toEqual([]);
  // `closeX` is dropped because it is text, while the required `x` falls back to 0 and the missing
  // `size` to 1.
  expect(readHitTargets([{ x: 'a', closeX: '5', closeSize: 0 }])).toEqual([
    { id: '', x: 0, y: 0, size: 1, closeSize: 1 },
  ]);
});
