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

/** What every SQLite file begins with. A new one is empty. */
const DATABASE_MARK = 'SQLite format 3\0';

/** Stands beside the database once that has been filled. */
export const filledMark = (dataFolder: string) => join(dataFolder, 'owner', 'filled');

/** Found out before a window opens. A start that broke off may have left an empty file; a writer's work never does. */
export function refuseOtherFiles(dataFolder: string) {
  const path = join(dataFolder, 'app.db');
  if (!existsSync(path)) return;
  if (statSync(path).size === 0) {
    if (!existsSync(filledMark(dataFolder))) return;
    throw new Error(
      `${path} held your novels and is empty now. Put a copy in its place, or remove the file to begin anew.`,
    );
  }
  const mark = Buffer.alloc(DATABASE_MARK.length);
  const file = openSync(path, 'r');
  readSync(file, mark);
  closeSync(file);
  if (mark.toString('latin1') !== DATABASE_MARK) throw new Error(`This file is no database: ${path}`);
}

/** Stands beside the database while the program is closed, and says what it has left. */
const closedMark = (dataFolder: string) => join(dataFolder, 'owner', 'closed');

const lookOf = (dataFolder: string) => {
  const { size, mtimeMs } = statSync(join(dataFolder, 'app.db'));
  return `${size} ${mtimeMs}`;
};

/** The program has closed the file and has met no damage in it. */
export function noteClosed(dataFolder: string) {
  writeFileSync(closedMark(dataFolder), lookOf(dataFolder));
}

function isAsClosed(dataFolder: string): boolean {
  const mark = closedMark(dataFolder);
  if (!existsSync(mark)) return false;
  const left = readFileSync(mark, 'utf8');
  rmSync(mark);
  return left === lookOf(dataFolder);
}

/**
 * Reads the whole file, unless it is as the program has left it: after a kill, and when a copy was put in its place. For ten
 * years of work that takes seconds, for a novel a moment in which the browser comes up.
 */
export async function prepareDatabase(dataFolder: string) {
  const path = join(dataFolder, 'app.db');
  if (!existsSync(path) || statSync(path).size === 0) return;
  const [{ isDamaged }, { renumberDatabase }] = await Promise.all([
    import('../storage/damage'),
    import('../storage/write-ahead-log'),
  ]);
  if (!isAsClosed(dataFolder) && (await isDamaged(path)))
    await refuseDamagedFile(path, join(dataFolder, 'rescued.db'));
  try {
    renumberDatabase(path);
  } catch {
    // Somebody else may hold the file just now. Whatever is really wrong with it comes up when it is opened.
  }
}

async function refuseDamagedFile(path: string, rescued: string): Promise<never> {
  const [{ rescue }, { logger }] = await Promise.all([
    import('../storage/damage'),
    import('../storage/logging'),
  ]);
  let copy = `your latest copy, or ${rescued} with all that can still be read,`;
  try {
    rescue(path, rescued);
  } catch (error) {
    logger.child('DB').error('Nothing could be read of the damaged database.', error);
    copy = 'your latest copy';
  }
  throw new Error(
    `The file that holds your novels is damaged and stays as it is: put ${copy} in the place of ${path}`,
  );
}
