/*
 * Starts the program with a small local server as its crash report endpoint and checks what
 * arrives there when a page raises an error. The test raises two error events, one with an error
 * object and one without, and waits for the report of each.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, expect, test } from 'vitest';
import { startForTest } from '../support/program';

/** Receives the reports. Pages themselves cannot send anything to its address. */
const server = createServer(async (request, response) => {
  server.emit('report', JSON.parse(await text(request)));
  response.end();
});
afterAll(() => server.close());

test('errors in a page are reported with their place in the source files, but without their message', async () => {
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const program = await startForTest({
    scripted: false,
    causesFaults: true,
    env: {
      TAMBERLYN_CRASH_REPORT_ENDPOINT: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      NODE_ENV: 'production',
      VITEST: undefined,
    },
  });
  await program.page.waitForSelector('#main-content');
  // Listens before the error is raised, since `once` misses events emitted earlier.
  const reported = once(server, 'report');
  await program.page.evaluate(() => {
    window.dispatchEvent(
      new ErrorEvent('error', { error: new TypeError('Cannot read "She never\n    came back."') }),
    );
  });
  const [report] = await reported;
  // Both halves are looked for, as the second line of the message is indented like a line of a
  // stack.
  expect(JSON.stringify(report)).not.toMatch(/She never|came back/);
  expect(report).toMatchObject({
    error: { name: 'TypeError', stack: expect.stringMatching(/^ +at /) },
    tags: { 'error.scope': 'renderer-window' },
    extras: { type: 'window-error' },
    release: '1.0.7',
  });
  const another = once(server, 'report');
  await program.page.evaluate(() => {
    window.dispatchEvent(new ErrorEvent('error', { message: 'An error of the page itself' }));
  });
  const [{ error }] = await another;
  expect(error.stack).toMatch(/at .*\(?src\/ui\/shell\/window-errors\.ts:\d+:\d+/);
});
