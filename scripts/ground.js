import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** What stands in the program's folder and what is still missing there. */

export const programFolder = dirname(dirname(fileURLToPath(import.meta.url)));

/** Written at the end of every build. */
export const builtMark = join(programFolder, 'dist', '.built');

const packageLists = ['package-lock.json', 'node_modules/.package-lock.json'];

/** Every package of the lock file lies there in its version; those for other machines may be missing. */
export function hasPackages(folder = programFolder) {
  const [wanted, installed] = packageLists.map((file) => join(folder, file));
  if (!existsSync(installed)) return false;
  const packages = readPackages(installed);
  return Object.entries(readPackages(wanted)).every(([path, { version, optional }]) => {
    if (path === '') return true;
    if (!packages[path]) return Boolean(optional);
    return packages[path].version === version && existsSync(join(folder, path));
  });
}

function readPackages(file) {
  return JSON.parse(readFileSync(file, 'utf8')).packages;
}

/** Nothing that the build reads has changed since, and no package has come or gone. */
export function isBuilt() {
  const installed = join(programFolder, packageLists[1]);
  if (!existsSync(builtMark) || !existsSync(installed)) return false;
  const built = statSync(builtMark).mtimeMs;
  return ['src', 'resources/prompt-library', 'scripts/parts.js', ...packageLists].every(
    (path) => newestChange(join(programFolder, path)) <= built,
  );
}

function newestChange(path) {
  const entry = statSync(path);
  if (!entry.isDirectory()) return entry.mtimeMs;
  const names = readdirSync(path).filter((name) => !name.includes('.test.'));
  return Math.max(entry.mtimeMs, ...names.map((name) => newestChange(join(path, name))));
}
