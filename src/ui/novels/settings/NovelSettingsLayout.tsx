/*
 * Frames the settings pages of the open novel with a hidden heading, a row of tabs and an outlet
 * for the chosen page. The address alone decides which tab is selected: a click on a tab
 * navigates, and the new address then selects it. While the novel loads, fails to load or does not
 * exist, a notice takes the place of the whole frame.
 */
import { Box, Tab, Tabs, Typography } from '@mui/material';
import { visuallyHidden } from '@mui/utils';
import { Loading } from 'react-admin';
import { Outlet, useMatch, useNavigate } from 'react-router';
import { useTexts } from '../../i18n/use-texts';
import { belowTheBar, useScrollToTop } from '../../kit/frame/scroll-to-top';
import { LoadFailure, NovelNotFound } from '../../kit/notices/Notices';
import { useNovelEditor } from '../../novel/NovelEditorProvider';
import { novelSettingsTabs } from './tabs';

/** The settings of a novel, with their tabs. */
export function NovelSettingsLayout() {
  const translate = useTexts();
  const navigate = useNavigate();
  const { novelStructure: novel, isLoading, error } = useNovelEditor();
  // The pattern has to match the whole address. Without a tab segment the result is undefined, and
  // the row then selects "meta", as it does for a tab that is not in the list.
  const openPath = useMatch('/novels/:novelId/settings/:tab')?.params.tab;
  useScrollToTop();
  if (isLoading) return <Loading />;
  // Comes before the test for a missing novel, since a failed load may also leave no novel and
  // would then be reported as not found.
  if (error) return <LoadFailure text="novels.settings.couldNotLoad" error={error} />;
  if (!novel) return <NovelNotFound />;
  return (
    <Box
      sx={{
        width: '100%',
        maxWidth: 980,
        mx: 'auto',
        pt: 'calc(var(--tamber-appbar-height, 70px) + 16px)',
        pb: 6,
        ...belowTheBar,
      }}
    >
      <Typography component="h1" sx={visuallyHidden}>
        {translate('novels.settings.title', { title: novel.title })}
      </Typography>
      <Tabs
        variant="scrollable"
        value={novelSettingsTabs.some(({ path }) => path === openPath) ? openPath : 'meta'}
        onChange={(_, path) => navigate(`/novels/${novel.id}/settings/${path}`)}
        sx={{ mb: 3 }}
      >
        {novelSettingsTabs.map(({ path, label, icon: Icon }) => (
          <Tab
            key={path}
            value={path}
            label={translate(label)}
            // The tabs fit into a small window beside the sidebar only without icons.
            icon={<Icon fontSize="small" sx={{ display: { xs: 'none', lg: 'block' } }} />}
            iconPosition="start"
          />
        ))}
      </Tabs>
      <Outlet />
    </Box>
  );
}
