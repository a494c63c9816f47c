/*
 * Floats an add button and a grip beside a block, and opens a menu of block actions from the grip.
 * The hook for the block under the pointer gives its place on the screen, which moves the buttons,
 * and its position in the document, which the actions use. Without a place the buttons are
 * transparent but still mounted, so the keyboard can reach them, and focus then calls showAtCaret.
 */
import Add from '@mui/icons-material/Add';
import ContentCopy from '@mui/icons-material/ContentCopy';
import DeleteOutline from '@mui/icons-material/DeleteOutline';
import DragIndicator from '@mui/icons-material/DragIndicator';
import FormatClear from '@mui/icons-material/FormatClear';
import LibraryAdd from '@mui/icons-material/LibraryAddOutlined';
import Box from '@mui/material/Box';
import Divider from '@mui/material/Divider';
import IconButton from '@mui/material/IconButton';
import ListItemIcon from '@mui/material/ListItemIcon';
import Menu from '@mui/material/Menu';
import MenuItem from '@mui/material/MenuItem';
import type { Editor } from '@tiptap/core';
import { useNotify } from 'react-admin';
import { useTexts } from '../i18n/use-texts';
import { useMenu } from '../kit/lists/menu';
import {
  addBlockBelow,
  clearBlockFormatting,
  copyBlockText,
  deleteBlock,
  duplicateBlock,
  leaveButton,
} from './block-actions';
import { useBlockUnderPointer } from './block-under-pointer';
import { dragBlock } from './drag-between-editors';

/**
 * The name makes the text key, such as 'duplicate_action_command', and 'delete' also gets the
 * divider before it. Each function is called with the editor, the position and a callback for a
 * failed copy, so one added here has to fit these arguments.
 */
const actions = [
  { name: 'clearFormatting', icon: FormatClear, run: clearBlockFormatting },
  { name: 'copyToClipboard', icon: ContentCopy, run: copyBlockText },
  { name: 'duplicate', icon: LibraryAdd, run: duplicateBlock },
  { name: 'delete', icon: DeleteOutline, run: deleteBlock },
];

/** Two small buttons beside the block under the pointer: one adds a block, one moves the block or opens its menu. */
export function DragHandleBlockMenu({ editor }: { editor: Editor }) {
  const text = useTexts('editor.dragHandle');
  const notify = useNotify();
  const menu = useMenu();
  // A menu item asks for the position when the pointer has long left the block, so the hook is
  // told whether the menu is open.
  const { place, position, showAtCaret, hide } = useBlockUnderPointer(editor, menu.props.open);
  return (
    <>
      <Box
        data-editor-tools
        contentEditable={false}
        onFocus={() => place || showAtCaret()}
        sx={{
          position: 'absolute',
          zIndex: 1,
          top: 0,
          left: 0,
          display: 'flex',
          // The margin beside a narrow text has room for only one button.
          '@container (max-width: 640px)': { flexDirection: 'column' },
          translate: place && `calc(${place.left}px - 100% - 6px) ${place.top - 2}px`,
          opacity: place ? 1 : 0,
          pointerEvents: place ? 'auto' : 'none',
          color: 'text.secondary',
          '& .MuiIconButton-root': { width: 24, height: 24, borderRadius: 1, color: 'inherit' },
        }}
      >
        <IconButton
          size="small"
          aria-label={text('addNewBlock_action_command')}
          onClick={(event) => {
            event.preventDefault();
            addBlockBelow(editor, position());
          }}
        >
          <Add fontSize="small" />
        </IconButton>
        <IconButton
          size="small"
          draggable
          aria-label={text('dragOrOpen_action_command')}
          {...menu.button}
          onDragStart={(event) => dragBlock(event, editor.view, position())}
          onDragEnd={() => {
            // The end of a drag is reported after a drop and after a cancelled drag alike, so the
            // buttons hide in both cases.
            hide();
            leaveButton(editor);
          }}
          sx={{ cursor: 'grab' }}
        >
          <DragIndicator fontSize="small" />
        </IconButton>
      </Box>
      <Menu {...menu.props} data-editor-tools slotProps={{ paper: { sx: { maxWidth: 360 } } }}>
        {actions.flatMap(({ name, icon: Icon, run }) => [
          name === 'delete' && <Divider key="divider" />,
          <MenuItem
            key={name}
            dense
            onClick={menu.choose(() => {
              // The position is read and the action run before the buttons hide, while they still
              // belong to the block. The callback lets an action report that copying failed, since
              // the menu does not look at a result.
              run(editor, position(), () => notify('editor.dragHandle.copyFailed', { type: 'error' }));
              hide();
              leaveButton(editor);
            })}
          >
            <ListItemIcon>
              <Icon fontSize="small" />
            </ListItemIcon>
            {text(`${name}_action_command`)}
          </MenuItem>,
        ])}
      </Menu>
    </>
  );
}
