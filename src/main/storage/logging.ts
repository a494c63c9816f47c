import { appendFileSync, chmodSync, existsSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { inspect } from 'node:util';
import {
  configureSync,
  getConsoleSink,
  getJsonLinesFormatter,
  getLogger,
  getTextFormatter,
  type LogLevel,
  type LogRecord,
  type Sink,
} from '@logtape/logtape';

const ROOT = 'tamberlyn';

const LEVELS: Record<string, LogLevel> = {
  trace: 'trace',
  debug: 'debug',
  info: 'info',
  warn: 'warning',
  warning: 'warning',
  error: 'error',
  fatal: 'fatal',
  critical: 'fatal',
};

/** The host's settings for the log file. */
interface LogLocation {
  /** The system's folder for application logs. */
  logsDirectory?: string;
  /** The kind of process, which becomes part of the file name. */
  processKind?: string;
}

abstract class LogMethods {
  abstract log(level: LogLevel, message: string, metadata?: unknown): void;

  trace(message: string, metadata?: unknown) {
    this.log('trace', message, metadata);
  }
  debug(message: string, metadata?: unknown) {
    this.log('debug', message, metadata);
  }
  info(message: string, metadata?: unknown) {
    this.log('info', message, metadata);
  }
  warn(message: string, metadata?: unknown) {
    this.log('warning', message, metadata);
  }
  error(message: string, metadata?: unknown) {
    this.log('error', message, metadata);
  }
  fatal(message: string, metadata?: unknown) {
    this.log('fatal', message, metadata);
  }
}

/** Logs to one category. */
class AppLogger extends LogMethods {
  constructor(private readonly category: string[]) {
    super();
  }

  child(name: string | string[]): AppLogger {
    return new AppLogger(this.category.concat(name));
  }

  log(level: LogLevel, message: string, metadata?: unknown) {
    // The lowest level shows what models are sent and answer, so its texts stay whole.
    const write = (text: string, properties: Record<string, unknown>) =>
      getLogger(this.category)[level](text, level === 'trace' ? properties : shortenEntries(properties));
    if (metadata === undefined) write(message, {});
    else if (metadata instanceof Error) write(`${message} {error}`, { error: serializeError(metadata) });
    else if (isPlainObject(metadata))
      write(`${message} {*} `, serializeLogValue(metadata) as Record<string, unknown>);
    else write(`${message} {meta}`, { meta: serializeLogValue(metadata) });
  }
}

/** Holds records back until the log is set up, and then writes them in order. */
class LogQueue {
  readonly done: Promise<void>;
  private announce!: () => void;
  private heldCalls: (() => void)[] | undefined = [];

  constructor() {
    this.done = new Promise((resolve) => {
      this.announce = resolve;
    });
  }

  deliver(call: () => void) {
    if (this.heldCalls) this.heldCalls.push(call);
    else call();
  }

  release() {
    const heldCalls = this.heldCalls ?? [];
    this.heldCalls = undefined;
    for (const call of heldCalls) call();
    this.announce();
  }
}

/** A logger that modules can create while they load. Once the log is set up, it writes at once. */
export class DeferredLogger extends LogMethods {
  constructor(
    private readonly queue: LogQueue,
    private readonly target: AppLogger,
  ) {
    super();
  }

  get ready(): Promise<AppLogger> {
    return this.queue.done.then(() => this.target);
  }

  child(name: string | string[]): DeferredLogger {
    return new DeferredLogger(this.queue, this.target.child(name));
  }

  log(level: LogLevel, message: string, metadata?: unknown) {
    this.queue.deliver(() => this.target.log(level, message, metadata));
  }
}

const queue = new LogQueue();

/** The program's root logger; a module takes its own with `logger.child('NAME')`. */
export const logger = new DeferredLogger(queue, new AppLogger([ROOT]));

let openLog: LogFile | undefined;

/** Sets up the console and the log file. A second call, as in tests, moves the log to a new file. */
export async function initLogging(location: LogLocation = {}): Promise<AppLogger> {
  const lowestLevel = resolveLowestLevel();
  openLog = openLogFile(location);
  const sinks: Record<string, Sink> = { console: consoleSink() };
  if (openLog) sinks.file = openLog.sink;
  const names = Object.keys(sinks);
  configureSync({
    reset: true,
    sinks,
    loggers: [
      { category: [], sinks: names, lowestLevel },
      { category: ['logtape', 'meta'], sinks: names, lowestLevel: 'warning', parentSinks: 'override' },
    ],
  });
  const root = new AppLogger([ROOT]);
  // At this level the line is always written.
  root.log(lowestLevel, 'Logging started', { sinks: names, logFile: openLog?.path ?? null });
  queue.release();
  return root;
}

/** Writes the buffered records to the log file. Fatal records are always written at once. */
export function flushLog() {
  openLog?.flush();
}

function resolveLowestLevel(): LogLevel {
  return LEVELS[process.env.LOG_LEVEL?.trim().toLowerCase() ?? ''] ?? 'info';
}

// The process that reads our output may have ended. Without these listeners, logging the write error would fail again,
// in an endless loop.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});

function consoleSink(): Sink {
  const formatter = getTextFormatter({
    timestamp: 'rfc3339',
    level: 'FULL',
    category: '.',
    value: (value) => inspect(value, { breakLength: Number.POSITIVE_INFINITY, compact: true }),
    sanitize: { newlines: 'escape' },
  });
  return getConsoleSink({ formatter: (record) => formatter(record).trimEnd() });
}

interface LogFile {
  path: string;
  sink: Sink & Disposable;
  flush: () => void;
}

function openLogFile(location: LogLocation): LogFile | undefined {
  try {
    const directory =
      process.env.TAMBERLYN_LOG_DIR ||
      (location.logsDirectory ? join(location.logsDirectory, 'Tamberlyn') : join(process.cwd(), 'logs'));
    mkdirSync(directory, { recursive: true });
    const name = process.env.TAMBERLYN_LOG_FILE || `tamberlyn-${location.processKind || 'node'}.log`;
    const path = join(directory, name);
    if (existsSync(path)) chmodSync(path, 0o600);
    return logFile(path);
  } catch (error) {
    console.warn('[logger] Failed to initialise file sink; continuing with console sink only.', error);
    return undefined;
  }
}

const MAX_LOG_BYTES = 20_000_000;

/** Renames a large log, and replaces the previous old one. */
function rotate(path: string): void {
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  if (size <= MAX_LOG_BYTES) return;
  try {
    renameSync(path, `${path}.old`);
  } catch {
    // Another program may hold the log, which grows on meanwhile.
  }
}

const FLUSH_INTERVAL_MS = 5000;
/** The number of buffered characters that are written without waiting for the interval. */
const FLUSH_LENGTH = 8192;

/**
 * A log file that writes several records at once, since each write waits for the disk. When the disk is full, records
 * are lost and the program goes on.
 */
function logFile(path: string): LogFile {
  const format = getJsonLinesFormatter({ categorySeparator: '.' });
  let buffer = '';
  let timer: NodeJS.Timeout | undefined;
  const flush = () => {
    clearTimeout(timer);
    timer = undefined;
    const lines = buffer;
    buffer = '';
    if (!lines) return;
    try {
      rotate(path);
      appendFileSync(path, lines, { flush: true, mode: 0o600 });
    } catch (error) {
      console.warn('[logger] Failed to write to the log file.', error);
    }
  };
  const write = (record: LogRecord) => {
    buffer += format(record);
    if (record.level === 'fatal' || buffer.length >= FLUSH_LENGTH) flush();
    else timer ??= setTimeout(flush, FLUSH_INTERVAL_MS).unref();
  };
  return { path, flush, sink: Object.assign(write, { [Symbol.dispose]: flush }) };
}

/** The length at which a text or a list in a record is cut off. The log would otherwise fill with the novel. */
const MAX_VALUE_LENGTH = 500;

const shortenEntries = (values: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(values).map(([key, value]) => [key, shorten(value)]));

function shorten(value: unknown): unknown {
  if (isPlainObject(value)) return shortenEntries(value);
  const text = Array.isArray(value) ? toJson(value) : value;
  if (typeof text !== 'string') return value;
  // The lines at the end of an error's stack tell where it happened.
  const stack = /(\n +at .+)+$/.exec(text)?.[0] ?? '';
  const length = text.length - stack.length;
  if (length <= MAX_VALUE_LENGTH) return value;
  // An emoji has two parts, and the first alone is no character.
  const beginning = text.slice(0, MAX_VALUE_LENGTH).replace(/[\ud800-\udbff]$/, '');
  return `${beginning}… (${length} characters)${stack}`;
}

/** Writes a list as the log file would. Undefined if that is impossible. */
function toJson(list: unknown[]): string | undefined {
  try {
    return JSON.stringify(list);
  } catch {
    return undefined;
  }
}

/** Converts a value to plain data. A reference to an enclosing object becomes "[Circular]". */
function serializeLogValue(value: unknown, ancestors: unknown[] = []): unknown {
  if (ancestors.includes(value)) return '[Circular]';
  if (value instanceof Error) return serializeError(value, ancestors);
  if (Array.isArray(value)) return value.map((element) => serializeLogValue(element, [...ancestors, value]));
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, entry]) => [key, serializeLogValue(entry, [...ancestors, value])]),
  );
}

function serializeError(error: Error, ancestors: unknown[] = []): Record<string, unknown> {
  const fields: Record<string, unknown> = { name: error.name, message: error.message };
  if (error.stack) fields.stack = error.stack;
  for (const key of Object.getOwnPropertyNames(error)) {
    const value = (error as unknown as Record<string, unknown>)[key];
    if (value !== undefined && value !== null && !(key in fields))
      fields[key] = serializeLogValue(value, [...ancestors, error]);
  }
  if (error.cause instanceof Error) fields.cause = serializeLogValue(error.cause, [...ancestors, error]);
  return fields;
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}
