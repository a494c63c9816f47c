import { Box } from '@mui/material';
import { visuallyHidden } from '@mui/utils';
import { useTexts } from '../../i18n/use-texts';
import { WindowTitleBar } from '../../kit/bars/WindowTitleBar';
import { BackToNovel } from './BackToNovel';
import { BarEnd } from './BarEnd';
import { MainNavigation } from './MainNavigation';
import { NovelQuickSwitcher } from './NovelQuickSwitcher';

/** The width below which the selection of a novel is only an icon. Long names of the pages leave no room for its words. */
const withoutNovel = '@container (max-width: 700px)';

/** The bar of every page outside a novel. */
export function MainAppBar() {
  const translate = useTexts();
  return (
    <WindowTitleBar
      left={<BackToNovel />}
      center={
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, minWidth: 0 }}>
          <MainNavigation />
          <Box
            sx={{
              width: 300,
              minWidth: 0,
              [withoutNovel]: { width: 'auto', '.current-novel': visuallyHidden },
            }}
          >
            <NovelQuickSwitcher fullWidth />
          </Box>
        </Box>
      }
      right={<BarEnd supportTooltip={translate('system.supportMenu.aiSupport_title')} />}
    />
  );
}
