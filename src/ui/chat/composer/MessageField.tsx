import { Box, type Theme } from '@mui/material';
import type { Editor } from '@tiptap/core';
import type { KeyboardEvent, MouseEvent } from 'react';
import { checkMarkStyles } from '../../editor/manuscript-styles';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { edgeOfText, focusText } from '../../kit/keys/text-caret';
import { WritingCheckTextField } from '../../textcheck/WritingCheckTextField';
import { questionField } from '../question-field';

interface MessageFieldProps {
  novelId: string | null;
  value: string;
  onChange: (text: string) => void;
  label: string;
  /** By default the same as the label. */
  placeholder?: string;
  /** Prevents input, but keeps the focus. */
  isDisabled: boolean;
  autoFocus?: boolean;
  /** Called for Enter without other keys. No line break is inserted. */
  onEnter?: () => void;
  /** Called for Enter with Ctrl or Cmd. */
  onModifiedEnter?: (event: KeyboardEvent) => void;
}

/** Puts the caret at the end of the text. */
const focusEnd = (editor: Editor | null) => {
  if (editor) focusText(editor, edgeOfText(editor.view, 'end').head);
};

/**
 * For buttons that give way to others when they are pressed, such as Send to Stop. The writer's next key is for the
 * question field: a space would press the other button.
 */
export const returnToQuestion = {
  onClickCapture: ({ currentTarget }: MouseEvent) => {
    if (currentTarget === document.activeElement) focusFieldWhenReady(questionField());
  },
};

export function MessageField(props: MessageFieldProps) {
  const { novelId, value, onChange, label, placeholder = label, isDisabled, autoFocus } = props;
  // In the capture phase, because the editor would insert a line break.
  const onKeyDownCapture = (event: KeyboardEvent) => {
    const { key, shiftKey, ctrlKey, metaKey, altKey, nativeEvent } = event;
    if (key !== 'Enter' || nativeEvent.isComposing || altKey) return;
    const isModified = ctrlKey || metaKey;
    if (shiftKey && !isModified) return;
    event.preventDefault();
    event.stopPropagation();
    if (isModified) props.onModifiedEnter?.(event);
    else props.onEnter?.();
  };
  return (
    <Box onKeyDownCapture={onKeyDownCapture} sx={fieldSx} data-disabled={isDisabled}>
      <WritingCheckTextField
        novelId={novelId}
        surface="chat"
        value={value}
        onChange={onChange}
        label={label}
        placeholder={placeholder}
        disabled={isDisabled}
        onEditorReady={autoFocus ? focusEnd : undefined}
      />
    </Box>
  );
}

const fieldSx = ({ palette }: Theme) => ({
  border: `1px solid ${palette.mode === 'dark' ? palette.primary.main : palette.grey[400]}`,
  borderRadius: 1,
  fontSize: '0.95rem',
  lineHeight: 1.5,
  '&:focus-within': { borderColor: palette.primary.light, boxShadow: `0 0 0 1px ${palette.primary.light}` },
  '&[data-disabled=true]': { opacity: 0.6 },
  '& .ProseMirror': {
    boxSizing: 'border-box',
    // Two to six lines, or fewer in a low window, which needs the rest for the messages and what else is around the field.
    minHeight: 'clamp(1lh + 20px, 100vh - var(--around-question, 460px), 2lh + 20px)',
    maxHeight: 'clamp(2lh + 20px, 100vh - var(--around-question, 460px), 6lh + 20px)',
    px: 1.5,
    py: '10px',
    overflowY: 'auto',
    overflowWrap: 'anywhere',
    whiteSpace: 'pre-wrap',
    outline: 'none',
  },
  '& p': { m: 0 },
  // Only in an empty text. An empty line below other text must not show the placeholder.
  '& p.is-empty:only-child::before': {
    content: 'attr(data-placeholder)',
    float: 'left',
    height: 0,
    color: palette.text.secondary,
    pointerEvents: 'none',
  },
  ...checkMarkStyles(palette),
});
