import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { build } from 'vite';
import { BROWSER_FLAGS } from '../src/host/browser-flags';
import { findBrowser } from '../src/host/find-browser';
import { longNovel, storeLongNovel } from '../test/support/long-novel';
import type { Measurement } from './measurements';
import { medianPair, type Pair } from './times';

const rounds = 7;

/**
 * Measures the start of the built program with a long novel, and that of a bare program with the same database, browser
 * and libraries.
 */
export async function measureStart(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-bench-'));
  try {
    storeLongNovel(folder);
    await buildBarePage(folder);
    // The first start is not measured. It builds the search index, and the browser creates its profile.
    await startProgram(folder);
    await startBareProgram(folder);
    const pairs: Pair[] = [];
    for (let round = 0; round < rounds; round += 1)
      pairs.push({ takes: await startProgram(folder), floor: await startBareProgram(folder) });
    return [{ name: 'start to the first usable screen', ...medianPair(pairs), limit: 1.75 }];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

const startProgram = (folder: string) => timeUntilShown(folder, 'started.js', folder, longNovel.title);

const barePage = (folder: string) => join(folder, 'bare-page');

async function buildBarePage(folder: string) {
  await build({
    configFile: false,
    // Its warnings are about the libraries.
    logLevel: 'error',
    root: join(import.meta.dirname, 'bare-program'),
    build: { outDir: barePage(folder), assetsInlineLimit: 0, chunkSizeWarningLimit: 10_000 },
  });
}

const startBareProgram = (folder: string) =>
  timeUntilShown(
    folder,
    'bare-program/start.js',
    join(folder, 'app.db'),
    barePage(folder),
    findBrowser()!,
    ...BROWSER_FLAGS,
    // No proxy answers there, so that the browser reaches no network.
    '--proxy-server=127.0.0.1:0',
    `--user-data-dir=${join(folder, 'bare-profile')}`,
    '--headless=new',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  );

/** Runs a script that starts a program, and returns the time until it has shown the novels. */
async function timeUntilShown(folder: string, script: string, ...options: string[]): Promise<number> {
  const env = {
    ...process.env,
    TAMBERLYN_WINDOW_VISIBLE: '0',
    TAMBERLYN_LOG_DIR: join(folder, 'logs'),
  };
  const startedAt = Date.now();
  const { stdout } = await promisify(execFile)(
    process.execPath,
    [join(import.meta.dirname, script), ...options],
    { env, timeout: 60_000 },
  );
  return Number(/shown at (\d+)/.exec(stdout)![1]) - startedAt;
}
