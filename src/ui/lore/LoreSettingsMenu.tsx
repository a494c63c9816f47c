import Settings from '@mui/icons-material/SettingsOutlined';
import { IconButton, Menu, MenuItem } from '@mui/material';
import { useState } from 'react';
import { useTranslate } from 'react-admin';
import { LoreSettingsModal } from './settings/LoreSettingsModal';

export function LoreSettingsMenu() {
  const translate = useTranslate();
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const [tab, setTab] = useState<0 | 1 | null>(null);
  const show = (chosen: 0 | 1) => () => {
    setAnchor(null);
    setTab(chosen);
  };
  return (
    <>
      <IconButton
        aria-label={translate('lore.sidebar.buttons.settingsAria')}
        aria-haspopup="menu"
        aria-expanded={Boolean(anchor)}
        onClick={(event) => setAnchor(event.currentTarget)}
      >
        <Settings />
      </IconButton>
      <Menu open={Boolean(anchor)} anchorEl={anchor} onClose={() => setAnchor(null)}>
        <MenuItem onClick={show(0)}>{translate('lore.sidebar.settingsMenu.customCategories')}</MenuItem>
        <MenuItem onClick={show(1)}>{translate('lore.sidebar.settingsMenu.customDetails')}</MenuItem>
      </Menu>
      {tab !== null && <LoreSettingsModal open initialTab={tab} onClose={() => setTab(null)} />}
    </>
  );
}
