import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createTool, type LanguageAssetProbe, probeLanguageAssets } from '#ruleproof';
import type {
  LanguageAssetErrorCode,
  LanguageAssetFileInfo,
  LanguageAssetInfo,
  LanguageAssetInstallStatus,
  LanguageAssetLanguage,
  LanguageAssetState,
} from '#shared/records/textcheck';
import { fileSize, getEnglishNgramAssetInfo, judge, resolveAssetRoot } from './ngram-status';

/** One file of a published language, as its manifest lists it. */
export interface LanguageAssetManifestEntry {
  id: string;
  archiveFileName: string;
  installFileName: string;
  role: string;
  kind: string;
  archiveSizeBytes: number;
  installSizeBytes: number;
  /** Of the archive. */
  sha256: string;
  runtimeRequired: boolean;
  enabledByDefault: boolean;
}

export interface LanguageAssetManifest {
  manifestVersion: 1;
  language: LanguageAssetLanguage;
  generatedAt: string;
  compatibleRuleproofVersion: string;
  assets: LanguageAssetManifestEntry[];
}

/** The manifest that an install left in the language's folder. */
export async function readLocalManifest(
  language: LanguageAssetLanguage,
): Promise<LanguageAssetManifest | null> {
  try {
    const manifest = JSON.parse(await readFile(join(resolveAssetRoot(), language, 'manifest.json'), 'utf8'));
    const fits =
      manifest?.language === language && manifest.manifestVersion === 1 && Array.isArray(manifest.assets);
    return fits ? manifest : null;
  } catch {
    return null;
  }
}

export interface AssetJudgement {
  available: boolean;
  message: string | null;
  /** By install file name. */
  fileValidationErrors: Record<string, string>;
}

const MISSING = 'File does not exist';

async function validateUkrainianAssets(probe: LanguageAssetProbe, rootPath: string): Promise<AssetJudgement> {
  const refuse = (message: string, fileValidationErrors = {}) => ({
    available: false,
    message,
    fileValidationErrors,
  });
  const errorsOf = (assets: LanguageAssetProbe['assets'], message: string) =>
    Object.fromEntries(assets.map(({ installFileName }) => [installFileName, message]));

  if (!probe.manifestPresent) return refuse('The Ukrainian language data is missing its local manifest.');
  const missing = probe.assets.filter(({ installed }) => !installed);
  if (missing.length > 0)
    return refuse('The Ukrainian language data is incomplete.', errorsOf(missing, MISSING));
  try {
    const tool = await createTool({ language: 'uk-UA', profile: 'full', assets: { rootPath } });
    tool.dispose();
    return { available: true, message: null, fileValidationErrors: {} };
  } catch (error) {
    const message =
      error instanceof Error ? error.message : 'The Ukrainian language data could not be validated.';
    return refuse(message, errorsOf(probe.assets, message));
  }
}

/** What is installed of a language, and whether the engine accepts it. */
export async function buildLanguageAssetInfo(
  language: LanguageAssetLanguage,
  manifest?: LanguageAssetManifest | null,
): Promise<LanguageAssetInfo> {
  if (language === 'en') return withExpectedSizes(getEnglishNgramAssetInfo(), manifest);
  const assetRootPath = resolveAssetRoot();
  const languageDirectoryPath = join(assetRootPath, language);
  const probe = probeLanguageAssets({ language, rootPath: assetRootPath });
  const { available, message, fileValidationErrors } = await validateUkrainianAssets(probe, assetRootPath);
  const files = probe.assets.map(({ installed, installedPath, ...asset }): LanguageAssetFileInfo => {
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
  const state = judge(available, files);
  const info: LanguageAssetInfo = {
    language,
    state,
    assetRootPath,
    languageDirectoryPath,
    installedSizeBytes: files.reduce((sum, { sizeBytes }) => sum + (sizeBytes ?? 0), 0),
    expectedInstalledSizeBytes: null,
    downloadSizeBytes: null,
    message: explain(state, message),
    canRemove: files.some(({ exists }) => exists),
    files,
  };
  return withExpectedSizes(info, manifest ?? (await readLocalManifest(language)));
}

/** Keys of the interface texts, except where the engine says itself what is wrong. */
function explain(state: LanguageAssetState, message: string | null): string | null {
  const texts = 'system.settings.languageFiles.state';
  if (state === 'installed') return null;
  if (state === 'not_installed') return `${texts}.notInstalled`;
  return state === 'partial' ? `${texts}.partial` : (message ?? `${texts}.invalid`);
}

function withExpectedSizes(
  info: LanguageAssetInfo,
  manifest?: LanguageAssetManifest | null,
): LanguageAssetInfo {
  if (!manifest) return info;
  const sum = (size: 'installSizeBytes' | 'archiveSizeBytes') =>
    manifest.assets.reduce((total, asset) => total + asset[size], 0);
  return {
    ...info,
    expectedInstalledSizeBytes: sum('installSizeBytes'),
    downloadSizeBytes: sum('archiveSizeBytes'),
    files: info.files.map((file) => ({
      ...file,
      expectedSizeBytes:
        manifest.assets.find(({ id }) => id === file.id)?.installSizeBytes ?? file.expectedSizeBytes,
    })),
  };
}

const errorMessages: Record<LanguageAssetErrorCode, string> = {
  manifest_unavailable: 'Tamberlyn could not verify the language data manifest. Please try again later.',
  manifest_invalid: 'Tamberlyn received an invalid language data manifest.',
  insufficient_space: 'There is not enough free disk space to download and install the language data.',
  download_failed: 'Tamberlyn could not download the language data.',
  archive_mismatch: 'A downloaded language-data archive did not match the published checksum.',
  archive_missing_entry: 'A downloaded language-data archive was missing the expected file.',
  install_mismatch: 'An extracted language-data file did not match the published validation data.',
  assets_invalid: 'The installed language data is invalid.',
  assets_missing: 'The required language data is missing.',
  remove_failed: 'Tamberlyn could not remove the language data.',
  unknown: 'Tamberlyn could not complete the language-data operation.',
};

/** What went wrong with the manifest helps no writer, so its detail is never told. */
function describeLanguageAssetError(code: string, detail?: string): string {
  const message = errorMessages[code as LanguageAssetErrorCode] ?? errorMessages.unknown;
  return code.startsWith('manifest_') ? message : detail || message;
}

export class LanguageAssetError extends Error {
  override readonly name = 'LanguageAssetError';
  readonly code: LanguageAssetErrorCode;

  constructor({ code, detail }: { code: LanguageAssetErrorCode; detail?: string }) {
    super(describeLanguageAssetError(code, detail));
    this.code = code;
  }
}

export const idleInstallStatus: LanguageAssetInstallStatus = {
  language: null,
  phase: 'idle',
  progress: null,
  currentFile: null,
  errorCode: null,
  error: null,
};

/** The next status of the installer. Progress stays until it is idle again, an error until the next phase. */
export function mergeInstallStatus(
  current: LanguageAssetInstallStatus,
  patch: Partial<LanguageAssetInstallStatus>,
): LanguageAssetInstallStatus {
  const isIdle = patch.phase === 'idle';
  const leavesError = patch.phase !== undefined && patch.phase !== 'error';
  return {
    phase: patch.phase ?? current.phase,
    language: 'language' in patch ? (patch.language ?? null) : isIdle ? null : current.language,
    progress: patch.progress ?? (isIdle ? null : current.progress),
    currentFile: patch.currentFile ?? (isIdle ? null : current.currentFile),
    errorCode: patch.errorCode ?? (leavesError ? null : current.errorCode),
    error: patch.error ?? (leavesError ? null : current.error),
  };
}
