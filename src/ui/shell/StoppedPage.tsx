/*
 * Shows an alert with a button that leads back to the address in the query parameter `page`. The
 * route is registered as bare, without the bars of the frame, so the page brings its own title bar
 * and window buttons.
 */
import { Box, Button, Typography } from '@mui/material';
import { useSearchParams } from 'react-router';
import { useTexts } from '../i18n/use-texts';
import { WindowControlButtons } from '../kit/bars/WindowControlButtons';
import { WindowTitleBar } from '../kit/bars/WindowTitleBar';
import { useLink } from '../kit/link';

/** Replaces a page that has crashed several times in a row. */
export function StoppedPage() {
  const translate = useTexts();
  // Without the parameter, the retry leads to the list of novels. With `?page=/novels/7/lore` it
  // leads to that page, and the second button offers the list as well. For `/novels` the second
  // button is left out, since both would lead to the same place.
  const stopped = useSearchParams()[0].get('page') ?? '/novels';
  const retryLink = useLink(stopped);
  const toNovels = useLink('/novels');
  return (
    <Box
      component="main"
      id="main-content"
      sx={{ display: 'grid', placeItems: 'center', height: '100vh', p: 3 }}
    >
      <WindowTitleBar centerDragRegion right={<WindowControlButtons />} />
      <Box role="alert" sx={{ maxWidth: 520 }}>
        <Typography variant="h5" component="h1" gutterBottom>
          {translate('system.stopped.title')}
        </Typography>
        <Typography sx={{ mb: 3 }}>{translate('system.stopped.text')}</Typography>
        <Box sx={{ display: 'flex', gap: 1 }}>
          <Button variant="contained" {...retryLink}>
            {translate('system.stopped.again')}
          </Button>
          {stopped.startsWith('/novels/') && (
            <Button variant="outlined" {...toNovels}>
              {translate('system.errorBoundary.toNovels')}
            </Button>
          )}
        </Box>
      </Box>
    </Box>
  );
}
