import { existsSync } from 'node:fs';
import { access, copyFile, cp, mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { unpack } from './unpack';

const MAIN = join('dist', 'main', 'main.js');

/**
 * The files with which the program starts. They exist at every moment of an installation, and are replaced in one step.
 */
const ENTRY_FILES = [MAIN, join('scripts', 'start.js')];
/** `package.json` is never missing either, because `npm start` reads it. */
const REPLACED_LAST = ['package.json', ...ENTRY_FILES];

/** The time stamp of the last build. Sources that are newer are built again at the next start. */
const BUILD_STAMP = join('dist', '.built');

/** The folder of an unpacked release, until its files have replaced the old ones. */
const RELEASE_PREFIX = 'release-';

/**
 * The folder of the installation. The program runs from the release's own folder when an earlier installation was
 * killed half-way.
 */
export const installationFolder = (programFolder: string) =>
  basename(programFolder).startsWith(RELEASE_PREFIX) ? dirname(programFolder) : programFolder;

/**
 * Replaces the program with a release. An installation that is killed at any moment leaves a program that starts: the
 * old one or the new one, whole.
 */
export async function installRelease(archive: string, programFolder: string): Promise<void> {
  if (existsSync(join(programFolder, '.git'))) throw new Error('A working copy is not updated.');
  const releaseFolder = join(programFolder, `${RELEASE_PREFIX}${Date.now()}`);
  try {
    await unpack(archive, releaseFolder);
    await access(join(releaseFolder, MAIN));
  } catch (error) {
    await rm(releaseFolder, { recursive: true, force: true });
    throw error;
  }
  // A later release may start and be built in another way, and lack some of these files.
  for (const file of ENTRY_FILES.filter((file) => existsSync(join(releaseFolder, file))))
    await replaceFile(join(programFolder, file), (path) =>
      writeFile(path, importOf(join(releaseFolder, file), join(programFolder, file))),
    );

  // From here on a start runs the new program from its own folder, so the old files can go.
  await clear(programFolder, [basename(releaseFolder), ...REPLACED_LAST]);
  const filter = (source: string) => !REPLACED_LAST.includes(relative(releaseFolder, source));
  await cp(releaseFolder, programFolder, { recursive: true, filter });
  for (const file of REPLACED_LAST.filter((file) => existsSync(join(releaseFolder, file))))
    await replaceFile(join(programFolder, file), (path) => copyFile(join(releaseFolder, file), path));
  // The time stamp must be newer than all copied files. Otherwise the next start would build them again.
  if (existsSync(join(releaseFolder, BUILD_STAMP)))
    await copyFile(join(releaseFolder, BUILD_STAMP), join(programFolder, BUILD_STAMP));
  await rm(releaseFolder, { recursive: true, force: true });
}

function importOf(file: string, from: string): string {
  return `import '${relative(dirname(from), file).replaceAll(sep, '/')}';\n`;
}

/** Replaces a file in one step, so that it is never missing or half written. */
async function replaceFile(path: string, write: (path: string) => Promise<void>): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await write(`${path}.new`);
  await rename(`${path}.new`, path);
}

async function clear(folder: string, kept: string[]): Promise<void> {
  for (const name of await readdir(folder)) {
    const keptInside = kept
      .filter((path) => path.startsWith(name + sep))
      .map((path) => path.slice(name.length + 1));
    if (keptInside.length) await clear(join(folder, name), keptInside);
    else if (!kept.includes(name)) await rm(join(folder, name), { recursive: true, force: true });
  }
}
