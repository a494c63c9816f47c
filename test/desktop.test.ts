/*
 * Checks how the program behaves around its pages: closing, crashing, reaching outside, owning the
 * data folder and failing to start. Most tests run the program inside the test process; where it
 * must be killed, or its exit status and output matter, a separate Node process is spawned, in
 * most cases from the built `dist/main/main.js`, which has to exist beforehand. Helpers put the
 * release of what they make into one list that is worked off backwards after each test, so a
 * program has stopped before its folder is removed. A test about what survives starts a second
 * program on the same folder.
 */
import { spawn } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import Sqlite from 'better-sqlite3';
import type { Page } from 'puppeteer-core';
import { build } from 'vite';
import { afterEach, describe, expect, test, vi } from 'vitest';
import type { Desktop } from '#host';
import { novels } from '#shared/channels/index';
import { startProgram as startItself } from '../src/main/app/start-program';
import { flushLog } from '../src/main/storage/logging';
import { startProgram as start } from './support/program';
import { eventually } from './support/waiting';

const pageFolder = join(import.meta.dirname, 'support/plain-page');

const endings: (() => unknown)[] = [];
afterEach(async () => {
  // Emptying the list first means that an ending which throws is not run again after the next
  // test. The order is reversed because a program is usually started after its folder was made and
  // must let go of it first.
  for (const end of endings.splice(0).reverse()) await end();
});

async function startProgram(options: Parameters<typeof start>[0] = {}) {
  // The options come last, so a caller that passes `pageFolder: undefined` switches the plain page
  // off again.
  const running = await start({ pageFolder, ...options });
  // Many tests end the program themselves, so this also gets called for a program that has already
  // ended.
  endings.push(running.stop);
  return running;
}

