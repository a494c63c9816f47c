/*
 * Wraps the real text check so that chosen languages answer from memory. The test calls fill or
 * clear a map of overrides, and each wrapped request looks its language up there before it falls
 * back to the real call. Installing and removing only flip a flag in the override, then announce a
 * status to the listeners. Removing English data also changes the preferences of novels through
 * the bridge it was given.
 */
import type { PageArea } from '#shared/channels/define';
import type { Bridge } from '#shared/channels/index';
import { idleInstallStatus } from '#shared/records/idle-install-status';
import type {
  LanguageAssetInfo,
  LanguageAssetInstallPlan,
  LanguageAssetInstallStatus,
} from '#shared/records/textcheck';

/** The state of a language's data that a test pretends. */
interface LanguageAssetOverride {
  /**
   * Not fixed: installing and removing change it, and later answers follow.
   */
  installed: boolean;
  downloadSizeBytes: number;
  expectedInstalledSizeBytes: number;
  assetRootPath?: string;
  languageDirectoryPath?: string;
  /**
   * One gibibyte if left out.
   */
  availableFreeBytes?: number;
  missingMessage?: string;
}

type TextCheck = PageArea<typeof import('#shared/channels/text-check').textCheck>;
type Language = LanguageAssetInfo['language'];
type StatusListener = (status: LanguageAssetInstallStatus) => void;

/** The languages that have data to download. */
const NAMES: Record<string, string> = { en: 'English', uk: 'Ukrainian' };
const GIBIBYTE = 1024 ** 3;

/**
 * Lets external test runners try the pages for language data without a download of gigabytes. They call `testCalls`, as
 * `window.e2e`, to say which data a language has. Pages then get that from `textCheck`, which passes all requests for
 * other languages on to the program.
 */
export function mockLanguageAssets(real: TextCheck, story: Pick<Bridge, 'novels' | 'novelPreferences'>) {
  // Lives as long as the page's bridge. An empty map means that nothing is mocked.
  const overrides = new Map<string, LanguageAssetOverride>();
  const listeners = new Set<StatusListener>();
  // One status serves all mocked languages, so the last announcement wins.
  let status = idleInstallStatus;

  // The status is stored first, so a listener that asks for it while being called gets the new
  // one.
  const announce = (next: LanguageAssetInstallStatus) => {
    status = next;
    for (const listener of listeners) listener(status);
  };
  // A language that is not in NAMES counts as not mocked, even if an override was set for it.
  const overrideOf = (language: string) => (language in NAMES ? overrides.get(language) : undefined);

  // Members that are not replaced below stay the real ones.
  const textCheck: TextCheck = {
    ...real,
    getLanguageAssetInfo: async (request) => {
      const override = overrideOf(request.language);
      return override ? { data: describe(request.language, override) } : real.getLanguageAssetInfo(request);
    },
    prepareLanguageAssetInstall: async (request) => {
      const override = overrideOf(request.language);
      return override
        ? { data: plan(request.language, override) }
        : real.prepareLanguageAssetInstall(request);
    },
    installLanguageAssets: async (request) => {
      const override = overrideOf(request.language);
      if (!override) return real.installLanguageAssets(request);
      // Changes the object in the map itself, so the next information or plan already reports the
      // data as installed.
      override.installed = true;
      announce({ ...idleInstallStatus, language: request.language as Language, phase: 'ready' });
      return { success: true };
    },
    // The request names no language, so a single override is enough to replace the real status for
    // all.
    getLanguageAssetInstallStatus: async () =>
      overrides.size > 0 ? { data: status } : real.getLanguageAssetInstallStatus(),
    removeLanguageAssets: async (request) => {
      const override = overrideOf(request.language);
      if (!override) return real.removeLanguageAssets(request);
      override.installed = false;
      announce(idleInstallStatus);
      // Listeners hear of the removal before the novels are changed, while the caller gets its
      // answer only afterwards.
      const affectedNovelIds = request.language === 'en' ? await turnOffNgramRules(story) : [];
      return { success: true, data: { affectedNovelIds } };
    },
    // Listens to both sources, since languages without an override still report through the real
    // one. The returned function ends both.
    onLanguageAssetInstallStatus: (listener) => {
      const end = real.onLanguageAssetInstallStatus(listener);
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
        end();
      };
    },
  };

  const testCalls = {
    setLanguageAssetOverride: async ({
      language,
      ...override
    }: LanguageAssetOverride & { language: string }) => {
      // The rest pattern made a new object, so later changes of its flag do not reach the
      // caller's. Setting a language again replaces its whole override.
      overrides.set(language, override);
      announce(idleInstallStatus);
      return { success: true };
    },
    clearLanguageAssetOverrides: async () => {
      // Emptied before the announcement, so a listener that then asks again is answered by the
      // real calls.
      overrides.clear();
      announce(idleInstallStatus);
      return { success: true };
    },
  };
  return { textCheck, testCalls };
}

/**
 * What information and plan have in common, so that the two cannot disagree. Without any paths,
 * 'en' gets the folder /tmp/tamberlyn-e2e/grammar/en.
 */
function commonFields(language: string, override: LanguageAssetOverride) {
  const { assetRootPath = '/tmp/tamberlyn-e2e/grammar', installed } = override;
  return {
    language: language as Language,
    state: installed ? ('installed' as const) : ('not_installed' as const),
    assetRootPath,
    languageDirectoryPath: override.languageDirectoryPath ?? `${assetRootPath}/${language}`,
    downloadSizeBytes: override.downloadSizeBytes,
    expectedInstalledSizeBytes: override.expectedInstalledSizeBytes,
  };
}

function describe(language: string, override: LanguageAssetOverride): LanguageAssetInfo {
  const { installed, missingMessage } = override;
  const missing = missingMessage ?? `${NAMES[language]} language data files are not installed.`;
  return {
    ...commonFields(language, override),
    installedSizeBytes: installed ? override.expectedInstalledSizeBytes : 0,
    message: installed ? null : missing,
    canRemove: installed,
    files: [],
  };
}

function plan(language: string, override: LanguageAssetOverride): LanguageAssetInstallPlan {
  return {
    ...commonFields(language, override),
    requiresDownload: !override.installed,
    canInstall: true,
    requiredFreeBytes: override.downloadSizeBytes + override.expectedInstalledSizeBytes,
    availableFreeBytes: override.availableFreeBytes ?? GIBIBYTE,
    hasEnoughSpace: true,
    message: null,
    errorCode: null,
  };
}

/** Turns the n-gram rules off in all novels, since their data was removed. Returns the novels that used them. */
async function turnOffNgramRules({ novels, novelPreferences }: Pick<Bridge, 'novels' | 'novelPreferences'>) {
  const affected: string[] = [];
  const { data } = await novels.getList({
    pagination: { page: 1, perPage: 1000 },
    sort: { field: 'updatedAt', order: 'DESC' },
    filter: {},
  });
  for (const { id: novelId } of data) {
    const settings = (await novelPreferences.get(novelId)).data?.spellcheckSettings;
    // Novels without preferences, or with the rules unset or already off, are neither saved nor
    // returned.
    if (settings?.englishNgramRulesEnabled !== true) continue;
    // Saved one after another, so a failed save rejects the removal and leaves the remaining
    // novels as they were.
    await novelPreferences.save({ novelId, spellcheckSettings: { englishNgramRulesEnabled: false } });
    affected.push(novelId);
  }
  return affected;
}
