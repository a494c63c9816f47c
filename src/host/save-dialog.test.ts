/*
 * Checks both ways of asking for a save path: askWhereToSave runs shell scripts that pose as
 * dialog programs, and askForPath gets its answers from functions. Every test has a temporary
 * folder of its own, which is the whole PATH and also holds the files that a test needs.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { askForPath, askWhereToSave } from './save-dialog';

const question = {
  title: 'Export Novel',
  fileName: 'My novel.docx',
  kind: { name: 'DOCX', extensions: ['docx'] },
};

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tamberlyn-dialog-'));
  // A dialog program of the machine itself is not found this way. The scripts still run, because
  // they name their shell by its full path.
  vi.stubEnv('PATH', folder);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/** A dialog program that notes what it was asked and answers as told. */
function install(program: string, answer: string) {
  writeFileSync(join(folder, program), `#!/bin/sh\nprintf '%s\\n' "$@" > ${folder}/asked\n${answer}\n`);
  chmodSync(join(folder, program), 0o755);
}

// In the second row withEnding adds the extension, and exit code 1 in the third means a cancel. In
// the last row zenity is missing, and its ENOENT leads on to kdialog.
test.each([
  ['zenity', 'echo /home/writer/first.docx', { path: '/home/writer/first.docx' }],
  ['zenity', 'echo /home/writer/first', { path: '/home/writer/first.docx' }],
  ['zenity', 'exit 1', { path: null }],
  ['kdialog', 'echo /home/writer/first.docx', { path: '/home/writer/first.docx' }],
])('%s that answers "%s"', async (program, answer, expected) => {
  install(program, answer);
  expect(await askWhereToSave(question, 'linux')).toEqual(expected);
  expect(readFileSync(join(folder, 'asked'), 'utf8')).toContain('/My novel.docx');
});

test('a machine without a dialog program is reported', async () => {
  expect(await askWhereToSave(question, 'linux')).toBe('no dialog');
});

test('a new file belongs into the documents folder, also under the name that a desktop gives it', async () => {
  vi.stubEnv('HOME', folder);
  vi.stubEnv('XDG_CONFIG_HOME', '');
  mkdirSync(join(folder, '.config'));
  mkdirSync(join(folder, 'Документи'));
  // `$HOME` stands literally in the file and is replaced when it is read. The music line in front
  // checks that the right entry is picked.
  const names = 'XDG_MUSIC_DIR="$HOME/Музика"\nXDG_DOCUMENTS_DIR="$HOME/Документи"\n';
  writeFileSync(join(folder, '.config', 'user-dirs.dirs'), names);
  const ask = vi.fn(async () => null);
  await askForPath(question, ask);
  const path = join(folder, 'Документи', 'My novel.docx');
  expect(ask).toHaveBeenCalledExactlyOnceWith({ path, isTaken: false });
});

test('a bare name gets its extension and the documents folder, and an existing file is replaced only after a confirmation', async () => {
  writeFileSync(join(folder, 'first.docx'), 'The only copy.');
  const suggestions: unknown[] = [];
  const answer = (...answers: (string | null)[]) =>
    askForPath(
      question,
      async (suggestion) => {
        suggestions.push(suggestion);
        return answers.shift()!;
      },
      folder,
    );
  // Every call here asks twice: `first` becomes first.docx, which exists, so it is suggested again
  // as taken. A free name is then accepted, the same name confirms the replacement, and null
  // cancels.
  expect(await answer('first', 'second.docx')).toBe(join(folder, 'second.docx'));
  expect(await answer('first', 'first.docx')).toBe(join(folder, 'first.docx'));
  expect(await answer('first', null)).toBeNull();
  const takenPath = { path: join(folder, 'first.docx'), isTaken: true };
  const free = { path: join(folder, 'My novel.docx'), isTaken: false };
  expect(suggestions).toEqual([free, takenPath, free, takenPath, free, takenPath]);
});
