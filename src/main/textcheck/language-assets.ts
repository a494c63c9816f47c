/*
 * Installs, removes and describes language data, one change at a time. An installation clears
 * leftovers, plans the download and its space, then fetches the data or only validates what is
 * there, and ends as `ready`, `cancelled` or `error`. The running install and the removal flag
 * lock each other out. Both kinds of work report through one shared status, which is merged,
 * stored and handed to the listener. Descriptions combine that status with what is found on disk.
 */
import { existsSync } from 'node:fs';
import { rm, statfs } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { getLanguageAssetDefinitions } from '#ruleproof/language-data';
import { idleInstallStatus } from '#shared/records/idle-install-status';
import type {
  LanguageAssetInfo,
  LanguageAssetInstallPlan,
  LanguageAssetInstallStatus,
  LanguageAssetLanguage,
} from '#shared/records/textcheck';
import { logger } from '../storage/logging';
import { buildLanguageAssetInfo, mergeInstallStatus } from './language-data';
import { LanguageAssetError, toLanguageAssetError } from './language-errors';
import type { LanguageFeed } from './language-feed';
import { installFromFeed, stagingFolder, validate } from './language-install';
import { readLocalManifest, totalSizes } from './language-manifest';
import { languageDataFolder } from './ngram-status';

const log = logger.child('LANGUAGE_ASSETS');

interface Collaborators {
  feed: LanguageFeed;
  /** Called after each change of the status. */
  onStatus?: (status: LanguageAssetInstallStatus) => void;
  /**
   * Makes all checks close the files of a language and forget their content. Called before and after files are
   * installed or removed.
   */
  releaseFiles: (language: LanguageAssetLanguage) => Promise<void>;
  /** The free space on the disk of a folder, in bytes. */
  freeBytes?: (folder: string) => Promise<number>;
}

interface Install {
  language: LanguageAssetLanguage;
  completion: Promise<void>;
  controller: AbortController;
}

/**
 * The phases that `getInfo` shows as `installing`. In `ready`, `cancelled` and `error` the files
 * on disk decide the state instead.
 */
const installingPhases = ['downloading', 'verifying', 'extracting', 'validating'];

/** Installs and removes downloaded language data, and reports its state. */
export class LanguageAssetService {
  private status = idleInstallStatus;
  /**
   * Set from the start of an installation until its promise settles. It also tells
   * `prepareInstall` that the staging folder is in use.
   */
  private install: Install | undefined;
  private isRemoving = false;

  constructor(private readonly collaborators: Collaborators) {}

  getStatus(): LanguageAssetInstallStatus {
    return this.status;
  }

  /** Describes the installed data and, unless `isLocal`, the size of a download. */
  async getInfo(language: LanguageAssetLanguage, { isLocal = false } = {}): Promise<LanguageAssetInfo> {
    const manifest = await (isLocal ? readLocalManifest(language) : this.loadAnyManifest(language));
    const info = {
      ...(await buildLanguageAssetInfo(language, manifest)),
      isUnpublished: !this.collaborators.feed.baseUrl,
    };
    // Read after the files were examined, so a phase that began in the meantime still counts. It
    // overrides the state only for the language it belongs to.
    const { phase } = this.status;
    if (this.status.language !== language) return info;
    if (phase === 'removing') return { ...info, state: 'removing', message: 'Removing language data files…' };
    if (!installingPhases.includes(phase)) return info;
    return { ...info, state: 'installing', message: 'Installing language data files…' };
  }

