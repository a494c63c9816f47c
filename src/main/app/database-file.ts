import { closeSync, existsSync, openSync, readSync, statSync } from 'node:fs';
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

/** Reads the whole file. That takes a moment for a long novel, in which the browser comes up. */
export async function prepareDatabase(dataFolder: string) {
  const path = join(dataFolder, 'app.db');
  if (!existsSync(path) || statSync(path).size === 0) return;
  const [{ isDamaged }, { renumber }] = await Promise.all([
    import('../storage/damage'),
    import('../storage/write-ahead-log'),
  ]);
  if (await isDamaged(path)) await refuseDamagedFile(path, join(dataFolder, 'rescued.db'));
  try {
    renumber(path);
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
