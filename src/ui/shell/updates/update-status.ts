import type { UpdateStatus } from '#shared/records/windows';

export const noUpdate: UpdateStatus = {
  phase: 'idle',
  currentVersion: '',
  latestVersion: null,
  notes: null,
  downloadUrl: null,
  error: null,
  progress: null,
};

/** The update state of one window: the status that the program has reported, and the writer's choices. */
interface UpdateState {
  reported: UpdateStatus;
  isDownloading: boolean;
  acknowledgedVersion: string | null;
}

export const initialUpdateState: UpdateState = {
  reported: noUpdate,
  isDownloading: false,
  acknowledgedVersion: null,
};

/** Applies a status from the program. */
export function withStatus(state: UpdateState, reported: UpdateStatus): UpdateState {
  const { phase } = reported;
  // The program's regular check goes through these phases, also during a download.
  const isOfCheck = phase === 'idle' || phase === 'checking' || phase === 'available';
  const isDownloading = phase === 'downloading' || (isOfCheck && state.isDownloading);
  return { ...state, reported, isDownloading };
}

/**
 * The status to show. A download stays visible when the program's regular check reports the same update again. A
 * version that the writer has postponed is not shown.
 */
export function shownStatus({ reported, isDownloading, acknowledgedVersion }: UpdateState): UpdateStatus {
  if (acknowledgedVersion !== null && acknowledgedVersion === reported.latestVersion)
    return { ...reported, phase: 'idle' };
  if (isDownloading && reported.phase === 'available') return { ...reported, phase: 'downloading' };
  return reported;
}
