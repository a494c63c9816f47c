import { join, resolve } from 'node:path';
import { logger } from '../storage/logging';
import { TextCheckWorkerPool } from './pool';
import { TextCheckRunCancelledError } from './protocol';
import type { TextCheckRun } from './spellcheck-service';

const log = logger.child('MAIN');

/** The checks in this process. They are loaded when they are needed, since usually only the workers check. */
const loadRunner = () => import('./runner');

const runInProcess: TextCheckRun = async (input) => (await loadRunner()).runTextCheck(input);

/** Sets the paths of the language data in the environment, which the workers inherit. */
export function setLanguageDataPaths(dataFolder: string, isScripted: boolean): string {
  const root = process.env.TAMBERLYN_TEXT_CHECK_ASSET_ROOT?.trim();
  const assetRoot = root || (isScripted ? resolve('.data', 'grammar') : join(dataFolder, 'grammar'));
  process.env.TAMBERLYN_TEXT_CHECK_ASSET_ROOT = assetRoot;
  const dataset = process.env.TAMBERLYN_ENGLISH_NGRAM_DATASET_BASE_PATH?.trim();
  process.env.TAMBERLYN_ENGLISH_NGRAM_DATASET_BASE_PATH = dataset || join(assetRoot, 'en', 'en.sqlite');
  return assetRoot;
}

interface TextChecks {
  runTextCheck: TextCheckRun;
  /** Must be called after language data was installed or removed. */
  resetTextCheckCaches: () => Promise<void>;
  dispose: () => void;
}

/**
 * Creates the functions for running checks. The workers start with the first check. Without workers, checks run in this
 * process.
 */
export function startTextChecks({ isScripted }: { isScripted: boolean }): TextChecks {
  let pool: TextCheckWorkerPool | null | undefined;
  let isDisposed = false;
  const openPool = () => {
    if (pool === undefined) pool = startPool(isScripted);
    return pool;
  };
  const throwIfDisposed = () => {
    if (isDisposed) throw new TextCheckRunCancelledError();
  };
  return {
    runTextCheck: async (input, options) => {
      throwIfDisposed();
      const output = await (openPool()?.runTextCheck(input, options) ?? runInProcess(input));
      throwIfDisposed();
      return output;
    },
    resetTextCheckCaches: async () => {
      await (await loadRunner()).resetRunnerCaches();
      if (!isDisposed) await pool?.resetCaches();
    },
    dispose: () => {
      isDisposed = true;
      pool?.dispose();
    },
  };
}

function startPool(isScripted: boolean): TextCheckWorkerPool | null {
  try {
    const workerPath = TextCheckWorkerPool.defaultWorkerPath();
    return new TextCheckWorkerPool({
      workerPath,
      size: isScripted ? 1 : undefined,
      runInProcess,
    });
  } catch (error) {
    log.warn('Failed to initialize text check worker pool; falling back to inline checks', { error });
    return null;
  }
}
