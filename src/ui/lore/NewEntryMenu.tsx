import Add from '@mui/icons-material/Add';
import { Button, Divider, ListSubheader, Menu, MenuItem } from '@mui/material';
import { useNotify } from 'react-admin';
import { flushSync } from 'react-dom';
import type { LoreEntry, LoreEntryType } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { focusField } from '../kit/keys/focus-new-field';
import { useMenu } from '../kit/lists/menu';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useCreation, withNew } from '../kit/records/pending-changes';
import { createDraft, nameFieldOf, newEntry } from './entry-saving';
import { useEntryTypes } from './entry-type-items';

/** Entries that many novels have. They concern the whole story, so they are always sent to models. */
const QUICK_CREATE = ['globalEntry', 'styleGuide', 'storyGenre'];

/** The menu for new entries. An entry is stored when the writer fills in its first field. */
export function NewEntryMenu({ onCreate }: { onCreate: (id: string) => void }) {
  const translate = useTexts();
  const { itemsFor } = useEntryTypes();
  const menu = useMenu();
  const createCommon = useCommonEntry();
  const open = (id: string) => {
    menu.close();
    onCreate(id);
  };
  const createEntry = (type: LoreEntryType) => {
    const id = createDraft(type);
    flushSync(() => open(id));
    focusField(nameFieldOf(id));
  };
  return (
    <>
      <Button
        variant="outlined"
        startIcon={<Add />}
        aria-label={translate('lore.sidebar.buttons.newAria')}
        {...menu.button}
        sx={{ flexShrink: 0 }}
      >
        {translate('lore.sidebar.buttons.new_entry')}
      </Button>
      {menu.props.open && (
        // The focus goes to the new entry. Returning to the text or the button first would cost another layout.
        <Menu {...menu.props} disableRestoreFocus>
          {itemsFor((type) => () => createEntry(type))}
          <Divider />
          <ListSubheader sx={{ lineHeight: 2.5 }}>{translate('lore.sidebar.quickCreateLabel')}</ListSubheader>
          {QUICK_CREATE.map((key) => {
            const name = translate(`lore.sidebar.quickCreate.${key}`);
            return (
              <MenuItem key={key} onClick={() => createCommon(name, open)}>
                {name}
              </MenuItem>
            );
          })}
        </Menu>
      )}
    </>
  );
}

function useCommonEntry() {
  const translate = useTexts();
  const notify = useNotify();
  const novelId = useOpenNovelId();
  const createEntry = useCreation<LoreEntry[]>('loreEntries');
  return (name: string, open: (id: string) => void) => {
    const entry = { ...newEntry('other'), novelId, name, aiVisibility: 'always' as const };
    const { id, type, aiVisibility } = entry;
    createEntry({
      show: withNew<LoreEntry>(entry),
      request: () => bridge.loreEntries.create({ id, novelId, name, type, aiVisibility }),
      draw: () => open(id),
      // The description is the first thing to write, since the entry has its name already.
      field: `[data-lore-entry="${id}"] .ProseMirror`,
      onStored: () => notify('lore.entryDetail.createSuccess', { type: 'info', autoHideDuration: 2000 }),
      onFailure: (message) =>
        notify(`${translate('lore.entryDetail.createError')}: ${message}`, { type: 'warning' }),
    });
  };
}
