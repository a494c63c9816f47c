/*
 * Looks up how often words, pairs and triples occur, in three SQLite files whose names are built
 * from one base path. There are two ways in: `probeNgramRuntime` opens each file for a moment and
 * turns what goes wrong into a report, while `Ngrams` keeps all three open and lets errors
 * through. A caller that wants a readable reason therefore probes first and constructs afterwards.
 * An `Ngrams` object owns its connections until `close` is called.
 */
import { existsSync } from 'node:fs';
import Database from 'better-sqlite3';

/** Frequencies of words, pairs and triples, each in an SQLite file of its own. */
type NgramSize = 1 | 2 | 3;
/**
 * Must stay ascending from 1 without gaps, because `count` finds the query for n words at index n
 * - 1.
 */
export const ngramSizes: readonly NgramSize[] = [1, 2, 3];

/** The token for the beginning and the end of a sentence. */
export const BOUNDARY = '<s>';

export function ngramFile(basePath: string, size: NgramSize): string {
  // The ending is dropped first, so that `data/en` and `data/en.sqlite` both lead to
  // `data/en.2grams.sqlite`.
  return `${basePath.replace(/\.sqlite$/, '')}.${size}grams.sqlite`;
}

export interface NgramDiagnostics {
  requestedBasePath: string;
  resolvedBasePath: string;
  /**
   * True only if all three files passed their checks; one bad file makes the whole dataset
   * unavailable.
   */
  available: boolean;
  opened: boolean;
  /**
   * The first error in the order of the sizes. If the pairs and the triples both fail, this tells
   * of the pairs, and `files` still holds both errors.
   */
  loadError: string | null;
  files: {
    ngramSize: NgramSize;
    path: string;
    exists: boolean;
    /**
     * Stays empty if the file is missing or if reading it threw. It is filled when the file could
     * be read but holds the wrong size or language, so that the report shows what was found.
     */
    metadata: Record<string, string>;
    validationError: string | null;
  }[];
  /**
   * Entries in the data that stand for something other than a word.
   */
  syntheticTokens: string[];
}

interface NgramProbe {
  /**
   * Tells whether n-grams come into question for this language and path, not whether the files are
   * usable. With all files missing it is still true, and `diagnostics.available` is false.
   */
  supported: boolean;
  implementation: 'english-sqlite' | 'none';
  diagnostics: NgramDiagnostics | null;
  reason: string | null;
}

/** Checks whether the n-gram data at a path can be used, and reports what is wrong with it. */
export function probeNgramRuntime({
  language,
  datasetBasePath,
}: {
  language: string;
  datasetBasePath: string;
}): NgramProbe {
  // The prefix test lets variants such as `en-US` pass as well. An empty path ends here too,
  // before any file name is built from it.
  if (!language.startsWith('en') || !datasetBasePath) {
    return {
      supported: false,
      implementation: 'none',
      diagnostics: null,
      reason: 'There is no n-gram data for this language.',
    };
  }
  // All sizes are probed even after one has failed, so that a single report names everything that
  // is wrong.
  const files = ngramSizes.map((size) => probeFile(datasetBasePath, size));
  const loadError = files.find(({ validationError }) => validationError)?.validationError ?? null;
  return {
    supported: true,
    implementation: 'english-sqlite',
    reason: null,
    diagnostics: {
      requestedBasePath: datasetBasePath,
      resolvedBasePath: datasetBasePath,
      available: loadError === null,
      opened: loadError === null,
      loadError,
      files,
      syntheticTokens: [BOUNDARY],
    },
  };
}

function probeFile(basePath: string, ngramSize: NgramSize): NgramDiagnostics['files'][number] {
  const path = ngramFile(basePath, ngramSize);
  const file = { ngramSize, path, exists: existsSync(path), metadata: {}, validationError: null };
  // Returned before opening, which gives a plain message in place of one from the database
  // library.
  if (!file.exists) return { ...file, validationError: 'File does not exist' };
  try {
    // Read-only, so that a probe cannot change the data.
    const database = new Database(path, { readonly: true });
    try {
      const rows = database.prepare('SELECT key, value FROM metadata').all() as {
        key: string;
        value: string;
      }[];
      // Turns the rows into one object; if a key occurs twice, the later row wins.
      const metadata = Object.fromEntries(rows.map(({ key, value }) => [key, value]));
      // The row itself is not used. The statement throws if the table or one of its columns is
      // missing, and the outer `catch` makes that the error of this file. An empty table passes.
      database.prepare('SELECT words, count FROM ngrams LIMIT 1').get();
      // The size is compared as text, "2" for pairs. This catches a file that is sound in itself
      // but lies under the name of another size.
      const isValid = metadata.size === String(ngramSize) && metadata.language === 'en';
      return {
        ...file,
        metadata,
        validationError: isValid ? null : `The file holds no English ${ngramSize}-grams.`,
      };
    } finally {
      // Runs on the return above as well as after an error, so no probe leaves a connection open.
      database.close();
    }
  } catch (error) {
    return { ...file, validationError: error instanceof Error ? error.message : String(error) };
  }
}

/** An open n-gram dataset. */
export class Ngrams {
  /**
   * In the order of `ngramSizes`, as are the queries made from them.
   */
  private readonly databases: Database.Database[];
  private readonly queries: Database.Statement[];

  constructor(basePath: string) {
    // Throws if a file cannot be opened; nothing is caught here.
    this.databases = ngramSizes.map((size) => new Database(ngramFile(basePath, size), { readonly: true }));
    // Prepared once and used for each lookup, since checking one word takes many of them. `pluck`
    // makes `get` return the bare count and not a row object.
    this.queries = this.databases.map((database) =>
      database.prepare('SELECT count FROM ngrams WHERE words = ?').pluck(),
    );
  }

  /**
   * Takes one to three words; their number chooses the file. The words must be written as in the
   * data, which for the search for confusions means lower case, with `BOUNDARY` outside the
   * sentence: `count('<s>', 'their', 'dog')` asks the file of triples for "<s> their dog".
   */
  count(...words: string[]): number {
    // A phrase without a row counts as 0. Callers cannot tell it from one that was stored with 0,
    // and must allow for rare phrases themselves.
    return (this.queries[words.length - 1]!.get(words.join(' ')) as number | undefined) ?? 0;
  }

  /**
   * The prepared queries belong to these connections, so `count` must not be called afterwards.
   */
  close() {
    for (const database of this.databases) database.close();
  }
}
