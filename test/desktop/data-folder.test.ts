/*
 * Checks who may use a data folder, what survives in it after a kill, and how the program ends
 * when it is interrupted early. The first group starts programs one after another on the same
 * folder and compares what the next one finds with what the earlier one confirmed. The second
 * group mostly runs the program inside the test process and interrupts it just before its window
 * opens. One test there spawns the built program instead, because it has to close the pipes of its
 * output.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { Desktop } from '#host';
import { startProgram as startItself } from '../../src/main/app/start-program';
import { flushLog } from '../../src/main/storage/logging';
import { startProgram as start } from '../support/program';
import { startToKill } from '../support/start-to-kill';
import { eventually } from '../support/waiting';
import { dataFolder, pageFolder, startProgram } from './desktop';

/** Writes into the folder until the program is killed. Returns the titles that it has confirmed as saved. */
async function writeUntilKilled(dataDir: string): Promise<string[]> {
  const { call, kill } = await startToKill(dataDir, pageFolder);
  const saved: string[] = [];
  const write = async () => {
    for (let number = 1; ; number += 1) {
      const title = `Series ${number}`;
      await call('series.create', { title });
      // A title is added after its call was answered, so the list has no save that was still under
      // way at the kill.
      saved.push(title);
    }
  };
  // The loop has no end of its own. The first call that fails after the kill breaks it off, and
  // the `catch` turns that into a normal end.
  const ended = write().catch(() => {});
  await eventually(() => expect(saved.length).toBeGreaterThan(20));
  await kill();
  await ended;
  return saved;
}

describe('the data folder', () => {
  test('is used by only one program, whose window comes to the front at a second start', async () => {
    const dataDir = dataFolder();
    const first = await startProgram({ dataDir });
    const comeForward = vi.spyOn(first.program.windows, 'focusMainWindow');
    await expect(start({ dataDir, pageFolder })).rejects.toThrow('owner');
    await eventually(() => expect(comeForward).toHaveBeenCalled());
    await first.stop();
    await startProgram({ dataDir });
  });

  test('is taken over by a program that starts while the old one closes', async () => {
    const dataDir = dataFolder();
    const first = await startProgram({ dataDir });
    first.program.quit();
    // Waits until the old program is quitting, but not until it has ended, so that the next start
    // meets it while it closes.
    await eventually(() => expect(first.program.isQuitting).toBe(true));
    await startProgram({ dataDir });
  });

  test('loses no confirmed save when the program is killed', async () => {
    const dataDir = dataFolder();
    const saved = await writeUntilKilled(dataDir);

    const { call } = await startProgram({ dataDir, scripted: false });
    const kept = (await call('series.getList', { perPage: 500 })) as { data: { title: string }[] };
    // Looks for the confirmed titles among others, since the folder may also hold a series that
    // was stored but not yet confirmed when the kill came.
    expect(kept.data.map(({ title }) => title)).toEqual(expect.arrayContaining(saved));
  });

  test('can be restored from a backup after a kill, without later changes', async () => {
    const dataDir = dataFolder();
    const first = await startProgram({ dataDir, scripted: false });
    await first.call('series.create', { title: 'Before' });
    await first.program.end();
    // The copy is taken after an orderly end. Later only `app.db` is put back, beside whatever the
    // killed program left, such as a write-ahead log. The exact list of two titles fails if
    // changes from there get into the restored file.
    const copy = readFileSync(join(dataDir, 'app.db'));
    await writeUntilKilled(dataDir);
    writeFileSync(join(dataDir, 'app.db'), copy);

    const { call, program } = await startProgram({ dataDir, scripted: false });
    const kept = (await call('series.getList', { perPage: 500 })) as { data: { title: string }[] };
    expect(kept.data.map(({ title }) => title)).toEqual(['Before', 'My New Series']);
    await program.end();
    const database = new Sqlite(join(dataDir, 'app.db'));
    expect(database.pragma('integrity_check', { simple: true })).toBe('ok');
    database.close();
  });

  test('can be used after a kill, even if the machine was renamed since', async () => {
    const dataDir = dataFolder();
    const [browser, socket] = [join(dataDir, 'browser'), join(dataDir, 'socket')];
    for (const folder of [browser, socket]) mkdirSync(folder);
    // Chromium notes the owner of a profile in this link, as machine name and process number. A
    // foreign name looks like a browser on another machine that still uses the profile.
    symlinkSync('another-machine-1', join(browser, 'SingletonLock'));
    symlinkSync(join(socket, 'SingletonSocket'), join(browser, 'SingletonSocket'));
    writeFileSync(join(socket, 'SingletonSocket'), '');
    const { call } = await startProgram({ dataDir });
    await call('novels.getList');
    expect(existsSync(socket)).toBe(false);
  });

  test('may have a name with accents under any locale', async () => {
    const dataDir = join(dataFolder(), 'José');
    const env = { LC_ALL: 'C', LANG: undefined, LANGUAGE: undefined };
    const { page } = await startProgram({ dataDir, env });
    // A browser that cannot find its folder never answers this.
    await page.evaluate(
      () =>
        new Promise((resolve, reject) => {
          const opening = indexedDB.open('any');
          opening.onsuccess = resolve;
          opening.onerror = reject;
        }),
    );
  });

  test('cannot be read by other users', async () => {
    const dataDir = dataFolder();
    const { logFile } = await startProgram({ dataDir, scripted: false });
    flushLog();
    for (const file of [
      ...['app.db', 'app.db-wal', 'app.db-shm'].map((name) => join(dataDir, name)),
      logFile,
    ])
      expect([file, (statSync(file).mode & 0o777).toString(8)]).toEqual([file, '600']);
  });
});

