import { syntaxHighlighting } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { tagHighlighter, tags } from '@lezer/highlight';
import { alpha, type Theme } from '@mui/material/styles';
import { neutralColors } from '../../shell/colors';

const marked = syntaxHighlighting(
  tagHighlighter([
    { tag: [tags.variableName, tags.propertyName], class: 'cm-tamberprompt-variable' },
    { tag: [tags.tagName, tags.atom], class: 'cm-tamberprompt-tag' },
    { tag: tags.comment, class: 'cm-tamberprompt-comment' },
    { tag: tags.string, class: 'cm-tamberprompt-string' },
    { tag: tags.keyword, class: 'cm-tamberprompt-keyword' },
    { tag: [tags.operator, tags.punctuation], class: 'cm-tamberprompt-operator' },
  ]),
);

/** The code editor in the colours of the page around it. */
export function tamberPromptEditorTheme({ palette, typography }: Theme): Extension {
  const isDark = palette.mode === 'dark';
  const shade = isDark ? 'light' : 'dark';
  const selection = { backgroundColor: alpha(palette.primary.main, 0.3) };
  const look = EditorView.theme(
    {
      '&': {
        color: palette.text.primary,
        backgroundColor: palette.background.paper,
        border: `1px solid ${palette.divider}`,
        borderRadius: '4px',
        overflow: 'hidden',
      },
      '.cm-gutters': {
        color: palette.text.disabled,
        backgroundColor: isDark ? palette.background.default : neutralColors[100],
        borderRight: `1px solid ${palette.divider}`,
      },
      '.cm-cursor': { borderLeftColor: palette.primary.main },
      '&.cm-focused .cm-selectionBackground, .cm-selectionBackground': selection,
      '.cm-activeLine': { backgroundColor: alpha(palette.action.hover, 0.1) },
      '.cm-activeLineGutter': { backgroundColor: palette.action.hover },
      '.cm-panel.cm-panel-lint': {
        color: palette.text.primary,
        backgroundColor: isDark ? neutralColors[900] : neutralColors[100],
      },
      '.cm-diagnostic': { fontFamily: typography.fontFamily as string },
      '.cm-tamberprompt-variable': { color: palette.secondary[shade] },
      '.cm-tamberprompt-tag': { color: palette.success[shade] },
      '.cm-tamberprompt-comment': { color: palette.text.disabled, fontStyle: 'italic' },
      '.cm-tamberprompt-string': { color: palette.warning[shade] },
      '.cm-tamberprompt-keyword': { color: palette.primary[shade] },
      '.cm-tamberprompt-operator': { color: palette.text.secondary },
    },
    { dark: isDark },
  );
  return [look, marked];
}