/** A folder that outlives one run of the program. */
function dataFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-data-'));
  endings.push(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Closes a window as its own button does. */
const pressClose = (page: Page) => page.close({ runBeforeUnload: true });

const textOf = (page: Page) => page.$eval('textarea', (element) => element.value);

/** Lets a program of its own write into the folder, kills it, and tells what its page was told is saved. */
async function writeUntilKilled(dataDir: string): Promise<string[]> {
  const outDir = 'dist/test';
  endings.push(() => rmSync(outDir, { recursive: true, force: true }));
  const ssr = 'test/support/writing-program.ts';
  // Plain Node is to run the result, so the TypeScript is bundled first, without the project's own
  // Vite configuration.
  await build({ configFile: false, logLevel: 'warn', build: { ssr, outDir, target: 'node20' } });

  const program = spawn(process.execPath, [`${outDir}/writing-program.js`, dataDir]);
  const saved: string[] = [];
  // The loop ends when the output closes, not at the kill, so titles already in the pipe are still
  // collected and more than fifty may come back. A program that ends early yields fewer.
  for await (const line of createInterface(program.stdout)) {
    // A line such as "saved: Dawn" gives "Dawn"; any other line gives no match, and the empty
    // array leaves the title undefined.
    const [, title] = /^saved: (.*)$/.exec(line) ?? [];
    if (title) saved.push(title);
    if (saved.length === 50) program.kill('SIGKILL');
  }
  return saved;
}

describe('closing the window', () => {
  test('waits until the page has saved: the text is there after the next start', async () => {
    const dataDir = dataFolder();
    const first = await startProgram({ dataDir });
    await first.page.type('textarea', 'It was a dark night.');
    await pressClose(first.page);
    await first.program.ended;

    const second = await startProgram({ dataDir });
    // The page may fill its field only after it has loaded, so the text is polled for instead of
    // read once.
    await expect.poll(() => textOf(second.page)).toBe('It was a dark night.');
  });

  test('is refused while the page cannot save, and asked for again the next time', async () => {
    const { page, program } = await startProgram();
    await page.type('textarea', 'unsavable');
    await pressClose(page);
    await page.waitForFunction(() => document.title === 'Not saved');
    expect(program.desktop.windows).toHaveLength(1);

    // More text makes the content savable again. The second press must then be asked about anew
    // and not be decided by the earlier refusal.
    await page.type('textarea', ' no longer');
    await pressClose(page);
    await program.ended;
  });

  // The first way to break down blocks the page's script thread: `find` visits a billion empty
  // slots, and the time is never 0. The second makes Chromium end the page's process.
  test.each([
    ['hangs', (page: Page) => page.evaluate(() => new Array(1e9).find(() => Date.now() === 0))],
    ['dies while it saves', (page: Page) => page.goto('chrome://crash')],
  ])('is not held by a page that %s, and keeps what was typed there', async (_, breakDown) => {
    const dataDir = dataFolder();
    const { page, program, call } = await startProgram({ dataDir, scripted: false });
    const { data } = (await call('series.getList')) as { data: { id: string }[] };
    const unsent = { channel: 'series:update', payload: { id: data[0]!.id, data: { title: 'Typed last' } } };
    // Hands the program a change that has not been carried out yet. The page is about to break and
    // can no longer send it, so finding the title after the second start shows that the program
    // did it without the page.
    await call('unsentRequests.keep', { key: 'title', ...unsent });
    await page.type('textarea', 'silent');
    program.quit();
    // Comes after `quit`, so the page fails while the program is already closing. It is not
    // awaited, because a page that hangs or dies may never answer, and the error this causes is
    // expected.
    breakDown(page).catch(() => {});
    await program.ended;

    const second = await startProgram({ dataDir, scripted: false });
    expect(await second.call('series.getList')).toMatchObject({ data: [{ title: 'Typed last' }] });
  });

  test('is not held by a page that crashed', async () => {
    const { page, program } = await startProgram();
    // The listener is set before the crash is caused, as the event could otherwise pass unheard.
    const crashed = new Promise((resolve) => program.windows.main!.onCrashed(resolve));
    page.goto('chrome://crash').catch(() => {});
    await crashed;
    program.quit();
    await program.ended;
  });
});

test('a page whose process has died is opened again, and is waited for again when the program closes', async () => {
  const { page, program, call } = await startProgram();
  const main = program.windows.main!;
  const crashed = new Promise((resolve) => main.onCrashed(resolve));
  page.goto('chrome://crash').catch(() => {});
  await crashed;
  // Responsive again means that a new process has taken over; the same puppeteer page is then used
  // further.
  await eventually(() => expect(main.isResponsive).toBe(true));
  await page.waitForSelector('textarea');
  await call('novels.getList');
});

test('a page that dies over and over gives way to one that says so, and leads back to it', async () => {
  // This test needs the program's own page with its routes, not the plain one that the helper puts
  // in by default.
  const { page, program, go } = await startProgram({ pageFolder: undefined });
  const main = program.windows.main!;
  await go('/chats');
  for (let death = 1; death <= 4; death += 1) {
    // A promise settles only once, so each round needs a new one, made before that round's crash.
    const crashed = new Promise((resolve) => main.onCrashed(resolve));
    page.goto('chrome://crash').catch(() => {});
    await crashed;
    await eventually(() => expect(main.isResponsive).toBe(true));
    await page.waitForSelector('#main-content');
  }
  await page.waitForSelector('[role=alert] h1::-p-text(has stopped several times)');
  await page.locator('[role=alert] [role=link]').click();
  // The link has to lead back to the place where the page kept dying, not to some start page.
  await page.waitForFunction(() => location.hash === '#/chats');
});

describe('a page', () => {
  test('reaches no other origin, whatever its own rules allow', async () => {
    // Counts whatever arrives by HTTP, WebSocket or UDP. The page's own view is not enough: a
    // request may be reported as failed and still have been sent.
    let visits = 0;
    const server = createServer((_, response) => {
      visits += 1;
      // The header allows every origin to read the answer, so a refused fetch cannot be put down
      // to the ordinary cross-origin rule.
      response.setHeader('Access-Control-Allow-Origin', '*').end('hello');
    }).on('upgrade', (_, socket) => {
      // Node reports a WebSocket handshake as an upgrade and not as a request, so it has to be
      // counted separately.
      visits += 1;
      socket.destroy();
    });
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
    endings.push(() => server.close());
    const elsewhere = `127.0.0.1:${(server.address() as AddressInfo).port}`;

    const socket = createSocket('udp4').on('message', () => {
      visits += 1;
    });
    await new Promise<void>((done) => socket.bind(0, '127.0.0.1', done));
    endings.push(() => socket.close());

    const { page } = await startProgram();
    // Takes the page's own content policy out of the way, so that only the program's barrier is
    // measured. It takes effect with the next load, hence the reload.
    await page.setBypassCSP(true);
    await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
    const outcomes = await page.evaluate(async (host) => {
      const outcome = (ask: (done: (word: string) => void) => void) => new Promise<string>(ask);
      return Promise.all([
        fetch(`http://${host}/`).then(
          () => 'answered',
          () => 'refused',
        ),
        outcome((done) => {
          const image = new Image();
          image.onload = () => done('answered');
          image.onerror = () => done('refused');
          image.src = `http://${host}/image.png`;
        }),
        outcome((done) => {
          const socket = new WebSocket(`ws://${host}/`);
          socket.onopen = () => done('answered');
          socket.onerror = () => done('refused');
        }),
      ]);
    }, elsewhere);
    expect(outcomes).toEqual(['refused', 'refused', 'refused']);
    // WebRTC sends UDP packets that do not pass through ordinary web requests. The local socket is
    // named as STUN server, so gathering candidates would make the browser write to it.
    await page.evaluate(async (port) => {
      const peer = new RTCPeerConnection({ iceServers: [{ urls: `stun:127.0.0.1:${port}` }] });
      // Without a channel or media the offer would have nothing to connect, and no candidates
      // would be gathered.
      peer.createDataChannel('door');
      const isOver = new Promise((resolve) => {
        // A null candidate marks the end of the gathering; by then a packet to the socket would
        // have been sent.
        peer.onicecandidate = ({ candidate }) => candidate ?? resolve(true);
      });
      await peer.setLocalDescription(await peer.createOffer());
      await isOver;
    }, socket.address().port);
    expect(visits).toBe(0);
  });

  test('stays when a link leads out of the program', async () => {
    const { page, program } = await startProgram();
    await page.type('textarea', 'Not saved yet.');
    await page.evaluate(() => {
      const link = document.body.appendChild(document.createElement('a'));
      link.href = 'https://example.org/';
      link.click();
    });
    // The sign that the page stayed is that closing still runs to its end while there is text to
    // save.
    await pressClose(page);
    await program.ended;
  });

  test('has a bridge, but a frame or a window that the program did not open has none', async () => {
    const { program, browser } = await startProgram();
    // A window that is closed while somebody looks into it can hold up the page that opened it.
    await browser.disconnect();
    const { connection, windows } = program.desktop;
    // Never called here: its source text is sent to the page and run there. It may therefore use
    // only what the page itself has, and no variable of this file.
    const reach = async () => {
      const names = ['appInfo', 'tamberlynLine', 'require', 'process'];
      const known = (scope: Window) => names.filter((name) => name in scope);
      const frames = ['about:blank', '/', '/?layer=1'].map((address) => {
        const frame = document.body.appendChild(document.createElement('iframe'));
        // The listener is added before the address is set, so that the load of that address cannot
        // be missed.
        const loaded = new Promise((done) => frame.addEventListener('load', done));
        frame.src = address;
        return { frame, loaded };
      });
      await Promise.all(frames.map(({ loaded }) => loaded));
      const reached = frames.map(({ frame }) => {
        try {
          return known(frame.contentWindow!);
        } catch {
          return []; // The browser's own error page, out of reach.
        }
      });
      const opened = window.open('/', '_blank', 'popup');
      // A blocked window would give null here, so the empty list expected below proves that a
      // window did open and that none of the names exist in it.
      return { own: known(window), frames: reached, opened: opened && known(opened) };
    };
    const page = await connection.attach(windows[0]!.id);
    // The program's own connection is used because puppeteer's was cut above. The call counts as a
    // user's gesture, without which the browser would block `window.open`.
    const { result } = await page.send('Runtime.evaluate', {
      expression: `(${reach})()`,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    expect(result.value).toEqual({ own: ['appInfo'], frames: [[], [], []], opened: [] });
    // The window opened by the page must not remain: in the end the program's own window is the
    // only page.
    await eventually(async () => {
      const { targetInfos } = await connection.browser.send('Target.getTargets');
      expect(targetInfos.filter(({ type }) => type === 'page')).toHaveLength(1);
    });
  });

  test('hears why a request failed, and nothing more', async () => {
    const { call, program } = await startProgram();
    program.router.answer(novels.getOne, () => {
      throw Object.assign(new TypeError('No such novel.'), { secret: 'key' });
    });
    await expect(call('novels.getOne', 'a')).rejects.toThrow(
      "Error invoking remote method 'novels:getOne': TypeError: No such novel.",
    );
    // Each database code must become a sentence for the writer. The patterns are tied to the end
    // of the message, so the original words cannot follow, and for the damaged file no path can
    // either.
    for (const [code, told] of [
      ['SQLITE_CORRUPT', /The file that holds your novels is damaged\.[^/]*$/],
      ['SQLITE_FULL', /Error: There is no room left on the disk that holds your novels\.$/],
      ['SQLITE_BUSY', /Error: Another program holds the file of your novels.* Close it and try again\.$/],
    ] as const) {
      program.router.answer(novels.getOne, () => {
        throw Object.assign(new Error('in the words of the database'), { code });
      });
      await expect(call('novels.getOne', 'a')).rejects.toThrow(told);
    }
    // A string given to `toThrow` need only be contained in the message, so this checks the
    // refusal and its form, not the reason.
    await expect(call('e2e.resetDb')).rejects.toThrow("Error invoking remote method 'e2e:reset-db': Error: ");
  });
});

describe('the data folder', () => {
  test('has one owner, whose window comes forward when somebody else starts', async () => {
    const dataDir = dataFolder();
    const first = await startProgram({ dataDir });
    const comeForward = vi.spyOn(first.program.windows, 'focusMainWindow');
    // Calls the imported helper directly, since a start that is refused leaves no program to be
    // stopped later.
    await expect(start({ dataDir, pageFolder })).rejects.toThrow('owner');
    await eventually(() => expect(comeForward).toHaveBeenCalled());
    await first.stop();
    await startProgram({ dataDir });
  });

  test('passes from a program that is closing to one that starts meanwhile', async () => {
    const dataDir = dataFolder();
    const first = await startProgram({ dataDir });
    first.program.quit();
    // Without this wait the second start might meet an owner that is not closing yet, and be
    // turned away as in the test before.
    await eventually(() => expect(first.program.isQuitting).toBe(true));
    await startProgram({ dataDir });
  });

  test('keeps everything that a page was told is saved, when the program is killed while it writes', async () => {
    const dataDir = dataFolder();
    const saved = await writeUntilKilled(dataDir);
    // Guards the check below: `arrayContaining` accepts any list when it is given an empty one, so
    // a writer that saved nothing would pass unnoticed.
    expect(saved.length).toBeGreaterThan(20);

    const { call } = await startProgram({ dataDir, scripted: false });
    const kept = (await call('series.getList', { perPage: 500 })) as { data: { title: string }[] };
    // More titles than those reported are allowed, as the kill may fall between a write and the
    // message about it.
    expect(kept.data.map(({ title }) => title)).toEqual(expect.arrayContaining(saved));
  });

  test('holds what the writer puts back after a kill, and nothing of what came later', async () => {
    const dataDir = dataFolder();
    const first = await startProgram({ dataDir, scripted: false });
    await first.call('series.create', { title: 'Before' });
    await first.program.end();
    const copy = readFileSync(join(dataDir, 'app.db'));
    await writeUntilKilled(dataDir);
    // Only the main file is put back. The killed program may have left its write-ahead log beside
    // it, and those later changes must not be applied to the older copy.
    writeFileSync(join(dataDir, 'app.db'), copy);

    const { call, program } = await startProgram({ dataDir, scripted: false });
    const kept = (await call('series.getList', { perPage: 500 })) as { data: { title: string }[] };
    expect(kept.data.map(({ title }) => title)).toEqual(['Before', 'My New Series']);
    await program.end();
    const database = new Sqlite(join(dataDir, 'app.db'));
    expect(database.pragma('integrity_check', { simple: true })).toBe('ok');
    database.close();
  });

  test('is free for the next start, whatever name the machine had when the last one was killed', async () => {
    const dataDir = dataFolder();
    const [browser, socket] = [join(dataDir, 'browser'), join(dataDir, 'socket')];
    for (const folder of [browser, socket]) mkdirSync(folder);
    // Chromium's lock is a link whose target names the machine and the process, here
    // "another-machine" and 1. Chromium will not take over a profile that seems to be in use on
    // another machine, so a lock left by a kill would bar the start once the machine has been
    // renamed.
    symlinkSync('another-machine-1', join(browser, 'SingletonLock'));
    symlinkSync(join(socket, 'SingletonSocket'), join(browser, 'SingletonSocket'));
    writeFileSync(join(socket, 'SingletonSocket'), '');
    const { call } = await startProgram({ dataDir });
    await call('novels.getList');
    // The socket's folder lies outside the browser's and is known only through the link, yet it
    // has to be cleared away as well.
    expect(existsSync(socket)).toBe(false);
  });

  test('may bear any name, whatever the locale', async () => {
    // The folder does not exist yet, and its name has a letter outside ASCII, which the plain C
    // locale set below does not cover.
    const dataDir = join(dataFolder(), 'José');
    const env = { LC_ALL: 'C', LANG: undefined, LANGUAGE: undefined };
    const { page } = await startProgram({ dataDir, env });
    // A browser that cannot read the name of its folder never answers.
    await page.evaluate(
      () =>
        new Promise((resolve, reject) => {
          // IndexedDB keeps its data in the browser's folder, so opening a database shows whether
          // the browser can really use that folder.
          const opening = indexedDB.open('any');
          opening.onsuccess = resolve;
          opening.onerror = reject;
        }),
    );
  });

  test("is nobody else's to read", async () => {
    const dataDir = dataFolder();
    const { logFile } = await startProgram({ dataDir, scripted: false });
    // Writes out what the log still holds back, so that its file is there to be looked at.
    flushLog();
    // The log and shared memory files of SQLite exist while the database is open, so the program
    // is still running here. The mask drops the file type, turning a mode of 100600 into "600",
    // and the name in each pair tells which file failed.
    for (const file of [
      ...['app.db', 'app.db-wal', 'app.db-shm'].map((name) => join(dataDir, name)),
      logFile,
    ])
      expect([file, (statSync(file).mode & 0o777).toString(8)]).toEqual([file, '600']);
  });
});

describe('while the first window opens', () => {
  // Wraps the opening of windows so that `interrupt` runs just before the first one. It is not
  // awaited: the window goes on opening while the interruption takes effect, which is the overlap
  // these tests are about.
  const startAnd = (interrupt: (desktop: Desktop) => unknown) => {
    const folder = dataFolder();
    const variables = { E2E: '1', TAMBERLYN_WINDOW_VISIBLE: '0', TAMBERLYN_LOG_DIR: folder };
    for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
    endings.push(() => vi.unstubAllEnvs());
    const watch = async (desktop: Desktop) => {
      // The original is bound because it is called below without its object and would otherwise
      // lose `this`.
      const open = desktop.openWindow.bind(desktop);
      desktop.openWindow = (options) => {
        interrupt(desktop);
        return open(options);
      };
    };
    return startItself({ dataFolder: folder, pageFolder, quitOn: ['SIGUSR2'], watch });
  };

  test('a program that is told to end does so as at any other time', async () => {
    // Emitting the event only calls the listeners. A real signal would go to the process that runs
    // the tests and could end it if nobody listened.
    const program = await startAnd(() => process.emit('SIGUSR2'));
    await program!.ended;
  });

  test('a writer who closes it ends the program, and hears of no fault', async () => {
    // The browser may be gone before it can answer the command, so a failed reply is expected and
    // ignored.
    const program = await startAnd(({ connection }) =>
      connection.browser.send('Browser.close').catch(() => {}),
    );
    await program!.ended;
  });

  test('a program that ends hears every signal until its browser has gone', async () => {
    const program = await startAnd(() => {});
    let isHeard = false;
    program!.desktop.onEnded(() => {
      // Looked at in the moment the browser has ended. Had the listener been removed earlier, a
      // second signal would fall back to the system's default and end the process in the middle of
      // closing.
      isHeard = process.listenerCount('SIGUSR2') > 0;
    });
    process.emit('SIGUSR2');
    await program!.ended;
    expect(isHeard).toBe(true);
    expect(process.listenerCount('SIGUSR2')).toBe(0);
  });

  test('a program goes on when nobody listens to it any more, and loses no word about that', async () => {
    const home = dataFolder();
    const variables = { XDG_CONFIG_HOME: home, TAMBERLYN_LOG_DIR: home, TAMBERLYN_WINDOW_VISIBLE: '0' };
    const program = spawn(process.execPath, ['dist/main/main.js'], {
      env: { PATH: process.env.PATH, ...variables },
    });
    // The first output shows that the program is running; only then are the pipes closed, so that
    // whatever it writes next fails with EPIPE.
    await once(program.stdout, 'data');
    program.stdout.destroy();
    program.stderr.destroy();
    // This file appears only if the program carries on working after its output was cut off.
    await eventually(() => expect(existsSync(join(home, 'tamberlyn_app/owner/filled'))).toBe(true));
    program.kill();
    // Exit code 0 and no signal mean that the program handled the request to end and left by
    // itself. Had the signal ended it, this would be null and "SIGTERM".
    expect(await once(program, 'exit')).toEqual([0, null]);
    expect(readFileSync(join(home, 'tamberlyn-main.log'), 'utf8')).not.toContain('EPIPE');
  });

  test('a browser that breaks down is told as such', async () => {
    const crash = ({ connection }: Desktop) => connection.browser.send('Browser.crash').catch(() => {});
    await expect(startAnd(crash)).rejects.toThrow(/^The browser that draws the windows has ended\./);
  });
});

describe('a start that fails says why in one sentence, leaves what it found and ends', () => {
  // Runs the built program on a prepared folder and expects it to fail. `prepare` is called while
  // the environment is put together, so its files are in place before the process exists, and the
  // variables it returns override the others.
  const start = async (prepare: (data: string) => Record<string, string> | undefined) => {
    const home = dataFolder();
    const data = join(home, 'tamberlyn_app');
    mkdirSync(join(data, 'owner'), { recursive: true });
    const variables = { XDG_CONFIG_HOME: home, TAMBERLYN_LOG_DIR: home, TAMBERLYN_WINDOW_VISIBLE: '0' };
    const program = spawn(process.execPath, ['dist/main/main.js'], {
      env: { PATH: process.env.PATH, ...variables, ...prepare(data) },
    });
    // Both are awaited together: waiting for the output first could let the exit pass before
    // anybody listens for it.
    const [said, [status]] = await Promise.all([text(program.stderr), once(program, 'exit')]);
    expect(status).toBe(1);
    expect(readFileSync(join(home, 'tamberlyn-main.log'), 'utf8')).toContain('"level":"FATAL"');
    // Only the last line counts, as other output may come before it: "a", "b" and a final line
    // break give "b".
    return { said: said.trim().split('\n').at(-1), data };
  };

  test('a file that is no database', async () => {
    const letter = 'This is a letter, not a database.';
    const { said, data } = await start((folder) => {
      writeFileSync(join(folder, 'app.db'), letter);
      return undefined;
    });
    expect(said).toMatch(/^Tamberlyn could not start\. This file is no database: .*app\.db$/);
    expect(readFileSync(join(data, 'app.db'), 'utf8')).toBe(letter);
    // No browser folder means that the database was examined before any browser was started.
    expect(existsSync(join(data, 'browser'))).toBe(false);
  });

  test('a database that is empty where there were novels', async () => {
    const { said, data } = await start((folder) => {
      writeFileSync(join(folder, 'app.db'), '');
      // This marker tells of earlier content. With it, an empty database is a loss to be reported
      // and not the normal state of a first start.
      writeFileSync(join(folder, 'owner', 'filled'), '');
      return undefined;
    });
    expect(said).toMatch(/^Tamberlyn could not start\. .*app\.db held your novels and is empty now\./);
    expect(statSync(join(data, 'app.db')).size).toBe(0);
  });

  test('a damaged database, with all that could be read of it beside', async () => {
    const dataDir = dataFolder();
    const first = await startProgram({ dataDir, scripted: false });
    const titles = Array.from({ length: 200 }, (_, number) => `Series ${number}`);
    for (const title of titles) await first.call('series.create', { title });
    await first.program.end();
    const bytes = readFileSync(join(dataDir, 'app.db'));
    // The damage covers the whole 4096-byte block around the title. Were it found at 10000, the
    // remainder would be 1808, and bytes 8192 up to 12288 would be overwritten.
    const place = bytes.indexOf('Series 100');
    bytes.fill(7, place - (place % 4096), place - (place % 4096) + 4096);

    const { said, data } = await start((folder) => {
      writeFileSync(join(folder, 'app.db'), bytes);
      return undefined;
    });
    const file = join(data, 'app.db');
    const rescued = join(data, 'rescued.db');
    expect(said).toBe(
      `Tamberlyn could not start. The file that holds your novels is damaged and stays as it is: put your latest copy, or ${rescued} with all that can still be read, in the place of ${file}`,
    );
    // The program may read the damaged file but not change a single byte of it, since it may be
    // all the writer has.
    expect(readFileSync(file).equals(bytes)).toBe(true);

    // Does what the message advises, and so checks that the rescued file really works as a
    // database.
    renameSync(rescued, file);
    const { call } = await startProgram({ dataDir: data, scripted: false });
    const kept = (await call('series.getList', { perPage: 500 })) as { data: { title: string }[] };
    // The title in the overwritten block has to be missing, which proves that the damage struck
    // real data, while fewer than 50 of the 200 may be lost with it.
    const lost = titles.filter((title) => !kept.data.some((series) => series.title === title));
    expect(lost).toContain('Series 100');
    expect(lost.length).toBeLessThan(50);
  });

  test('a browser that ends at once', async () => {
    // This command ends with status 1 and prints nothing, so the message has only the status to
    // offer.
    const { said } = await start(() => ({ TAMBERLYN_BROWSER: '/bin/false' }));
    expect(said).toBe(
      'Tamberlyn could not start. The browser that draws the windows ended at once: exit status 1',
    );
  });

  test('a browser that says why in the middle of a long output', async () => {
    const { said } = await start((folder) => {
      const browser = join(folder, 'browser.sh');
      const words = [
        '[7:9:1223/150818.466665:ERROR:dbus/bus.cc:405] Failed to connect to the bus: no address',
        '[7:7:1223/150818.479496:ERROR:ui/ozone/platform/x11/ozone_platform_x11.cc:257] Missing X server or $DISPLAY',
        '[7:7:1223/150818.479545:ERROR:ui/aura/env.cc:253] The platform failed to initialize.  Exiting.',
        '[8:8:0100/000000.556719:ERROR:content/zygote/zygote_linux.cc:662] write: Broken pipe (32)',
      ];
      // The quoted END keeps the shell from replacing `$DISPLAY` in the text, and the mode makes
      // the script executable.
      writeFileSync(browser, `#!/bin/sh\ncat >&2 <<'END'\n${words.join('\n')}\nEND\nexit 1\n`, {
        mode: 0o755,
      });
      return { TAMBERLYN_BROWSER: browser };
    });
    // Of the four lines the second holds the cause. It has to be picked out from between the
    // others and shown without its bracketed prefix.
    expect(said).toMatch(/ended at once: Missing X server or \$DISPLAY$/);
  });
});
