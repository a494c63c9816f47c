/*
 * Turns environment variables into the program's settings. The resolvers read `process.env` anew
 * at each call, so what they return can change once `loadEnvironment` has added the variables of a
 * file; call that first. Its own result is kept for the life of the process.
 */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readSwitch } from '#shared/switches';

type RunMode = 'production' | 'development' | 'test';

export interface Environment {
  mode: RunMode;
  /** The environment file that was loaded. */
  path?: string;
}

const ENV_FILE_NAMES: Record<RunMode, string> = {
  production: '.env',
  development: '.env.dev',
  test: '.env.test',
};
const DEFAULT_APP_DATA_DIR_NAME = 'tamberlyn_app';

/** The address of the update feed. While it is empty, the program does not look for updates. */
const DEFAULT_UPDATES_BASE_URL = '';

/** The public key of signed releases; empty until the first release. */
const DEFAULT_RELEASE_KEY = '';

let environment: Environment | undefined;

export function resolveRunMode(): RunMode {
  const { TAMBERLYN_ENV_MODE: forced, E2E, VITEST, NODE_ENV } = process.env;
  // A forced `production` is not taken here: with NODE_ENV=test the mode is still `test`.
  if (forced === 'test' || forced === 'development') return forced;
  if (E2E === '1' || VITEST || NODE_ENV === 'test') return 'test';
  return NODE_ENV === 'development' ? 'development' : 'production';
}

/** Loads the environment file once per process. Variables that are already set keep their values. */
export function loadEnvironment(): Environment {
  environment ??= readEnvironmentFile(resolveRunMode());
  return environment;
}

function readEnvironmentFile(mode: RunMode): Environment {
  if (mode === 'production') return { mode };
  // The folder counts before the name: a `.env` in the working folder beats a `.env.dev` in its
  // parent. Only the first file found is loaded; files are not merged.
  const path = searchDirectories()
    .flatMap((directory) => [ENV_FILE_NAMES[mode], '.env'].map((name) => join(directory, name)))
    .find(existsSync);
  if (!path) return { mode };
  // The mode was settled before this, so a variable in the file no longer changes the mode that is
  // returned.
  process.loadEnvFile(path);
  return { mode, path };
}

function searchDirectories(): string[] {
  const workingFolder = process.cwd();
  const program = import.meta.dirname;
  return [
    workingFolder,
    dirname(workingFolder),
    dirname(dirname(workingFolder)),
    dirname(program),
    dirname(dirname(program)),
  ];
}

export function resolveAppDataDirName(): string {
  const name = process.env.TAMBERLYN_APP_DATA_DIR_NAME?.trim();
  return !name || /[/\\]/.test(name) ? DEFAULT_APP_DATA_DIR_NAME : name;
}

export function shouldShowWindows(): boolean {
  // `??` lets a switch that is clearly off stand; E2E decides only when the switch gives no
  // answer.
  return readSwitch(process.env.TAMBERLYN_WINDOW_VISIBLE) ?? process.env.E2E !== '1';
}

export function resolveUpdateFeed(): { baseUrl: string | null } {
  const base = process.env.TAMBERLYN_UPDATES_BASE_URL ?? DEFAULT_UPDATES_BASE_URL;
  return { baseUrl: base.trim() ? base.replace(/\/+$/, '') : null };
}

/**
 * A variable that is set but blank gives null and does not fall back to the default.
 */
export function resolveReleaseKey(): string | null {
  return (process.env.TAMBERLYN_UPDATES_KEY ?? DEFAULT_RELEASE_KEY).trim() || null;
}

function isE2ETestBuild(): boolean {
  return process.env.E2E_TEST_BUILD === '1';
}

/**
 * Unlike `resolveRunMode`, which falls back to `production`, this needs NODE_ENV to say so.
 */
export function isProductionBuild(): boolean {
  return process.env.NODE_ENV === 'production' && !isE2ETestBuild();
}
