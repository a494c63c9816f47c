import FormatBold from '@mui/icons-material/FormatBold';
import FormatItalic from '@mui/icons-material/FormatItalic';
import FormatQuote from '@mui/icons-material/FormatQuote';
import FormatUnderlined from '@mui/icons-material/FormatUnderlined';
import Redo from '@mui/icons-material/Redo';
import StrikethroughS from '@mui/icons-material/StrikethroughS';
import Undo from '@mui/icons-material/Undo';
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import Paper from '@mui/material/Paper';
import ToggleButton from '@mui/material/ToggleButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { ChainedCommands, Editor } from '@tiptap/core';
import type { ReactNode } from 'react';
import { useTranslate } from 'react-admin';
import { countWords } from '#shared/documents/index';
import { useOptionalUndoActions } from '../shell/undo/UndoRedoProvider';
import type { RewriteTarget } from '../shell/window-events';
import { HeadingPicker } from './HeadingPicker';
import { HighlightColorPicker } from './HighlightColorPicker';
import { SectionIcon } from './icons';
import { ListPicker } from './ListPicker';
import { selectionTools } from './places';
import { useEditorRerender } from './transactions';

export interface SelectionBubbleMenuProps {
  editor: Editor;
  sceneId?: string | null;
  /** What the text belongs to, when it is no scene. */
  target?: RewriteTarget;
  /** Undo and redo of a scene go the way of the shortcuts, which keep its stored history in step. */
  historyMode?: 'scene' | 'local';
  showSectionButton?: boolean;
}

/** The toolbar over a selection. */
export function SelectionBubbleMenu({
  editor,
  sceneId,
  target = sceneId ? { type: 'scene', id: sceneId } : undefined,
  historyMode = target?.type === 'scene' ? 'scene' : 'local',
  showSectionButton = target?.type !== 'note',
}: SelectionBubbleMenuProps) {
  useEditorRerender(editor);
  const translate = useTranslate();
  const { doc, selection } = editor.state;
  const words = countWords(doc.textBetween(selection.from, selection.to, '\n'), 'en');
  const undoActions = useOptionalUndoActions();
  const stepThroughHistory = (step: 'undo' | 'redo') => {
    editor.view.focus();
    if (historyMode === 'local' || !undoActions) editor.commands[step]();
    else if (step === 'undo') void undoActions.handleUndoRequest({ preferLocal: true });
    else void undoActions.handleRedoRequest({ preferLocal: true });
  };
  const wrapInSection = translate('editor.bubbleMenu.wrapInASection', { context: 'action_command' });
  return (
    <Box
      role="toolbar"
      sx={{ display: 'flex', flexDirection: 'column', gap: 0.5, alignItems: 'flex-start' }}
      onMouseDown={(event) => event.preventDefault()}
    >
      <Card>
        <Typography variant="caption" sx={{ minWidth: 60, px: 1 }}>
          {words > 0 && translate('editor.bubbleMenu.wordCount', { count: words, smart_count: words })}
        </Typography>
        <HistoryButton
          label={translate('history.undo', { context: 'action_command_undo_redo' })}
          disabled={!editor.can().undo()}
          onClick={() => stepThroughHistory('undo')}
        >
          <Undo fontSize="small" />
        </HistoryButton>
        <HistoryButton
          label={translate('history.redo', { context: 'action_command_undo_redo' })}
          disabled={!editor.can().redo()}
          onClick={() => stepThroughHistory('redo')}
        >
          <Redo fontSize="small" />
        </HistoryButton>
      </Card>
      <Box sx={{ display: 'flex', gap: 0.5 }}>
        <Card>
          {marks.map(({ name, label, icon, toggle }) => (
            <Toggle key={name} editor={editor} name={name} label={translate(label)} toggle={toggle}>
              {icon}
            </Toggle>
          ))}
          <HighlightColorPicker editor={editor} />
          <Toggle
            editor={editor}
            name="blockquote"
            label={translate('editor.bubbleMenu.blockquote')}
            toggle={(chain) => chain.toggleBlockquote()}
          >
            <FormatQuote fontSize="small" />
          </Toggle>
          <HeadingPicker editor={editor} />
          <ListPicker editor={editor} />
        </Card>
        {showSectionButton && (
          <Card>
            <Toggle
              editor={editor}
              name="collapsible"
              label={wrapInSection}
              disabled={touchesBeat(editor)}
              toggle={(chain) => chain.toggleWrap('collapsible')}
            >
              <SectionIcon fontSize="small" />
            </Toggle>
          </Card>
        )}
        {selectionTools.map((Tool, index) => (
          <Card key={index}>
            <Tool editor={editor} target={target} />
          </Card>
        ))}
      </Box>
    </Box>
  );
}

/** Each with the key of its label. */
const marks: (Pick<ToggleProps, 'name' | 'label' | 'toggle'> & { icon: ReactNode })[] = [
  {
    name: 'bold',
    label: 'editor.bubbleMenu.bold',
    icon: <FormatBold fontSize="small" />,
    toggle: (chain) => chain.toggleBold(),
  },
  {
    name: 'italic',
    label: 'editor.bubbleMenu.italic',
    icon: <FormatItalic fontSize="small" />,
    toggle: (chain) => chain.toggleItalic(),
  },
  {
    name: 'underline',
    label: 'editor.bubbleMenu.underline',
    icon: <FormatUnderlined fontSize="small" />,
    toggle: (chain) => chain.toggleUnderline(),
  },
  {
    name: 'strike',
    label: 'editor.bubbleMenu.strikethrough',
    icon: <StrikethroughS fontSize="small" />,
    toggle: (chain) => chain.toggleStrike(),
  },
];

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

interface HistoryButtonProps {
  label: string;
  disabled: boolean;
  onClick: () => void;
  children: ReactNode;
}

const HistoryButton = ({ label, disabled, onClick, children }: HistoryButtonProps) => (
  <IconButton size="small" aria-label={label} title={label} disabled={disabled} onClick={onClick}>
    {children}
  </IconButton>
);

interface ToggleProps {
  editor: Editor;
  /** The mark or block whose presence the button shows. */
  name: string;
  label: string;
  disabled?: boolean;
  toggle: (chain: ChainedCommands) => ChainedCommands;
  children: ReactNode;
}

const Toggle = ({ editor, name, label, disabled = false, toggle, children }: ToggleProps) => (
  <Tooltip title={label} disableInteractive>
    <span>
      <ToggleButton
        size="small"
        value={name}
        aria-label={label}
        selected={editor.isActive(name)}
        disabled={disabled}
        onClick={() => toggle(editor.chain().focus()).run()}
      >
        {children}
      </ToggleButton>
    </span>
  </Tooltip>
);

function touchesBeat({ state: { doc, selection } }: Editor): boolean {
  const { $from, $to, from, to } = selection;
  let touches = false;
  doc.nodesBetween(from, to, (node) => {
    touches ||= node.type.name === 'beat';
    return !touches && !node.isTextblock;
  });
  const isAround = (position: typeof $from) =>
    Array.from({ length: position.depth }, (_, depth) => position.node(depth + 1)).some(
      (node) => node.type.name === 'beat',
    );
  return touches || isAround($from) || isAround($to);
}
