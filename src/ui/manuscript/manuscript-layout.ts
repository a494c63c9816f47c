import type { SxProps, Theme } from '@mui/material';
import { toolsOnHover } from '../kit/look/tools-on-hover';
import { sceneDividerLook } from './scene-divider-look';
import { sceneSummaryLook } from './scene-summary-look';

const belowBars = 'var(--tamber-context-layout-offset, 88px)';

/** The styles of the whole manuscript in one sheet. Separate styles for the many parts of a novel would be slow. */
export const manuscriptSx: SxProps<Theme> = ({ palette, typography }) => ({
  pt: 3,
  pb: '50vh',
  containerType: 'inline-size',

  '.row': { display: 'flex', gap: 3 },
  '.main-column': { flex: '1 1 0', minWidth: 0 },
  // Longer lines would be hard to read.
  '.main-column > *': { width: '100%', maxWidth: 912, mx: 'auto' },
  '.outline-column': { flex: '0 0 25%', minWidth: 190 },
  // The outline of a new scene comes a moment later. Its room is there before, so that it does not move the buttons below.
  '.scene .outline-column': { minHeight: 180 },

  // The browser skips parts that are far from the screen. The part with the caret gets no exception: it would vanish
  // for some frames when the caret leaves it.
  '.act, .chunk, .scene': { contentVisibility: 'auto' },
  '.scene-text': {
    border: `1px solid ${palette.divider}`,
    borderRadius: 3,
    backgroundColor: 'background.paper',
  },
  // The padding belongs to the editor, so that a click on it sets the caret.
  '.scene-text .ProseMirror': { py: 4, minHeight: 118 },
  // A short text is as high as its outline, so that the divider below is in the middle.
  '.scene .main-column, .scene-text, .scene-text > div, .scene-text > div > :last-child': {
    display: 'flex',
    flexDirection: 'column',
  },
  '.scene-text, .scene-text > div, .scene-text > div > :last-child, .scene-text .ProseMirror': {
    flexGrow: 1,
  },
  // The browser keeps the first element in view where it is, but never a sticky one, such as the panel of a rewriting. When only
  // the end of a scene is in view, without a line of its text, it keeps one of these, and thereby what follows.
  '.scene-text .ProseMirror::after': {
    content: '""',
    position: 'absolute',
    bottom: 0,
    width: '1px',
    height: '1px',
  },
  '.scene .main-column::after': { content: '""', height: '1px', mt: '-1px' },
  '.scene-subtitle': {
    display: 'block',
    width: '100%',
    border: 'none',
    borderRadius: 1,
    px: 8,
    pt: 0.5,
    pb: 1,
    color: 'text.primary',
    background: 'none',
    font: `700 1.15rem ${typography.fontFamily}`,
    textOverflow: 'ellipsis',
    '&::placeholder': { color: palette.text.secondary, opacity: 1 },
    '&[data-found]': { backgroundColor: 'rgba(20, 184, 166, 0.14)' },
    '&[data-found="active"]': { boxShadow: 'inset 0 0 0 1px rgba(20, 184, 166, 0.7)' },
  },

  ...sceneDividerLook,

  '.heading': { display: 'flex', flexDirection: 'column', my: 0, pt: 4, pb: 2, font: 'inherit' },
  '.heading form': { display: 'contents' },
  '.heading textarea': {
    resize: 'none',
    fieldSizing: 'content',
    width: '100%',
    border: 'none',
    p: 0,
    color: 'text.primary',
    background: 'none',
    fontFamily: typography.fontFamily,
    lineHeight: 1.25,
  },
  '.heading textarea:focus-visible': { outline: 'none' },
  '.heading-number': {
    minHeight: '1.4em',
    fontSize: '0.75rem',
    letterSpacing: '0.08em',
    textTransform: 'uppercase',
    color: 'text.secondary',
  },
  '.act-heading': { textAlign: 'center' },
  '.act-heading textarea': {
    textAlign: 'center',
    fontSize: '1.75rem',
    fontWeight: 500,
    '&::placeholder': { color: palette.text.primary, opacity: 1 },
  },
  '.act + .act': { borderTop: `1px solid ${palette.divider}`, mt: 6, pt: 4 },
  '.chapter + .chapter': { mt: 4 },
  '.chapter-heading': { px: 8 },
  '.chapter-heading textarea': {
    fontSize: '2rem',
    fontWeight: 500,
    '&::placeholder': { color: palette.text.primary, opacity: 0.6 },
  },

  '.scene .outline-panel': {
    position: 'sticky',
    top: `min(${belowBars} + 8px, 100vh - var(--panel-height, 0px))`,
  },
  '.outline-panel': {
    py: 3,
    fontSize: '0.8rem',
    color: 'text.secondary',
  },
  '.outline-title': {
    m: 0,
    mb: 1,
    fontSize: '0.72rem',
    fontWeight: 700,
    letterSpacing: '0.05em',
    textTransform: 'uppercase',
    lineHeight: 1.5,
    overflowWrap: 'anywhere',
  },
  '.outline-panel p': { m: 0, mb: 1 },
  '.outline-words': { fontVariantNumeric: 'tabular-nums', fontWeight: 400, whiteSpace: 'nowrap' },
  ...sceneSummaryLook(palette),
  '.outline-panel > .MuiButton-root': { height: 28, px: 0.75, fontSize: '0.75rem', color: 'text.secondary' },

  ...toolsOnHover({
    '.row': '.outline-panel > .MuiButton-root, .scene-menus, .MuiChip-deleteIcon',
  }),

  // In a narrow place, the outline is below the text instead of beside it.
  '@container (max-width: 640px)': {
    '.scene-text .ProseMirror, .scene-subtitle, .chapter-heading': { px: 3 },
    '.outline-column': { flex: 'none', minWidth: 0 },
    '.scene .outline-column': { minHeight: 128 },
    // Without an outline, dividers and buttons are in the middle.
    '.row:not(.scene) > .outline-column:empty': { display: 'none' },
    '.row.scene': { flexDirection: 'column', gap: 0 },
    '.scene .outline-panel': { position: 'static', px: 3, pb: 0 },
    // The title of an act is in the middle of the page, so the menu of the act takes no room beside it.
    '.act > .row': { position: 'relative' },
    '.act > .row > .outline-column': { position: 'absolute', top: 0, right: 0 },
  },
});
