const fullDisk = 'There is no room left on the disk that holds your novels.';
const closedFolder = 'The folder that holds your novels cannot be written to.';
const heldFile =
  'Another program holds the file of your novels, perhaps a backup or a tool for databases. Close it and try again.';

/** Messages for error codes of the system and of SQLite. */
const messages: [codes: RegExp, sentence: string][] = [
  [/^(ENOSPC|EDQUOT|SQLITE_FULL|SQLITE_IOERR_(WRITE|FSYNC|TRUNCATE|SHMSIZE|SHMMAP|SHMOPEN))$/, fullDisk],
  [/^(EACCES|EPERM|EROFS|SQLITE_READONLY.*|SQLITE_CANTOPEN.*)$/, closedFolder],
  [/^SQLITE_(BUSY|LOCKED)/, heldFile],
];

/** Messages for a file that the writer has chosen. The path follows. */
const fileMessages: [codes: RegExp, sentence: string][] = [
  [/^(ENOENT|ENOTDIR)$/, 'The file cannot be saved, for its folder does not exist:'],
  [/^(ENOSPC|EDQUOT)$/, 'There is no room left on the disk for this file:'],
  [
    /^(EACCES|EPERM|EROFS|EBUSY|EISDIR)$/,
    'The file cannot be saved here. Its folder may be closed to you, or the file open in another program:',
  ],
];

/** Describes why a file could not be written. Undefined for an unknown error. */
export function describeFileError({ code = '' }: NodeJS.ErrnoException, path: string): string | undefined {
  const match = fileMessages.find(([codes]) => codes.test(code));
  return match && `${match[1]} ${path}`;
}

/** Describes why the database could not store something. Undefined for other errors. */
export function describeDatabaseError(error: unknown): string | undefined {
  const { code } = Object(error) as { code?: unknown };
  if (typeof code !== 'string' || !code.startsWith('SQLITE_')) return undefined;
  return messages.find(([codes]) => codes.test(code))?.[1];
}

/** Tells why all windows have closed, and what has become of the text. */
export function describeLostBrowser(hasLostText: boolean): string {
  const text = hasLostText
    ? 'Some of what you typed last could not be saved.'
    : 'Your text is saved; only what was written in the last moment may be missing.';
  return `The browser that draws the windows of Tamberlyn has ended unexpectedly. ${text} You can start Tamberlyn again.`;
}

/** Describes why the program could not start. */
export function describeStartError(error: unknown): string {
  const { code, message } = error as { code?: string; message?: string };
  const match = messages.find(([codes]) => code && codes.test(code));
  return match ? `${match[1]} (${message})` : (message ?? String(error));
}
