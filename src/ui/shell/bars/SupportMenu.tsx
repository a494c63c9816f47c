/*
 * Builds the menu behind a gear button: a theme switch, three entries that lead elsewhere and the
 * version of the app. Two of the entries call back to the owner of the button, and the third
 * navigates to the settings itself. These three go through menu.choose, whereas the theme row
 * handles its own keys and switch without closing the menu. The version comes over the bridge
 * through a query.
 */
import Article from '@mui/icons-material/ArticleOutlined';
import Contrast from '@mui/icons-material/ContrastOutlined';
import Hub from '@mui/icons-material/HubOutlined';
import Info from '@mui/icons-material/InfoOutlined';
import Settings from '@mui/icons-material/SettingsOutlined';
import { ListItemIcon, ListItemText, Menu, MenuItem, Switch, Typography } from '@mui/material';
import { useQuery } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { useNavigate } from 'react-router';
import { useTexts } from '../../i18n/use-texts';
import { RoundButton } from '../../kit/bars/RoundButton';
import { bridge } from '../../kit/bridge';
import { useMenu } from '../../kit/lists/menu';
import { useThemeToggle } from './ThemeToggleButton';

interface SupportMenuProps {
  tooltip: string;
  onOpenProviders: () => void;
  onOpenPromptCollection: () => void;
}

/** The gear button of both app bars, with its menu. */
export function SupportMenu({ tooltip, onOpenProviders, onOpenPromptCollection }: SupportMenuProps) {
  const text = useTexts('system.supportMenu');
  const navigate = useNavigate();
  const menu = useMenu();
  return (
    <>
      <RoundButton label={tooltip} {...menu.button}>
        <Settings fontSize="small" />
      </RoundButton>
      <Menu
        {...menu.props}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'right' }}
        transformOrigin={{ vertical: 'top', horizontal: 'right' }}
        slotProps={{ paper: { sx: { minWidth: 260, mt: 0.5 } } }}
      >
        <ThemeRow />
        <MenuItem onClick={menu.choose(onOpenProviders)}>
          <Row icon={<Hub />} text={text('manageProviders_action_command')} />
        </MenuItem>
        <MenuItem onClick={menu.choose(onOpenPromptCollection)}>
          <Row icon={<Article />} text={text('promptCollection_title')} />
        </MenuItem>
        <MenuItem onClick={menu.choose(() => navigate('/settings'))}>
          <Row icon={<Settings />} text={text('settings_title')} />
        </MenuItem>
        <VersionRow />
      </Menu>
    </>
  );
}

/**
 * Returns a fragment, so that icon, text and end become direct children of the MenuItem around
 * them and follow its flex layout.
 */
const Row = ({ icon, text, end }: { icon: ReactNode; text: string; end?: ReactNode }) => (
  <>
    <ListItemIcon sx={{ '& svg': { fontSize: 20 } }}>{icon}</ListItemIcon>
    <ListItemText primary={text} slotProps={{ primary: { variant: 'body2' } }} />
    {end}
  </>
);

/**
 * The menu row for the theme. The mouse works on the switch only, the keyboard on the whole row. The menu adds the props,
 * because the first row gets the focus.
 */
function ThemeRow(props: { autoFocus?: boolean; tabIndex?: number }) {
  // Without a prefix, useTexts takes the full key. The text is both the visible label and the
  // accessible name of the switch.
  const text = useTexts()('system.supportMenu.theme_title');
  const { isDark, toggle } = useThemeToggle();
  return (
    <MenuItem
      {...props}
      role="menuitemcheckbox"
      aria-checked={isDark}
      sx={{ cursor: 'default' }}
      onKeyDown={(event) => {
        // MUI answers these keys on a menu item by calling its onClick, and this row has none.
        // With one, a click on the switch would bubble up and run toggle a second time.
        if (event.key === 'Enter' || event.key === ' ') toggle();
      }}
    >
      <Row
        icon={<Contrast />}
        text={text}
        end={
          <Switch
            edge="end"
            size="small"
            checked={isDark}
            onChange={toggle}
            slotProps={{ input: { 'aria-label': text, tabIndex: -1 } }}
          />
        }
      />
    </MenuItem>
  );
}

function VersionRow() {
  const text = useTexts('system.supportMenu');
  // The infinite staleTime keeps a cached answer from counting as outdated, so opening the menu
  // again does not ask the bridge again while the answer is cached.
  const { data } = useQuery({
    queryKey: ['appInfo'],
    queryFn: () => bridge.appInfo.getInfo(),
    staleTime: Number.POSITIVE_INFINITY,
  });
  // Disabled because there is nothing to choose here, with the full opacity restored so that the
  // version stays readable. Until the query has data, the text for an unknown version stands in
  // its place.
  return (
    <MenuItem disabled sx={{ '&.Mui-disabled': { opacity: 1 } }}>
      <Row
        icon={<Info />}
        text={text('version_title')}
        end={
          <Typography variant="body2" color="text.secondary">
            {data?.version ?? text('versionUnknown')}
          </Typography>
        }
      />
    </MenuItem>
  );
}
