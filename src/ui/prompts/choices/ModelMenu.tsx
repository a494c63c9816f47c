/*
 * Renders a popup list of models next to a button. The `anchor` element both places the menu and
 * keeps it open, so the parent closes it by setting the anchor to null. When a prompt is selected,
 * its name stands on top as a disabled row that cannot be chosen.
 */
import { Divider, ListItemText, Menu, MenuItem } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { closeOnSelect, modelItems } from './model-items';
import type { SelectorMenuProps } from './PromptMenu';

/** The menu of a selector that offers only models. */
export function ModelMenu(props: SelectorMenuProps) {
  const { anchor, onClose, texts } = props;
  const translate = useTexts();
  return (
    <Menu
      anchorEl={anchor}
      open={Boolean(anchor)}
      onClose={onClose}
      anchorOrigin={{ vertical: 'top', horizontal: 'right' }}
      slotProps={{ paper: { sx: { minWidth: 260 } }, list: { dense: true } }}
    >
      {texts.selectedPrompt && [
        <MenuItem key="prompt" disabled>
          <ListItemText
            primary={translate('prompts.selector.promptLabel')}
            secondary={texts.selectedPrompt.name}
          />
        </MenuItem>,
        <Divider key="after the prompt" />,
      ]}
      {modelItems(translate, closeOnSelect(props, onClose))}
    </Menu>
  );
}
