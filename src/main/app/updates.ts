/*
 * Keeps one update status for the program and broadcasts it whenever it changes. Two sources feed
 * it: a regular check of the release feed, which only announces, and the events of the `Updater`,
 * which does the downloading. `triggerAutoUpdate` connects both once, and `download` does so too
 * if that has not happened yet. Results return through `setUpdateStatus` and not to the caller,
 * and `serveUpdates` lets pages read the status and give the commands.
 */
import { compareVersions, parseReleaseInfo, type ReleaseInfo, type Updater, type UpdaterEvent } from '#host';
import * as channels from '#shared/channels/index';
import type { UpdateStatus } from '#shared/records/windows';
import { logger } from '../storage/logging';
import type { Broadcast } from './broadcast';
import type { Router } from './router';

const log = logger.child('MAIN');

/**
 * Ten minutes, in milliseconds.
 */
const CHECK_INTERVAL = 600_000;
const NOT_CONFIGURED = 'Auto-update is not configured.';

interface UpdatesOptions {
  /** The base URL of the release feed. Null when there is none. */
  baseUrl: string | null;
  platform: string;
  arch: string;
  version: string;
  /**
   * When true, updates are never configured, so a requested download fails as well.
   */
  isScripted: boolean;
  updater: Updater;
  broadcast: Broadcast;
  /** Quits the program, installs the update and starts the new version. */
  quitAndInstall: () => void;
}

/** Announces and downloads new releases, on the platforms that the feed supports. */
export class Updates {
  /** The URL of this platform's folder in the feed, and of the list of releases in it. */
  private readonly folder: string | null;
  private readonly feed: string | null;
  /**
   * Set once and never reset. It keeps a second call from adding another listener and timer.
   */
  private isConfigured = false;
  private checkTimer: NodeJS.Timeout | undefined;
  status: UpdateStatus;

  constructor(private readonly options: UpdatesOptions) {
    const { baseUrl, platform, arch, version } = options;
    // A null base URL passes through both lines, so `feed` is null exactly when there is no
    // folder. Otherwise it ends in, for example, `/darwin/arm64/RELEASES.json`.
    this.folder = baseUrl && `${baseUrl}/${platform}/${arch}`;
    this.feed = this.folder && `${this.folder}/RELEASES.json`;
    this.status = {
      phase: 'idle',
      currentVersion: version,
      latestVersion: null,
      notes: null,
      downloadUrl: null,
      error: null,
      progress: null,
    };
  }

  /** Changes the status. An error or progress is cleared when another phase begins. */
  setUpdateStatus(patch: Partial<UpdateStatus>) {
    // True only if the patch names a phase and it is another one. After an error, `{ phase:
    // 'available' }` clears the error, while a patch without a phase keeps it. Null in a patch
    // clears nothing by itself, since `??` skips it.
    const leaves = (phase: UpdateStatus['phase']) => patch.phase !== undefined && patch.phase !== phase;
    this.status = {
      ...this.status,
      ...patch,
      error: patch.error ?? (leaves('error') ? null : this.status.error),
      progress: patch.progress ?? (leaves('downloading') ? null : this.status.progress),
    };
    this.options.broadcast(channels.updates.onStatus, this.status);
  }

  /**
   * Starts the regular checks where updates are possible, and otherwise does nothing. The source
   * matters only for the log.
   */
  triggerAutoUpdate(source: 'startup' | 'manual') {
    const { platform, isScripted } = this.options;
    if (this.isConfigured || platform !== 'darwin' || isScripted) return;
    if (this.feed) this.configureAutoUpdater(this.feed);
    else if (source === 'startup')
      log.info('Auto-update disabled: no TAMBERLYN_UPDATES_BASE_URL configured.');
  }

  /**
   * Final for this object: `isConfigured` stays true, so a later `triggerAutoUpdate` starts no new
   * checks.
   */
  stop() {
    clearInterval(this.checkTimer);
    this.options.updater.cancel();
  }

  /**
   * Success means only that the download has begun. How it ends is told by the status, through the
   * updater's events.
   */
  download(): { success: boolean; error?: string } {
    log.info('[updates] renderer requested download', {
      autoUpdateConfigured: this.isConfigured,
      staticUpdateBaseUrl: this.folder,
      feed: this.feed,
      currentVersion: this.status.currentVersion,
    });
    this.triggerAutoUpdate('manual');
    if (!this.isConfigured) {
      this.setUpdateStatus({ phase: 'error', error: NOT_CONFIGURED });
      return { success: false, error: NOT_CONFIGURED };
    }
    this.setUpdateStatus({ phase: 'downloading' });
    this.options.updater.checkForUpdates();
    return { success: true };
  }

