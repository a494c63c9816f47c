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
import { fastest, type Pair } from './times';

const rounds = 5;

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
    const times: Pair[] = [];
    const work: Pair[] = [];
    for (let round = 0; round < rounds; round += 1) {
      const [program, bare] = [await startProgram(folder), await startBareProgram(folder)];
      times.push({ takes: program.time, floor: bare.time });
      if (program.work && bare.work) work.push({ takes: program.work, floor: bare.work });
    }
    // On a very busy machine the time is mostly that of waiting for a processor. The processor time shows more work even then.
    return [
      { name: 'start to the first usable screen', ...fastest(times), limit: 2 },
      ...(work.length ? [{ name: 'processor time of that start', ...fastest(work), limit: 2 }] : []),
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

const startProgram = (folder: string) => measure(folder, 'started.js', folder, longNovel.title);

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
  measure(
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

/** Runs a script that starts a program. Returns the time until it has shown the novels, and its processor time. */
async function measure(folder: string, script: string, ...options: string[]) {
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
  const [, shownAt, work] = /shown at (\d+) after (\d+)?/.exec(stdout)!;
  return { time: Number(shownAt) - startedAt, work: Number(work ?? 0) };
}