describe('while the first window opens', () => {
  // Starts the program in this process and calls `interrupt` just before the window opens. The
  // result is not awaited, so the opening goes on while the interruption takes effect.
  const startAnd = (interrupt: (desktop: Desktop) => unknown) => {
    const folder = dataFolder();
    const variables = { E2E: '1', TAMBERLYN_WINDOW_VISIBLE: '0', TAMBERLYN_LOG_DIR: folder };
    for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
    onTestFinished(() => void vi.unstubAllEnvs());
    const watch = async (desktop: Desktop) => {
      // Bound to its object, because the replacement below calls it as a plain function.
      const open = desktop.openWindow.bind(desktop);
      desktop.openWindow = (options) => {
        interrupt(desktop);
        return open(options);
      };
    };
    return startItself({ dataFolder: folder, pageFolder, quitOn: ['SIGUSR2'], watch });
  };

  test('a signal ends the program', async () => {
    const program = await startAnd(() => process.emit('SIGUSR2'));
    await program!.ended;
  });

  test('closing the window ends the program without an error', async () => {
    // The browser may be gone before it answers, so a failed answer is ignored.
    const program = await startAnd(({ connection }) =>
      connection.browser.send('Browser.close').catch(() => {}),
    );
    await program!.ended;
  });

  test('further signals do not interrupt the end of the program', async () => {
    const program = await startAnd(() => {});
    // Stays false if the callback is not called, so the test also fails then. A listener must
    // still be there at that moment, since a signal without one would end the process by default.
    let isHeard = false;
    program!.desktop.onEnded(() => {
      isHeard = process.listenerCount('SIGUSR2') > 0;
    });
    // Calls the listeners without sending a real signal, so the test process itself is not at
    // risk.
    process.emit('SIGUSR2');
    await program!.ended;
    expect(isHeard).toBe(true);
    expect(process.listenerCount('SIGUSR2')).toBe(0);
  });

  test('a program whose output is closed continues, and does not log that', async () => {
    const home = dataFolder();
    const variables = { XDG_CONFIG_HOME: home, TAMBERLYN_LOG_DIR: home, TAMBERLYN_WINDOW_VISIBLE: '0' };
    const program = spawn(process.execPath, ['dist/main/main.js'], {
      env: { PATH: process.env.PATH, ...variables },
    });
    // Waits for the first output, then closes the reading ends, so that later writes of the
    // program fail with EPIPE.
    await once(program.stdout, 'data');
    program.stdout.destroy();
    program.stderr.destroy();
    await eventually(() => expect(existsSync(join(home, 'tamberlyn_app/owner/filled'))).toBe(true));
    program.kill();
    // Status 0 and no signal mean that the program handled the request to end and was not simply
    // struck down by it.
    expect(await once(program, 'exit')).toEqual([0, null]);
    expect(readFileSync(join(home, 'tamberlyn-main.log'), 'utf8')).not.toContain('EPIPE');
  });

  test('a crash of the browser is reported as the reason', async () => {
    const crash = ({ connection }: Desktop) => connection.browser.send('Browser.crash').catch(() => {});
    await expect(startAnd(crash)).rejects.toThrow(/^The browser that draws the windows has ended\./);
  });
});
