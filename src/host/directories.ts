import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { env, platform } from 'node:process';

/** The folder in which this system keeps the data of applications. */
export function applicationDataFolder(): string {
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  if (platform === 'win32') return env.APPDATA || join(homedir(), 'AppData', 'Roaming');
  return env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

/** The program's own folder, with its `package.json`. */
export function programFolder(): string {
  let folder = import.meta.dirname;
  while (!existsSync(join(folder, 'package.json'))) {
    if (dirname(folder) === folder) throw new Error('The program has lost its own folder.');
    folder = dirname(folder);
  }
  return folder;
}

/** The folder in which this system keeps the logs of applications. */
export function applicationLogsFolder(): string {
  if (platform === 'darwin') return join(homedir(), 'Library', 'Logs');
  if (platform === 'win32') return env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local');
  return env.XDG_STATE_HOME || join(homedir(), '.local', 'state');
}

export function programVersion(): string {
  return JSON.parse(readFileSync(join(programFolder(), 'package.json'), 'utf8')).version;
}
