import * as channels from '#shared/channels/index';
import type { Database } from '../storage/database';
import { resolveUpdateFeed } from '../storage/environment';
import type { IgnoredGrammarOccurrencesModel } from '../story/ignored-grammar';
import { LanguageAssetService } from '../textcheck/language-assets';
import { LanguageFeed } from '../textcheck/language-feed';
import { SpellcheckService } from '../textcheck/spellcheck-service';
import { setLanguageDataPaths, startTextChecks } from '../textcheck/start';
import type { ProgramContext } from './services';
import { TextRechecks } from './text-rechecks';

/** The delay before the dictionaries are loaded, in milliseconds. Earlier, that would slow down the first screen. */
const WARMUP_DELAY_MS = 2000;

/** The services for writing checks. */
export function buildTextChecks(
  db: Database,
  ignoredGrammar: IgnoredGrammarOccurrencesModel,
  { dataFolder, broadcast, isScripted, isQuitting, onWillQuit }: ProgramContext,
) {
  setLanguageDataPaths(dataFolder, isScripted);
  const { runTextCheck, resetTextCheckCaches, dispose } = startTextChecks({ isScripted });
  onWillQuit(dispose);
  const spellcheck = new SpellcheckService(db, ignoredGrammar, {
    runTextCheck,
    onAsyncSceneRefresh: (result) => broadcast(channels.textCheck.onUpdated, result),
  });
  if (!isScripted) {
    const timer = setTimeout(() => void spellcheck.warmup(), WARMUP_DELAY_MS);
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
    resetTextCheckCaches,
    rechecks: new TextRechecks({ spellcheck, broadcast, isQuitting }),
  };
}
