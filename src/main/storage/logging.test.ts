/*
 * Tests the logger by what it leaves behind: a test sets it up on a temporary folder, logs,
 * flushes, and parses the file line by line. The tests share one copy of the module, and the first
 * one needs it before any set-up, so their order matters. Each set-up writes a record of its own,
 * which the expected counts include. The console is replaced by spies, which keep the output quiet
 * and show what was reported there.
 */
import {
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

// The log is new in each process, but other tests have run in this one.
vi.resetModules();
/**
 * This has to be a dynamic import: a static one would run before the modules are reset.
 */
const { flushLog, initLogging, logger } = await import('./logging');

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'log-'));
  for (const method of ['debug', 'info', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
});
afterEach(() => {
  // A log folder or level left over from one test would override what the next one passes to
  // `initLogging`.
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The default path is the one the logger builds from `logsDirectory` and the process kind
 * `browser` when no variable names another.
 */
function records(path = join(folder, 'Tamberlyn', 'tamberlyn-browser.log')) {
  return readFileSync(path, 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));
}

test('records from before and after the set-up are in the file in order, with their metadata', async () => {
  const log = logger.child('DB');
  log.info('early');
  await initLogging({ logsDirectory: folder, processKind: 'browser' });
  const cause = new Error('disk full');
  log.warn('Save failed', Object.assign(new Error('write', { cause }), { code: 'E1' }));
  log.info('Opened', { file: 'app.db' });
  log.error('Odd', ['a', 1]);
  log.debug('below the lowest level');
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  log.info('Loop', circular);
  log.info('Loop of an error', Object.assign(new Error('refused'), { request: circular }));
  flushLog();

  // The record of the set-up comes first, although `early` was logged before it. An empty `rest`
  // proves that the debug record was left out.
  const [start, early, failed, opened, odd, loop, loopOfError, ...rest] = records();
  expect(rest).toEqual([]);
  expect(start.properties).toEqual({
    sinks: ['console', 'file'],
    logFile: join(folder, 'Tamberlyn', 'tamberlyn-browser.log'),
  });
  expect(early).toEqual({
    '@timestamp': expect.stringMatching(/^\d{4}-\d\d-\d\dT[\d:]{8}\.\d{3}Z$/),
    level: 'INFO',
    message: 'early',
    logger: 'tamberlyn.DB',
    properties: {},
  });
  expect(failed.level).toBe('WARN');
  expect(failed.properties.error).toMatchObject({
    message: 'write',
    code: 'E1',
    cause: { message: 'disk full' },
  });
  // The metadata is also repeated as JSON in the message, so a reader of the plain text sees it
  // too.
  expect(failed.message).toBe(`Save failed ${JSON.stringify(failed.properties.error)}`);
  expect(opened).toMatchObject({ message: 'Opened {"file":"app.db"} ', properties: { file: 'app.db' } });
  // A list has no property names of its own, so it is filed under `meta`.
  expect(odd).toMatchObject({ message: 'Odd ["a",1]', properties: { meta: ['a', 1] } });
  expect(loop.properties).toEqual({ self: '[Circular]' });
  expect(loopOfError.properties.error.request).toEqual({ self: '[Circular]' });
});

test('a fatal record is written at once, with all records before it', async () => {
  vi.stubEnv('TAMBERLYN_LOG_DIR', folder);
  vi.stubEnv('TAMBERLYN_LOG_FILE', 'own.log');
  vi.stubEnv('LOG_LEVEL', 'Warning');
  // The folder from the variable wins over this one, and the file then lies directly in it,
  // without a `Tamberlyn` folder between.
  await initLogging({ logsDirectory: '/nowhere' });
  const log = logger.child('MAIN');
  log.info('not logged');
  log.warn('one'.repeat(100));
  log.warn('two'.repeat(100));
  log.fatal('The database cannot be opened', new Error('no database'));
  // There is no flush before this: the fatal record alone must bring the waiting ones to the file.
  // The first WARN is the set-up's own record, written even at this level.
  expect(records(join(folder, 'own.log')).map((record) => record.level)).toEqual([
    'WARN',
    'WARN',
    'WARN',
    'FATAL',
  ]);
});

// On Linux, each write to `/dev/full` fails as if the disk were full. Systems without that device
// skip the test.
test.runIf(existsSync('/dev/full'))(
  'a full disk loses log records but does not stop the program',
  async () => {
    vi.stubEnv('TAMBERLYN_LOG_DIR', folder);
    vi.stubEnv('TAMBERLYN_LOG_FILE', 'own.log');
    const file = join(folder, 'own.log');
    symlinkSync('/dev/full', file);
    await initLogging();
    logger.info('lost');
    flushLog();
    expect(console.warn).toHaveBeenCalledWith('[logger] Failed to write to the log file.', expect.any(Error));
    rmSync(file);
    logger.info('kept');
    flushLog();
    // The list must match in length, so this also shows that the lost records are not written
    // later.
    expect(records(file)).toMatchObject([{ message: 'kept' }]);
  },
);

test('a large log is renamed, at the start and while the program runs', async () => {
  vi.stubEnv('TAMBERLYN_LOG_DIR', folder);
  vi.stubEnv('TAMBERLYN_LOG_FILE', 'own.log');
  const file = join(folder, 'own.log');
  writeFileSync(file, 'x', { mode: 0o644 });
  // This makes the file longer without writing that much data.
  truncateSync(file, 30_000_000);
  await initLogging();
  flushLog();
  expect(records(file)).toHaveLength(1);
  await initLogging();
  flushLog();
  // The second set-up finds a small file and adds to it, so the renamed log is still the one of
  // 30,000,000 bytes.
  expect(records(file)).toHaveLength(2);
  const old = statSync(`${file}.old`);
  expect(old.size).toBe(30_000_000);
  // The file was created readable for others; renaming must also take those rights away.
  expect((old.mode & 0o777).toString(8)).toBe('600');

  // The file grows behind the logger's back, so the next write has to notice its real size. The
  // new `.old` replaces the earlier one.
  truncateSync(file, 25_000_000);
  logger.info('next day');
  flushLog();
  expect(records(file)).toMatchObject([{ message: 'next day' }]);
  expect(statSync(`${file}.old`).size).toBe(25_000_000);
});

test('long texts are cut off, except at the lowest level, and an error keeps its stack', async () => {
  vi.stubEnv('LOG_LEVEL', 'trace');
  await initLogging({ logsDirectory: folder, processKind: 'browser' });
  const text = 'The river rose. '.repeat(1000);
  // Each text here is short, but a thousand of them exceed the limit checked below, so cutting
  // single texts is not enough.
  const scene = { id: 's', content: Array.from({ length: 1000 }, () => ({ text: 'The river rose. ' })) };
  const request = new Request('http://localhost', { headers: { authorization: `secret ${text}` } });
  const cause = Object.assign(new Error('disk full'), { params: [text], request });
  const error = new Error(`Refused: ${text}`, { cause });
  const lines = {
    text,
    'a document': { scene },
    'a list': [text],
    'an error': error,
    'a nested error': { error },
    'an emoji at the end': { error, text: `a${'😀'.repeat(1000)}` },
  };
  for (const [message, metadata] of Object.entries(lines)) logger.info(message, metadata);
  logger.trace('Sent', { text });
  flushLog();

  // The set-up's record is dropped from the front, and the trace record is taken from the end
  // because it must keep its text whole.
  const written = records().slice(1);
  const sent = written.pop();
  expect(sent.properties).toEqual({ text });
  for (const record of written) {
    expect(JSON.stringify(record).length, record.message).toBeLessThan(10_000);
    // Half an emoji would appear as an escape, escaped once more because the message itself holds
    // JSON. `secret` stands in the request's header and must not reach the log.
    expect(JSON.stringify(record)).not.toMatch(/secret|\\\\ud83d/);
  }
  expect(written[0].properties.meta).toMatch(/^The river rose\. .*… \(16000 characters\)$/);
  expect(written[1].properties.scene.id).toBe('s');
  // From the fourth record on, the metadata holds the error. Its message of over 16,000 characters
  // also opens the stack, so it must be shortened there without losing the lines that follow.
  for (const record of written.slice(3)) {
    expect(record.properties.error.stack).toMatch(
      /^Error: Refused: The river.* characters\)\n +at .*logging\.test\.ts/,
    );
    expect(record.properties.error.cause).toMatchObject({ message: 'disk full', stack: cause.stack });
  }
});

test('without a log file the console still works', async () => {
  // A file stands where the log folder should be, so the folder cannot be made.
  writeFileSync(join(folder, 'taken'), '');
  await initLogging({ logsDirectory: join(folder, 'taken') });
  expect(console.warn).toHaveBeenCalledWith(
    '[logger] Failed to initialise file sink; continuing with console sink only.',
    expect.any(Error),
  );
  logger.child('DB').error('still heard');
  expect(vi.mocked(console.error).mock.calls.flat().join()).toContain('still heard');
});
