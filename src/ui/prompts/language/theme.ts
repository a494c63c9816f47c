/*
 * Gives syntax tokens fixed class names and colours those classes from the MUI theme of the page.
 * The highlighter is built once and holds no colours. The colour rules are made for the theme that
 * is passed in, so a change of palette needs a new call and the new extension in the editor.
 */
import { syntaxHighlighting } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { tagHighlighter, tags } from '@lezer/highlight';
import { alpha, type Theme } from '@mui/material/styles';
import { neutralColors } from '../../kit/look/colors';

/**
 * A tag also covers the tags derived from it, unless a closer match is listed. Parentheses, braces
 * and commas therefore get the operator class through `tags.punctuation`, and the dot gets it
 * through `tags.operator`. Numbers match no entry and keep the normal text colour. The class names
 * have to agree with the selectors in the theme below.
 */
const highlighting = syntaxHighlighting(
  tagHighlighter([
    { tag: [tags.variableName, tags.propertyName], class: 'cm-tamberprompt-variable' },
    { tag: [tags.tagName, tags.atom], class: 'cm-tamberprompt-tag' },
    { tag: tags.comment, class: 'cm-tamberprompt-comment' },
    { tag: tags.string, class: 'cm-tamberprompt-string' },
    { tag: tags.keyword, class: 'cm-tamberprompt-keyword' },
    { tag: [tags.operator, tags.punctuation], class: 'cm-tamberprompt-operator' },
  ]),
);

/** The theme of the code editor, with the colours of the page. */
export function tamberPromptEditorTheme({ palette, shadows, typography }: Theme): Extension {
  // Also handed to `EditorView.theme`, so that CodeMirror uses its own dark defaults for the parts
  // that are not styled here.
  const isDark = palette.mode === 'dark';
  // The variant of each palette colour that stands out from the background: a dark page takes
  // `warning.light` for strings, a light page takes `warning.dark`.
  const shade = isDark ? 'light' : 'dark';
  /** Darkens or lightens a colour, because the pure colours are too pale for text. */
  const textColor = (color: string) => `color-mix(in srgb, ${color} 75%, ${palette.text.primary})`;
  const selection = { backgroundColor: alpha(palette.primary.main, 0.3) };
  // These are CodeMirror styles and not `sx`, so colours and sizes have to be finished CSS values
  // instead of theme keys. `&` stands for the outer element of the editor, which carries
  // `cm-focused` itself. That is why the focus rules start with `&.cm-focused`, without a space.
  const editorTheme = EditorView.theme(
    {
      '&': {
        color: palette.text.primary,
        backgroundColor: palette.background.paper,
        border: `1px solid ${palette.divider}`,
        borderRadius: '4px',
        overflow: 'hidden',
      },
      '&.cm-focused': {
        outline: `2px solid ${isDark ? palette.text.secondary : palette.primary.main}`,
        outlineOffset: '-1px',
      },
      '.cm-gutters': {
        color: palette.text.secondary,
        backgroundColor: isDark ? palette.background.default : neutralColors[100],
        borderRight: `1px solid ${palette.divider}`,
      },
      '.cm-cursor': { borderLeftColor: palette.primary.main },
      '&.cm-focused .cm-selectionBackground, .cm-selectionBackground': selection,
      '.cm-activeLine, .cm-activeLineGutter': { backgroundColor: 'transparent' },
      '&.cm-focused .cm-activeLine': { backgroundColor: alpha(palette.action.hover, 0.06) },
      '&.cm-focused .cm-activeLineGutter': { backgroundColor: palette.action.hover },
      '.cm-panel.cm-panel-lint': {
        color: palette.text.primary,
        backgroundColor: isDark ? neutralColors[900] : neutralColors[100],
      },
      '.cm-tooltip': {
        color: palette.text.primary,
        backgroundColor: palette.background.paper,
        border: `1px solid ${palette.divider}`,
        borderRadius: '4px',
        boxShadow: shadows[4],
      },
      '.cm-tooltip.cm-tooltip-autocomplete > ul': { maxHeight: '16em', maxWidth: 'min(560px, 90vw)' },
      '.cm-tooltip.cm-tooltip-autocomplete > ul > li': {
        padding: '3px 8px',
        overflow: 'hidden',
        textOverflow: 'ellipsis',
      },
      '.cm-tooltip.cm-tooltip-autocomplete > ul > li[aria-selected]': {
        color: palette.text.primary,
        backgroundColor: palette.action.selected,
      },
      '.cm-completionDetail, .cm-completionInfo': {
        fontFamily: typography.fontFamily as string,
        fontStyle: 'normal',
        fontSize: '0.8125rem',
      },
      '.cm-completionDetail': { color: palette.text.secondary, marginLeft: '12px' },
      '.cm-completionInfo': { padding: '8px 12px' },
      '.cm-diagnostic': { fontFamily: typography.fontFamily as string },
      '.cm-tamberprompt-variable': { color: textColor(palette.secondary[shade]) },
      '.cm-tamberprompt-tag': { color: textColor(palette.success[shade]) },
      '.cm-tamberprompt-comment': { color: palette.text.secondary, fontStyle: 'italic' },
      '.cm-tamberprompt-string': { color: textColor(palette.warning[shade]) },
      '.cm-tamberprompt-keyword': { color: textColor(palette.primary[shade]), fontWeight: 600 },
      '.cm-tamberprompt-operator': { color: palette.text.secondary },
    },
    { dark: isDark },
  );
  // Both parts are needed: the highlighter only adds classes, and the theme only styles them.
  return [editorTheme, highlighting];
}
