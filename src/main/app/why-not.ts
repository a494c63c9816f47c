const fullDisk = 'There is no room left on the disk that holds your novels.';
const closedFolder = 'The folder that holds your novels cannot be written to.';

/** What the system says in codes, in one sentence each. */
const sentences: [codes: RegExp, sentence: string][] = [
  [/^(ENOSPC|EDQUOT|SQLITE_FULL|SQLITE_IOERR_(WRITE|FSYNC|TRUNCATE|SHMSIZE|SHMMAP|SHMOPEN))$/, fullDisk],
  [/^(EACCES|EPERM|EROFS|SQLITE_READONLY.*|SQLITE_CANTOPEN.*)$/, closedFolder],
];

/** Why the program could not start, for somebody who writes novels. */
export function whyNot(error: unknown): string {
  const { code, message } = error as { code?: string; message?: string };
  const known = sentences.find(([codes]) => code && codes.test(code));
  return known ? `${known[1]} (${message})` : (message ?? String(error));
}
