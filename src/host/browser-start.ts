import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { Backdrop } from './backdrop';
import { FIRST_ADDRESS, startBlockedProxy } from './blocked-proxy';
import { BROWSER_FLAGS, browserPreferences } from './browser-flags';
import { BrowserProcess } from './browser-process';
import { recordBrowserProcess } from './browser-profile';
import { findBrowser, howToInstallBrowser } from './find-browser';

export interface Size {
  width: number;
  height: number;
}

interface StartOptions {
  /** The folder with the browser's own data, such as the local storage of pages. */
  profileFolder: string;
  firstWindow: Size;
  visible: boolean;
  scale?: number;
}

/** A browser that is still starting, with its first, empty window. */
export interface StartedBrowser extends StartOptions {
  process: BrowserProcess;
  backdrop: Backdrop;
}

/**
 * Starts the browser. It needs half a second before it answers, so the program starts it first and prepares the rest
 * meanwhile.
 */
export async function startBrowser(options: StartOptions): Promise<StartedBrowser> {
  const executable = findBrowser();
  if (!executable) throw new Error(howToInstallBrowser());
  const { profileFolder, firstWindow, scale } = options;
  const visible = options.visible && hasDisplay();
  const proxy = await startBlockedProxy();
  const backdrop = new Backdrop(profileFolder);
  writePreferences(profileFolder, backdrop.isDarkChosen);
  const args = [
    ...BROWSER_FLAGS,
    `--proxy-server=127.0.0.1:${proxy.port}`,
    // The browser would otherwise reach the servers on this machine without the proxy.
    '--proxy-bypass-list=<-loopback>',
    ...windowArguments(profileFolder, firstWindow, FIRST_ADDRESS),
    // An invisible window would have scrollbars that take room, unlike a visible one.
    ...(visible ? [] : ['--headless=new', '--hide-scrollbars']),
    ...(scale ? [`--force-device-scale-factor=${scale}`] : []),
    // The sandbox does not work for the superuser. `--test-type` hides the warning about that.
    ...(isSuperuser() ? ['--no-sandbox', '--test-type'] : []),
  ];
  const browser = new BrowserProcess(executable, args, {
    // GTK paints the new window until the browser does.
    ...(backdrop.isDarkChosen && { GTK_THEME: 'Adwaita:dark' }),
    ...environmentFor(profileFolder),
  });
  recordBrowserProcess(profileFolder, browser.id);
  browser.ended.then(proxy.close);
  return { ...options, visible, process: browser, backdrop };
}

export function windowArguments(profileFolder: string, { width, height }: Size, address: string): string[] {
  return [`--user-data-dir=${profileFolder}`, `--window-size=${width},${height}`, `--app=${address}`];
}

/**
 * The environment of the browser. Under a locale without UTF-8 the browser cannot find its files in a folder like
 * "José", so it gets a UTF-8 locale, and keeps the writer's language.
 */
function environmentFor(profileFolder: string): NodeJS.ProcessEnv {
  const isPlain = /^[ -~]*$/.test(profileFolder + homedir());
  if (process.platform !== 'linux' || isPlain || knowsAllLetters()) return process.env;
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env;
  return { ...process.env, LANGUAGE: LANGUAGE || LC_ALL || LC_MESSAGES || LANG, LC_ALL: 'C.UTF-8' };
}

/** `locale charmap` answers for the locale in effect: one that is set but not installed counts as none. */
const knowsAllLetters = () =>
  /utf-?8/i.test(spawnSync('locale', ['charmap'], { encoding: 'utf8' }).stdout ?? '');

const isSuperuser = () => process.getuid?.() === 0;

const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** The browser's own settings are in the same file and stay. */
function writePreferences(profileFolder: string, isDark: boolean) {
  const file = join(profileFolder, 'Default', 'Preferences');
  mkdirSync(dirname(file), { recursive: true });
  const preferences = readPreferences(file);
  for (const [area, ours] of Object.entries(browserPreferences(isDark))) {
    const before = preferences[area];
    preferences[area] = typeof ours === 'object' ? { ...(before as object), ...ours } : ours;
  }
  writeFileSync(file, JSON.stringify(preferences));
}

function readPreferences(file: string): Record<string, unknown> {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    // A new profile has no such file yet. The browser could not read a damaged one either.
    return {};
  }
}
