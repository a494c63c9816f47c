import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { askInWords, askWhereToSave } from './save-dialog';

const question = {
  title: 'Export Novel',
  fileName: 'My novel.docx',
  kind: { name: 'DOCX', extensions: ['docx'] },
};

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tamberlyn-dialog-'));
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

test('a machine without a dialog says so', async () => {
  expect(await askWhereToSave(question, 'linux')).toBe('no dialog');
});

test('in words, a name goes to the documents with its ending, and a file that is there is asked about', async () => {
  writeFileSync(join(folder, 'first.docx'), 'The only copy.');
  const answers = ['first', 'second.docx'];
  const asked: string[] = [];
  const path = await askInWords(
    question,
    {
      ask: async (_, suggestion) => {
        asked.push(suggestion);
        return answers.shift()!;
      },
      confirm: async (words) => {
        asked.push(words);
        return false;
      },
    },
    folder,
  );
  expect(path).toBe(join(folder, 'second.docx'));
  expect(asked).toEqual([
    join(folder, 'My novel.docx'),
    expect.stringContaining(join(folder, 'first.docx')),
    join(folder, 'first.docx'),
  ]);
});
