/*
 * Turns the theme and the novel's format settings into one Emotion style sheet for everything
 * inside `.ProseMirror`. `manuscriptStyles` merges three parts: the layout of the text, the look
 * of marks and AI text, and the look of names, search matches and checks. Setting names go through
 * `read`, which looks them up in the tables below and falls back when a name is unknown. The last
 * result is held in a module variable. The check and search styles need only a palette, so they
 * also serve text outside the manuscript.
 */
import '@fontsource-variable/eb-garamond/wght.css';
import '@fontsource-variable/eb-garamond/wght-italic.css';
import '@fontsource-variable/inter/wght.css';
import '@fontsource-variable/inter/wght-italic.css';
import '@fontsource-variable/roboto-serif/wght.css';
import '@fontsource-variable/roboto-serif/wght-italic.css';
import { type CSSObject, css, keyframes, type SerializedStyles } from '@emotion/react';
import type { Palette, Theme } from '@mui/material/styles';
import type { NovelFormatSettings } from '#shared/records/preferences';

type Table = Record<string, string | number>;

/**
 * The names with "Variable" are the families that the imported font files register. Garamond puts
 * an installed font before the imported one, and `bespokeSerif` relies on installed fonts alone.
 */
export const MANUSCRIPT_FONT_FAMILIES = {
  robotoSerif: '"Roboto Serif Variable", "Roboto Serif", "Times New Roman", serif',
  bespokeSerif: 'Palatino, "Book Antiqua", serif',
  garamond: 'Garamond, "EB Garamond Variable", "EB Garamond", serif',
  inter: '"Inter Variable", Inter, "Helvetica Neue", Arial, sans-serif',
};
/**
 * Factors of the root font size: `lg` becomes `1.14rem`.
 */
const MANUSCRIPT_TEXT_SIZES = { xs: 0.94, sm: 1, md: 1.06, lg: 1.14 };
const MANUSCRIPT_LINE_HEIGHTS = { tight: 1.45, normal: 1.6, relaxed: 1.75, loose: 1.9 };
const MANUSCRIPT_PARAGRAPH_SPACING = { compact: '0.8em', normal: '1.2em', wide: '1.8em' };
const MANUSCRIPT_PAGE_PADDING = {
  narrow: '6rem',
  comfortable: '4rem',
  wide: '2.5rem',
  full: '1.25rem',
};
const MANUSCRIPT_TEXT_INDENTS = { level0: 0, level1: '1.5em', level3: '2.25em', level4: '3em' };

/**
 * `Object.hasOwn` keeps inherited names such as `constructor` from passing as settings. With the
 * text sizes, `lg` gives 1.14, while `huge` or undefined gives the fallback.
 */
const read = <T extends Table, Fallback>(table: T, value: string | undefined, fallback: Fallback) =>
  value !== undefined && Object.hasOwn(table, value) ? (table[value] as T[keyof T]) : fallback;

export const manuscriptFont = ({ fontFamily }: NovelFormatSettings) =>
  read(MANUSCRIPT_FONT_FAMILIES, fontFamily, MANUSCRIPT_FONT_FAMILIES.robotoSerif);

/**
 * One entry is enough while all callers pass the same two objects. Callers that alternate between
 * two themes would rebuild the sheet at every call.
 */
let latest: { theme: Theme; settings: NovelFormatSettings; styles: SerializedStyles } | undefined;

/** The styles of all editors on the page, which share the theme and the novel's settings. */
export function manuscriptStyles(theme: Theme, settings: NovelFormatSettings): SerializedStyles {
  // Compared by identity: a settings object that is changed in place keeps the old styles, so a
  // change must come as a new object. On the first call `latest?.theme` is undefined, which
  // differs from any theme, so `latest.settings` is read only once an entry exists.
  if (latest?.theme !== theme || latest.settings !== settings) {
    // Spreading does not merge nested rules. A selector that stood in two of the parts would keep
    // only the later rule.
    const sheet = { ...textStyles(theme, settings), ...markStyles(theme), ...findingStyles(theme) };
    latest = { theme, settings, styles: css({ position: 'relative', '.ProseMirror': sheet }) };
  }
  return latest.styles;
}

