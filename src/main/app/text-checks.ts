import { join, resolve } from 'node:path';
import * as channels from '#shared/channels/index';
import type { Database } from '../storage/database';
import { resolveUpdateFeed } from '../storage/environment';
import type { IgnoredGrammarOccurrencesModel } from '../story/ignored-grammar';
import { LanguageAssetService } from '../textcheck/language-assets';
import { LanguageFeed } from '../textcheck/language-feed';
import { TextCheckWorkerPool } from '../textcheck/pool';
import { SpellcheckService } from '../textcheck/spellcheck-service';
import type { ProgramContext } from './services';
import { TextRechecks } from './text-rechecks';

/** The delay before the dictionaries are loaded, in milliseconds. Earlier, that would slow down the first screen. */
const WARMUP_DELAY_MS = 2000;

/** Sets the paths of the language data in the environment, which the workers inherit. */
function setLanguageDataPaths(dataFolder: string, isScripted: boolean) {
  const { env } = process;
  const assetRoot =
    env.TAMBERLYN_TEXT_CHECK_ASSET_ROOT?.trim() ||
    (isScripted ? resolve('.data', 'grammar') : join(dataFolder, 'grammar'));
  env.TAMBERLYN_TEXT_CHECK_ASSET_ROOT = assetRoot;
  env.TAMBERLYN_ENGLISH_NGRAM_DATASET_BASE_PATH =
    env.TAMBERLYN_ENGLISH_NGRAM_DATASET_BASE_PATH?.trim() || join(assetRoot, 'en', 'en.sqlite');
}

/** The services for writing checks. */
export function buildTextChecks(
  db: Database,
  ignoredGrammar: IgnoredGrammarOccurrencesModel,
  { dataFolder, broadcast, isScripted, isQuitting, onWillQuit }: ProgramContext,
) {
  setLanguageDataPaths(dataFolder, isScripted);
  const pool = new TextCheckWorkerPool({
    workerPath: TextCheckWorkerPool.defaultWorkerPath(),
    size: isScripted ? 1 : undefined,
  });
  onWillQuit(() => pool.dispose());
  /** Makes all checks close the files of the language data and forget their content. */
  const resetTextCheckCaches = async () => {
    // If no worker can start, the checks run in this process.
    await (await import('../textcheck/runner')).resetRunnerCaches();
    await pool.resetCaches();
  };
  const spellcheck = new SpellcheckService(db, ignoredGrammar, {
    runTextCheck: (input, options) => pool.runTextCheck(input, options),
    onAsyncSceneRefresh: (result) => broadcast(channels.textCheck.onUpdated, result),
  });
  if (!isScripted) {
    const timer = setTimeout(() => void spellcheck.warmup(), WARMUP_DELAY_MS);
    onWillQuit(() => clearTimeout(timer));
  }
  const languageAssets = new LanguageAssetService({
    feed: new LanguageFeed(resolveUpdateFeed().baseUrl),
    onStatus: (status) => broadcast(channels.textCheck.onLanguageAssetInstallStatus, status),
    releaseFiles: resetTextCheckCaches,
  });
  onWillQuit(() => languageAssets.cancelInstall());
  return {
    spellcheck,
    languageAssets,
    resetTextCheckCaches,
    rechecks: new TextRechecks({ spellcheck, broadcast, isQuitting }),
  };
}
