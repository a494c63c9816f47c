import Add from '@mui/icons-material/Add';
import { Button, Divider, ListItemIcon, ListSubheader, Menu, MenuItem } from '@mui/material';
import { useState } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { useOpenNovelId } from '../kit/refreshers';
import { loreEntryTypeIcon } from './entry-type-icon';
import { draftIdOf, loreEntryTypes, typeNames } from './entry-types';

/** Entries that many novels have. They tell of the whole story, so models always read them. */
const common = ['globalEntry', 'styleGuide', 'storyGenre'];

/** Begins an entry. It is stored with the first word that the writer puts into it. */
export function NewEntryMenu({ onCreate }: { onCreate: (id: string) => void }) {
  const translate = useTranslate();
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const createCommon = useCommonEntry(onCreate);
  const choose = (action: () => unknown) => () => {
    setAnchor(null);
    action();
  };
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
            <MenuItem key={type} onClick={choose(() => onCreate(draftIdOf(type)))}>
              <ListItemIcon>
                <Icon fontSize="small" />
              </ListItemIcon>
              {translate(typeNames[type])}
            </MenuItem>
          );
        })}
        <Divider />
        <ListSubheader sx={{ lineHeight: 2.5 }}>{translate('lore.sidebar.quickCreateLabel')}</ListSubheader>
        {common.map((key) => {
          const name = translate(`lore.sidebar.quickCreate.${key}`);
          return (
            <MenuItem key={key} onClick={choose(() => createCommon(name))}>
              {name}
            </MenuItem>
          );
        })}
      </Menu>
    </>
  );
}

function useCommonEntry(onCreated: (id: string) => void) {
  const translate = useTranslate();
  const notify = useNotify();
  const novelId = useOpenNovelId();
  return async (name: string) => {
    try {
      const entry = { novelId, name, type: 'other', aiVisibility: 'always' } as const;
      const { data } = await bridge.loreEntries.create(entry);
      notify('lore.entryDetail.createSuccess', { type: 'info', autoHideDuration: 2000 });
      onCreated(data.id);
    } catch (error) {
      notify(`${translate('lore.entryDetail.createError')}: ${messageOf(error)}`, { type: 'warning' });
    }
  };
}