  /**
   * Version, notes and URL stay in the status, so the same release can be requested again. The
   * change of phase also clears an error.
   */
  cancel() {
    this.options.updater.cancel();
    this.setUpdateStatus({ phase: 'available', progress: null });
  }

  quitAndInstall() {
    this.options.quitAndInstall();
  }

  private configureAutoUpdater(url: string) {
    const { updater, version, platform, arch } = this.options;
    // The listener comes before the feed is set, so no event can be missed.
    updater.onEvent((event) => this.handleEvent(event));
    updater.setFeed({ url, headers: { 'User-Agent': `Tamberlyn/${version} (${platform}: ${arch})` } });
    log.info('[updates] setFeedURL', { updateFeedUrl: url });
    this.checkRelease();
    // `unref` keeps this timer from holding the process open, and returns the timer so that `stop`
    // can clear it.
    this.checkTimer = setInterval(() => this.checkRelease(), CHECK_INTERVAL).unref();
    this.isConfigured = true;
    log.info('Auto-update configured', { baseUrl: this.folder });
  }

  private handleEvent(event: UpdaterEvent) {
    const title = `[updates] ${event.name}`;
    switch (event.name) {
      case 'checking-for-update':
        log.info(title);
        return this.setUpdateStatus({ phase: 'checking' });
      case 'update-not-available':
        log.info(title);
        return this.setUpdateStatus({ phase: 'not-available' });
      case 'download-progress':
        log.info(title, event.progress);
        return this.setUpdateStatus({ phase: 'downloading', progress: event.progress });
      case 'update-available':
        // Otherwise this event would set a running download back to a mere offer.
        if (this.status.phase === 'downloading') return log.info(`${title} ignored (already downloading)`);
        log.info(title, { info: event.info });
        return this.setUpdateStatus({ phase: 'available', ...toStatus(event.info) });
      case 'update-downloaded':
        log.info(title, { info: event.info });
        return this.setUpdateStatus({ phase: 'downloaded', ...toStatus(event.info) });
      case 'error':
        log.error(title, event.error);
        return this.setUpdateStatus({ phase: 'error', error: event.error.message || 'Update error' });
    }
  }

  /** Checks the feed for a new release. One that is already downloaded stays available. */
  private async checkRelease() {
    const release = await this.fetchReleaseInfo();
    // Read after the fetch, because a download may have finished meanwhile.
    const { phase, latestVersion, currentVersion } = this.status;
    // A failed fetch counts as the version already known. With 1.1 downloaded, a failure or
    // another 1.1 changes nothing, but 1.2 goes on and is offered instead.
    const offeredVersion = release?.version ?? latestVersion;
    if (phase === 'downloaded' && offeredVersion === latestVersion) return;
    if (!release?.version)
      return this.setUpdateStatus({ phase: 'not-available', latestVersion: null, downloadUrl: null });
    if (compareVersions(release.version, currentVersion) > 0)
      return this.setUpdateStatus({ phase: 'available', ...toStatus(release) });
    // The feed's release is not newer than this program. It is still shown as the latest version.
    const { version, url } = release;
    this.setUpdateStatus({ phase: 'not-available', latestVersion: version, downloadUrl: url });
  }

  /**
   * Gives null for a missing feed, an HTTP error, a failed connection or unreadable JSON. It must
   * not throw, because the timer starts checks without handling a rejection.
   */
  async fetchReleaseInfo(): Promise<ReleaseInfo | null> {
    if (!this.feed) return null;
    try {
      const answer = await fetch(this.feed);
      return answer.ok ? parseReleaseInfo(await answer.json(), this.status.currentVersion) : null;
    } catch (error) {
      log.warn('Failed to load release info', error);
      return null;
    }
  }
}

/**
 * All three keys are present even if a value is undefined, so notes of an earlier release do not
 * survive the merge.
 */
function toStatus({ version, combinedNotes, notes, url }: ReleaseInfo): Partial<UpdateStatus> {
  return { latestVersion: version, notes: combinedNotes ?? notes, downloadUrl: url };
}

export function serveUpdates(router: Router, updates: Updates) {
  const { getStatus, download, cancel, quitAndInstall } = channels.updates;
  // Reads the status at each request, because every change replaces the object.
  router.answer(getStatus, () => updates.status);
  router.answer(download, () => updates.download());
  router.answer(cancel, () => {
    updates.cancel();
    return { success: true };
  });
  router.answer(quitAndInstall, () => {
    updates.quitAndInstall();
    return { success: true };
  });
}