function textStyles({ palette }: Theme, settings: NovelFormatSettings): CSSObject {
  const padding = read(MANUSCRIPT_PAGE_PADDING, settings.pageWidth, '4rem');
  // Also the left margin of the gap cursor further down, so that the caret stands where the first
  // letter of an indented paragraph will.
  const textIndent = read(MANUSCRIPT_TEXT_INDENTS, settings.textIndent, 0);
  // Order matters among selectors of equal weight. All headings get `1rem` first, and `h1` reaches
  // `1.4rem` only because its own rule follows; the larger top margin of `h1` and `h2` works the
  // same way.
  return {
    fontFamily: manuscriptFont(settings),
    fontSize: `${read(MANUSCRIPT_TEXT_SIZES, settings.textSize, 1)}rem`,
    lineHeight: read(MANUSCRIPT_LINE_HEIGHTS, settings.lineHeight, 1.6),
    outline: 'none',
    paddingLeft: padding,
    paddingRight: padding,
    transition: 'padding 200ms ease, font-size 200ms ease, line-height 200ms ease',
    // Each block is painted separately, so that a key repaints only one.
    '& > *': { position: 'relative' },
    p: {
      margin: 0,
      textIndent,
      textAlign: settings.textAlign === 'justify' ? 'justify' : 'left',
    },
    // The indent is for lines that begin at the left. It would move a centred one off the centre.
    'p:is([style*="center"], [style*="right"])': { textIndent: 0 },
    '* + p, & > * + div': {
      marginTop: read(MANUSCRIPT_PARAGRAPH_SPACING, settings.paragraphSpacing, '0.75em'),
    },
    'ul, ol': { padding: '0 1rem', margin: '1.25rem 1rem 1.25rem 0.4rem' },
    'li p': { margin: '0.25em 0', padding: 0, textIndent: 0, textAlign: 'inherit' },
    'h1, h2, h3, h4, h5, h6': { lineHeight: 1.1, margin: 0, fontSize: '1rem' },
    '* + :is(h1, h2, h3, h4, h5, h6)': { marginTop: '2.5rem' },
    'h1, h2': { marginBottom: '1.5rem' },
    '* + :is(h1, h2)': { marginTop: '3.5rem' },
    h1: { fontSize: '1.4rem' },
    h2: { fontSize: '1.2rem' },
    h3: { fontSize: '1.1rem' },
    blockquote: {
      borderLeft: `3px solid ${palette.divider}`,
      margin: '1.5rem 0',
      paddingLeft: '1rem',
    },
    // The caret above, between or below blocks takes no space, so that nothing moves before the first letter.
    '.ProseMirror-gapcursor': {
      position: 'absolute',
      margin: `0 0 0 ${textIndent}`,
      '&::after': { top: '-1.1em', width: 0, height: '1.1em', border: 'none', borderLeft: '1px solid' },
      '&:last-child::after': { top: '0.3em' },
      '&:first-child + div': { marginTop: 0 },
    },
    hr: { border: 'none', borderTop: `1px solid ${palette.divider}`, margin: '2rem 0' },
    'p.is-empty::before': {
      content: 'attr(data-placeholder)',
      color: palette.text.secondary,
      float: 'left',
      height: 0,
      pointerEvents: 'none',
    },
  };
}

/**
 * Shared by the browser's own selection and the `.selection` class, so that both look alike.
 */
const textHighlight = (isDark: boolean) => `rgba(144, 202, 249, ${isDark ? 0.4 : 0.6})`;

function markStyles({ palette }: Theme): CSSObject {
  const isDark = palette.mode === 'dark';
  // Makes one rule per highlight of the palette, keyed by its name in `data-color`. `!important`
  // lets the theme's colours win even over an inline style on the mark.
  const highlights = Object.entries(palette.custom.highlights).map(([name, { backgroundColor, color }]) => [
    `mark[data-color="${name}"]`,
    { backgroundColor: `${backgroundColor} !important`, color: `${color} !important` },
  ]);
  const queued = isDark ? 'rgba(144, 202, 249, 0.2)' : 'rgba(30, 136, 229, 0.15)';
  // Begins and ends at the resting colour `queued`, so that the endless loop has no jump. In dark
  // mode the opacity goes from 0.2 to 0.3 and back.
  const pulse = keyframes({
    '0%, 100%': { backgroundColor: queued },
    '50%': { backgroundColor: isDark ? 'rgba(144, 202, 249, 0.3)' : 'rgba(30, 136, 229, 0.23)' },
  });
  // The transparent caret hides the cursor in text that is still waiting.
  const waitingText = { color: palette.text.secondary, caretColor: 'transparent' };
  const pill = {
    display: 'inline-block',
    marginLeft: '0.35rem',
    padding: '0 0.45rem',
    borderRadius: 999,
    fontSize: '0.85em',
    lineHeight: 1.4,
    color: palette.text.secondary,
    backgroundColor: palette.action.hover,
  };
  // An element can be pending and also queued or processing. These selectors weigh the same, so
  // the later rule decides the colour: a queued passage has the primary text colour, not the info
  // colour of pending text. The labels are read from attributes by `attr()`, which keeps them out
  // of the document's text.
  return {
    ...Object.fromEntries(highlights),
    '.selection': { display: 'inline', backgroundColor: textHighlight(isDark) },
    '& ::selection': { backgroundColor: textHighlight(isDark) },
    '[data-ai-call][data-is-pending="true"]': {
      color: isDark ? palette.info.light : palette.info.dark,
      transition: 'color 0.3s',
    },
    '[data-ai-call][data-is-queued="true"]': {
      color: palette.text.primary,
      backgroundColor: queued,
      borderRadius: 4,
      boxShadow: `inset 0 -1px 0 ${isDark ? 'rgba(144, 202, 249, 0.65)' : 'rgba(30, 136, 229, 0.65)'}`,
      animation: `${pulse} 1.35s ease-in-out infinite`,
    },
    '[data-ai-call][data-is-thinking="true"]': { ...waitingText, cursor: 'pointer' },
    '[data-ai-call][data-thinking-expanded="true"]::after': {
      ...pill,
      content: 'attr(data-thinking-label) " v"',
    },
    '[data-ai-call][data-thinking-expanded="false"]::after': {
      ...pill,
      content: 'attr(data-thinking-label) " >"',
    },
    '[data-ai-call][data-is-processing="true"]': waitingText,
    '[data-ai-call][data-is-processing="true"]::after': { ...pill, content: 'attr(data-processing-label)' },
  };
}

