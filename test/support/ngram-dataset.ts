/*
 * Counts all n-grams in memory first, one map per size, and then writes each map into a SQLite
 * file of its own.
 */
import Database from 'better-sqlite3';
import { BOUNDARY, ngramFile, ngramSizes } from '#ruleproof/ngrams/dataset';

/** Counts the n-grams of a text and writes them as a dataset. */
export function writeNgramDataset(basePath: string, sentences: Iterable<readonly string[]>) {
  const counts = ngramSizes.map(() => new Map<string, number>());
  for (const sentence of sentences) {
    const words = [BOUNDARY, ...sentence, BOUNDARY];
    for (const size of ngramSizes) {
      for (let start = 0; start + size <= words.length; start++) {
        const key = words.slice(start, start + size).join(' ');
        // The maps are found by `size - 1`, so the sizes must run 1, 2, 3 and so on without a gap.
        // "Ann rows" gives three pairs, as both boundaries count as words.
        counts[size - 1]!.set(key, (counts[size - 1]!.get(key) ?? 0) + 1);
      }
    }
  }
  for (const size of ngramSizes) {
    const database = new Database(ngramFile(basePath, size));
    database.exec(`CREATE TABLE ngrams (words TEXT PRIMARY KEY, count INTEGER NOT NULL) WITHOUT ROWID;
      CREATE TABLE metadata (key TEXT PRIMARY KEY, value TEXT NOT NULL);
      INSERT INTO metadata VALUES ('language', 'en'), ('size', '${size}')`);
    const insert = database.prepare('INSERT INTO ngrams VALUES (?, ?)');
    // One transaction for all rows spares SQLite a commit per insert.
    database.transaction(() => {
      for (const [words, count] of counts[size - 1]!) insert.run(words, count);
    })();
    database.close();
  }
}
