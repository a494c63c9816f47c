import {
  closeSync,
  existsSync,
  openSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setForeignLogAside, setOwnLogAside } from '../storage/log-number';

/** The first bytes of every SQLite file. */
const SQLITE_HEADER = 'SQLite format 3\0';

/** The path of a marker file that exists once the database contains data. */
const filledMarkerPath = (dataFolder: string) => join(dataFolder, 'owner', 'filled');
export const writeFilledMarker = (dataFolder: string) => writeFileSync(filledMarkerPath(dataFolder), '');

/**
 * Throws if the database file was emptied or is another kind of file. An interrupted first start may leave it empty.
 */
export function refuseInvalidFile(dataFolder: string) {
  const path = join(dataFolder, 'app.db');
  if (!existsSync(path)) return;
  if (statSync(path).size === 0) {
    if (!existsSync(filledMarkerPath(dataFolder))) return;
    throw new Error(
      `${path} held your novels and is empty now. Put a copy in its place, or remove the file to begin anew.`,
    );
  }
  const header = Buffer.alloc(SQLITE_HEADER.length);
  const file = openSync(path, 'r');
  readSync(file, header);
  closeSync(file);
  if (header.toString('latin1') !== SQLITE_HEADER) throw new Error(`This file is no database: ${path}`);
}

/** The path of a marker file that exists while the program is closed. It contains the stamp of the database file. */
const closedMarkerPath = (dataFolder: string) => join(dataFolder, 'owner', 'closed');

const fileStamp = (dataFolder: string) => {
  const { size, mtimeMs } = statSync(join(dataFolder, 'app.db'));
  return `${size} ${mtimeMs}`;
};

/** Writes the marker after the program has closed an undamaged database. */
export function writeClosedMarker(dataFolder: string) {
  writeFileSync(closedMarkerPath(dataFolder), fileStamp(dataFolder));
}

/** Removes the marker. Returns whether it was there and the database has not changed since. */
function removeClosedMarker(dataFolder: string): boolean {
  const path = closedMarkerPath(dataFolder);
  if (!existsSync(path)) return false;
  const stamp = readFileSync(path, 'utf8');
  rmSync(path);
  return stamp === fileStamp(dataFolder);
}

/**
 * Checks the database for damage, unless the program has closed it properly and it has not changed since. That takes a
 * moment for one novel, and seconds for ten years of work.
 */
export async function prepareDatabase(dataFolder: string) {
  const path = join(dataFolder, 'app.db');
  setForeignLogAside(path);
  if (!existsSync(path) || statSync(path).size === 0) return;
  const isUnchanged = removeClosedMarker(dataFolder);
  if (isUnchanged) return;
  const { isDamaged } = await import('../storage/damage');
  if (!(await isDamaged(path))) return;
  // The file may be an intact copy that is older than the log.
  const bringLogBack = setOwnLogAside(path);
  if (bringLogBack && !(await isDamaged(path))) return;
  bringLogBack?.();
  await refuseDamagedFile(path, join(dataFolder, 'rescued.db'));
}

async function refuseDamagedFile(path: string, rescuedPath: string): Promise<never> {
  const [{ rescue }, { logger }] = await Promise.all([
    import('../storage/damage'),
    import('../storage/logging'),
  ]);
  let copy = `your latest copy, or ${rescuedPath} with all that can still be read,`;
  try {
    rescue(path, rescuedPath);
  } catch (error) {
    logger.child('DB').error('Nothing could be read of the damaged database.', error);
    copy = 'your latest copy';
  }
  throw new Error(
    `The file that holds your novels is damaged and stays as it is: put ${copy} in the place of ${path}`,
  );
}
