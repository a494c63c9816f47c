import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { findBrowser, howToInstallBrowser } from './browser';
import { BROWSER_MANNERS, BROWSER_PREFERENCES } from './browser-manners';
import { BrowserProcess } from './browser-process';
import { FIRST_ADDRESS, openDoor } from './door';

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

/** The browser needs half a second before it hears anything: whoever starts it first has that time for the rest. */
export async function startBrowser(options: StartOptions): Promise<StartedBrowser> {
  const executable = findBrowser();
  if (!executable) throw new Error(howToInstallBrowser());
  const { profileFolder, firstWindow, scale } = options;
  const visible = options.visible && hasDisplay();
  const door = await openDoor();
  writePreferences(profileFolder);
  const browser = new BrowserProcess(executable, [
    ...BROWSER_MANNERS,
    `--proxy-server=127.0.0.1:${door.port}`,
    ...windowArguments(profileFolder, firstWindow, FIRST_ADDRESS),
    ...(visible ? [] : ['--headless=new']),
    ...(scale ? [`--force-device-scale-factor=${scale}`] : []),
    // The superuser's browser cannot build its sandbox, and would say so in a bar over the page.
    ...(isSuperuser() ? ['--no-sandbox', '--test-type'] : []),
  ]);
  browser.ended.then(door.close);
  return { ...options, visible, process: browser };
}

export function windowArguments(profileFolder: string, { width, height }: Size, address: string): string[] {
  return [`--user-data-dir=${profileFolder}`, `--window-size=${width},${height}`, `--app=${address}`];
}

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
