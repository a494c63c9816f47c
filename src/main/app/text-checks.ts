import * as channels from '#shared/channels/index';
import type { Database } from '../storage/database';
import { resolveUpdateFeed } from '../storage/environment';
import type { IgnoredGrammarOccurrencesModel } from '../story/ignored-grammar';
import { LanguageAssetService } from '../textcheck/language-assets';
import { LanguageFeed } from '../textcheck/language-feed';
import { SpellcheckService } from '../textcheck/spellcheck-service';
import { settleLanguageDataPaths, startTextChecks } from '../textcheck/start';
import type { Ground } from './services';
import { TextRechecks } from './text-rechecks';

/** In milliseconds. The worker would take the processors that draw it. */
const TIME_FOR_FIRST_SCREEN = 2000;

/** The writing checks of the running program, and what checks a text again after the story has changed. */
export function buildTextChecks(
  db: Database,
  ignoredGrammar: IgnoredGrammarOccurrencesModel,
  { dataFolder, broadcast, isScripted, isQuitting, onWillQuit }: Ground,
) {
  settleLanguageDataPaths(dataFolder, isScripted);
  const { runTextCheck, resetTextCheckCaches, dispose } = startTextChecks({ isScripted });
  onWillQuit(dispose);
  const spellcheck = new SpellcheckService(db, ignoredGrammar, {
    runTextCheck,
    onAsyncSceneRefresh: (result) => broadcast(channels.textCheck.onUpdated, result),
  });
  if (!isScripted) {
    const timer = setTimeout(() => void spellcheck.warmup(), TIME_FOR_FIRST_SCREEN);
    onWillQuit(() => clearTimeout(timer));
  }
  const languageAssets = new LanguageAssetService({
    feed: new LanguageFeed(resolveUpdateFeed().baseUrl),
    onStatus: (status) => broadcast(channels.textCheck.onLanguageAssetInstallStatus, status),
    onBeforeValidation: resetTextCheckCaches,
  });
  onWillQuit(() => languageAssets.cancelInstall());
  return {
    spellcheck,
    languageAssets,
    rechecks: new TextRechecks({ spellcheck, broadcast, isQuitting, resetTextCheckCaches }),
  };
}
