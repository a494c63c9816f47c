import ArrowDropDown from '@mui/icons-material/ArrowDropDown';
import { Button, ListItemIcon, Menu, MenuItem } from '@mui/material';
import { useState } from 'react';
import { useTranslate } from 'react-admin';
import type { LoreEntryType } from '#shared/records/lore';
import { loreEntryTypeIcon } from './entry-type-icon';
import { isLoreEntryType, loreEntryTypes, typeNames } from './entry-types';

interface LoreTypeSelectorProps {
  value: string | null | undefined;
  onChange: (type: LoreEntryType) => void;
}

const menuId = 'lore-type-selector-menu';

export function LoreTypeSelector({ value, onChange }: LoreTypeSelectorProps) {
  const translate = useTranslate();
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const current = isLoreEntryType(value) ? value : 'other';
  const Icon = loreEntryTypeIcon(current);
  const name = translate(typeNames[current]);
  return (
    <>
      <Button
        size="small"
        color="inherit"
        startIcon={<Icon />}
        endIcon={<ArrowDropDown />}
        aria-label={translate('lore.entryDetail.typeAriaLabel', { type: name })}
        aria-haspopup="menu"
        aria-expanded={Boolean(anchor)}
        aria-controls={anchor ? menuId : undefined}
        onClick={(event) => setAnchor(event.currentTarget)}
        sx={{ height: 28, ml: -0.5, color: 'text.secondary' }}
      >
        {name}
      </Button>
      {anchor && (
        <Menu id={menuId} open anchorEl={anchor} onClose={() => setAnchor(null)}>
          {loreEntryTypes.map((type) => {
            const TypeIcon = loreEntryTypeIcon(type);
            return (
              <MenuItem
                key={type}
                selected={type === current}
                onClick={() => {
                  setAnchor(null);
                  onChange(type);
                }}
              >
                <ListItemIcon>
                  <TypeIcon fontSize="small" />
                </ListItemIcon>
                {translate(typeNames[type])}
              </MenuItem>
            );
          })}
        </Menu>
      )}
    </>
  );
}
