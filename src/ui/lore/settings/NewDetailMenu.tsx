/*
 * Offers a menu that creates a custom detail, either an untitled one of a chosen type or one with
 * a ready name and type. Both ways meet in begin, which builds the complete record here and hands
 * it to useCreation together with the steps for showing, storing and reporting it.
 */
import Add from '@mui/icons-material/Add';
import { Button, Divider, ListItemIcon, ListSubheader, Menu, MenuItem } from '@mui/material';
import { useNotify } from 'react-admin';
import type { LoreField, LoreFieldType } from '#shared/records/lore';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { useMenu } from '../../kit/lists/menu';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { newRow, useCreation, withNew } from '../../kit/records/pending-changes';
import { detailTypes } from '../custom-detail-types';
import { nameFieldOf } from './CustomDetailForm';

/** Details that many novels have, with the best type for each. */
const QUICK_CREATE: Record<string, LoreFieldType> = {
  storyRole: 'line',
  backstory: 'text',
  fightingStyle: 'text',
  occupation: 'line',
  physicalAppearance: 'text',
  pronouns: 'line',
  voiceSheet: 'text',
};

export function NewDetailMenu({ onCreated }: { onCreated: (id: string) => void }) {
  const text = useTexts('lore.customDetailsTab');
  const notify = useNotify();
  const novelId = useOpenNovelId();
  const menu = useMenu();
  const createDetail = useCreation<LoreField[]>('loreFields', novelId);
  const begin = (type: LoreFieldType, name = text('untitledDetail')) => {
    // The const assertion keeps the literal type, which would otherwise widen to string in this
    // separate object.
    const settings = { aiContext: 'always' as const, showInList: false, collects: [], selectOptions: [] };
    // The row has its id before the request is sent, so the list, the form and the name field can
    // refer to it at once.
    const detail = { ...newRow(), ...settings, name, type, novelId };
    createDetail({
      show: withNew<LoreField>(detail),
      // Sends the same object that is shown, so both have the same id.
      request: () => bridge.loreFields.create(detail),
      // Choosing the new detail brings up its form, which holds the name field given below.
      draw() {
        menu.close();
        onCreated(detail.id);
      },
      field: nameFieldOf(detail.id),
      // This passes a text key, which react-admin translates. The failure below is translated here
      // instead, because the message is joined to it.
      onStored: () => notify('lore.customDetailsTab.newDetailSuccess', { type: 'success' }),
      onFailure: (message) => notify(`${text('newDetailError')}: ${message}`, { type: 'warning' }),
    });
  };
  // Without an open novel the button is disabled, since the new detail needs a novelId.
  return (
    <>
      <Button
        variant="outlined"
        startIcon={<Add />}
        aria-label={text('newDetailAriaLabel')}
        disabled={!novelId}
        {...menu.button}
      >
        {text('newDetail')}
      </Button>
      <Menu {...menu.props}>
        {detailTypes.map(({ type, name, icon: Icon }) => (
          <MenuItem key={type} onClick={() => begin(type)}>
            <ListItemIcon>
              <Icon fontSize="small" />
            </ListItemIcon>
            {text(`types.${name}`)}
          </MenuItem>
        ))}
        <Divider />
        <ListSubheader sx={{ lineHeight: 2.5 }}>{text('quickCreate')}</ListSubheader>
        {Object.entries(QUICK_CREATE).map(([key, type]) => {
          // The translated label is also stored as the name of the detail, so it stays as it is
          // when the interface language changes later.
          const name = text(`quickCreateOptions.${key}`);
          return (
            <MenuItem key={key} onClick={() => begin(type, name)}>
              {name}
            </MenuItem>
          );
        })}
      </Menu>
    </>
  );
}
