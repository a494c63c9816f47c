/*
 * Covers the window with a card that tells how far the search index has come or why it failed. The
 * phase in `status` decides between the progress and the failure, which offers to quit or to
 * retry. The card keeps no state of its own: the parent passes the status and whether a retry is
 * running. It brings its own theme and takes its texts from a module instead of a hook, so it
 * needs no theme or translation provider around it.
 */
import { Box, Button, CircularProgress, LinearProgress, Typography } from '@mui/material';
import { createTheme, ThemeProvider } from '@mui/material/styles';
import type { SearchIndexStatus } from '#shared/records/search';
import { texts } from '../i18n';
import { translateFailure } from '../i18n/failures';
import { bridge } from '../kit/bridge';
import { darkTheme } from '../kit/look/themes';

/** Always the dark theme, because the writer's choice is not known yet. */
const gateTheme = createTheme(darkTheme);
const t = texts.translate;

const cover = {
  position: 'fixed',
  inset: 0,
  display: 'grid',
  placeItems: 'center',
  p: 3,
  bgcolor: '#171717',
};

interface GateCardProps {
  status: SearchIndexStatus;
  isRetrying: boolean;
  onRetry: () => void;
}

/** The progress of the search index at the start. If it fails, the writer can try again. */
export function GateCard(props: GateCardProps) {
  const { status } = props;
  // Every phase other than `failed` is shown as progress. Taking the card away once the index is
  // ready is therefore up to the parent.
  const hasFailed = status.phase === 'failed';
  return (
    <ThemeProvider theme={gateTheme}>
      <Box sx={cover}>
        <Box
          role="status"
          sx={{ width: '100%', maxWidth: 560, p: 4, borderRadius: 3, bgcolor: '#262626', color: '#f5f5f5' }}
        >
          <Typography variant="overline" sx={{ color: '#a3a3a3' }}>
            {t('search.index.title')}
          </Typography>
          <Typography variant="h5" component="h1" gutterBottom>
            {t(hasFailed ? 'search.index.failedTitle' : 'search.index.rebuildingTitle')}
          </Typography>
          <Typography sx={{ mb: 3, color: '#d4d4d4' }}>
            {t(hasFailed ? 'search.index.failedDescription' : 'search.index.rebuildingDescription')}
          </Typography>
          {hasFailed ? <Failure {...props} /> : <Progress progress={status.progress} />}
        </Box>
      </Box>
    </ThemeProvider>
  );
}

/**
 * An empty error gets the general text as well as a missing one, because `||` treats both alike.
 * While a retry runs, its button is disabled, so a second click cannot start another.
 */
function Failure(props: GateCardProps) {
  const { status, isRetrying, onRetry } = props;
  return (
    <>
      <Typography sx={{ mb: 3, color: '#fca5a5' }}>
        {translateFailure(status.error || t('search.index.unknownError'))}
      </Typography>
      <Box sx={{ display: 'flex', justifyContent: 'flex-end', gap: 1 }}>
        <Button color="inherit" onClick={() => bridge.windowControls.confirmClose()}>
          {t('search.index.quit')}
        </Button>
        <Button variant="contained" disabled={isRetrying} onClick={onRetry}>
          {t(isRetrying ? 'search.index.retrying' : 'search.index.retry')}
        </Button>
      </Box>
    </>
  );
}

function Progress({ progress }: Pick<SearchIndexStatus, 'progress'>) {
  // The defaults cover both missing progress and single missing counts, so the card can show 0 of
  // 0 before the first numbers arrive.
  const { totalNovels = 0, processedNovels = 0, totalScenes = 0, processedScenes = 0 } = progress ?? {};
  const title = progress?.currentNovelTitle;
  // The bar follows the scenes and not the novels: 45 of 180 scenes give 25 percent. With a total
  // of 0, the division would give NaN, so `percent` stays undefined and the bar moves without
  // showing a value.
  const percent = totalScenes > 0 ? Math.round((processedScenes / totalScenes) * 100) : undefined;
  return (
    <>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, mb: 1.5 }}>
        <CircularProgress size={16} color="inherit" />
        <Typography>
          {title ? t('search.index.indexingNovel', { title }) : t('search.index.preparingNovels')}
        </Typography>
      </Box>
      <LinearProgress
        color="inherit"
        variant={percent === undefined ? 'indeterminate' : 'determinate'}
        value={percent}
        aria-label={t('search.index.title')}
        sx={{ height: 8, borderRadius: 4 }}
      />
      <Box sx={{ display: 'flex', justifyContent: 'space-between', mt: 1, color: '#a3a3a3' }}>
        <Typography variant="caption">
          {t('search.index.novelsProgress', { processed: processedNovels, total: totalNovels })}
        </Typography>
        <Typography variant="caption">
          {t('search.index.scenesProgress', { processed: processedScenes, total: totalScenes })}
        </Typography>
      </Box>
    </>
  );
}
