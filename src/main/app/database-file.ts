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
