import { spawn } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import Sqlite from 'better-sqlite3';
import { BROWSER_FLAGS } from '../src/host/browser-flags';
import { findBrowser } from '../src/host/find-browser';
import { longNovel, storeLongNovel } from '../test/support/long-novel';
import type { Measurement } from './measurements';
import { measureTransition, Screen } from './screen';
import { fastest, median } from './times';

const rounds = 3;
/** The time after which a browser certainly shows a few words, in milliseconds. */
const BROWSER_TIME = 3000;
const scenes = longNovel.acts * longNovel.chaptersPerAct * longNovel.scenesPerChapter;

/**
 * Measures on a virtual screen what the writer sees while a novel opens. Without such a screen, it measures nothing.
 */
export async function measureWindow(): Promise<Measurement[]> {
  const screen = await Screen.open(1500, 1000);
  if (!screen) return [];
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-bench-'));
  try {
    storeLongNovel(folder);
    // The first start is not measured. It builds the search index and checks all scenes, and the browser creates its
    // profile.
    await openNovel(screen, folder, () => sceneChecks(folder));
    await openBrowser(screen, folder);
    const openings: (Awaited<ReturnType<typeof openNovel>> & { browser: number })[] = [];
    for (let round = 0; round < rounds; round += 1)
      openings.push({ browser: await openBrowser(screen, folder), ...(await openNovel(screen, folder)) });
    type Time = keyof (typeof openings)[0];
    const compare = (takes: Time, floor: Time) =>
      fastest(openings.map((opening) => ({ takes: opening[takes], floor: opening[floor] })));
    const middle = (name: Time) => median(openings.map((opening) => opening[name]));
    return [
      // Node and React together take about as long as the browser itself.
      { name: 'start to the shelf on the screen', ...compare('shelf', 'browser'), limit: 2.5 },
      { name: 'click on a novel until its text is on the screen', ...compare('text', 'copy'), limit: 2.25 },
      { name: 'neither shelf nor text on the screen', takes: middle('blank'), limit: 20 },
      // The browser takes 240 MB of it without any page.
      {
        name: 'memory with the whole novel open',
        takes: middle('memory'),
        limit: 620,
        unit: 'MB',
      },
    ];
  } finally {
    screen.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

async function openNovel(screen: Screen, folder: string, afterwards?: () => Promise<unknown>) {
  const script = join(import.meta.dirname, 'windowed.js');
  const env = { ...process.env, DISPLAY: screen.display, TAMBERLYN_LOG_DIR: join(folder, 'logs') };
  const startedAt = Date.now();
  const program = spawn(process.execPath, [script, folder, longNovel.title, String(scenes)], {
    env,
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  const ended = new Promise((resolve) => program.once('exit', resolve));
  const output = createInterface({ input: program.stdout });
  const waitForLine = (pattern: RegExp) =>
    new Promise<string>((resolve, reject) => {
      output.on('line', (line) => pattern.test(line) && resolve(pattern.exec(line)![1]!));
      output.once('close', () => reject(new Error(`The program ended without a line like ${pattern}.`)));
    });
  const novelList = measureTransition(await screen.watch(waitForLine(/(shelf is there)/)));
  const pointer = waitForLine(/(pointer is there)/);
  program.stdin.write('\n');
  // The card under the pointer is animated, so this waits for its end.
  await screen.watch(pointer);
  const [clicked, all] = [waitForLine(/clicked at (\d+)/), waitForLine(/(all is there)/)];
  const opening = screen.watch(waitForLine(/(text is there)/));
  program.stdin.write('\n');
  const text = measureTransition(await opening);
  await all;
  const memory = memoryOf(program.pid!);
  await afterwards?.();
  // The floor is the time in which the same window shows a copy of the same page.
  const white = waitForLine(/(page is white)/);
  program.stdin.write('\n');
  await screen.watch(white);
  const copied = waitForLine(/copied at (\d+)/);
  const copying = screen.watch(waitForLine(/(copy is there)/));
  program.stdin.write('\n');
  const copy = measureTransition(await copying);
  program.stdin.end();
  await ended;
  return {
    shelf: novelList.shown - startedAt,
    text: text.shown - Number(await clicked),
    copy: copy.shown - Number(await copied),
    blank: text.between,
    memory,
  };
}

/** Waits until all scenes have been checked. The workers for that take more memory than the novel. */
async function sceneChecks(folder: string) {
  const database = new Sqlite(join(folder, 'app.db'), { readonly: true });
  const checked = database.prepare<[], number>('SELECT count(*) FROM scene_text_checks').pluck();
  while (checked.get()! < scenes) await wait(500);
  database.close();
}

/** Measures the same browser with a few words, without the program. */
async function openBrowser(screen: Screen, folder: string): Promise<number> {
  const startedAt = Date.now();
  const browser = spawn(
    findBrowser()!,
    [
      ...BROWSER_FLAGS,
      // No proxy answers there, so that the browser reaches no network.
      '--proxy-server=127.0.0.1:0',
      `--user-data-dir=${join(folder, 'blank')}`,
      '--window-size=1400,900',
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      `--app=data:text/html,<h1>${'It was a dark and stormy night. '.repeat(20)}`,
    ],
    { env: { ...process.env, DISPLAY: screen.display }, stdio: 'ignore' },
  );
  const ended = new Promise((resolve) => browser.once('exit', resolve));
  const { shown } = measureTransition(await screen.watch(wait(BROWSER_TIME)));
  browser.kill();
  await ended;
  return shown - startedAt;
}

/** The memory of a process and all its child processes, in megabytes. Shared memory counts once. */
function memoryOf(root: number): number {
  const read = (id: number, file: string) => {
    try {
      return readFileSync(`/proc/${id}/${file}`, 'utf8');
    } catch {
      return '';
    }
  };
  const all = readdirSync('/proc').map(Number).filter(Boolean);
  const parentOf = new Map(all.map((id) => [id, Number(/^PPid:\s+(\d+)/m.exec(read(id, 'status'))?.[1])]));
  const isOurs = (id = 0): boolean => id === root || (id > 1 && isOurs(parentOf.get(id)));
  const shareOf = (id: number) => Number(/^Pss:\s+(\d+)/m.exec(read(id, 'smaps_rollup'))?.[1] ?? 0);
  return all.filter((id) => isOurs(id)).reduce((sum, id) => sum + shareOf(id), 0) / 1000;
}
