/*
 * Works out where the downloaded language data lies and what state it is in. The paths come from
 * environment variables or defaults and are not stored, so a changed variable takes effect at the
 * next call. For English, the engine probes the n-gram files, getEnglishNgramAssetInfo turns its
 * diagnostics into file records, and toAssetInfo derives state, size and message from them.
 * buildNgramStatus reshapes that result.
 */
import { statSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { getLanguageAssetDefinitions } from '#ruleproof/language-data';
import { type NgramDiagnostics, ngramFile, ngramSizes, probeNgramRuntime } from '#ruleproof/ngrams/dataset';
import type {
  LanguageAssetFileInfo,
  LanguageAssetInfo,
  LanguageAssetLanguage,
  LanguageAssetState,
  NgramFileStatus,
  NgramStatus,
} from '#shared/records/textcheck';
import { isEnglishLocale } from '#shared/textcheck/locales';

/** The folder of the downloaded language data. */
export function languageDataFolder(): string {
  // A value of only spaces counts as unset, because trim leaves an empty string and `||` then
  // takes the default below the working directory.
  return process.env.TAMBERLYN_TEXT_CHECK_ASSET_ROOT?.trim() || resolve('.data', 'grammar');
}

/** The path from which the names of the English n-gram files are derived. */
export function resolveEnglishNgramDatasetBasePath(): string {
  const configuredPath = process.env.TAMBERLYN_ENGLISH_NGRAM_DATASET_BASE_PATH?.trim();
  return configuredPath || join(languageDataFolder(), 'en', 'en.sqlite');
}

/** The downloaded files that the checks of a locale read. */
export function languageFiles(locale: string | null, usesNgrams: boolean): string[] {
  // Ukrainian reads its files whether n-grams are in use or not.
  if (locale === 'uk-UA')
    return getLanguageAssetDefinitions('uk').map(({ installFileName }) =>
      join(languageDataFolder(), 'uk', installFileName),
    );
  const isUsed = usesNgrams && isEnglishLocale(locale);
  return isUsed ? ngramSizes.map((size) => ngramFile(resolveEnglishNgramDatasetBasePath(), size)) : [];
}

/**
 * Passes on the diagnostics of the engine only if it supports the data and uses its SQLite
 * implementation. Otherwise it builds a record of the same shape, with one fault for the dataset
 * and its files, so callers need no second case.
 */
export function probeEnglishNgramDataset(basePath: string): NgramDiagnostics {
  const { supported, implementation, diagnostics, reason } = probeNgramRuntime({
    language: 'en-US',
    datasetBasePath: basePath,
  });
  if (supported && implementation === 'english-sqlite' && diagnostics) return diagnostics;
  const loadError = (!supported && reason) || 'The English n-gram dataset is unavailable.';
  return {
    requestedBasePath: basePath,
    resolvedBasePath: basePath,
    available: false,
    opened: false,
    loadError,
    files: (basePath ? ngramSizes : []).map((ngramSize) => ({
      ngramSize,
      path: ngramFile(basePath, ngramSize),
      exists: false,
      metadata: {},
      validationError: loadError,
    })),
    syntheticTokens: [],
  };
}

/** Returns null if the path is not a regular file. */
export function fileSize(path: string): number | null {
  // A missing file gives undefined here, but other errors of the file system are still thrown.
  const file = statSync(path, { throwIfNoEntry: false });
  return file?.isFile() ? file.size : null;
}

/** The installed files of the English n-gram data. */
export function getEnglishNgramAssetInfo(): LanguageAssetInfo {
  const basePath = resolveEnglishNgramDatasetBasePath();
  const diagnostics = probeEnglishNgramDataset(basePath);
  const files = diagnostics.files.map(({ ngramSize, path, exists, validationError }) => ({
    id: `en.${ngramSize}grams.sqlite`,
    role: `ngram-${ngramSize}`,
    archiveFileName: `en.${ngramSize}grams.sqlite.zip`,
    installFileName: basename(path),
    path,
    exists,
    sizeBytes: exists ? fileSize(path) : null,
    expectedSizeBytes: null,
    validationError,
  }));
  return toAssetInfo('en', dirname(basePath), files, diagnostics.available, diagnostics.loadError);
}

/** `fault` is the message of the engine if it has rejected the data. */
export function toAssetInfo(
  language: LanguageAssetLanguage,
  languageDirectoryPath: string,
  files: LanguageAssetFileInfo[],
  available: boolean,
  fault: string | null,
): LanguageAssetInfo {
  const state = assetState(available, files);
  const texts = `system.settings.languageFiles.${language === 'en' ? 'ngrams.state' : 'state'}`;
  // The state `installed` has no entry, so its message becomes null. A fault is shown only for
  // invalid data, not for files that are missing.
  const messages: Partial<Record<LanguageAssetState, string>> = {
    not_installed: `${texts}.notInstalled`,
    partial: `${texts}.partial`,
    invalid: fault ?? `${texts}.invalid`,
  };
  return {
    language,
    state,
    assetRootPath: dirname(languageDirectoryPath),
    languageDirectoryPath,
    installedSizeBytes: files.reduce((sum, { sizeBytes }) => sum + (sizeBytes ?? 0), 0),
    expectedInstalledSizeBytes: null,
    downloadSizeBytes: null,
    message: messages[state] ?? null,
    canRemove: files.some(({ exists }) => exists),
    files,
  };
}

/**
 * The verdict of the engine comes first. Without it, two files of which one exists are partial,
 * and two existing ones are invalid. An empty list counts as not installed, because `every` is
 * true for it, so that test must come before the last one.
 */
function assetState(available: boolean, files: readonly { exists: boolean }[]): LanguageAssetState {
  if (available) return 'installed';
  if (files.every(({ exists }) => !exists)) return 'not_installed';
  return files.every(({ exists }) => exists) ? 'invalid' : 'partial';
}

/**
 * The enabled flag is passed through and has no effect on `available`. The n-gram size is read
 * back from the last character of the role, so `ngram-3` gives 3. This works for sizes of one
 * digit.
 */
export function buildNgramStatus(enabled: boolean): NgramStatus {
  const info = getEnglishNgramAssetInfo();
  return {
    language: 'en',
    enabled,
    available: info.state === 'installed',
    datasetBasePath: join(info.languageDirectoryPath, 'en.sqlite'),
    message: info.message,
    files: info.files.map(({ role, path, exists, sizeBytes, expectedSizeBytes, validationError }) => ({
      ngramSize: Number(role.at(-1)) as NgramFileStatus['ngramSize'],
      path,
      exists,
      sizeBytes,
      expectedSizeBytes,
      validationError,
    })),
  };
}
