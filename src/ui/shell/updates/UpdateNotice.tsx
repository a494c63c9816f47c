import {
  Box,
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogTitle,
  LinearProgress,
  Paper,
  Snackbar,
  Typography,
} from '@mui/material';
import { type ReactNode, useState } from 'react';
import { useTranslate } from 'react-admin';
import type { UpdateStatus } from '#shared/records/windows';
import { useUpdateStatus } from './UpdateStatusProvider';
import { formatBytes } from './update-status';

/** The notices at the bottom right that lead from a new version to the installed one. */
export function UpdateNotice() {
  const { status, acknowledgeAvailable, actions } = useUpdateStatus();
  const [isReadingNotes, setIsReadingNotes] = useState(false);
  const { isOpen, hide } = useNews(status);
  const translate = useTranslate();
  const t = (key: string, options?: object) => translate(`updates.${key}`, options);
  const { phase, latestVersion, error } = status;

  const hideAnd = (act: () => unknown) => () => {
    hide();
    act();
  };
  const version = latestVersion ?? '';
  const versionLabel = latestVersion ? t('available.versionLabel', { version }) : '';

  return (
    <>
      <Notice
        isOpen={isOpen && phase === 'available'}
        onClose={hideAnd(acknowledgeAvailable)}
        message={t('available.message', { versionLabel })}
      >
        <Button variant="contained" size="small" onClick={hideAnd(actions.download)}>
          {t('actions.updateNow')}
        </Button>
        <Button size="small" onClick={hideAnd(() => setIsReadingNotes(true))}>
          {t('actions.releaseNotes')}
        </Button>
        <Button size="small" onClick={hideAnd(acknowledgeAvailable)}>
          {t('actions.remindLater')}
        </Button>
      </Notice>
      {phase === 'downloading' && <DownloadPanel progress={status.progress} onCancel={actions.cancel} />}
      <Notice
        isOpen={isOpen && phase === 'downloaded'}
        onClose={hide}
        message={t('ready.message', { version })}
      >
        <Button variant="contained" size="small" onClick={hideAnd(actions.quitAndInstall)}>
          {t('actions.restartNow')}
        </Button>
        <Button size="small" onClick={hide}>
          {t('actions.later')}
        </Button>
      </Notice>
      <Notice isOpen={isOpen && phase === 'error'} onClose={hide} message={error || t('error.fallback')}>
        <Button size="small" onClick={hide}>
          {t('actions.dismiss')}
        </Button>
      </Notice>
      <ReleaseNotes
        isOpen={isReadingNotes}
        onClose={() => setIsReadingNotes(false)}
        onUpdate={actions.download}
        status={status}
      />
    </>
  );
}

/** A notice that was hidden comes back only with something new to say. */
function useNews({ phase, latestVersion, error }: UpdateStatus) {
  const news = `${phase} ${phase === 'error' ? error : latestVersion}`;
  const [hidden, setHidden] = useState<string | null>(null);
  const [last, setLast] = useState(news);
  if (news !== last) {
    setLast(news);
    setHidden(null);
  }
  return { isOpen: hidden !== news, hide: () => setHidden(news) };
}

function Notice(props: { isOpen: boolean; onClose: () => void; message: string; children: ReactNode }) {
  return (
    <Snackbar
      open={props.isOpen}
      onClose={props.onClose}
      anchorOrigin={{ vertical: 'bottom', horizontal: 'right' }}
    >
      <Paper elevation={6} role="status" sx={{ p: 2, maxWidth: 480 }}>
        <Typography sx={{ mb: 1.5 }}>{props.message}</Typography>
        <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>{props.children}</Box>
      </Paper>
    </Snackbar>
  );
}

function DownloadPanel(props: { progress: UpdateStatus['progress']; onCancel: () => void }) {
  const translate = useTranslate();
  const { progress } = props;
  return (
    <Paper
      elevation={6}
      role="status"
      sx={{
        position: 'fixed',
        right: 16,
        bottom: 16,
        minWidth: 320,
        p: 2,
        zIndex: (theme) => theme.zIndex.modal - 1,
      }}
    >
      <Typography sx={{ mb: 1.5 }}>{translate('updates.downloading.title')}</Typography>
      <LinearProgress
        variant={progress ? 'determinate' : 'indeterminate'}
        value={progress?.percent}
        aria-label={translate('updates.downloading.title')}
      />
      <Typography variant="body2" color="text.secondary" sx={{ mt: 1 }}>
        {progress
          ? `${formatBytes(progress.transferred)} / ${formatBytes(progress.total)} (${Math.round(progress.percent)}%)`
          : translate('updates.downloading.fallback')}
      </Typography>
      {progress && (
        <Box sx={{ display: 'flex', justifyContent: 'flex-end', mt: 1 }}>
          <Button size="small" onClick={props.onCancel}>
            {translate('updates.actions.cancel')}
          </Button>
        </Box>
      )}
    </Paper>
  );
}

function ReleaseNotes(props: {
  isOpen: boolean;
  onClose: () => void;
  onUpdate: () => void;
  status: UpdateStatus;
}) {
  const translate = useTranslate();
  const { isOpen, onClose, onUpdate } = props;
  const { latestVersion: version } = props.status;
  const notes = props.status.notes?.trim();
  return (
    <Dialog open={isOpen} onClose={onClose} fullWidth maxWidth="sm">
      <DialogTitle>
        {version
          ? translate('updates.notes.titleWithVersion', { version })
          : translate('updates.notes.titleFallback')}
      </DialogTitle>
      <DialogContent dividers>
        <Typography sx={{ whiteSpace: 'pre-line' }} color={notes ? undefined : 'text.secondary'}>
          {notes || translate('updates.notes.empty')}
        </Typography>
      </DialogContent>
      <DialogActions>
        <Button onClick={onClose}>{translate('updates.actions.close')}</Button>
        <Button
          variant="contained"
          onClick={() => {
            onClose();
            onUpdate();
          }}
        >
          {translate('updates.actions.updateNow')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
