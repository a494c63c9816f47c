import { join, resolve } from 'node:path';
import * as channels from '#shared/channels/index';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import type { IgnoredGrammarOccurrencesModel } from '../story/ignored-grammar';
import { TextCheckWorkerPool } from '../textcheck/pool';
import { resetRunnerCaches, runTextCheck } from '../textcheck/runner';
import { SpellcheckService, type TextCheckRun } from '../textcheck/spellcheck-service';
import type { Ground } from './services';
import { TextRechecks } from './text-rechecks';

const log = logger.child('MAIN');

/** Where language data lies, told to the workers through the environment that they inherit. */
function applyTextCheckPathDefaults(dataFolder: string, environment = process.env): void {
  const base = environment.E2E === '1' ? resolve('.data') : dataFolder;
  const root = environment.TAMBERLYN_TEXT_CHECK_ASSET_ROOT?.trim() || join(base, 'grammar');
  environment.TAMBERLYN_TEXT_CHECK_ASSET_ROOT = root;
  environment.TAMBERLYN_ENGLISH_NGRAM_DATASET_BASE_PATH =
    environment.TAMBERLYN_ENGLISH_NGRAM_DATASET_BASE_PATH?.trim() || join(base, 'grammar', 'en', 'en.sqlite');
}

/** The writing checks of the running program: on threads of their own where they can start, else in the process. */
export function buildTextChecks(
  db: Database,
  ignoredGrammar: IgnoredGrammarOccurrencesModel,
  { dataFolder, broadcast, isScripted, isQuitting, onWillQuit }: Ground,
) {
  applyTextCheckPathDefaults(dataFolder);
  const pool = startPool(isScripted);
  onWillQuit(() => pool?.dispose());
  const run: TextCheckRun = pool ? (input, urgent) => pool.runTextCheck(input, urgent) : runTextCheck;
  const spellcheck = new SpellcheckService(db, ignoredGrammar, {
    runTextCheck: run,
    onAsyncSceneRefresh: (result) => broadcast(channels.textCheck.onUpdated, result),
  });
  const rechecks = new TextRechecks({
    spellcheck,
    broadcast,
    isQuitting,
    resetTextCheckCaches: async () => {
      await resetRunnerCaches();
      await pool?.resetCaches();
    },
  });
  if (!isScripted) {
    pool
      ?.warmup('en-US', 'picky')
      .catch((error) => isQuitting() || log.warn('Failed to warm up text check worker pool', error));
    void spellcheck.warmup('en-US');
  }
  return { spellcheck, rechecks };
}

function startPool(isScripted: boolean): TextCheckWorkerPool | undefined {
  try {
    return new TextCheckWorkerPool({
      workerPath: TextCheckWorkerPool.defaultWorkerPath(),
      size: isScripted ? 1 : undefined,
      runInProcess: runTextCheck,
    });
  } catch (error) {
    log.warn('Failed to initialize text check worker pool; falling back to inline checks', error);
    return undefined;
  }
}
