/*
 * Draws the toolbar for the selected text of an editor: a word count and history buttons above a
 * row of formatting cards. `SelectionBubbleMenu` keeps no state of its own. It reads the document
 * and selection from `editor.state` in each render and hands the same `editor` to its buttons,
 * which act on it. Further tools arrive as component types in `tools` and are rendered in cards at
 * the end of the row.
 */
import FormatQuote from '@mui/icons-material/FormatQuote';
import Box from '@mui/material/Box';
import Paper from '@mui/material/Paper';
import Typography from '@mui/material/Typography';
import type { Editor } from '@tiptap/core';
import type { ComponentType, ReactNode } from 'react';
import { countWhitespaceWords } from '#shared/documents/index';
import { useTexts } from '../i18n/use-texts';
import type { RewriteTarget } from '../kit/window-events';
import { EditorToggle, HistoryButtons, MarkToggle } from './FormatButtons';
import { HeadingPicker } from './HeadingPicker';
import { HighlightColorPicker } from './HighlightColorPicker';
import { SectionIcon } from './icons';
import { ListPicker } from './ListPicker';
import { toggleQuote, toggleSection } from './section-wrapping';
import { rangeTouchesNode, useEditorRerender } from './transactions';

/**
 * A tool must accept a null `editor` by this type, although `SelectionBubbleMenu` itself passes a
 * real one and leaves `keptFromAi` unset.
 */
export interface SelectionToolProps {
  /** Null when the focus is in none of the texts that share the toolbar. */
  editor: Editor | null;
  /** The record that the text belongs to. */
  target: RewriteTarget | undefined;
  /** Why the writer's settings keep the whole text from models, if they do. */
  keptFromAi?: string;
}

export interface SelectionBubbleMenuProps {
  editor: Editor;
  /**
   * With no id, or an empty one, the tools get an undefined `target`. Otherwise they get an object
   * of type `scene` with this id.
   */
  sceneId?: string | null;
  /** More tools, each in a card of its own. */
  tools?: readonly ComponentType<SelectionToolProps>[];
}

export function SelectionBubbleMenu({ editor, sceneId, tools }: SelectionBubbleMenuProps) {
  // React does not notice changes inside `editor.state`. Without this hook, the word count and the
  // disabled section button could show an older selection.
  useEditorRerender(editor);
  const translate = useTexts();
  const { doc, selection } = editor.state;
  // The line break keeps words of neighbouring blocks apart: paragraphs "one" and "two" give
  // "one\ntwo" instead of "onetwo". An empty selection gives an empty text, and the label appears
  // only for a count above 0.
  const wordCount = countWhitespaceWords(doc.textBetween(selection.from, selection.to, '\n'));
  return (
    <Box
      role="toolbar"
      aria-keyshortcuts="Alt+F10"
      sx={{ display: 'flex', flexDirection: 'column', gap: 0.5, alignItems: 'flex-start' }}
    >
      <Card>
        <Typography variant="caption" sx={{ minWidth: 60, px: 1 }}>
          {wordCount > 0 && translate('editor.bubbleMenu.wordCount', { count: wordCount })}
        </Typography>
        <Typography
          variant="caption"
          title={translate('editor.bubbleMenu.byKeyboard')}
          sx={{ px: 0.5, color: 'text.secondary' }}
        >
          Alt+F10
        </Typography>
        <HistoryButtons editor={editor} />
      </Card>
      <Box sx={{ display: 'flex', gap: 0.5 }}>
        <Card>
          <MarkToggle editor={editor} name="bold" />
          <MarkToggle editor={editor} name="italic" />
          <MarkToggle editor={editor} name="underline" />
          <MarkToggle editor={editor} name="strike" />
          <HighlightColorPicker editor={editor} />
          <EditorToggle
            editor={editor}
            name="blockquote"
            label={translate('editor.bubbleMenu.blockquote')}
            onPress={({ commands }) => commands.command(toggleQuote)}
          >
            <FormatQuote fontSize="small" />
          </EditorToggle>
          <HeadingPicker editor={editor} />
          <ListPicker editor={editor} />
        </Card>
        <Card>
          <EditorToggle
            editor={editor}
            name="collapsible"
            label={translate('editor.bubbleMenu.wrapInASection_action_command')}
            disabled={touchesBeat(editor)}
            onPress={toggleSection}
          >
            <SectionIcon fontSize="small" />
          </EditorToggle>
        </Card>
        {tools?.map((Tool, index) => (
          <Card key={index}>
            <Tool editor={editor} target={sceneId ? { type: 'scene', id: sceneId } : undefined} />
          </Card>
        ))}
      </Box>
    </Box>
  );
}

/**
 * A tool may render nothing, and `&:empty` then hides its card, which would otherwise leave a
 * strip of padding and shadow. The button styles use a descendant selector, so they also reach
 * toggle buttons inside the tools passed from outside.
 */
const Card = ({ children }: { children: ReactNode }) => (
  <Paper
    elevation={6}
    sx={{
      display: 'flex',
      alignItems: 'center',
      padding: '2px',
      borderRadius: 2,
      '&:empty': { display: 'none' },
      '& .MuiToggleButton-root': {
        border: 'none',
        height: 32,
        minWidth: 32,
        borderRadius: 1.5,
        fontWeight: 600,
      },
    }}
  >
    {children}
  </Paper>
);

/**
 * Decides whether the section button is disabled. The document and the selection come from the
 * same state, so the positions fit the document.
 */
const touchesBeat = ({ state: { doc, selection } }: Editor): boolean =>
  rangeTouchesNode(doc, selection, ({ type }) => type.name === 'beat');
