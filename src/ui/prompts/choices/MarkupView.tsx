/*
 * Shows the text in a CodeMirror editor that is built by hand inside a Box and parsed as HTML for
 * its colours. As it is not editable, it gets a tabindex, so that the keyboard can still reach and
 * scroll it.
 */
import { LRLanguage } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { parser } from '@lezer/html';
import { Box, useTheme } from '@mui/material';
import { useLayoutEffect, useRef } from 'react';
import { tamberPromptEditorTheme } from '../language/theme';

const markup = LRLanguage.define({ name: 'markup', parser });

/** A read-only view of a text for models, with coloured markup. */
export function MarkupView({ text, label }: { text: string; label: string }) {
  const theme = useTheme();
  const container = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const view = new EditorView({
      parent: container.current!,
      doc: text,
      extensions: [
        markup,
        tamberPromptEditorTheme(theme),
        EditorView.lineWrapping,
        EditorState.readOnly.of(true),
        EditorView.editable.of(false),
        EditorView.contentAttributes.of({ 'aria-label': label, role: 'textbox', tabindex: '0' }),
      ],
    });
    // A new text, label or theme builds a new editor. Without this the old one would stay in the
    // container beside it.
    return () => view.destroy();
  }, [text, label, theme]);
  return <Box ref={container} sx={size} />;
}

const size = {
  userSelect: 'text',
  '& .cm-editor': { maxHeight: 300 },
  '& .cm-scroller': { minHeight: 120, overflow: 'auto' },
} as const;
