/*
 * Switches between the light and the dark theme through react-admin's theme setting, with one hook
 * that serves both the button here and the theme row of the support menu.
 */
import DarkMode from '@mui/icons-material/DarkModeOutlined';
import LightMode from '@mui/icons-material/LightModeOutlined';
import { useTheme as usePalette } from '@mui/material';
import { useTheme } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { RoundButton } from '../../kit/bars/RoundButton';

export function useThemeToggle() {
  const [, setTheme] = useTheme();
  // Read from the palette in effect, not from the stored setting, so toggle always leads away from
  // what is on screen.
  const isDark = usePalette().palette.mode === 'dark';
  return { isDark, toggle: () => setTheme(isDark ? 'light' : 'dark') };
}

export function ThemeToggleButton() {
  const translate = useTexts();
  const { isDark, toggle } = useThemeToggle();
  return (
    <RoundButton label={translate('ra.action.toggle_theme_action_command')} onClick={toggle}>
      {isDark ? <DarkMode fontSize="small" /> : <LightMode fontSize="small" />}
    </RoundButton>
  );
}
