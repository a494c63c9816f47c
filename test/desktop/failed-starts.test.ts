/*
 * Starts the built program on a folder that was prepared to make it fail, and checks the last line
 * it says and what is left of the data. The shared `start` makes a fresh home, lets the test put
 * files or variables in place, and requires status 1 and a fatal entry in the log. The tests go
 * from unusable databases to browsers that end at once. The one with a damaged database also
 * starts from the rescued copy, to prove that it can be used.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { describe, expect, test } from 'vitest';
import { dataFolder, startProgram } from './desktop';

describe('a failed start gives the reason in one sentence and changes no data', () => {
  const start = async (prepare: (data: string) => Record<string, string> | undefined) => {
    const home = dataFolder();
    const data = join(home, 'tamberlyn_app');
    // Made in advance, because a test puts a marker into `owner` before the program has run.
    mkdirSync(join(data, 'owner'), { recursive: true });
    const variables = { XDG_CONFIG_HOME: home, TAMBERLYN_LOG_DIR: home, TAMBERLYN_WINDOW_VISIBLE: '0' };
    // The variables from `prepare` come last and so win over the others. `prepare` runs before the
    // process is created, so its files are there from the beginning.
    const program = spawn(process.execPath, ['dist/main/main.js'], {
      env: { PATH: process.env.PATH, ...variables, ...prepare(data) },
    });
    // Both waits begin together. Reading the output to its end first could miss the exit.
    const [errorLine, [status]] = await Promise.all([text(program.stderr), once(program, 'exit')]);
    expect(status).toBe(1);
    expect(readFileSync(join(home, 'tamberlyn-main.log'), 'utf8')).toContain('"level":"FATAL"');
    return { said: errorLine.trim().split('\n').at(-1), data };
  };

  test('the file is no database', async () => {
    const letter = 'This is a letter, not a database.';
    const { said: errorLine, data } = await start((folder) => {
      writeFileSync(join(folder, 'app.db'), letter);
      return undefined;
    });
    expect(errorLine).toMatch(/^Tamberlyn could not start\. This file is no database: .*app\.db$/);
    expect(readFileSync(join(data, 'app.db'), 'utf8')).toBe(letter);
    // Without a browser folder, the start must have given up before it set up the browser.
    expect(existsSync(join(data, 'browser'))).toBe(false);
  });

  test('the database was emptied', async () => {
    const { said: errorLine, data } = await start((folder) => {
      writeFileSync(join(folder, 'app.db'), '');
      // The marker `filled` stands beside the empty database as the sign that it once had content.
      writeFileSync(join(folder, 'owner', 'filled'), '');
      return undefined;
    });
    expect(errorLine).toMatch(/^Tamberlyn could not start\. .*app\.db held your novels and is empty now\./);
    expect(statSync(join(data, 'app.db')).size).toBe(0);
  });

  test('the database is damaged; a copy has everything that is still readable', async () => {
    const dataDir = dataFolder();
    const first = await startProgram({ dataDir, scripted: false });
    const titles = Array.from({ length: 200 }, (_, number) => `Series ${number}`);
    for (const title of titles) await first.call('series.create', { title });
    await first.program.end();
    const bytes = readFileSync(join(dataDir, 'app.db'));
    const place = bytes.indexOf('Series 100');
    // Overwrites the whole block of 4096 bytes, SQLite's default page size, that holds the title.
    // If it is found at 10000, 10000 % 4096 is 1808, so the bytes from 8192 up to 12288 are
    // filled.
    bytes.fill(7, place - (place % 4096), place - (place % 4096) + 4096);

    const { said: errorLine, data } = await start((folder) => {
      writeFileSync(join(folder, 'app.db'), bytes);
      return undefined;
    });
    const file = join(data, 'app.db');
    const rescued = join(data, 'rescued.db');
    expect(errorLine).toBe(
      `Tamberlyn could not start. The file that holds your novels is damaged and stays as it is: put your latest copy, or ${rescued} with all that can still be read, in the place of ${file}`,
    );
    expect(readFileSync(file).equals(bytes)).toBe(true);

    // Does what the message advises, then counts the loss: `Series 100` must be missing, but fewer
    // than 50 of the 200 titles may be.
    renameSync(rescued, file);
    const { call } = await startProgram({ dataDir: data, scripted: false });
    const kept = (await call('series.getList', { perPage: 500 })) as { data: { title: string }[] };
    const lostTitles = titles.filter((title) => !kept.data.some((series) => series.title === title));
    expect(lostTitles).toContain('Series 100');
    expect(lostTitles.length).toBeLessThan(50);
  });

  test('the browser ends at once', async () => {
    // This command fails without a word, so the exit status is all that can be reported.
    const { said: errorLine } = await start(() => ({ TAMBERLYN_BROWSER: '/bin/false' }));
    expect(errorLine).toBe(
      'Tamberlyn could not start. The browser that draws the windows ended at once: exit status 1',
    );
  });

  test('the browser’s reason is found in its long output', async () => {
    const { said: errorLine } = await start((folder) => {
      const browser = join(folder, 'browser.sh');
      // The wanted reason is the second of four lines, so taking the first or the last would fail,
      // and its prefix in brackets must go. The quoted `'END'` in the script keeps the shell from
      // replacing `$DISPLAY`.
      const errorLines = [
        '[7:9:1223/150818.466665:ERROR:dbus/bus.cc:405] Failed to connect to the bus: no address',
        '[7:7:1223/150818.479496:ERROR:ui/ozone/platform/x11/ozone_platform_x11.cc:257] Missing X server or $DISPLAY',
        '[7:7:1223/150818.479545:ERROR:ui/aura/env.cc:253] The platform failed to initialize.  Exiting.',
        '[8:8:0100/000000.556719:ERROR:content/zygote/zygote_linux.cc:662] write: Broken pipe (32)',
      ];
      writeFileSync(browser, `#!/bin/sh\ncat >&2 <<'END'\n${errorLines.join('\n')}\nEND\nexit 1\n`, {
        mode: 0o755,
      });
      return { TAMBERLYN_BROWSER: browser };
    });
    expect(errorLine).toMatch(/ended at once: Missing X server or \$DISPLAY$/);
  });
});