  /** Plans an installation: its download size, and whether there is enough space. */
  async prepareInstall(language: LanguageAssetLanguage): Promise<LanguageAssetInstallPlan> {
    const info = await this.getInfo(language);
    const plan: LanguageAssetInstallPlan = {
      language,
      assetRootPath: info.assetRootPath,
      languageDirectoryPath: info.languageDirectoryPath,
      state: info.state,
      requiresDownload: false,
      canInstall: true,
      downloadSizeBytes: info.downloadSizeBytes,
      expectedInstalledSizeBytes: info.expectedInstalledSizeBytes,
      requiredFreeBytes: null,
      availableFreeBytes: null,
      hasEnoughSpace: true,
      message: null,
      errorCode: null,
    };
    if (info.state === 'installed') return plan;
    // The feed's manifest counts here, not the local one, because the download comes from there.
    // Unlike in `getInfo`, a failure to load it reaches the caller.
    const { download, installed } = totalSizes(await this.collaborators.feed.loadManifest(language));
    // An interrupted download may take up the space that is needed. It is deleted first, unless it is still under way.
    if (!this.install)
      await rm(stagingFolder(languageDataFolder(), language), { recursive: true, force: true });
    // Archives and installed files are counted together. With 100 bytes to download and 170 to
    // install, 270 are required, and exactly 270 free bytes are enough.
    const required = download + installed;
    const available = await (this.collaborators.freeBytes ?? freeBytes)(languageDataFolder());
    const hasEnoughSpace = available >= required;
    return {
      ...plan,
      requiresDownload: true,
      canInstall: hasEnoughSpace,
      downloadSizeBytes: download,
      expectedInstalledSizeBytes: installed,
      requiredFreeBytes: required,
      availableFreeBytes: available,
      hasEnoughSpace,
      message: describePlan(info, required, available),
      errorCode: hasEnoughSpace ? null : 'insufficient_space',
    };
  }

  /** Installs a language. A second request for the same language waits for the running installation. */
  ensureInstalled(language: LanguageAssetLanguage): Promise<void> {
    // Both callers share one promise, so a failure or cancellation reaches both.
    if (this.install?.language === language) return this.install.completion;
    if (this.install || this.isRemoving)
      return Promise.reject(new Error('Another language-data install is already running.'));
    const controller = new AbortController();
    // The callback of `finally` runs in a later microtask even if the work fails at once, so it
    // cannot clear `install` before the assignment below has set it.
    const completion = this.runInstall(language, controller.signal).finally(() => {
      this.install = undefined;
    });
    this.install = { language, completion, controller };
    return completion;
  }

  cancelInstall(): void {
    // Only sends the signal. The phase becomes `cancelled` when a step of `runInstall` fails
    // because of it, and callers of `ensureInstalled` then receive this error. Without a running
    // installation nothing happens.
    this.install?.controller.abort(new Error('Language asset download cancelled.'));
  }

  async removeAssets(language: LanguageAssetLanguage): Promise<void> {
    // Stands before the `try`, so a refused call neither changes the status nor resets the flag of
    // a removal that is under way.
    if (this.install || this.isRemoving)
      throw new Error('Language data cannot be removed while other language data is installed or removed.');
    // Nothing is awaited between the check and this line, so two calls cannot both get past it.
    this.isRemoving = true;
    this.setStatus({ language, phase: 'removing' });
    try {
      const folder = join(languageDataFolder(), language);
      // Only the defined files, the manifest and the staging folder are deleted. The language
      // folder itself stays.
      const files = getLanguageAssetDefinitions(language).map(({ installFileName }) => installFileName);
      const paths = [...files, 'manifest.json'].map((file) => join(folder, file));
      // Windows deletes no file that a check still has open.
      await this.collaborators.releaseFiles(language);
      // `force` ignores paths that do not exist, so a partial installation can be removed too. If
      // one deletion fails, the earlier ones are not undone.
      for (const path of [...paths, stagingFolder(languageDataFolder(), language)])
        await rm(path, { recursive: true, force: true });
      // A check may have read files again while they were being deleted, and has to forget them
      // before the status becomes idle.
      await this.collaborators.releaseFiles(language);
      this.setStatus(idleInstallStatus);
    } catch (error) {
      log.error('Language asset removal failed', { language, error });
      const message = error instanceof Error ? error.message : undefined;
      const failure = new LanguageAssetError({ code: 'remove_failed', detail: message });
      // The patch names no language, because the merge keeps the one set with the `removing`
      // phase.
      this.setStatus({ phase: 'error', errorCode: failure.code, error: failure.message });
      throw failure;
    } finally {
      this.isRemoving = false;
    }
  }

