import Add from '@mui/icons-material/Add';
import { Button, ListItemIcon, Menu, MenuItem } from '@mui/material';
import { useState } from 'react';
import { useTranslate } from 'react-admin';
import { loreEntryTypeIcon } from './entry-type-icon';
import { draftIdOf, loreEntryTypes, typeNames } from './entry-types';

/** Begins an entry. It is stored with the first word that the writer puts into it. */
export function NewEntryMenu({ onCreate }: { onCreate: (draftId: string) => void }) {
  const translate = useTranslate();
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  return (
    <>
      <Button
        variant="outlined"
        startIcon={<Add />}
        aria-label={translate('lore.sidebar.buttons.newAria')}
        aria-haspopup="menu"
        aria-expanded={Boolean(anchor)}
        onClick={(event) => setAnchor(event.currentTarget)}
        sx={{ flexShrink: 0 }}
      >
        {translate('lore.sidebar.buttons.new', { context: 'entry' })}
      </Button>
      <Menu open={Boolean(anchor)} anchorEl={anchor} onClose={() => setAnchor(null)}>
        {loreEntryTypes.map((type) => {
          const Icon = loreEntryTypeIcon(type);
          return (
            <MenuItem
              key={type}
              onClick={() => {
                setAnchor(null);
                onCreate(draftIdOf(type));
              }}
            >
              <ListItemIcon>
                <Icon fontSize="small" />
              </ListItemIcon>
              {translate(typeNames[type])}
            </MenuItem>
          );
        })}
      </Menu>
    </>
  );
}
