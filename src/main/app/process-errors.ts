import { toError } from '#shared/errors';
import { logger } from '../storage/logging';
import { reportCrash } from './crash-reports';

const log = logger.child('MAIN');

/** Logs and reports unhandled errors; the program goes on. Returns a function that removes the handlers. */
export function installProcessErrorHandlers(): () => void {
  const handler = (message: string) => (thrown: unknown) => {
    log.fatal(message, { error: toError(thrown) });
    reportCrash(thrown);
  };
  const onException = handler('Unhandled exception in the main process.');
  const onRejection = handler('Unhandled rejection in the main process.');
  process.on('uncaughtException', onException);
  process.on('unhandledRejection', onRejection);
  return () => {
    process.off('uncaughtException', onException);
    process.off('unhandledRejection', onRejection);
  };
}
