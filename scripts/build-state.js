import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Checks whether the packages are installed and the build is current. */

export const programFolder = dirname(dirname(fileURLToPath(import.meta.url)));

/** The time stamp of the last build. */
export const buildStamp = join(programFolder, 'dist', '.built');

const packageLists = ['package-lock.json', 'node_modules/.package-lock.json'];

/**
 * Whether every package of the lock file is installed in its version. Optional ones, which are for other systems, may
 * be missing.
 */
export function hasPackages(folder = programFolder) {
  const [required, installed] = packageLists.map((file) => join(folder, file));
  if (!existsSync(installed)) return false;
  const packages = readPackages(installed);
  return Object.entries(readPackages(required)).every(([path, { version, optional }]) => {
    if (path === '') return true;
    if (!packages[path]) return Boolean(optional);
    return packages[path].version === version && existsSync(join(folder, path));
  });
}

/** The packages of a lock file by their folder. */
export function readPackages(file = join(programFolder, packageLists[0])) {
  return JSON.parse(readFileSync(file, 'utf8')).packages;
}

/** Whether the build is newer than all its sources and packages. */
export function isBuilt() {
  const installed = join(programFolder, packageLists[1]);
  if (!existsSync(buildStamp) || !existsSync(installed)) return false;
  const built = statSync(buildStamp).mtimeMs;
  return ['src', 'resources/prompt-library', 'scripts/build-config.js', ...packageLists].every(
    (path) => newestChange(join(programFolder, path)) <= built,
  );
}

function newestChange(path) {
  const entry = statSync(path);
  if (!entry.isDirectory()) return entry.mtimeMs;
  const names = readdirSync(path).filter((name) => !name.includes('.test.'));
  return Math.max(entry.mtimeMs, ...names.map((name) => newestChange(join(path, name))));
}