/** The underlines of the writing checks, in every kind of text. */
export function checkMarkStyles({ error, info }: Palette) {
  // Without `textDecorationSkipInk: 'none'` the wave would break at letters that reach below the
  // line. Hovering adds only a glow, which takes no space and moves no text.
  const underline = (color: string) => ({
    textDecoration: `underline wavy ${color} 2px`,
    textDecorationSkipInk: 'none' as const,
    cursor: 'text',
    textShadow: 'none',
    transition: 'text-decoration-thickness 120ms ease-in-out, text-shadow 120ms ease-in-out',
    '&:hover': { textShadow: `0 0 0.45em color-mix(in srgb, ${color} 35%, transparent)` },
  });
  return {
    '.grammar-check-finding': underline(info.main),
    // Listed last, so that a misspelt word is visible inside a marked sentence.
    '.spellcheck-misspelled': underline(error.main),
  };
}

/** The highlights of search matches, in every kind of text. */
export function searchMatchStyles({ mode }: Palette) {
  const isDark = mode === 'dark';
  const found = {
    backgroundColor: isDark ? 'rgba(45, 212, 191, 0.22)' : 'rgba(13, 148, 136, 0.16)',
    borderRadius: '4px',
    boxShadow: `inset 0 -1px 0 ${isDark ? 'rgba(45, 212, 191, 0.55)' : 'rgba(15, 118, 110, 0.35)'}`,
  };
  const line = isDark ? 'rgba(45, 212, 191, 0.72)' : 'rgba(15, 118, 110, 0.5)';
  // Sets no radius of its own: the rounded corners come from `.search-match`, which the element
  // must carry too.
  const active = {
    backgroundColor: isDark ? 'rgba(20, 184, 166, 0.34)' : 'rgba(13, 148, 136, 0.28)',
    boxShadow: `inset 0 0 0 1px ${line}, inset 0 -1px 0 ${line}`,
  };
  // Neighbouring matches lose the corners where they meet and overlap by one pixel, so that a
  // match split over several elements looks like one piece. `:has(+ …)` reaches the left one, `+`
  // the right one.
  return {
    '.search-match': found,
    '.search-match-active': active,
    '.search-match:has(+ .search-match)': { borderTopRightRadius: 0, borderBottomRightRadius: 0 },
    '.search-match + .search-match': {
      borderTopLeftRadius: 0,
      borderBottomLeftRadius: 0,
      marginLeft: '-1px',
    },
  };
}

function findingStyles({ palette }: Theme): CSSObject {
  const isDark = palette.mode === 'dark';
  // Light mode needs a stronger tone: `amber(0.4)` has opacity 0.4 in dark mode and 0.5 in light
  // mode.
  const amber = (opacity: number) => `rgba(251, 191, 36, ${isDark ? opacity : opacity + 0.1})`;
  const searchMatches = searchMatchStyles(palette);
  // Used for the hover state as well, since the amber background would otherwise return under the
  // pointer.
  const hidden = { backgroundColor: 'transparent', boxShadow: 'none', padding: 0, margin: 0 };
  // Where a name and a search match coincide, two classes in the selector outweigh the
  // single-class rules, and the search colours win. Padding and margin are reset together: 1px and
  // -1px cancel out, as do 0 and 0, so the text keeps its place. A name inside or around a match
  // drops its own look.
  return {
    '.lore-match': {
      // The line is faint, so that a text full of names stays readable.
      boxShadow: `inset 0 -2px ${amber(0.4)}`,
      borderRadius: 2,
      padding: '1px',
      // The margin equals the padding, so that text does not move when a name is highlighted.
      margin: '0 -1px',
      cursor: 'pointer',
      transition: 'background-color 0.2s',
      '&:hover': { backgroundColor: amber(0.4) },
    },
    ...searchMatches,
    '.lore-match.search-match': { ...searchMatches['.search-match'], padding: 0, margin: 0 },
    '.lore-match.search-match-active': searchMatches['.search-match-active'],
    '.search-match .lore-match, .lore-match:has(.search-match)': { ...hidden, '&:hover': hidden },
    ...checkMarkStyles(palette),
  };
}
