/*
 * Shows a settings button whose menu leads to three kinds of action. Two items choose a tab and
 * thereby mount the settings dialog, a side menu switches the visible parts of the cards, and the
 * remaining items start an export for a fixed set of entry types. The chosen tab is the only state
 * held here, while the open state of the menu and the hidden card parts come from hooks.
 */
import Check from '@mui/icons-material/Check';
import Settings from '@mui/icons-material/SettingsOutlined';
import { Divider, IconButton, ListItemIcon, ListSubheader, Menu, MenuItem } from '@mui/material';
import { useState } from 'react';
import { LoreEntryType } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { useMenu } from '../kit/lists/menu';
import { SideMenuItem } from '../kit/lists/SideMenuItem';
import { useSideMenus } from '../kit/lists/side-menus';
import { cardParts, useCardParts } from './card-parts';
import { useLoreExport } from './lore-export';
import { LoreSettingsModal, type LoreSettingsTab } from './settings/LoreSettingsModal';

/** The last part of the keys of the names that the exports of one type have. */
const exportNames: Record<LoreEntryType, string> = {
  character: 'characters',
  location: 'locations',
  object: 'objects',
  lore: 'world',
  subplot: 'subplots',
  other: 'others',
};

/**
 * The first item exports all types, and the others follow the order of the type options with one
 * type each. For example, the type "lore" becomes ['world', ['lore']]. The name serves as the text
 * key and as the React key, so it must be unique.
 */
const exports: [name: string, types: readonly LoreEntryType[]][] = [
  ['allEntries', LoreEntryType.options],
  ...LoreEntryType.options.map((type): [string, LoreEntryType[]] => [exportNames[type], [type]]),
];

/** The menu of the lore: its settings, the parts that its cards show, and exports. */
export function LoreSettingsMenu() {
  const translate = useTexts();
  const text = useTexts('lore.sidebar.settingsMenu');
  const exportLore = useLoreExport();
  // The list holds the hidden parts, so an item is checked when its part is absent from it. With
  // an empty list, all the parts are checked.
  const { hidden, toggle } = useCardParts();
  const menu = useMenu();
  const sideMenus = useSideMenus(menu.props.open);
  // Null means that the dialog is closed. Since the dialog is mounted anew each time it opens, its
  // initialTab is taken from the latest choice.
  const [tab, setTab] = useState<LoreSettingsTab | null>(null);
  return (
    <>
      <IconButton aria-label={translate('lore.sidebar.buttons.settingsAria')} {...menu.button}>
        <Settings />
      </IconButton>
      <Menu {...menu.props}>
        <MenuItem onClick={menu.choose(() => setTab('categories'))}>{text('customCategories')}</MenuItem>
        <MenuItem onClick={menu.choose(() => setTab('customDetails'))}>{text('customDetails')}</MenuItem>
        <SideMenuItem sideMenus={sideMenus} label={text('displaySettings')} opensOnHover>
          {cardParts.map((part) => (
            <MenuItem
              key={part}
              role="menuitemcheckbox"
              aria-checked={!hidden.includes(part)}
              onClick={() => toggle(part)}
            >
              <ListItemIcon>{!hidden.includes(part) && <Check fontSize="small" />}</ListItemIcon>
              {translate(`lore.sidebar.cardParts.${part}`)}
            </MenuItem>
          ))}
        </SideMenuItem>
        <Divider />
        <ListSubheader sx={{ lineHeight: 2.5 }}>{text('exportLabel')}</ListSubheader>
        {exports.map(([name, types]) => (
          <MenuItem key={name} onClick={menu.choose(() => exportLore(text(name), types))}>
            {text(name)}
          </MenuItem>
        ))}
        {/* Categories do not exist yet. */}
        <MenuItem disabled>{text('byCategory')}</MenuItem>
      </Menu>
      {tab !== null && <LoreSettingsModal initialTab={tab} onClose={() => setTab(null)} />}
    </>
  );
}
