/*
 * Shows an entry's type as a button with icon and name, and opens a menu to choose another. The
 * component stores no type itself: a choice goes to onChange, and the button changes when the
 * parent passes the new value.
 */
import ArrowDropDown from '@mui/icons-material/ArrowDropDown';
import { Button, Menu } from '@mui/material';
import type { LoreEntryType } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { useMenu } from '../kit/lists/menu';
import { loreEntryTypeIcon } from '../novel/entry-type-icon';
import { useEntryTypes } from './entry-type-items';
import { isLoreEntryType } from './entry-types';

interface LoreTypeSelectorProps {
  value: string | null | undefined;
  onChange: (type: LoreEntryType) => void;
}

export function LoreTypeSelector({ value, onChange }: LoreTypeSelectorProps) {
  const translate = useTexts();
  const { nameOf, itemsFor } = useEntryTypes();
  const menu = useMenu('lore-type-selector-menu');
  // A missing or unknown type is displayed as "other", so that the icon, the name and the menu
  // have a valid type. This does not call onChange, so displaying an entry leaves its stored type
  // alone.
  const current = isLoreEntryType(value) ? value : 'other';
  const Icon = loreEntryTypeIcon(current);
  const name = nameOf(current);
  return (
    <>
      <Button
        size="small"
        color="inherit"
        startIcon={<Icon />}
        endIcon={<ArrowDropDown />}
        aria-label={translate('lore.entryDetail.typeAriaLabel', { type: name })}
        {...menu.button}
        sx={{ height: 28, ml: -0.5, color: 'text.secondary' }}
      >
        {name}
      </Button>
      {menu.props.open && (
        <Menu {...menu.props}>{itemsFor((type) => menu.choose(() => onChange(type)), current)}</Menu>
      )}
    </>
  );
}
