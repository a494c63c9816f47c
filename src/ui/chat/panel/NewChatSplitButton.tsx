/*
 * Draws the button for a new standard chat and, if the caller can create character chats, an arrow
 * with a menu for both kinds. It creates nothing itself and only calls the given callbacks.
 */
import Add from '@mui/icons-material/Add';
import ArrowDropDown from '@mui/icons-material/ArrowDropDown';
import { Button, ButtonGroup, Menu, MenuItem } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { useMenu } from '../../kit/lists/menu';

interface NewChatSplitButtonProps {
  disabled?: boolean;
  /**
   * The main button passes on click counts below 2: a mouse click reports 1, a key press 0, and
   * the second click of a double click 2, which is dropped.
   */
  onCreateStandard: () => void;
  /** Creates a chat with a character. With it, a menu offers both kinds of chats. */
  onCreateCharacter?: () => void;
}

export function NewChatSplitButton(props: NewChatSplitButtonProps) {
  const { disabled = false, onCreateStandard, onCreateCharacter } = props;
  const translate = useTexts();
  // Called even when no menu is drawn, because hooks must run in the same order on each render.
  const menu = useMenu();
  const menuLabel = translate('chat.sidebar.newCharacter');
  return (
    <>
      <ButtonGroup variant="outlined" disabled={disabled} sx={{ flexShrink: 0 }}>
        <Button
          startIcon={<Add />}
          aria-label={translate('chat.sidebar.newAria')}
          // A double click creates only one chat.
          onClick={({ detail }) => detail < 2 && onCreateStandard()}
        >
          {translate('chat.sidebar.new_chat')}
        </Button>
        {onCreateCharacter && (
          <Button aria-label={menuLabel} {...menu.button} sx={{ px: 0 }}>
            <ArrowDropDown />
          </Button>
        )}
      </ButtonGroup>
      {onCreateCharacter && (
        <Menu {...menu.props}>
          <MenuItem onClick={menu.choose(onCreateStandard)}>{translate('chat.sidebar.newStandard')}</MenuItem>
          <MenuItem onClick={menu.choose(onCreateCharacter)}>{menuLabel}</MenuItem>
        </Menu>
      )}
    </>
  );
}
