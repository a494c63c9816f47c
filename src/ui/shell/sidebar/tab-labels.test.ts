/*
 * Checks the choice of label mode at the exact widths where it changes, and the steps down from a
 * mode that turns out too wide.
 */
import { expect, test } from 'vitest';
import { chooseSidebarTabLabelMode, type LabelMode, nextSidebarTabLabelMode } from './tab-labels';

const labels: Record<LabelMode, (string | null)[]> = {
  full: ['Lore Book', 'Note Book', 'Chat', null],
  chatIcon: ['Lore Book', 'Note Book', null, null],
  compact: ['Lore', 'Notes', null, null],
  icons: [null, null, null, null],
};
const eightPixelsEach = (label: string) => label.length * 8;

// For `full`, the tabs take 116 + 116 + 76 + 44 = 352 pixels. Padding 16, gaps 12 and safety 24
// make 404, so 403 is one too few.
test.each([
  [500, 'full'],
  [404, 'full'],
  [403, 'chatIcon'],
  [372, 'chatIcon'],
  [371, 'compact'],
  [300, 'compact'],
  [299, 'icons'],
  [100, 'icons'],
] as const)('%d pixels have room for %s', (available, mode) => {
  expect(chooseSidebarTabLabelMode(available, (tried) => labels[tried], eightPixelsEach)).toBe(mode);
});

test('labels that still do not fit give way step by step, down to icons', () => {
  expect(nextSidebarTabLabelMode('full')).toBe('chatIcon');
  expect(nextSidebarTabLabelMode('icons')).toBe('icons');
});
