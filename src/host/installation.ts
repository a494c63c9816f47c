import { existsSync } from 'node:fs';
import { access, copyFile, cp, mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { unpack } from './unpack';

const MAIN = join('dist', 'main', 'main.js');

/** What a start begins with: each is there at every moment, and changes in one step. */
const BEGINNINGS = [MAIN, join('scripts', 'start.js')];
const KEPT = ['package.json', ...BEGINNINGS];

/** What is newer than this was not built yet. */
const BUILT = join('dist', '.built');

/** A release lies in a folder of its own until it has taken the place of the old one. */
const WAITING = 'release-';

/** Where an installation was killed half-way, the program runs from the folder of its release. */
export const placeOf = (programFolder: string) =>
  basename(programFolder).startsWith(WAITING) ? dirname(programFolder) : programFolder;

/**
 * Puts a release in the place of the program. Whenever this is killed, the program starts, and is the old one or the
 * new one, whole.
 */
export async function installRelease(archive: string, place: string): Promise<void> {
  if (existsSync(join(place, '.git'))) throw new Error('A working copy is not updated.');
  const fresh = join(place, `${WAITING}${Date.now()}`);
  try {
    await unpack(archive, fresh);
    await access(join(fresh, MAIN));
  } catch (error) {
    await rm(fresh, { recursive: true, force: true });
    throw error;
  }
  for (const file of BEGINNINGS.filter((file) => existsSync(join(fresh, file))))
    await change(join(place, file), (path) => writeFile(path, leadTo(join(fresh, file), join(place, file))));

  // The new program starts already, from its own folder. What is left of the old one gives way to it.
  await clear(place, [basename(fresh), ...KEPT]);
  const filter = (source: string) => !KEPT.includes(relative(fresh, source));
  await cp(fresh, place, { recursive: true, filter });
  for (const file of KEPT.filter((file) => existsSync(join(fresh, file))))
    await change(join(place, file), (path) => copyFile(join(fresh, file), path));
  // Copied once more as the last: the next start would build again what is newer.
  if (existsSync(join(fresh, BUILT))) await copyFile(join(fresh, BUILT), join(place, BUILT));
  await rm(fresh, { recursive: true, force: true });
}

function leadTo(file: string, from: string): string {
  return `import '${relative(dirname(from), file).replaceAll(sep, '/')}';\n`;
}

/** In one step: there is the old file, and then the new one. */
async function change(path: string, write: (path: string) => Promise<void>): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await write(`${path}.new`);
  await rename(`${path}.new`, path);
}

async function clear(folder: string, kept: string[]): Promise<void> {
  for (const name of await readdir(folder)) {
    const inside = kept
      .filter((path) => path.startsWith(name + sep))
      .map((path) => path.slice(name.length + 1));
    if (inside.length) await clear(join(folder, name), inside);
    else if (!kept.includes(name)) await rm(join(folder, name), { recursive: true, force: true });
  }
}
