/*
 * Checks the limits around a page: what it can reach on the network, what its frames and popups
 * can reach in the program, and what it learns of errors. The network test counts arrivals at
 * local servers, so it does not depend on the page's own report alone. The test of the bridge
 * sends a function as source text over the browser's connection. The test of errors replaces the
 * answer to one channel and reads the rejection that comes back.
 */
import { createSocket } from 'node:dgram';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { describe, expect, onTestFinished, test } from 'vitest';
import { novels } from '#shared/channels/index';
import { eventually } from '../support/waiting';
import { pressClose, startProgram } from './desktop';

describe('a page', () => {
  test('cannot reach other origins, even without its security policy', async () => {
    let visits = 0;
    const server = createServer((_, response) => {
      visits += 1;
      // Lets any origin read the answer, so a refusal cannot come from the browser's rules for
      // sharing between origins.
      response.setHeader('Access-Control-Allow-Origin', '*').end('hello');
    }).on('upgrade', (_, socket) => {
      visits += 1;
      socket.destroy();
    });
    // Port 0 lets the system choose a free port, which is read from the server afterwards.
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
    onTestFinished(() => void server.close());
    const otherAddress = `127.0.0.1:${(server.address() as AddressInfo).port}`;

    const socket = createSocket('udp4').on('message', () => {
      visits += 1;
    });
    await new Promise<void>((done) => socket.bind(0, '127.0.0.1', done));
    onTestFinished(() => void socket.close());

    const { page } = await startProgram();
    await page.setBypassCSP(true);
    // The bypass applies to pages loaded after it is set, hence the reload. The wait is set up
    // first, so that a quick navigation is not missed.
    await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
    // The function runs inside the page and sees no variables of the test, so the address is
    // passed in.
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
    }, otherAddress);
    expect(outcomes).toEqual(['refused', 'refused', 'refused']);
    await page.evaluate(async (port) => {
      // WebRTC sends its STUN queries over UDP, past the HTTP server, so a socket of its own
      // listens for them.
      const peer = new RTCPeerConnection({ iceServers: [{ urls: `stun:127.0.0.1:${port}` }] });
      // Without a channel or media the offer would have nothing to connect, and no candidates
      // would be gathered.
      peer.createDataChannel('door');
      const isOver = new Promise((resolve) => {
        // A candidate of null marks the end of the gathering, so `resolve` runs just then. Until
        // that point a query could still be sent.
        peer.onicecandidate = ({ candidate }) => candidate ?? resolve(true);
      });
      await peer.setLocalDescription(await peer.createOffer());
      await isOver;
    }, socket.address().port);
    // A refusal in the page could also follow a request that did arrive. The count shows that none
    // did.
    expect(visits).toBe(0);
  });

  test('stays open when a link leads to another site', async () => {
    const { page, program } = await startProgram();
    await page.type('textarea', 'Not saved yet.');
    await page.evaluate(() => {
      const link = document.body.appendChild(document.createElement('a'));
      link.href = 'https://example.org/';
      link.click();
    });
    await pressClose(page);
    await program.ended;
  });

  test('has a bridge, but frames and windows that it opens itself have none', async () => {
    const { program, browser } = await startProgram();
    // A connected testing library can block a page whose popup is closed.
    await browser.disconnect();
    const { connection, windows } = program.desktop;
    // Sent to the page as text, so it may use nothing from outside its own body.
    const reach = async () => {
      const names = ['appInfo', 'tamberlynLine', 'require', 'process'];
      const exposedNames = (scope: Window) => names.filter((name) => name in scope);
      const frames = ['about:blank', '/', '/?layer=1'].map((address) => {
        const frame = document.body.appendChild(document.createElement('iframe'));
        const loaded = new Promise((done) => frame.addEventListener('load', done));
        frame.src = address;
        return { frame, loaded };
      });
      await Promise.all(frames.map(({ loaded }) => loaded));
      const reached = frames.map(({ frame }) => {
        try {
          return exposedNames(frame.contentWindow!);
        } catch {
          return []; // The browser's own error page, out of reach.
        }
      });
      // The browser may refuse the popup and return null, which would not equal the expected empty
      // list. The call below therefore claims a user gesture.
      const opened = window.open('/', '_blank', 'popup');
      return { own: exposedNames(window), frames: reached, opened: opened && exposedNames(opened) };
    };
    const page = await connection.attach(windows[0]!.id);
    const { result } = await page.send('Runtime.evaluate', {
      expression: `(${reach})()`,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    expect(result.value).toEqual({ own: ['appInfo'], frames: [[], [], []], opened: [] });
    // Closing takes a moment, so the targets are asked for repeatedly until the popup is gone and
    // one page is left.
    await eventually(async () => {
      const { targetInfos } = await connection.browser.send('Target.getTargets');
      expect(targetInfos.filter(({ type }) => type === 'page')).toHaveLength(1);
    });
  });

  test('gets only the message of an error in the program', async () => {
    const { call, program } = await startProgram();
    program.router.answer(novels.getOne, () => {
      throw Object.assign(new TypeError('No such novel.'), { secret: 'key' });
    });
    await expect(call('novels.getOne', 'a')).rejects.toThrow(
      "Error invoking remote method 'novels:getOne': TypeError: No such novel.",
    );
    // The same error text is thrown with different codes, so the code must choose the sentence.
    // The patterns reach to the end of the message, which leaves no room for the database's own
    // words after it.
    for (const [code, message] of [
      ['SQLITE_CORRUPT', /The file that holds your novels is damaged\.[^/]*$/],
      ['SQLITE_FULL', /Error: There is no room left on the disk that holds your novels\.$/],
      ['SQLITE_BUSY', /Error: Another program holds the file of your novels.* Close it and try again\.$/],
    ] as const) {
      program.router.answer(novels.getOne, () => {
        throw Object.assign(new Error('in the words of the database'), { code });
      });
      await expect(call('novels.getOne', 'a')).rejects.toThrow(message);
    }
    await expect(call('e2e.resetDb')).rejects.toThrow("Error invoking remote method 'e2e:reset-db': Error: ");
  });
});
