/*
 * Offers what can be done with the open entry as a whole: colour it, archive or restore it, or
 * delete it. A colour is changed as a field of the entry, while the other actions go through
 * `useEntryActions`, which takes a change for the list of entries together with the request that
 * stores it, and reports the outcome. Archiving and deleting close the entry first; restoring
 * leaves it open. Deleting also waits for the answer in a dialog.
 */
import Check from '@mui/icons-material/Check';
import FormatColorReset from '@mui/icons-material/FormatColorReset';
import MoreVert from '@mui/icons-material/MoreVert';
import { Divider, IconButton, ListItemIcon, ListSubheader, Menu, MenuItem } from '@mui/material';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import type { LoreEntry } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { useMenu } from '../kit/lists/menu';
import { ColorSwatch } from '../kit/look/ColorSwatch';
import { colorOptions } from '../kit/look/label-colors';
import { DeletionDialog } from '../kit/notices/DeletionDialog';
import { type Change, useDeletion, withFields, without } from '../kit/records/pending-changes';
import { useEntryField, useOpenEntry } from './entry-saving';

/** The menu of the open entry: colour, archive or restore, and delete. */
export function EntryOptionsMenu({ onClose }: { onClose: () => void }) {
  const translate = useTexts();
  const text = useTexts('lore.entryDetail');
  const { entry, isDraft } = useOpenEntry();
  // Goes through the field and not through `act`, so a colour can be picked for a draft too,
  // whereas archiving and deleting are disabled for it.
  const color = useEntryField('color');
  const menu = useMenu('lore-entry-menu');
  const [isAsking, setAsking] = useState(false);
  const act = useEntryActions();
  const isArchived = entry.state === 'archived';
  /** Closes the entry before it disappears from the list, so that the focus moves to the next one there. */
  const closeThen = (...action: Parameters<typeof act>) => {
    onClose();
    return act(...action);
  };
  // Builds the last two arguments of `act`: the change to show in the list and the request that
  // stores the same state. The undo group is created when the request runs, so each run has its
  // own. `as const` makes the pair a tuple, which TypeScript needs to accept the spread into the
  // parameters.
  const changeOfState = (state: 'active' | 'archived') =>
    [
      withFields<LoreEntry>(entry.id, { state }),
      () => bridge.loreEntries.update(entry.id, { state, __undoGroupId: crypto.randomUUID() }),
    ] as const;
  const archive = () => closeThen('archive', ...changeOfState('archived'));
  const restore = () => act('restore', ...changeOfState('active'));
  // The entry is closed once the dialog's `onDelete` calls this, not when the menu item is chosen,
  // so cancelling leaves it open.
  const remove = () => closeThen('delete', without(entry.id), () => bridge.loreEntries.delete(entry.id));
  return (
    <>
      <IconButton aria-label={text('optionsMenuAriaLabel')} {...menu.button}>
        <MoreVert />
      </IconButton>
      <Menu {...menu.props}>
        <ListSubheader sx={{ lineHeight: 2.5 }}>{text('colorMenuHeader')}</ListSubheader>
        {colorOptions.map(({ value, name }) => (
          <MenuItem
            key={value}
            dense
            role="menuitemradio"
            aria-checked={value === color.value}
            onClick={menu.choose(() => color.change(value))}
          >
            <ListItemIcon>
              <ColorSwatch color={value} sx={{ width: 18, height: 18 }} />
            </ListItemIcon>
            {translate(`system.colorPicker.names.${value}`, { _: name })}
            {value === color.value && <Check fontSize="small" sx={{ ml: 'auto' }} />}
          </MenuItem>
        ))}
        {color.value && (
          <MenuItem dense onClick={menu.choose(() => color.change(null))}>
            <ListItemIcon>
              <FormatColorReset fontSize="small" />
            </ListItemIcon>
            {translate('system.colorPicker.clearColor_action_command')}
          </MenuItem>
        )}
        <Divider />
        <MenuItem disabled={isDraft} onClick={menu.choose(isArchived ? restore : archive)}>
          {text(isArchived ? 'restoreButton' : 'archiveButton')}
        </MenuItem>
        <MenuItem disabled={isDraft} onClick={menu.choose(() => setAsking(true))}>
          {text('deleteButton')}
        </MenuItem>
      </Menu>
      {isAsking && (
        <DeletionDialog
          question={translate('lore.entryDetail.deleteConfirmation', {
            name: entry.name || translate('lore.unnamedEntry'),
          })}
          action={text('deleteButton')}
          onDelete={remove}
          onClose={() => setAsking(false)}
        />
      )}
    </>
  );
}

/** Runs an action on the whole entry, which may leave the page with it. */
function useEntryActions() {
  const translate = useTexts();
  const notify = useNotify();
  const changeEntries = useDeletion<LoreEntry[]>('loreEntries');
  // The action's name also selects the messages: 'archive' uses `archiveSuccess` and
  // `archiveError` under `lore.entryDetail`. A new action needs both texts.
  return async (
    action: 'archive' | 'restore' | 'delete',
    show: Change<LoreEntry[]>,
    request: () => Promise<unknown>,
  ) => {
    try {
      // Awaited, so that success is announced only after the request has gone through, and a
      // rejection reaches the `catch`.
      await changeEntries(show, request);
      notify(`lore.entryDetail.${action}Success`, { type: 'info' });
    } catch (error) {
      // Translated here, because the error's own message is appended and the result is no longer a
      // key that `notify` could look up. The failure ends as this warning and is not thrown on to
      // the menu or dialog. An entry that `closeThen` has closed is not opened again.
      const failure = translate(`lore.entryDetail.${action}Error`);
      notify(`${failure}: ${messageOf(error)}`, { type: 'warning' });
    }
  };
}
