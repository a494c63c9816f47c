/*
 * Looks for a browser by testing which candidate paths exist, and starts nothing. A browser named
 * in the environment decides alone; otherwise the folders of PATH come first, then the places
 * where macOS and Windows usually install programs. The search ends in null when nothing exists,
 * and the sentence for the user reads the same variable again to tell a wrong name from a missing
 * browser.
 */
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { env, platform } from 'node:process';

/** Commands that are searched on the PATH, in this order. */
const COMMANDS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
  'brave-browser',
  'chrome',
  'msedge',
];

const MAC_APPLICATIONS = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'];

const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
];

/** The browser that draws the windows: the one that `TAMBERLYN_BROWSER` names, else one that the machine has. */
export function findBrowser(): string | null {
  const named = env.TAMBERLYN_BROWSER?.trim();
  // A path is taken as it stands, a bare name is searched on PATH. If both fail, the result is
  // null, not some other browser.
  if (named) return existsSync(named) ? named : findCommand([named]);
  return findCommand(COMMANDS) ?? usualPlaces().find(existsSync) ?? null;
}

function findCommand(commands: string[]): string | null {
  const ending = platform === 'win32' ? '.exe' : '';
  // An empty entry would make `join` return the bare command, which is looked up in the current
  // folder.
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean);
  // Commands outrank folders: with PATH `/a:/b`, `/b/chromium` is tried before
  // `/a/chromium-browser`.
  const paths = commands.flatMap((command) => folders.map((folder) => join(folder, command + ending)));
  return paths.find(existsSync) ?? null;
}

function usualPlaces(): string[] {
  if (platform === 'darwin') {
    const folders = ['/Applications', join(env.HOME ?? '', 'Applications')];
    return MAC_APPLICATIONS.flatMap((name) =>
      folders.map((folder) => join(folder, `${name}.app/Contents/MacOS`, name)),
    );
  }
  if (platform === 'win32') {
    const folders = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA];
    // Unset variables are skipped, because `join` throws on undefined.
    return folders.flatMap((folder) => (folder ? WINDOWS_PROGRAMS.map((path) => join(folder, path)) : []));
  }
  return [];
}

/** One sentence for a machine without a browser, with the command that installs one. */
export function howToInstallBrowser(): string {
  const named = env.TAMBERLYN_BROWSER?.trim();
  if (named) return `TAMBERLYN_BROWSER names "${named}", and there is no such program.`;
  const commands: Partial<Record<NodeJS.Platform, string>> = {
    darwin: 'brew install --cask chromium',
    win32: 'winget install Google.Chrome',
  };
  const command = commands[platform] ?? 'sudo apt-get install chromium';
  return `Tamberlyn draws its windows with a Chromium-family browser and found none: install one with "${command}", or name yours in TAMBERLYN_BROWSER.`;
}
