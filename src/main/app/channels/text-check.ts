/*
 * Connects the channels for text checks, language data and ignored grammar findings to their
 * services. Installing and removing language data follow one order: parse the language, wait for
 * the change, then call `rechecks` for the novels that use the language.
 */
import * as channels from '#shared/channels/index';
import { LanguageAssetLanguage } from '#shared/records/textcheck';
import type { Router } from '../router';
import type { Services } from '../services';
import { answerData } from './records';

export function registerTextCheck(router: Router, services: Services): void {
  const { spellcheck, ignoredGrammar, rechecks, languageAssets, novelPreferences, resetTextCheckCaches } =
    services;

  answerData(router, channels.textCheck.getScene, (id) => spellcheck.checkScene(id));
  answerData(router, channels.textCheck.getScenes, (ids) => spellcheck.checkScenes(ids));
  answerData(router, channels.textCheck.checkDraft, (draft) => spellcheck.checkDraftText(draft));
  answerData(router, channels.textCheck.getNgramStatus, async ({ novelId }) => {
    // The status is read before the reset and returned as it was, so the page still learns that
    // the data is enabled but unavailable.
    const status = await spellcheck.getNgramStatus(novelId);
    // The data may have been deleted outside the program, while the checks still have its files open.
    if (status.enabled && !status.available) await resetTextCheckCaches();
    return status;
  });

  answerData(router, channels.textCheck.getLanguageAssetInfo, ({ language, isLocal }) =>
    languageAssets.getInfo(LanguageAssetLanguage.parse(language), { isLocal }),
  );
  answerData(router, channels.textCheck.prepareLanguageAssetInstall, ({ language }) =>
    languageAssets.prepareInstall(LanguageAssetLanguage.parse(language)),
  );
  router.answer(channels.textCheck.installLanguageAssets, async (request) => {
    // If `parse` throws, the request ends before anything is installed.
    const language = LanguageAssetLanguage.parse(request.language);
    await languageAssets.ensureInstalled(language);
    // Runs only after the installation has succeeded. A failed one rejects the request and leaves
    // the novels unrefreshed.
    rechecks.refreshNovelsUsing(language);
    return { success: true };
  });
  router.answer(channels.textCheck.cancelLanguageAssetInstall, () => {
    languageAssets.cancelInstall();
    return { success: true };
  });
  answerData(router, channels.textCheck.getLanguageAssetInstallStatus, () => languageAssets.getStatus());
  answerData(router, channels.textCheck.removeLanguageAssets, async (request) => {
    const language = LanguageAssetLanguage.parse(request.language);
    await languageAssets.removeAssets(language);
    // Only English changes preferences here, so any other language yields an empty list. This
    // comes before the refresh, so that new checks already find the preference off.
    const affectedNovelIds = language === 'en' ? novelPreferences.disableEnglishNgramsForAllNovels() : [];
    rechecks.refreshNovelsUsing(language);
    return { affectedNovelIds };
  });

  router.answer(channels.ignoredGrammarOccurrences.list, (request) => ignoredGrammar.list(request));
  answerData(router, channels.ignoredGrammarOccurrences.create, (input) => ignoredGrammar.create(input));
  answerData(router, channels.ignoredGrammarOccurrences.delete, (request) => ignoredGrammar.remove(request));
  router.answer(channels.ignoredGrammarOccurrences.clearForNovel, (request) =>
    ignoredGrammar.clearForNovel(request),
  );
}
