/*
 * Starts logging for the main process, records the settings it runs with, and hands back the main
 * logger together with the function that flushes the log.
 */
import { applicationLogsFolder, programVersion } from '#host';
import {
  type Environment,
  resolveAppDataDirName,
  resolveUpdateFeed,
  shouldShowWindows,
} from '../storage/environment';
import { flushLog, initLogging, logger } from '../storage/logging';

export async function openLog({ mode, path }: Environment) {
  await initLogging({ logsDirectory: applicationLogsFolder(), processKind: 'main' });
  const main = logger.child('MAIN');
  // Variables that are not set are recorded as null, so the entry names them either way.
  main.info('Environment configuration loaded', {
    mode,
    envFile: path ?? null,
    appDataDirName: resolveAppDataDirName(),
    envValue: process.env.TAMBERLYN_APP_DATA_DIR_NAME ?? null,
    windowVisibleEnv: process.env.TAMBERLYN_WINDOW_VISIBLE ?? null,
    showMainWindow: shouldShowWindows(),
    updatesBaseUrl: resolveUpdateFeed().baseUrl,
    appVersion: programVersion(),
  });
  return { main, flush: flushLog };
}
