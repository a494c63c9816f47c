import { Box } from '@mui/material';
import type { Editor } from '@tiptap/core';
import { type ReactNode, useState } from 'react';
import type { EditorDocument } from '#shared/documents/index';
import type { EditorValue } from '../../editor/editor-value';
import { FancyEditor } from '../../editor/FancyEditor';
import type { LoreEntryOfMatch } from '../../editor/LoreMatchPopover';
import { enterToolbar, isToolbarKey } from '../../editor/toolbar-key';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { useTextChecker } from '../../textcheck/text-checker';
import { SteadyEditorToolbar } from './SteadyEditorToolbar';

interface SteadyEditorProps {
  /** The id of the note or field, which `FancyEditor` calls `sceneId`. Another text needs a new `key`. */
  editorId?: string;
  value: EditorValue;
  onChange: (document: EditorDocument) => void;
  /** The entries whose names are highlighted in the text. */
  loreEntries?: readonly LoreEntryOfMatch[];
  /** The name of the field for screen readers; the placeholder by default. */
  label?: string;
  placeholder?: string;
  /** The minimum height of the text, in pixels. */
  minHeight?: number;
  toolbarSlot?: ReactNode;
  /** Given when several fields share one toolbar, which is outside of them. Called for Alt+F10. */
  onToolbarKey?: () => void;
  /** Draws the field as if it had the focus. */
  isActive?: boolean;
  onEditorReady?: (editor: Editor | null) => void;
  onFocus?: (editor: Editor) => void;
  /** The value of `data-lore-rich-text-field-key` on the field. */
  fieldKey?: string;
}

const plain = { showDragHandle: false, showBubbleMenu: false };

/** The rich-text field of notes and lore entries: a text in a frame, with its formatting above it. */
export function SteadyEditor({
  editorId,
  label,
  placeholder = '',
  minHeight = 420,
  toolbarSlot,
  isActive = false,
  fieldKey,
  onToolbarKey,
  onEditorReady,
  onFocus,
  ...text
}: SteadyEditorProps) {
  const [editor, setEditor] = useState<Editor | null>(null);
  const [isFocused, setFocused] = useState(false);
  useTextChecker(editor, { novelId: useOpenNovelId(), surface: 'notes' });
  return (
    <Box
      data-steady-rich-text-editor-root="true"
      data-lore-rich-text-field-key={fieldKey}
      onKeyDown={(event) => {
        if (!isToolbarKey(event)) return;
        event.preventDefault();
        if (onToolbarKey) onToolbarKey();
        else enterToolbar(event.currentTarget);
      }}
      sx={{
        display: 'flex',
        flexDirection: 'column',
        border: 1,
        borderColor: isActive || isFocused ? 'primary.light' : 'divider',
        borderRadius: 1,
        transition: 'border-color 120ms',
        '&& .ProseMirror': { minHeight, px: 2, py: 1.5 },
      }}
    >
      <FancyEditor
        {...text}
        sceneId={editorId}
        enableSceneBeats={false}
        editorUi={{ ...plain, label, placeholder }}
        onEditorReady={(ready) => {
          setEditor(ready);
          onEditorReady?.(ready);
        }}
        onFocus={(focused) => {
          setFocused(true);
          onFocus?.(focused);
        }}
        onBlur={() => setFocused(false)}
      />
      {editor && !onToolbarKey && <SteadyEditorToolbar editor={editor} toolbarSlot={toolbarSlot} />}
    </Box>
  );
}
