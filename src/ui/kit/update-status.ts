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

/** What one window knows: the program's status, and what its writer has answered. */
export interface UpdateState {
  held: UpdateStatus;
  isDownloading: boolean;
  acknowledgedVersion: string | null;
}

export const initialUpdateState: UpdateState = {
  held: noUpdate,
  isDownloading: false,
  acknowledgedVersion: null,
};

/** A status that the program reported. */
export function withStatus(state: UpdateState, held: UpdateStatus): UpdateState {
  const isDownloading = {
    downloading: true,
    downloaded: false,
    error: false,
    'not-available': false,
    idle: state.isDownloading,
    checking: state.isDownloading,
    available: state.isDownloading,
  }[held.phase];
  return { ...state, held, isDownloading };
}

/**
 * The status to show. A download stays on screen while the program's regular check reports the same update again,
 * and a version that the writer put off is not shown at all.
 */
export function shownStatus({ held, isDownloading, acknowledgedVersion }: UpdateState): UpdateStatus {
  if (acknowledgedVersion !== null && acknowledgedVersion === held.latestVersion)
    return { ...held, phase: 'idle' };
  if (isDownloading && held.phase === 'available') return { ...held, phase: 'downloading' };
  return held;
}

const units = ['B', 'KB', 'MB', 'GB'];

export function formatBytes(bytes: number | null | undefined): string {
  if (!bytes) return '0 B';
  const unit = Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), units.length - 1);
  const count = bytes / 1024 ** unit;
  return `${count.toFixed(count >= 10 ? 0 : 1)} ${units[unit]}`;
}
