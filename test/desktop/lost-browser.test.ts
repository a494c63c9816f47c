/*
 * Checks when the user is told that the browser has died. `startBuilt` runs the built program with
 * a fake `zenity` first on its path, which writes its message into a file, and returns once the
 * page has stored something. The tests then kill the browser or end the program, and look at the
 * output, the exit status and that file.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { eventually } from '../support/waiting';
import { dataFolder } from './desktop';

/** Starts the built program on a desktop whose message boxes write into the file `shown`. */
async function startBuilt() {
  const home = dataFolder();
  const [commands, shown] = [join(home, 'commands'), join(home, 'shown')];
  mkdirSync(commands);
  // Writes under another name and then renames, so that `shown` is complete as soon as it exists.
  const messageBox = `#!/bin/sh\nprintf '%s' "$*" > '${shown}.part' && mv '${shown}.part' '${shown}'\n`;
  writeFileSync(join(commands, 'zenity'), messageBox, { mode: 0o755 });
  const program = spawn(process.execPath, ['dist/main/main.js'], {
    env: {
      PATH: [commands, process.env.PATH].join(delimiter),
      XDG_CONFIG_HOME: home,
      TAMBERLYN_LOG_DIR: home,
    },
  });
  // Reading starts at once, so that no output is missed and a full pipe cannot stop the program.
  const said = text(program.stderr);
  const browserFolder = join(home, 'tamberlyn_app/browser');
  const storage = join(browserFolder, 'Default/Local Storage/leveldb');
  // The first page has settings to store as soon as it runs.
  await eventually(() => {
    // Throws while the folder does not exist yet, which counts as one more failed try. Latin-1
    // gives every byte a character, so a binary file can be searched too.
    const files = readdirSync(storage).filter((name) => name.endsWith('.log'));
    expect(files.map((name) => readFileSync(join(storage, name), 'latin1')).join()).toContain('version');
  });
  const browser = Number(readFileSync(join(browserFolder, 'started'), 'utf8'));
  return { program, browser, said, shown };
}

test('when the browser dies, a message says what has become of the text', async () => {
  const { program, browser, said, shown } = await startBuilt();
  process.kill(browser, 'SIGKILL');
  await once(program, 'exit');
  expect(await said).toMatch(/ended unexpectedly\. Your text is saved; .* You can start Tamberlyn again\.$/m);
  // The message box is a process of its own and may finish after the program.
  await eventually(() => expect(readFileSync(shown, 'utf8')).toContain('Your text is saved;'));
});

test.each<[string, (program: number, browser: number) => void]>([
  ['the program is asked to end', (program) => process.kill(program)],
  ['a logout reaches the browser first', (_, browser) => process.kill(browser)],
  [
    'a logout leaves the browser no time to end',
    (program, browser) => {
      // The program hears of the end first, so the sudden loss of its browser is then expected.
      process.kill(program);
      process.kill(browser, 'SIGKILL');
    },
  ],
])('no message is shown when %s', async (_, end) => {
  const { program, browser, said, shown } = await startBuilt();
  end(program.pid!, browser);
  expect(await once(program, 'exit')).toEqual([0, null]);
  expect(await said).not.toContain('Tamberlyn');
  expect(existsSync(shown)).toBe(false);
});
