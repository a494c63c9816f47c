/*
 * Checks how environment variables decide the run mode, the data directory name, whether windows
 * show and where updates come from, and which environment file is read. The tables stub variables
 * and call one resolver per row. The file tests build a folder tree, pretend to work inside it and
 * import the module afresh, since it keeps its first result.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { resolveAppDataDirName, resolveRunMode, resolveUpdateFeed, shouldShowWindows } from './environment';

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

function setEnvironment(values: Record<string, string | undefined>) {
  // The test runner sets some of these itself. If they stayed, VITEST alone would give `test` in
  // rows that expect another mode.
  for (const name of ['TAMBERLYN_ENV_MODE', 'E2E', 'VITEST', 'NODE_ENV']) vi.stubEnv(name, undefined);
  for (const [name, value] of Object.entries(values)) vi.stubEnv(name, value);
}

// In the last row a forced `production` is not accepted, so NODE_ENV decides and gives `test`.
test.each([
  [{}, 'production'],
  [{ NODE_ENV: 'development' }, 'development'],
  [{ NODE_ENV: 'development', E2E: '1' }, 'test'],
  [{ VITEST: 'true' }, 'test'],
  [{ TAMBERLYN_ENV_MODE: 'development', E2E: '1' }, 'development'],
  [{ TAMBERLYN_ENV_MODE: 'production', NODE_ENV: 'test' }, 'test'],
])('run mode of %o is %s', (values, mode) => {
  setEnvironment(values);
  expect(resolveRunMode()).toBe(mode);
});

test.each([
  [undefined, 'tamberlyn_app'],
  ['  ', 'tamberlyn_app'],
  ['  drafts ', 'drafts'],
  ['../elsewhere', 'tamberlyn_app'],
  ['a\\b', 'tamberlyn_app'],
])('data directory name %o gives %s', (value, name) => {
  vi.stubEnv('TAMBERLYN_APP_DATA_DIR_NAME', value);
  expect(resolveAppDataDirName()).toBe(name);
});

// `perhaps` cannot be read as a switch, so E2E decides: with `1` the windows stay hidden, without
// it they show.
test.each([
  [undefined, undefined, true],
  [undefined, '1', false],
  [' YES ', '1', true],
  ['off', undefined, false],
  ['perhaps', '1', false],
  ['perhaps', undefined, true],
])('windows with TAMBERLYN_WINDOW_VISIBLE=%o and E2E=%o: %s', (visible, scripted, expected) => {
  setEnvironment({ TAMBERLYN_WINDOW_VISIBLE: visible, E2E: scripted });
  expect(shouldShowWindows()).toBe(expected);
});

test('the update feed is the base without trailing slashes, or none', () => {
  vi.stubEnv('TAMBERLYN_UPDATES_BASE_URL', 'https://updates.test/app///');
  expect(resolveUpdateFeed()).toEqual({ baseUrl: 'https://updates.test/app' });
  vi.stubEnv('TAMBERLYN_UPDATES_BASE_URL', ' ');
  expect(resolveUpdateFeed()).toEqual({ baseUrl: null });
});

describe('the environment file', () => {
  function loadIn(files: Record<string, string>, values: Record<string, string | undefined>) {
    const folder = realpathSync(mkdtempSync(join(tmpdir(), 'env-')));
    const workingFolder = join(folder, 'project');
    mkdirSync(workingFolder);
    for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
    vi.spyOn(process, 'cwd').mockReturnValue(workingFolder);
    // FROM_FILE comes last, so it is unset whatever the caller passes; a file would not replace a
    // value that is set. The stub also lets the clean-up remove what the file brought in.
    setEnvironment({ ...values, FROM_FILE: undefined });
    // Without a new copy of the module, the second `loadIn` of a test would get the environment of
    // the first.
    vi.resetModules();
    return import('./environment').then(({ loadEnvironment }) => {
      const found = loadEnvironment();
      const again = loadEnvironment();
      const value = process.env.FROM_FILE;
      rmSync(folder, { recursive: true });
      expect(again).toBe(found);
      return { ...found, path: found.path?.slice(folder.length + 1), value };
    });
  }

  test('the nearest folder wins, then the file of the mode; what is set stays', async () => {
    const development = { NODE_ENV: 'development' };
    const files = { 'project/.env': 'FROM_FILE=near', '.env.dev': 'FROM_FILE=far' };
    expect(await loadIn(files, development)).toEqual({
      mode: 'development',
      path: 'project/.env',
      value: 'near',
    });
    // Both names are now in the same folder, so the one for the mode is taken. Its NODE_ENV must
    // not replace the value already set.
    const both = { ...files, 'project/.env.dev': 'FROM_FILE=mode\nNODE_ENV=production' };
    expect(await loadIn(both, development)).toEqual({
      mode: 'development',
      path: 'project/.env.dev',
      value: 'mode',
    });
    expect(process.env.NODE_ENV).toBe('development');
  });

  test('production reads no environment file', async () => {
    expect(await loadIn({ 'project/.env': 'FROM_FILE=near' }, {})).toEqual({ mode: 'production' });
  });
});
