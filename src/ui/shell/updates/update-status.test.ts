/*
 * Checks `withStatus` and `shownStatus` as plain functions, without rendering or a bridge. Each
 * test builds a state from reports and compares the phase that would be shown.
 */
import { describe, expect, test } from 'vitest';
import type { UpdatePhase, UpdateStatus } from '#shared/records/windows';
import { initialUpdateState, noUpdate, shownStatus, withStatus } from './update-status';

const report = (phase: UpdatePhase, latestVersion = '2.1.0'): UpdateStatus => ({
  ...noUpdate,
  phase,
  latestVersion,
});

describe('the shown status', () => {
  test('keeps a download on screen while the regular check reports the update again', () => {
    const downloading = withStatus(initialUpdateState, report('downloading'));
    expect(shownStatus(withStatus(downloading, report('available'))).phase).toBe('downloading');
    // Clearing the flag by hand does to the state what the provider's `cancel` does.
    const cancelled = { ...withStatus(downloading, report('available')), isDownloading: false };
    expect(shownStatus(cancelled).phase).toBe('available');
  });

  test('hides a version that was put off, and shows the next one', () => {
    const later = { ...withStatus(initialUpdateState, report('available')), acknowledgedVersion: '2.1.0' };
    expect(shownStatus(later).phase).toBe('idle');
    expect(shownStatus(withStatus(later, report('available', '2.2.0'))).phase).toBe('available');
  });

  test('has nothing to hide before any version is known', () => {
    // Both versions are null here. Without the null check in `shownStatus` they would count as
    // equal, and the error would be hidden as `idle`.
    expect(shownStatus({ ...initialUpdateState, reported: { ...noUpdate, phase: 'error' } }).phase).toBe(
      'error',
    );
  });
});
