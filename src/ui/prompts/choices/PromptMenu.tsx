/*
 * Renders the popup menu for choosing a prompt, opening the tweaker, picking a model and managing
 * the prompts. No selection is kept here: the chosen ids come from the props, and clicks are
 * reported through callbacks. Both side menus share one state that follows whether the main menu
 * is open. The collection dialog is rendered beside the menu and not inside it, because the menu
 * drops its content when it closes and would take the dialog with it.
 */
import { Chip, Divider, Menu, MenuItem, Typography } from '@mui/material';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { useTexts } from '../../i18n/use-texts';
import { SideMenuItem } from '../../kit/lists/SideMenuItem';
import { useSideMenus } from '../../kit/lists/side-menus';
import { useIsChatWindow } from '../../kit/open-novel-id';
import { PromptCollectionDialog } from '../prompt-collection';
import { closeOnSelect, modelItems, promptModelItems } from './model-items';
import type { PromptSelectorProps } from './PromptSelector';
import type { SelectorTexts } from './selector-texts';

export interface SelectorMenuProps extends PromptSelectorProps {
  texts: SelectorTexts;
  /**
   * The element that the menu is attached to. Null means that the menu is closed.
   */
  anchor: HTMLElement | null;
  onClose: () => void;
}

/** The menu for the prompt, its settings and the model. */
export function PromptMenu(props: SelectorMenuProps) {
  const { anchor, texts, prompts, selectedPromptId, modelError, promptModelOptions, onOpenTweaker } = props;
  const translate = useTexts();
  const collection = usePromptCollection();
  const sideMenus = useSideMenus(Boolean(anchor));
  const close = props.onClose;
  // Builds a click handler that closes the menu first and acts second, so the menu is already on
  // its way out when a dialog or another page opens.
  const closeAnd = (act: () => void) => () => {
    close();
    act();
  };
  // Both side menus pass `onModelMenuOpen` on as their `onOpen`. The selector itself calls it only
  // when the prompts are hidden, so in this menu the request to load the models again depends on
  // these two entries.
  const sideMenu = { sideMenus, onOpen: props.onModelMenuOpen };
  return (
    <>
      <Menu
        anchorEl={anchor}
        open={Boolean(anchor)}
        onClose={close}
        slotProps={{ paper: { sx: { minWidth: 260, maxWidth: 420 } } }}
      >
        {prompts.map(({ id, name, nsfw }) => (
          <MenuItem
            key={id}
            role="menuitemradio"
            aria-checked={id === selectedPromptId}
            selected={id === selectedPromptId}
            onClick={closeAnd(() => props.onSelect(id))}
          >
            <Typography variant="inherit" noWrap>
              {name}
            </Typography>
            {nsfw && (
              <Chip size="small" color="error" label={translate('prompts.nsfwLabel')} sx={{ ml: 1 }} />
            )}
          </MenuItem>
        ))}
        <Divider />
        {onOpenTweaker && (
          <MenuItem disabled={!selectedPromptId} onClick={closeAnd(onOpenTweaker)}>
            {translate('prompts.selector.tweakAndPreview')}
          </MenuItem>
        )}
        <SideMenuItem
          label={translate('prompts.selector.selectModel')}
          detail={modelError ? translate('prompts.selector.modelsUnavailable') : texts.model}
          disabled={Boolean(modelError)}
          {...sideMenu}
        >
          {modelItems(translate, closeOnSelect(props, close))}
        </SideMenuItem>
        <SideMenuItem
          label={translate('prompts.selector.promptModels')}
          detail={props.promptDefaultLabel || translate('prompts.selector.promptModelsHint')}
          disabled={promptModelOptions.length === 0}
          {...sideMenu}
        >
          {promptModelItems(translate, closeOnSelect({ ...props, modelOptions: promptModelOptions }, close))}
        </SideMenuItem>
        <MenuItem onClick={closeAnd(collection.open)}>{translate('prompts.selector.manage')}</MenuItem>
      </Menu>
      {collection.dialog}
    </>
  );
}

/** Opens the collection of prompts, in the window of a chat as a dialog. */
function usePromptCollection() {
  const navigate = useNavigate();
  const isChatWindow = useIsChatWindow();
  const [isOpen, setOpen] = useState(false);
  // In the window of a chat the dialog opens over the page, so the chat stays in place. Elsewhere
  // `open` navigates to `/prompts`, `isOpen` stays false and `dialog` draws nothing.
  return {
    open: () => (isChatWindow ? setOpen(true) : navigate('/prompts')),
    dialog: isOpen && <PromptCollectionDialog open onClose={() => setOpen(false)} />,
  };
}
