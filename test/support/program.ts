import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page } from 'puppeteer-core';
import { onTestFinished } from 'vitest';
import type { Desktop, DesktopWindow } from '#host';
import { BROWSER_FLAGS } from '../../src/host/browser-flags';
import { Router } from '../../src/main/app/router';
import { type ProgramOptions, startProgram as start } from '../../src/main/app/start-program';
import { inspect } from './inspect';
import { patience } from './waiting';

interface TestOptions extends Pick<ProgramOptions, 'pageFolder'> {
  /** Whether to use a database in memory, fixtures and a scripted model; true by default. */
  scripted?: boolean;
  /** The folder for the data. It is kept when the program stops, so that a test can start it again there. */
  dataDir?: string;
  env?: Record<string, string | undefined>;
  /** Whether the test itself causes uncaught errors; false by default. */
  causesFaults?: boolean;
}

/**
 * The longest delay of an answer, in milliseconds. `LATE_ANSWERS=900 npm test` delays each answer by up to 900 ms, as
 * on a busy machine, and thereby changes their order. The requests themselves still run in order.
 */
const longestDelay = Number(process.env.LATE_ANSWERS ?? 0);
if (longestDelay > 0) {
  const { handleRequest } = Router.prototype;
  Router.prototype.handleRequest = async function (...question) {
    try {
      return await handleRequest.apply(this, question);
    } finally {
      await new Promise((resolve) => setTimeout(resolve, Math.random() * longestDelay));
    }
  };
}

// Most code of the pages runs only a few times in a test. These flags prepare it faster and never optimise it, which would
// take more time than it saves. They also take more memory, so that benchmarks keep the program's own.
if (process.env.VITEST)
  BROWSER_FLAGS.push('--js-flags=--max-semi-space-size=16 --always-sparkplug --no-maglev --no-opt');

/**
 * Makes the browser draw 30 frames a second instead of 60, as it does to save a battery. Most frames of a test show
 * nothing new, and drawing them takes much of the machine's time.
 */
function drawFewerFrames(profileFolder: string) {
  const settings = { performance_tuning: { battery_saver_mode: { state: 3 } } };
  mkdirSync(profileFolder, { recursive: true });
  writeFileSync(join(profileFolder, 'Local State'), JSON.stringify(settings));
}

/**
 * Starts the program until the end of the test, also if that fails. A program that was left running would make later
 * tests in the same process fail.
 */
export async function startForTest(options: TestOptions = {}) {
  const running = await startProgram(options);
  onTestFinished(running.stop);
  return running;
}

/** Starts the whole program in the process of the test, with an invisible window. */
export async function startProgram(options: TestOptions = {}) {
  const { scripted = true, dataDir, env, pageFolder, causesFaults = false } = options;
  const folder = dataDir ?? mkdtempSync(join(tmpdir(), 'tamberlyn-test-'));
  const logs = join(folder, 'logs');
  mkdirSync(logs, { recursive: true });
  const logFile = join(logs, 'tamberlyn-main.log');
  const profileFolder = join(folder, 'browser');
  if (process.env.VITEST && !existsSync(profileFolder)) drawFewerFrames(profileFolder);
  const restore = setVariables({
    E2E: scripted ? '1' : undefined,
    TAMBERLYN_WINDOW_VISIBLE: '0',
    TAMBERLYN_LOG_DIR: logs,
    // A program that ran before in this process has set these.
    TAMBERLYN_TEXT_CHECK_ASSET_ROOT: undefined,
    TAMBERLYN_ENGLISH_NGRAM_DATASET_BASE_PATH: undefined,
    ...env,
  });
  const cleanUp = () => {
    restore();
    if (!dataDir) rmSync(folder, { recursive: true, force: true });
  };
  let browser: Browser | undefined;
  const watch = async (desktop: Desktop) => {
    browser = await inspect(desktop);
  };
  const program = await start({ dataFolder: folder, pageFolder, watch }).catch((error) => {
    cleanUp();
    throw error;
  });
  if (!program || !browser || program.isQuitting) {
    cleanUp();
    throw new Error(program ? 'The program has quit.' : 'The data folder has an owner already.');
  }
  const connectedBrowser = browser;
  const pageOf = async ({ address }: DesktopWindow) => {
    const { search } = new URL(address);
    const target = await connectedBrowser.waitForTarget(
      (candidate) => candidate.type() === 'page' && candidate.url().includes(search),
    );
    const page = (await target.page())!;
    page.setDefaultTimeout(patience);
    return page;
  };
  const page = await pageOf(program.windows.main!);

  const end = async () => {
    await program.end();
    const errors = readFileSync(logFile, 'utf8').match(/.*("level":"FATAL"|Unhandled error in a page).*/g);
    cleanUp();
    if (errors && !causesFaults) throw new Error(`The program logged faults:\n${errors.join('\n')}`);
  };
  let ended: Promise<void> | undefined;

  return {
    program,
    browser: connectedBrowser,
    /** The page of the main window. */
    page,
    dataDir: folder,
    logFile,
    /** The pages of all open windows. */
    windows: () => Promise.all(program.desktop.windows.map(pageOf)),
    /** Calls a function of the bridge from the page of the main window: `call('scenes.update', id, data)`. */
    call: (member: string, ...args: unknown[]) => callMember(page, member, args),
    /** Opens a path in the main window, like a click on a link. */
    go: (path: string) => followLink(page, path),
    /** Ends the program. The test fails if the program or a page had an uncaught error. */
    stop() {
      ended ??= end();
      return ended;
    },
  };
}

export function callMember(page: Page, member: string, args: unknown[]): Promise<unknown> {
  return page.evaluate(
    (area, name, values) => {
      const bridge = globalThis as unknown as Record<string, Record<string, (...args: unknown[]) => unknown>>;
      return bridge[area]![name]!(...values);
    },
    ...(member.split('.') as [string, string]),
    args,
  );
}

async function followLink(page: Page, path: string) {
  const visit = await page.evaluate((address) => {
    const visit = { from: location.hash, key: history.state?.key };
    const link = document.createElement('a');
    link.href = `#${address}`;
    document.body.append(link);
    link.click();
    link.remove();
    return visit;
  }, path);
  if (visit.from === `#${path}`) return;
  // A page may remove the query from its address at once.
  const place = path.replace(/\?.*/, '');
  // The new address may be the beginning of the current one. Then only another history entry shows that the page
  // changed.
  const isAbove = visit.from.startsWith(`#${place}`);
  await page.waitForFunction(
    (address, before) => location.hash.startsWith(`#${address}`) && history.state?.key !== before,
    // Polling also works in a hidden page, which renders no frames.
    { polling: 50 },
    place,
    isAbove ? visit.key : null,
  );
}

/** Sets environment variables. Returns a function that restores the old values. */
function setVariables(variables: Record<string, string | undefined>): () => void {
  const before = Object.fromEntries(Object.keys(variables).map((name) => [name, process.env[name]]));
  assign(variables);
  return () => assign(before);
}

function assign(variables: Record<string, string | undefined>) {
  for (const [name, value] of Object.entries(variables)) {
    if (value === undefined) delete process.env[name];
    else process.env[name] = value;
  }
}
