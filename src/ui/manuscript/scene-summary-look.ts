/*
 * Builds the nested style rules for a scene's summary, its progress row, its chips and its menus
 * from the theme's palette. Keys such as `m` and `px` and colours such as 'text.secondary' are MUI
 * shorthands, so the result has to pass through `sx`.
 */
import type { Palette } from '@mui/material';
import { checkMarkStyles, searchMatchStyles } from '../editor/manuscript-styles';

/** The styles of `SceneCardSummary`. */
export const sceneSummaryLook = (palette: Palette) => {
  // Shared by two forms of the hint: an element of its own, and the `::before` of an empty
  // paragraph. The second floats with no height, so it takes no line, and it lets clicks through
  // to the paragraph.
  const placeholder = { color: palette.text.secondary, fontStyle: 'italic' };
  return {
    '.scene-summary': {
      lineHeight: 1.45,
      whiteSpace: 'pre-wrap',
      overflowWrap: 'anywhere',
      '&.locked': { cursor: 'progress' },
      '& .old-summary': { opacity: 0.5 },
      '& .ProseMirror, & .summary-text': { outline: 'none', cursor: 'text' },
      '& .ProseMirror p': { m: 0 },
      ...searchMatchStyles(palette),
      ...checkMarkStyles(palette),
      '& .summary-placeholder': placeholder,
      '& p.is-empty:only-child::before': {
        content: 'attr(data-placeholder)',
        float: 'left',
        height: 0,
        pointerEvents: 'none',
        ...placeholder,
      },
    },
    '.scene-summary-progress': { display: 'flex', alignItems: 'center', gap: 1 },
    '.scene-chips, .scene-menus': { display: 'flex', flexWrap: 'wrap', gap: 0.5, mt: 1 },
    // The delete icon is on the corner of the chip. Inside, its place would be empty while the icon is hidden.
    '.scene-chips .MuiChip-root': { position: 'relative' },
    '.scene-chips .MuiChip-deleteIcon': {
      position: 'absolute',
      zIndex: 1,
      top: -7,
      right: -7,
      m: 0,
      borderRadius: '50%',
      color: 'text.secondary',
      backgroundColor: 'background.paper',
      '&:hover': { color: 'text.primary' },
    },
    '.scene-menus .MuiButton-root': {
      height: 28,
      minWidth: 0,
      px: 0.75,
      fontSize: '0.75rem',
      color: 'text.secondary',
    },
  };
};
