import FormatBold from '@mui/icons-material/FormatBold';
import FormatItalic from '@mui/icons-material/FormatItalic';
import FormatUnderlined from '@mui/icons-material/FormatUnderlined';
import Redo from '@mui/icons-material/Redo';
import StrikethroughS from '@mui/icons-material/StrikethroughS';
import Undo from '@mui/icons-material/Undo';
import IconButton from '@mui/material/IconButton';
import ToggleButton from '@mui/material/ToggleButton';
import type { Editor } from '@tiptap/core';
import type { ReactNode } from 'react';
import { useTexts } from '../i18n/use-texts';
import { Tooltip } from '../kit/look/Tooltip';

/** The buttons of every toolbar for rich text. Without an editor they are disabled. */

interface EditorToggleProps {
  editor: Editor | null;
  /** The mark or block whose presence the button shows. */
  name: string;
  label: string;
  disabled?: boolean;
  /** The text has the focus again when this is called. */
  onPress: (editor: Editor) => void;
  children: ReactNode;
}

export const EditorToggle = ({ editor, name, label, disabled, onPress, children }: EditorToggleProps) => (
  <Tooltip title={label} disableInteractive>
    <span>
      <ToggleButton
        size="small"
        value={name}
        aria-label={label}
        selected={Boolean(editor?.isActive(name))}
        disabled={disabled || !editor}
        onClick={() => {
          editor!.view.focus();
          onPress(editor!);
        }}
      >
        {children}
      </ToggleButton>
    </span>
  </Tooltip>
);

const marks = {
  bold: { label: 'bold', icon: FormatBold },
  italic: { label: 'italic', icon: FormatItalic },
  underline: { label: 'underline', icon: FormatUnderlined },
  strike: { label: 'strikethrough', icon: StrikethroughS },
};

type MarkToggleProps = Pick<EditorToggleProps, 'editor'> & { name: keyof typeof marks };

export function MarkToggle({ editor, name }: MarkToggleProps) {
  const translate = useTexts();
  const { label, icon: Icon } = marks[name];
  return (
    <EditorToggle
      editor={editor}
      name={name}
      label={translate(`editor.bubbleMenu.${label}`)}
      onPress={({ commands }) => commands.toggleMark(name)}
    >
      <Icon fontSize="small" />
    </EditorToggle>
  );
}

/** The buttons for the steps of this text. Those beside the menus of the history also undo what was done elsewhere. */
export function HistoryButtons({ editor }: { editor: Editor | null }) {
  const translate = useTexts();
  return (['undo', 'redo'] as const).map((step) => {
    const label = translate(`history.${step}_action_command_undo_redo`);
    const Icon = step === 'undo' ? Undo : Redo;
    return (
      <IconButton
        key={step}
        size="small"
        aria-label={label}
        disabled={!editor?.can()[step]()}
        onClick={() => {
          editor!.view.focus();
          editor!.commands[step]();
        }}
      >
        <Icon fontSize="small" />
      </IconButton>
    );
  });
}