  private async runInstall(language: LanguageAssetLanguage, signal: AbortSignal): Promise<void> {
    const { feed, releaseFiles } = this.collaborators;
    // Adds the language to each patch, so the installation steps need not pass it.
    const setStatus = (patch: Partial<LanguageAssetInstallStatus>) => this.setStatus({ language, ...patch });
    const run = { feed, signal, setStatus, releaseFiles, assetRoot: languageDataFolder() };
    try {
      // An interrupted download may take up the space that is needed.
      await rm(stagingFolder(run.assetRoot, language), { recursive: true, force: true });
      // `install` is set by now, so `prepareInstall` leaves the staging folder alone. That is why
      // it was deleted above.
      const { canInstall, requiresDownload, errorCode, message } = await this.prepareInstall(language);
      if (!canInstall)
        throw new LanguageAssetError({
          code: errorCode ?? 'insufficient_space',
          detail: message ?? undefined,
        });
      // Data that is already complete is not downloaded again, only validated. The feed keeps a
      // loaded manifest, so this call can reuse the one from the plan.
      if (requiresDownload) await installFromFeed(await feed.loadManifest(language), run);
      else await validate(language, run.assetRoot, run);
      // Comes before `ready`, so that checks have dropped the old content when listeners hear of
      // the new data.
      await releaseFiles(language);
      setStatus({ phase: 'ready' });
    } catch (error) {
      // Tested before the error is converted, because an abort can arrive as another error: the
      // feed, for example, turns it into `download_failed`.
      if (signal.aborted) {
        log.info('Language asset install cancelled.', { language });
        setStatus({ phase: 'cancelled' });
        throw signal.reason;
      }
      const failure = toLanguageAssetError(error);
      log.error('Language asset install failed', { language, error, code: failure.code });
      setStatus({ phase: 'error', errorCode: failure.code, error: failure.message });
      throw failure;
    }
  }

  /** The manifest of the installed data, or the one of the feed if that is missing or incomplete. */
  private async loadAnyManifest(language: LanguageAssetLanguage) {
    const local = await readLocalManifest(language);
    // A missing manifest gives `undefined` here, which equals no count, so the feed is asked. If
    // that fails as well, the local result is used, even if it is null, and `getInfo` still works
    // offline.
    if (local?.assets.length === getLanguageAssetDefinitions(language).length) return local;
    return this.collaborators.feed.loadManifest(language).catch(() => local);
  }

  private setStatus(patch: Partial<LanguageAssetInstallStatus>) {
    this.status = mergeInstallStatus(this.status, patch);
    this.collaborators.onStatus?.(this.status);
  }
}

/** The free space on the disk of a folder. The folder itself may not exist yet. */
async function freeBytes(folder: string): Promise<number> {
  // `statfs` fails for a missing path, so the nearest existing parent is used: if only `/a`
  // exists, `/a/b/c` leads to `/a`. The root is its own parent, which ends the loop.
  let existing = resolve(folder);
  while (!existsSync(existing) && dirname(existing) !== existing) existing = dirname(existing);
  // `bavail` counts the blocks open to ordinary users, without those reserved for the system. 1000
  // blocks of 4096 bytes give 4,096,000 bytes.
  const { bavail, bsize } = await statfs(existing);
  return bavail * bsize;
}

const gigabytes = (bytes: number) => (bytes / 1024 ** 3).toFixed(1);

/**
 * Lack of space is reported first, even if old data would be replaced. A first installation with
 * enough space needs no message.
 */
function describePlan({ state }: LanguageAssetInfo, required: number, available: number): string | null {
  if (available < required)
    return `Tamberlyn needs ${gigabytes(required)} GB of free space to download and install this language bundle, but only ${gigabytes(available)} GB is currently available.`;
  const replacesOther = state === 'partial' || state === 'invalid';
  return replacesOther
    ? 'Tamberlyn will replace the current language data with a verified fresh copy.'
    : null;
}
