/*
 * Lays out the formatting controls of a rich-text field and passes the same editor to each of
 * them. The list buttons and the button that clears formatting run command chains of their own,
 * while the other controls bring theirs along. A field can render it inside its frame, or several
 * fields can share one outside of them, in which case the editor changes with the focus and may be
 * null.
 */
import FormatClear from '@mui/icons-material/FormatClear';
import FormatListBulleted from '@mui/icons-material/FormatListBulleted';
import FormatListNumbered from '@mui/icons-material/FormatListNumbered';
import { Box, IconButton, Typography } from '@mui/material';
import type { Editor } from '@tiptap/core';
import { memo, type ReactNode } from 'react';
import { EditorToggle, HistoryButtons, MarkToggle } from '../../editor/FormatButtons';
import { HighlightColorPicker } from '../../editor/HighlightColorPicker';
import { leaveToolbar } from '../../editor/toolbar-key';
import { skipIfUnchanged, useEditorRerender } from '../../editor/transactions';
import { useTexts } from '../../i18n/use-texts';
import { Tooltip } from '../../kit/look/Tooltip';
import { asParagraphs, BlockStylePicker } from './BlockStylePicker';

interface SteadyEditorToolbarProps {
  /**
   * Null while no text is ready or active. The toolbar is still drawn then, with the button for
   * clearing disabled.
   */
  editor: Editor | null;
  /** More controls, at the end. */
  toolbarSlot?: ReactNode;
  /** The name of the text, shown before the controls. */
  label?: string;
  /** Keeps the toolbar visible while the text scrolls. */
  sticky?: boolean;
}

/** The toolbar of a rich-text field. Clicks leave the caret where it is, and Escape returns to the text. */
export const SteadyEditorToolbar = memo(function SteadyEditorToolbar({
  editor,
  toolbarSlot,
  label,
  sticky = true,
}: SteadyEditorToolbarProps) {
  // The editor stays the same object while its text and selection change, so `memo` would keep the
  // controls as they were. This hook is what renders them again.
  useEditorRerender(editor);
  const translate = useTexts();
  // Used as both tooltip and accessible name, since the button shows only an icon.
  const clearFormatting = translate('editor.dragHandle.clearFormatting_action_command');
  // The opaque background belongs to the sticky position: without it, text would show through
  // while it scrolls beneath. The span around the last button lets the tooltip react while the
  // button is disabled, as a disabled button sends no pointer events. Clearing removes marks
  // first, then headings and quotes, and `skipIfUnchanged` has to come last to judge the result of
  // all these steps.
  return (
    <Box
      role="toolbar"
      aria-label={translate('notes.detail.toolbar.ariaLabel')}
      onKeyDown={leaveToolbar}
      sx={{
        // The toolbar is shown above the text but comes after it in the tab order, so that Tab moves from field to
        // field.
        order: -1,
        display: 'flex',
        flexWrap: 'wrap',
        alignItems: 'center',
        gap: 0.25,
        p: 0.5,
        borderBottom: 1,
        borderColor: 'divider',
        borderRadius: '3px 3px 0 0',
        backgroundColor: 'background.paper',
        ...(sticky && { position: 'sticky', top: 0, zIndex: 2 }),
        '&& .Mui-disabled': { border: 'none' },
        '& .MuiToggleButton-root': { border: 'none', height: 32, minWidth: 32, borderRadius: 1.5 },
      }}
    >
      {label && (
        <Typography variant="caption" noWrap sx={{ px: 1, maxWidth: 160 }}>
          {label}
        </Typography>
      )}
      <HistoryButtons editor={editor} />
      <BlockStylePicker editor={editor} />
      <MarkToggle editor={editor} name="bold" />
      <MarkToggle editor={editor} name="italic" />
      <EditorToggle
        editor={editor}
        name="bulletList"
        label={translate('editor.listPicker.bulletedList')}
        onPress={(editor) => editor.chain().beginParagraph().toggleBulletList().run()}
      >
        <FormatListBulleted fontSize="small" />
      </EditorToggle>
      <EditorToggle
        editor={editor}
        name="orderedList"
        label={translate('editor.listPicker.numberedList')}
        onPress={(editor) => editor.chain().beginParagraph().toggleOrderedList().run()}
      >
        <FormatListNumbered fontSize="small" />
      </EditorToggle>
      <HighlightColorPicker editor={editor} />
      <Tooltip title={clearFormatting} disableInteractive>
        <span>
          <IconButton
            size="small"
            aria-label={clearFormatting}
            disabled={!editor}
            onClick={() =>
              editor && asParagraphs(editor.chain().focus().unsetAllMarks()).command(skipIfUnchanged).run()
            }
          >
            <FormatClear fontSize="small" />
          </IconButton>
        </span>
      </Tooltip>
      {toolbarSlot}
    </Box>
  );
});
