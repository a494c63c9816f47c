const fullDisk = 'There is no room left on the disk that holds your novels.';
const closedFolder = 'The folder that holds your novels cannot be written to.';
const heldFile =
  'Another program holds the file of your novels, perhaps a backup or a tool for databases. Close it and try again.';

/** Error codes of the system, with a sentence for each. */
const sentences: [codes: RegExp, sentence: string][] = [
  [/^(ENOSPC|EDQUOT|SQLITE_FULL|SQLITE_IOERR_(WRITE|FSYNC|TRUNCATE|SHMSIZE|SHMMAP|SHMOPEN))$/, fullDisk],
  [/^(EACCES|EPERM|EROFS|SQLITE_READONLY.*|SQLITE_CANTOPEN.*)$/, closedFolder],
  [/^SQLITE_(BUSY|LOCKED)/, heldFile],
];

/** The same of a file that the writer has named; its path follows. */
const ofFiles: [codes: RegExp, sentence: string][] = [
  [/^(ENOENT|ENOTDIR)$/, 'The file cannot be saved, for its folder does not exist:'],
  [/^(ENOSPC|EDQUOT)$/, 'There is no room left on the disk for this file:'],
  [
    /^(EACCES|EPERM|EROFS|EBUSY|EISDIR)$/,
    'The file cannot be saved here. Its folder may be closed to you, or the file open in another program:',
  ],
];

/** Why a file could not be written, when the system says it in a code. */
export function whyNotWritten({ code = '' }: NodeJS.ErrnoException, path: string): string | undefined {
  const known = ofFiles.find(([codes]) => codes.test(code));
  return known && `${known[1]} ${path}`;
}

/** Why the database could not keep something. */
export function whyNotKept(error: unknown): string | undefined {
  const { code } = Object(error) as { code?: unknown };
  if (typeof code !== 'string' || !code.startsWith('SQLITE_')) return undefined;
  return sentences.find(([codes]) => codes.test(code))?.[1];
}

/** Why the program could not start, for somebody who writes novels. */
export function whyNotStarted(error: unknown): string {
  const { code, message } = error as { code?: string; message?: string };
  const known = sentences.find(([codes]) => code && codes.test(code));
  return known ? `${known[1]} (${message})` : (message ?? String(error));
}
