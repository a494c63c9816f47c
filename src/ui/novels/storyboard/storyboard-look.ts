/*
 * Builds one style object that reaches the headers, cards, lists and edge strips of the storyboard
 * by class name, so an element gets its look from its classes and its place in the tree. Colours
 * come from the theme, apart from a few that are chosen here by its light or dark mode. Some rules
 * depend on each other's sizes, such as a list and the button that lies over its end, and have to
 * be changed together.
 */
import type { SxProps, Theme } from '@mui/material';
import { toolsOnHover } from '../../kit/look/tools-on-hover';
import { sceneSummaryLook } from '../../manuscript/scene-summary-look';

/**
 * Where sticky things stop under the bars at the top of the window. The headers of the acts and
 * the upper edge strip both use it, so they stay aligned when the variable changes. Without the
 * variable it is 128px.
 */
const belowBars = 'var(--tamber-context-layout-offset, 128px)';

/** The styles of the whole storyboard in one sheet. Separate styles for hundreds of cards would be slow. */
export const storyboardSx: SxProps<Theme> = ({ palette, typography }) => {
  // Needed only for the colours that are written out here: the shade of the edge strips and the
  // background of the chapters.
  const isDark = palette.mode === 'dark';
  // The strong end of the gradient in the edge strips, which fades to transparent. It lightens a
  // dark page and darkens a light one, because black would hardly show on a dark background.
  const shade = isDark ? 'rgba(255, 255, 255, 0.16)' : 'rgba(0, 0, 0, 0.14)';
  // Sizes that belong together: an edge strip is 80px high and has a margin of -80px, so it takes
  // no room and moves no card. With a spacing unit of 8px, a scene list has 40px of padding below
  // and a margin of -32px, which pulls the 32px high button into that padding and leaves a gap of
  // 8px. The button ignores the pointer during a drag, so the list under it gets the drop. The
  // children of a card end share one grid cell, so the count fades out where the tools are.
  return {
    pt: 3,
    pb: 12,

    header: { display: 'flex', alignItems: 'center', gap: 0.5 },
    '.card-title': {
      flex: '1 1 0',
      minWidth: 0,
      width: '100%',
      border: 'none',
      p: 0,
      color: 'text.primary',
      background: 'none',
      fontFamily: typography.fontFamily,
      textOverflow: 'ellipsis',
      '&::placeholder': { color: palette.text.primary, opacity: 1 },
    },
    '.card-number, .card-count': { color: 'text.secondary', fontSize: '0.75rem', whiteSpace: 'nowrap' },
    '.card-count': { px: 0.5, fontVariantNumeric: 'tabular-nums' },
    '.card-end': { display: 'grid', flexShrink: 0, alignItems: 'center', justifyItems: 'end' },
    '.card-end > *': { gridArea: '1 / 1' },
    '.card-tools': { display: 'flex' },
    ...toolsOnHover({
      '.act-card > header, .chapter-card > header, .scene-card': '.card-tools',
      '.chapter-card:has(.scene-card)': '.add-scene',
      '.scene-card': '.scene-menus, .MuiChip-deleteIcon',
    }),
    '& :is(.act-card > header, .chapter-card > header, .scene-card):is(:hover, :focus-within) .card-count, & .card-end:has([aria-expanded="true"]) .card-count':
      { opacity: 0 },
    '.place-of-carried-item': { outline: `2px dashed ${palette.divider}`, outlineOffset: -2 },

    '.act-card': { mb: 4, backgroundColor: 'background.default', borderRadius: 3 },
    '.act-card > header': {
      position: 'sticky',
      top: belowBars,
      zIndex: 2,
      flexWrap: 'wrap',
      py: 1,
      gap: 1,
      backgroundColor: 'background.default',
      borderBottom: `1px solid ${palette.divider}`,
    },
    '.act-card > header .card-number': { fontSize: '1.1rem' },
    '.act-card > header .card-title': { flex: '1 1 0', fontSize: '1.25rem', fontWeight: 600 },
    '.act-card > header .card-heading': {
      flex: '1 1 160px',
      flexDirection: 'row',
      alignItems: 'baseline',
      gap: 1,
    },
    '.act-card > header .MuiButton-root': { height: 32, whiteSpace: 'nowrap' },
    '.act-chapters': {
      display: 'flex',
      flexWrap: 'wrap',
      alignItems: 'flex-start',
      gap: 2,
      minHeight: 80,
      pl: 3,
      pt: 2,
      // Focused elements are scrolled out from under the header of the act.
      '*': { scrollMarginTop: 60 },
    },

    '.chapter-card': {
      display: 'flex',
      flexDirection: 'column',
      minWidth: 0,
      p: 1,
      borderRadius: 3,
      border: `1px solid ${palette.divider}`,
      backgroundColor: isDark ? '#1f1f1f' : '#efefef',
    },
    '.chapter-card.nested': { width: 350, maxWidth: '100%' },
    '.chapter-card.standalone': { width: '100%', maxWidth: 920, mx: 'auto' },
    '.card-heading': {
      display: 'flex',
      flexDirection: 'column',
      flex: '1 1 0',
      minWidth: 0,
      m: 0,
      font: 'inherit',
    },
    '.card-heading .card-number': { fontSize: '0.68rem', lineHeight: 1.2 },
    '.card-heading .card-title': { flex: 'none', fontSize: '0.95rem', fontWeight: 600, lineHeight: 1.4 },
    '.chapter-card > header': { minHeight: 40 },
    // The list extends under the button below it, so that a scene can be dropped there as the last one.
    '.chapter-scenes': {
      display: 'flex',
      flexDirection: 'column',
      gap: 1,
      minHeight: 82,
      pt: 1,
      pb: 5,
      mb: -4,
    },
    '.add-scene': { alignSelf: 'flex-start', height: 32, color: 'text.secondary' },
    '&:has(.place-of-carried-item) .add-scene': { pointerEvents: 'none' },

    '.scene-card': {
      p: 1.25,
      pt: 0.5,
      borderRadius: 2,
      border: `1px solid ${palette.divider}`,
      backgroundColor: 'background.paper',
      fontSize: '0.85rem',
    },
    '.scene-heading': {
      flexGrow: 1,
      m: 0,
      fontSize: '0.85rem',
      fontWeight: 600,
      lineHeight: 1.25,
      overflowWrap: 'anywhere',
    },
    '.scene-card > header': { minHeight: 32, ml: -0.75, mr: -0.5, py: 0.5 },
    '.scene-card > .scene-menus': { minHeight: 28 },

    ...sceneSummaryLook(palette),

    '.flat-cards': { display: 'flex', flexDirection: 'column', gap: 2 },
    '.flat-cards.masonry': {
      display: 'grid',
      gridTemplateColumns: 'repeat(auto-fill, minmax(min(280px, 100%), 1fr))',
      alignItems: 'start',
    },
    '.edge-strip': {
      position: 'sticky',
      zIndex: 3,
      height: 80,
      pointerEvents: 'none',
      transition: 'opacity 120ms',
    },
    '.edge-strip.top': {
      top: belowBars,
      mb: '-80px',
      background: `linear-gradient(${shade}, transparent)`,
    },
    '.edge-strip.bottom': {
      bottom: 0,
      mt: '-80px',
      background: `linear-gradient(transparent, ${shade})`,
    },
  };
};
