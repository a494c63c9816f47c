import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { BROWSER_FLAGS } from '../src/host/browser-flags';
import { BrowserProcess } from '../src/host/browser-process';
import { findBrowser } from '../src/host/find-browser';
import { longNovel, storeLongNovel } from '../test/support/long-novel';
import type { Measurement } from './measurements';
import { median } from './times';

const rounds = 7;

/** Measures the start of the built program with a long novel, and that of the same browser with an empty page. */
export async function measureStart(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-bench-'));
  try {
    storeLongNovel(folder);
    // The first start is not measured. It builds the search index, and the browser creates its profile.
    await startProgram(folder);
    await startBrowser(folder);
    const starts: number[] = [];
    const blanks: number[] = [];
    for (let round = 0; round < rounds; round += 1) {
      blanks.push(await startBrowser(folder));
      starts.push(await startProgram(folder));
    }
    const name = 'start to the first usable screen';
    return [{ name, takes: median(starts), floor: median(blanks), limit: 2 }];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function startProgram(folder: string): Promise<number> {
  const env = { ...process.env, TAMBERLYN_WINDOW_VISIBLE: '0', TAMBERLYN_LOG_DIR: join(folder, 'logs') };
  const script = join(import.meta.dirname, 'started.js');
  const startedAt = Date.now();
  const { stdout } = await promisify(execFile)(process.execPath, [script, folder, longNovel.title], {
    env,
    timeout: 60_000,
  });
  return Number(/shown at (\d+)/.exec(stdout)![1]) - startedAt;
}

async function startBrowser(folder: string): Promise<number> {
  const startedAt = Date.now();
  const browser = new BrowserProcess(findBrowser()!, [
    ...BROWSER_FLAGS,
    // No proxy answers there, so that the browser reaches no network.
    '--proxy-server=127.0.0.1:0',
    `--user-data-dir=${join(folder, 'blank')}`,
    '--headless=new',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    '--app=data:text/html,<title>blank</title>',
  ]);
  try {
    while (!(await showsBlank(browser)));
    return Date.now() - startedAt;
  } finally {
    await browser.close();
  }
}

/** Whether the browser shows the empty page yet. */
async function showsBlank({ connection }: BrowserProcess): Promise<boolean> {
  const { targetInfos } = await connection.browser.send('Target.getTargets');
  const target = targetInfos.find(({ title }) => title === 'blank');
  if (!target) return false;
  const page = await connection.attach(target.targetId);
  const nextFrame = 'new Promise((done) => requestAnimationFrame(() => setTimeout(done)))';
  await page.send('Runtime.evaluate', { expression: nextFrame, awaitPromise: true });
  return true;
}
