import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { findBrowser, howToInstallBrowser } from './browser';
import { BROWSER_MANNERS, BROWSER_PREFERENCES } from './browser-manners';
import { BrowserProcess } from './browser-process';
import { FIRST_ADDRESS, openDoor } from './door';
import { noteBrowser } from './profile';

export interface Size {
  width: number;
  height: number;
}

interface StartOptions {
  /** Where the browser keeps what pages remember. */
  profileFolder: string;
  firstWindow: Size;
  visible: boolean;
  scale?: number;
}

/** A browser that is on its way up with its first window, still empty. */
export interface StartedBrowser extends StartOptions {
  process: BrowserProcess;
}

/** The browser needs half a second before it hears anything: started first, it leaves that time for the rest of the start. */
export async function startBrowser(options: StartOptions): Promise<StartedBrowser> {
  const executable = findBrowser();
  if (!executable) throw new Error(howToInstallBrowser());
  const { profileFolder, firstWindow, scale } = options;
  const visible = options.visible && hasDisplay();
  const door = await openDoor();
  writePreferences(profileFolder);
  const args = [
    ...BROWSER_MANNERS,
    `--proxy-server=127.0.0.1:${door.port}`,
    ...windowArguments(profileFolder, firstWindow, FIRST_ADDRESS),
    ...(visible ? [] : ['--headless=new']),
    ...(scale ? [`--force-device-scale-factor=${scale}`] : []),
    // The superuser's browser cannot build its sandbox, and would say so in a bar over the page.
    ...(isSuperuser() ? ['--no-sandbox', '--test-type'] : []),
  ];
  const browser = new BrowserProcess(executable, args, environmentFor(profileFolder));
  noteBrowser(profileFolder, browser.id);
  browser.ended.then(door.close);
  return { ...options, visible, process: browser };
}

export function windowArguments(profileFolder: string, { width, height }: Size, address: string): string[] {
  return [`--user-data-dir=${profileFolder}`, `--window-size=${width},${height}`, `--app=${address}`];
}

/**
 * Under a locale that knows no letters beyond A to Z the browser loses its own files below a folder like "José". It gets one
 * that does, and still speaks the writer's language.
 */
function environmentFor(profileFolder: string): NodeJS.ProcessEnv {
  const isPlain = /^[ -~]*$/.test(profileFolder + homedir());
  if (process.platform !== 'linux' || isPlain || knowsAllLetters()) return process.env;
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env;
  return { ...process.env, LANGUAGE: LANGUAGE || LC_ALL || LC_MESSAGES || LANG, LC_ALL: 'C.UTF-8' };
}

/** A locale that is named and not installed counts as none. */
const knowsAllLetters = () =>
  /utf-?8/i.test(spawnSync('locale', ['charmap'], { encoding: 'utf8' }).stdout ?? '');

const isSuperuser = () => process.getuid?.() === 0;

const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** The browser keeps much else in this file. */
function writePreferences(profileFolder: string) {
  const file = join(profileFolder, 'Default', 'Preferences');
  mkdirSync(dirname(file), { recursive: true });
  const preferences = readPreferences(file);
  for (const [area, ours] of Object.entries(BROWSER_PREFERENCES)) {
    const before = preferences[area];
    preferences[area] = typeof ours === 'object' ? { ...(before as object), ...ours } : ours;
  }
  writeFileSync(file, JSON.stringify(preferences));
}

function readPreferences(file: string): Record<string, unknown> {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return {};
  }
}
