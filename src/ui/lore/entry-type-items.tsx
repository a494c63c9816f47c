/*
 * Supplies the translated names of entry types and ready menu items for choosing one, so that
 * menus share the same order, icons and labels.
 */
import { ListItemIcon, MenuItem } from '@mui/material';
import { LoreEntryType } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { loreEntryTypeIcon } from '../novel/entry-type-icon';

/** Returns the name of a type, and the items of a menu with all types. */
export function useEntryTypes() {
  const translate = useTexts();
  // The type 'lore' is looked up under the key `world`; other types use their own value as the
  // key.
  const nameOf = (type: LoreEntryType) =>
    translate(`lore.sidebar.entryTypes.${type === 'lore' ? 'world' : type}`);
  // `choose` runs while the items are rendered and must return the click handler, not act itself.
  const itemsFor = (choose: (type: LoreEntryType) => () => void, current?: LoreEntryType) =>
    LoreEntryType.options.map((type) => {
      const Icon = loreEntryTypeIcon(type);
      return (
        <MenuItem key={type} selected={type === current} onClick={choose(type)}>
          <ListItemIcon>
            <Icon fontSize="small" />
          </ListItemIcon>
          {nameOf(type)}
        </MenuItem>
      );
    });
  return { nameOf, itemsFor };
}
