/*
 * Installs the data of one language from a feed and leaves the installed files alone until the new
 * ones are complete. installFromFeed fetches each archive through Download, which hashes the bytes
 * while they are written, and extract then takes one file out of it. Once the manifest is added,
 * validate tests the staged folder and replace moves its files into place. An error or abort
 * before that move leaves the old files as they were.
 */
import { createHash, type Hash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { takeFromArchive } from '#host';
import { writeLanguageAssetManifest } from '#ruleproof/language-data';
import type {
  LanguageAssetInstallStatus,
  LanguageAssetLanguage,
  LanguageAssetProgress,
} from '#shared/records/textcheck';
import { validateInstalledAssets } from './language-data';
import { LanguageAssetError } from './language-errors';
import type { LanguageFeed } from './language-feed';
import { type LanguageAssetManifest, type LanguageAssetManifestEntry, totalSizes } from './language-manifest';

/** The time between two progress reports, in milliseconds. */
const PROGRESS_INTERVAL_MS = 100;

interface InstallRun {
  feed: LanguageFeed;
  assetRoot: string;
  signal: AbortSignal;
  setStatus: (patch: Partial<LanguageAssetInstallStatus>) => void;
  /** Makes all checks close the files. */
  releaseFiles: (language: LanguageAssetLanguage) => Promise<void>;
}

/** The folder for unfinished installations. It is deleted before the next one. */
export const stagingFolder = (assetRoot: string, language: LanguageAssetLanguage) =>
  join(assetRoot, '.tamberlyn-language-asset-install', language);

/** Downloads and tests the data in a separate folder. It replaces the old data only if it is valid. */
export async function installFromFeed(manifest: LanguageAssetManifest, run: InstallRun): Promise<void> {
  const language = manifest.language as LanguageAssetLanguage;
  const staging = stagingFolder(run.assetRoot, language);
  const folder = join(staging, `run-${Date.now()}`);
  const [archives, assets] = [join(folder, 'archives'), join(folder, 'assets')];
  // For `en` this gives `assets/en`, the same layout as below the asset root. So validate can be
  // given `assets` as its root path.
  const staged = join(assets, language);
  try {
    for (const path of [archives, staged]) await mkdir(path, { recursive: true });
    const download = new Download(manifest, run);
    for (const asset of manifest.assets) {
      run.signal.throwIfAborted();
      const archive = join(archives, asset.archiveFileName);
      await download.fetch(asset, archive);
      run.setStatus({ phase: 'extracting', currentFile: asset.archiveFileName });
      await extract(asset, archive, staged, run.signal);
    }
    await writeLanguageAssetManifest(manifest, join(staged, 'manifest.json'));
    await validate(language, assets, run);
    // The signal is not tested from here on, so a started replacement runs to its end or to a file
    // error.
    await replace(manifest, staged, join(run.assetRoot, language));
  } finally {
    // Deletes the folder of the language, not just that of this run, so leftovers of an
    // interrupted run go too. Two installations of one language must therefore not overlap.
    await rm(staging, { recursive: true, force: true });
  }
}

export async function validate(
  language: LanguageAssetLanguage,
  rootPath: string,
  { signal, setStatus, releaseFiles }: InstallRun,
): Promise<void> {
  signal.throwIfAborted();
  setStatus({ phase: 'validating' });
  // The checks must let go of the old files before replace moves new ones over them. The signal
  // may be aborted during this wait, so it is tested again afterwards.
  await releaseFiles(language);
  signal.throwIfAborted();
  await validateInstalledAssets(language, rootPath);
}

/** Downloads the archives of an installation one after another, and reports their common progress. */
class Download {
  private readonly total: number;
  private readonly startedAt = Date.now();
  private transferred = 0;
  private reportedAt = 0;

  constructor(
    private readonly manifest: LanguageAssetManifest,
    private readonly run: InstallRun,
  ) {
    this.total = totalSizes(manifest).download;
  }

  async fetch(asset: LanguageAssetManifestEntry, path: string) {
    const { archiveFileName, sha256 } = asset;
    const hash = createHash('sha256');
    this.run.setStatus({ phase: 'downloading', currentFile: archiveFileName, progress: this.progress() });
    // The pipeline ends once the last piece is written, and by then the pieces have passed through
    // the hash. The digest must not be taken earlier, and it can be taken only once.
    await pipeline(this.receive(asset, hash), createWriteStream(path));
    this.run.setStatus({ phase: 'verifying', progress: this.progress() });
    if (hash.digest('hex') === sha256) return;
    const detail = `The downloaded archive ${archiveFileName} did not match the published checksum.`;
    throw new LanguageAssetError({ code: 'archive_mismatch', detail });
  }

  /** Receives an archive. The download stops if the archive is larger than announced. */
  private async *receive({ archiveFileName, archiveSizeBytes }: LanguageAssetManifestEntry, hash: Hash) {
    // The count runs on over all archives, so the limit does too. With 100 bytes received before
    // and an archive of 50, the limit is 150. A piece that raises the count to 160 is not passed
    // on, and leaving the loop ends the reading.
    const end = this.transferred + archiveSizeBytes;
    for await (const piece of this.run.feed.read(this.manifest.language, archiveFileName, this.run.signal)) {
      hash.update(piece);
      this.advance(piece.length);
      if (this.transferred > end) return;
      yield piece;
    }
  }

  private advance(bytes: number) {
    this.transferred += bytes;
    if (Date.now() - this.reportedAt < PROGRESS_INTERVAL_MS) return;
    this.reportedAt = Date.now();
    this.run.setStatus({ phase: 'downloading', progress: this.progress() });
  }

  private progress(): LanguageAssetProgress {
    const { transferred, total } = this;
    // Counts at least one second, which avoids a division by zero and wild rates at the start: 500
    // bytes after 0.2 seconds give 500 per second, not 2500.
    const seconds = Math.max(1, (Date.now() - this.startedAt) / 1000);
    return {
      percent: (transferred / total) * 100,
      transferred,
      total,
      bytesPerSecond: transferred / seconds,
    };
  }
}

async function extract(
  { archiveFileName, installFileName, installSizeBytes }: LanguageAssetManifestEntry,
  archive: string,
  folder: string,
  signal: AbortSignal,
) {
  const path = join(folder, installFileName);
  const size = await takeFromArchive(archive, installFileName, { path, size: installSizeBytes, signal });
  if (size === null) {
    const detail = `The downloaded archive ${archiveFileName} did not contain ${installFileName}.`;
    throw new LanguageAssetError({ code: 'archive_missing_entry', detail });
  }
  if (size !== installSizeBytes) {
    const detail = `The extracted file ${installFileName} did not match the published validation data.`;
    throw new LanguageAssetError({ code: 'install_mismatch', detail });
  }
}

/** Replaces the old files. The manifest is moved last, so that data without a manifest is known to be incomplete. */
async function replace({ assets }: LanguageAssetManifest, staged: string, folder: string) {
  await mkdir(folder, { recursive: true });
  // The old manifest goes first, so a failure between two moves leaves no manifest that describes
  // a mixed folder. On a first installation there is none, which `force` accepts.
  await rm(join(folder, 'manifest.json'), { force: true });
  const files = assets.map(({ installFileName }) => installFileName);
  for (const file of [...files, 'manifest.json']) await rename(join(staged, file), join(folder, file));
}
