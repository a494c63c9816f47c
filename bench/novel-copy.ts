import { setImmediate as nextTurn } from 'node:timers/promises';
import Sqlite from 'better-sqlite3';
import { longNovel, writeLongScene } from '../test/support/long-novel';
import { fastest, longestHold, type Pair } from './times';

const scenes = longNovel.acts * longNovel.chaptersPerAct * longNovel.scenesPerChapter;
const copies = 5;

/** A database without a name is a temporary file. */
const database = new Sqlite('');
database.exec('CREATE TABLE scenes (content TEXT)');
const insert = database.prepare('INSERT INTO scenes VALUES (?)');
const clear = database.prepare('DELETE FROM scenes');
const texts = Array.from({ length: scenes }, (_, index) => JSON.stringify(writeLongScene(index + 1)));
const copyNovel = database.transaction(() => {
  clear.run();
  for (const text of texts) insert.run(JSON.stringify(JSON.parse(text)));
});

async function copyRepeatedly() {
  for (let copy = 0; copy < copies; copy += 1) {
    await nextTurn();
    copyNovel();
  }
}

/**
 * Measures work of the program's services in several rounds. The floor is the time in which the same thread copies the text
 * of the long novel, with nothing but JSON and SQLite. A slow or busy machine needs more time for both.
 */
export async function besideNovelCopy(
  rounds: number,
  work: (round: number) => Promise<unknown>,
  measure = longestHold,
): Promise<Pair> {
  const pairs: Pair[] = [];
  for (let round = 0; round < rounds; round += 1) {
    const takes = await measure(() => work(round));
    pairs.push({ takes, floor: await longestHold(copyRepeatedly) });
  }
  return fastest(pairs);
}
