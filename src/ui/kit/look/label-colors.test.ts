/*
 * Checks in both themes that each label colour, once adjusted by `readableColor`, has a contrast
 * of at least 4.5 on its own tint.
 */
import { createTheme, getContrastRatio } from '@mui/material/styles';
import { blend } from '@mui/system/colorManipulator';
import { expect, test } from 'vitest';
import { colorPalette, readableColor } from './label-colors';
import { darkTheme, lightTheme } from './themes';

test.each([
  ['light', lightTheme],
  ['dark', darkTheme],
])('a name in each colour can be read on its own tint (%s)', (_, options) => {
  const theme = createTheme(options as Parameters<typeof createTheme>[0]);
  for (const [name, { backgroundColor }] of Object.entries(colorPalette)) {
    // One tenth of the colour over the paper, the same share as the palette's `tint`.
    const paper = blend(theme.palette.background.paper, backgroundColor, 0.1);
    const contrast = getContrastRatio(readableColor(backgroundColor, theme), paper);
    expect(contrast, name).toBeGreaterThanOrEqual(4.5);
  }
});
