import { Box } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { WindowTitleBar } from '../../kit/bars/WindowTitleBar';
import { BackToNovel } from './BackToNovel';
import { BarEnd } from './BarEnd';
import { MainNavigation } from './MainNavigation';
import { NovelQuickSwitcher } from './NovelQuickSwitcher';

/** The bar of every page outside a novel. */
export function MainAppBar() {
  const translate = useTexts();
  return (
    <WindowTitleBar
      left={<BackToNovel />}
      center={
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, minWidth: 0 }}>
          <MainNavigation />
          <Box sx={{ width: 300, minWidth: 0 }}>
            <NovelQuickSwitcher fullWidth />
          </Box>
        </Box>
      }
      right={<BarEnd supportTooltip={translate('system.supportMenu.aiSupport_title')} />}
    />
  );
}
