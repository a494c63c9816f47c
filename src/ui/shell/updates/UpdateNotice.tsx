/*
 * Shows the update status as notices, one for each of the phases available, downloading,
 * downloaded and error. The status and the actions come from useUpdateStatus, and the phase
 * decides which notice can be open. Closing a notice hides it through useHiddenNotice until the
 * status gives a different key, and closing the one about an available version also calls
 * acknowledgeAvailable. The release notes have their own state, so their dialog stays open after
 * that notice is hidden.
 */
import { Button, Typography } from '@mui/material';
import { useState } from 'react';
import type { UpdateStatus } from '#shared/records/windows';
import { translateFailure } from '../../i18n/failures';
import { useTexts } from '../../i18n/use-texts';
import { formatBytes } from '../../kit/format-bytes';
import { ActionDialog } from '../../kit/notices/ActionDialog';
import { CornerNotice, ProgressNotice } from '../../kit/notices/CornerNotice';
import { useUpdateStatus } from './UpdateStatusProvider';

/** The notices about a new version, its download and its installation. */
export function UpdateNotice() {
  const { status, acknowledgeAvailable, actions } = useUpdateStatus();
  const [isReadingNotes, setIsReadingNotes] = useState(false);
  const { isOpen, hide } = useHiddenNotice(status);
  const t = useTexts('updates');
  const { phase, latestVersion, error } = status;

  // Builds a click handler that hides the notice before it acts. Calling `act` without arguments
  // keeps the click event from reaching the action, and a promise that it returns is not awaited.
  const hideAnd = (act: () => unknown) => () => {
    hide();
    act();
  };
  const version = latestVersion ?? '';
  const versionLabel = latestVersion ? t('available.versionLabel', { version }) : '';

  return (
    <>
      <CornerNotice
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
      </CornerNotice>
      {phase === 'downloading' && (
        <ProgressNotice
          title={t('downloading.title')}
          percent={status.progress?.percent}
          text={status.progress ? describeProgress(status.progress) : t('downloading.fallback')}
        >
          {status.progress && (
            <Button size="small" onClick={actions.cancel}>
              {t('actions.cancel')}
            </Button>
          )}
        </ProgressNotice>
      )}
      <CornerNotice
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
      </CornerNotice>
      <CornerNotice
        isOpen={isOpen && phase === 'error'}
        onClose={hide}
        message={error ? translateFailure(error) : t('error.fallback')}
      >
        <Button size="small" onClick={hide}>
          {t('actions.dismiss')}
        </Button>
      </CornerNotice>
      {isReadingNotes && (
        <ReleaseNotes status={status} onClose={() => setIsReadingNotes(false)} onUpdate={actions.download} />
      )}
    </>
  );
}

/**
 * Only the shown percentage is rounded here, so 41.6 reads as "42%".
 */
const describeProgress = ({ transferred, total, percent }: NonNullable<UpdateStatus['progress']>) =>
  `${formatBytes(transferred)} / ${formatBytes(total)} (${Math.round(percent)}%)`;

/** Lets the writer hide a notice. It returns only when its content changes. */
function useHiddenNotice({ phase, latestVersion, error }: UpdateStatus) {
  // The key holds the error in the error phase and the version in the others. Progress reports
  // leave it unchanged, while the step from `available` to `downloaded` changes it and opens the
  // next notice.
  const noticeKey = `${phase} ${phase === 'error' ? error : latestVersion}`;
  const [notice, setNotice] = useState({ key: noticeKey, isOpen: true });
  // Setting state during rendering makes React render again at once, so a new notice does not
  // first appear with the hidden state of the old one. The condition prevents an endless loop,
  // since the keys match on the next pass.
  if (notice.key !== noticeKey) setNotice({ key: noticeKey, isOpen: true });
  return { isOpen: notice.isOpen, hide: () => setNotice({ key: noticeKey, isOpen: false }) };
}

interface ReleaseNotesProps {
  status: UpdateStatus;
  onClose: () => void;
  onUpdate: () => void;
}

function ReleaseNotes({ status, onClose, onUpdate }: ReleaseNotesProps) {
  const translate = useTexts();
  const text = useTexts('updates.notes');
  const { latestVersion: version } = status;
  // Missing notes and notes of only whitespace are both falsy, and the dialog then shows its text
  // for empty notes in the secondary colour.
  const notes = status.notes?.trim();
  return (
    <ActionDialog
      title={version ? text('titleWithVersion', { version }) : text('titleFallback')}
      action={translate('updates.actions.updateNow')}
      onAction={() => {
        // Closing only sets state in the parent, so the update still starts after it, although the
        // dialog is then removed.
        onClose();
        onUpdate();
      }}
      cancel={translate('updates.actions.close')}
      onClose={onClose}
    >
      <Typography sx={{ whiteSpace: 'pre-line' }} color={notes ? undefined : 'text.secondary'}>
        {notes || text('empty')}
      </Typography>
    </ActionDialog>
  );
}
