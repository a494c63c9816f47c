/*
 * Sends errors and promise rejections that nothing on the page handled to the log and to the crash
 * reports. Both handlers first make an `Error` of the value, because a script can throw anything.
 */
import { toError } from '#shared/errors';
import { ConsoleLogger } from '../kit/diagnostics/console-logger';
import { reportCrash } from '../kit/diagnostics/crash-reports';

const logger = ConsoleLogger.child(['RENDERER', 'WINDOW']);

function report(error: Error, extras: Record<string, unknown>) {
  reportCrash(error, { tags: { 'error.scope': 'renderer-window' }, extras });
}

function onError({ error: thrown, message, filename, lineno, colno }: ErrorEvent) {
  // The browser gives no error object for some events, such as failures in scripts of another
  // origin, so the message has to do.
  const error = toError(thrown ?? message);
  logger.error('Unhandled error on window.', { error, filename, lineno, colno });
  report(error, {
    filename: filename || null,
    lineno,
    colno,
    type: 'window-error',
  });
}

function onRejection({ reason }: PromiseRejectionEvent) {
  const error = toError(reason);
  logger.error('Unhandled promise rejection on window.', { error });
  report(error, { type: 'unhandled-rejection' });
}

/** Logs and reports uncaught errors of the page. Returns a function that removes the handlers. */
export function installWindowErrorHandlers() {
  // Installing twice adds each handler once, because the functions are the same, and the first
  // removal then ends both installations.
  window.addEventListener('error', onError);
  window.addEventListener('unhandledrejection', onRejection);
  return () => {
    window.removeEventListener('error', onError);
    window.removeEventListener('unhandledrejection', onRejection);
  };
}
