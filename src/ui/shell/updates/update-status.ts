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

/** The update state of one window: the status from the program and the writer's choices. */
interface UpdateState {
  held: UpdateStatus;
  isDownloading: boolean;
  acknowledgedVersion: string | null;
}

export const initialUpdateState: UpdateState = {
  held: noUpdate,
  isDownloading: false,
  acknowledgedVersion: null,
};

/** Applies a status from the program. */
export function withStatus(state: UpdateState, held: UpdateStatus): UpdateState {
  const { phase } = held;
  const mayGoOn = phase === 'idle' || phase === 'checking' || phase === 'available';
  return { ...state, held, isDownloading: phase === 'downloading' || (mayGoOn && state.isDownloading) };
}

/**
 * The status to show. A download stays visible when the program's regular check reports the same update again. A
 * version that the writer has postponed is not shown.
 */
export function shownStatus({ held, isDownloading, acknowledgedVersion }: UpdateState): UpdateStatus {
  if (acknowledgedVersion !== null && acknowledgedVersion === held.latestVersion)
    return { ...held, phase: 'idle' };
  if (isDownloading && held.phase === 'available') return { ...held, phase: 'downloading' };
  return held;
}
