/**
 * Writes messages to the console method that matches their level. The methods named after a level
 * differ only in the level they hand to `log`.
 */
type Level = 'trace' | 'debug' | 'info' | 'warn' | 'error' | 'fatal';

/** The logger of the page. It writes to the developer console only. */
export const ConsoleLogger = {
  // Answers the same logger: the categories are dropped and appear in no message.
  child: (_categories: string[]) => ConsoleLogger,
  trace: (message: string, context?: unknown) => ConsoleLogger.log('trace', message, context),
  debug: (message: string, context?: unknown) => ConsoleLogger.log('debug', message, context),
  info: (message: string, context?: unknown) => ConsoleLogger.log('info', message, context),
  warn: (message: string, context?: unknown) => ConsoleLogger.log('warn', message, context),
  error: (message: string, context?: unknown) => ConsoleLogger.log('error', message, context),
  fatal: (message: string, context?: unknown) => ConsoleLogger.log('fatal', message, context),
  log(level: Level, message: string, context?: unknown) {
    // The console has no method called fatal, so that level goes to `console.log`.
    const write = level === 'fatal' ? console.log : console[level];
    // Without this case the console would print undefined after each message that has no context.
    if (context === undefined) write(message);
    else write(message, context);
  },
};
