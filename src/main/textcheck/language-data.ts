/*
 * Judges whether installed language data can be used and describes it file by file. Ukrainian data
 * is probed on disk and then tried out in the engine, while English data is left to the n-gram
 * functions. The same judgement serves two callers: one throws an error after an installation, the
 * other builds a description, to which the manifest adds expected sizes. The merge of status
 * changes is independent of this and touches no files.
 */
import { join } from 'node:path';
import { type LanguageAssetProbe, probeLanguageAssets } from '#ruleproof/language-data';
import { idleInstallStatus } from '#shared/records/idle-install-status';
import type {
  LanguageAssetFileInfo,
  LanguageAssetInfo,
  LanguageAssetInstallStatus,
  LanguageAssetLanguage,
} from '#shared/records/textcheck';
import { LanguageAssetError } from './language-errors';
import { type LanguageAssetManifest, totalSizes } from './language-manifest';
import {
  fileSize,
  getEnglishNgramAssetInfo,
  languageDataFolder,
  probeEnglishNgramDataset,
  toAssetInfo,
} from './ngram-status';

interface AssetJudgement {
  available: boolean;
  message: string | null;
  /** The errors by the name of the installed file. */
  fileValidationErrors: Record<string, string>;
}

const MISSING = 'File does not exist';

/**
 * Checks the manifest, then the files, then the engine, and stops at the first failure. It reports
 * a refusal as a result and does not throw for data the engine rejects.
 */
async function validateUkrainianAssets(probe: LanguageAssetProbe, rootPath: string): Promise<AssetJudgement> {
  const refuse = (message: string, fileValidationErrors = {}) => ({
    available: false,
    message,
    fileValidationErrors,
  });
  const errorsOf = (assets: LanguageAssetProbe['assets'], message: string) =>
    Object.fromEntries(assets.map(({ installFileName }) => [installFileName, message]));

  // No file is blamed here, so `buildLanguageAssetInfo` has to mark missing files itself.
  if (!probe.manifestPresent) return refuse('The Ukrainian language data is missing its local manifest.');
  const missing = probe.assets.filter(({ installed }) => !installed);
  if (missing.length > 0)
    return refuse('The Ukrainian language data is incomplete.', errorsOf(missing, MISSING));
  try {
    // Imported only at this point, so the engine is not loaded for data that is obviously
    // incomplete.
    const { createTool } = await import('#ruleproof');
    // Creating the tool is the test itself. It is disposed of at once, because nothing is checked
    // with it.
    const tool = await createTool({ language: 'uk-UA', assets: { rootPath } });
    tool.dispose();
    return { available: true, message: null, fileValidationErrors: {} };
  } catch (error) {
    const message =
      error instanceof Error ? error.message : 'The Ukrainian language data could not be validated.';
    // The error is not traced to a single file, so each one gets the message.
    return refuse(message, errorsOf(probe.assets, message));
  }
}

/** Throws if the engine cannot use the installed data. */
export async function validateInstalledAssets(
  language: LanguageAssetLanguage,
  rootPath: string,
): Promise<void> {
  if (language === 'en') {
    const { available, files, loadError } = probeEnglishNgramDataset(join(rootPath, 'en', 'en.sqlite'));
    if (available) return;
    // Tells damaged data from missing data: if all files exist but cannot be used, the code is
    // `assets_invalid`, otherwise `assets_missing`.
    const isComplete = files.every(({ exists }) => exists);
    const detail = loadError ?? 'The English language data could not be validated after installation.';
    throw new LanguageAssetError({ code: isComplete ? 'assets_invalid' : 'assets_missing', detail });
  }
  const probe = probeLanguageAssets({ language, rootPath });
  const { available, message } = await validateUkrainianAssets(probe, rootPath);
  if (available) return;
  // The engine's message is passed on only if it was really asked, that is, with the manifest and
  // all files present. A missing manifest counts as missing data.
  if (probe.manifestPresent && probe.assets.every(({ installed }) => installed))
    throw new LanguageAssetError({ code: 'assets_invalid', detail: message ?? undefined });
  const detail = 'The Ukrainian language data is incomplete after installation.';
  throw new LanguageAssetError({ code: 'assets_missing', detail });
}

/** The installed files of a language, and whether the engine accepts them. */
export async function buildLanguageAssetInfo(
  language: LanguageAssetLanguage,
  manifest: LanguageAssetManifest | null,
): Promise<LanguageAssetInfo> {
  if (language === 'en') return withExpectedSizes(getEnglishNgramAssetInfo(), manifest);
  const assetRootPath = languageDataFolder();
  const languageDirectoryPath = join(assetRootPath, language);
  const probe = probeLanguageAssets({ language, rootPath: assetRootPath });
  const { available, message, fileValidationErrors } = await validateUkrainianAssets(probe, assetRootPath);
  // `installed` and `installedPath` are taken out, so that they do not end up in the result. They
  // become `exists` and `path`.
  const files = probe.assets.map(({ installed, installedPath, ...asset }): LanguageAssetFileInfo => {
    // A missing file gets the path where it would be installed.
    const path = installedPath ?? join(languageDirectoryPath, asset.installFileName);
    return {
      ...asset,
      path,
      exists: installed,
      sizeBytes: fileSize(path),
      expectedSizeBytes: null,
      validationError: fileValidationErrors[asset.installFileName] ?? (installed ? null : MISSING),
    };
  });
  return withExpectedSizes(toAssetInfo(language, languageDirectoryPath, files, available, message), manifest);
}

function withExpectedSizes(
  info: LanguageAssetInfo,
  manifest: LanguageAssetManifest | null,
): LanguageAssetInfo {
  // Without a manifest the sizes stay as they were.
  if (!manifest) return info;
  const { download, installed } = totalSizes(manifest);
  // Files are matched by `id`, and one that the manifest does not list keeps its size. In the
  // fixtures, `uk.aff` gets 100 of the 170 bytes expected in total.
  return {
    ...info,
    expectedInstalledSizeBytes: installed,
    downloadSizeBytes: download,
    files: info.files.map((file) => ({
      ...file,
      expectedSizeBytes:
        manifest.assets.find(({ id }) => id === file.id)?.installSizeBytes ?? file.expectedSizeBytes,
    })),
  };
}

/**
 * Merges a change into the installer's status. The progress stays until the installer is idle, an error until the next
 * phase.
 */
export function mergeInstallStatus(
  current: LanguageAssetInstallStatus,
  patch: Partial<LanguageAssetInstallStatus>,
): LanguageAssetInstallStatus {
  // Drops the rest of the patch too, so nothing of the last operation remains.
  if (patch.phase === 'idle') return idleInstallStatus;
  // A patch without a phase, such as mere progress, does not leave the error.
  const leavesError = patch.phase !== undefined && patch.phase !== 'error';
  // Because of `??`, null counts as not given: `{ progress: null }` keeps a progress of 50
  // percent.
  return {
    phase: patch.phase ?? current.phase,
    language: patch.language ?? current.language,
    progress: patch.progress ?? current.progress,
    currentFile: patch.currentFile ?? current.currentFile,
    errorCode: patch.errorCode ?? (leavesError ? null : current.errorCode),
    error: patch.error ?? (leavesError ? null : current.error),
  };
}
