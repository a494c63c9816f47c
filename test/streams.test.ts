/*
 * Checks how the events of a stream travel from the main process to the callbacks of a page, and
 * when a stream is aborted. Two mocks take the place of the functions that produce prose and chat
 * replies; the tests take callbacks and abort signals from their recorded calls and send events by
 * hand. In the page, `begin` starts a stream and records what it hears, and `heardBy` fetches that
 * record. The mocks keep their calls from test to test, and the last test closes the window, so
 * the order of the tests matters.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ChatSendRequest } from '#shared/channels/chat';
import type { RunCallbacks } from '#shared/channels/define';
import { ai, chat } from '#shared/channels/index';
import { LlmUserFacingError } from '#shared/errors';
import type { AnswerPieces, TextPieces } from '#shared/records/generation';
import { serveStream } from '../src/main/app/streams/serve';
import { startProgram } from './support/program';
import { eventually } from './support/waiting';

let running: Awaited<ReturnType<typeof startProgram>>;
let page: Page;

type Run<Pieces> = (
  request: unknown,
  callbacks: RunCallbacks<Pieces>,
  options: { abortSignal: AbortSignal },
) => void;
/**
 * Does nothing by default, so a stream stays open until the test uses the callbacks of the
 * recorded call.
 */
const generateProse = vi.fn<Run<TextPieces>>();
const answer = vi.fn<Run<AnswerPieces>>((request) => {
  if (!(request as ChatSendRequest).conversationId) throw new Error('Missing conversation id.');
});

beforeAll(async () => {
  running = await startProgram({ pageFolder: join(import.meta.dirname, 'support/plain-page') });
  page = running.page;
  const { router } = running.program;
  serveStream(router, { stream: ai.generateProse, abort: ai.abortProse, run: generateProse });
  serveStream(router, { stream: chat.sendMessage, abort: chat.abort, run: answer });
});
afterAll(() => running.stop());

/** Starts a stream in the page, which records its callbacks under the name. `first` is a member to call just before. */
async function begin(name: string, member: string, request: object, first?: string) {
  // This function runs in the page and cannot see variables of the test, so everything is passed
  // as an argument. "ai.generateProse" is split into the area "ai" and its member "generateProse".
  await page.evaluate(
    (key, [area, stream], input, before) => {
      const scope = globalThis as unknown as Record<string, Record<string, (...args: unknown[]) => void>>;
      const events: unknown[] = [];
      // The record is a global of the page. A second start under the same name replaces it, and a
      // reload erases it.
      Object.assign(globalThis, { [key]: events });
      const record = (kind: string) => (piece: unknown) => {
        // Spreading an error copies details such as `kind`, but not its name and message, so these
        // are added by hand. For other pieces the result is false, and the piece itself is
        // recorded.
        const failure = piece instanceof Error && { ...piece, name: piece.name, message: piece.message };
        events.push([kind, failure || piece]);
      };
      const kinds = ['onData', 'onReasoning', 'onComplete', 'onError'];
      // Called in the same turn as the start below, so no answer from the main process can come
      // between the two.
      if (before) scope[area!]?.[before]?.(input);
      scope[area!]?.[stream!]?.(input, Object.fromEntries(kinds.map((kind) => [kind, record(kind)])));
    },
    name,
    member.split('.'),
    request,
    first,
  );
}
/**
 * Returns a copy of the record as it is now, so tests ask again until the expected events are
 * there.
 */
const heardBy = (name: string) =>
  page.evaluate((key) => (globalThis as unknown as Record<string, unknown[]>)[key], name);

test('prose arrives in pieces, and an error keeps its kind and details', async () => {
  generateProse.mockImplementationOnce((_request, run) => {
    run.onThinking({ isThinking: true });
    run.onData({ text: 'It was ' });
    run.onData({ text: 'night.' });
    run.onError(new LlmUserFacingError('No model there.', 'provider_unreachable', { modelId: 'small' }));
  });
  await begin('prose', 'ai.generateProse', { sceneId: 'one' });
  // Four callbacks are called, but `begin` does not record `onThinking`, so three events remain.
  await eventually(async () => expect(await heardBy('prose')).toHaveLength(3));
  expect(generateProse.mock.lastCall?.[0]).toEqual({ sceneId: 'one' });
  expect(await heardBy('prose')).toEqual([
    ['onData', { text: 'It was ' }],
    ['onData', { text: 'night.' }],
    [
      'onError',
      expect.objectContaining({
        name: 'LlmUserFacingError',
        message: 'No model there.',
        kind: 'provider_unreachable',
        modelId: 'small',
      }),
    ],
  ]);
});

test('a new question in a chat ends the previous stream, and gets none of its events', async () => {
  await begin('first', 'chat.sendMessage', { conversationId: 'c', text: 'Hello?' });
  await begin('second', 'chat.sendMessage', { conversationId: 'c', text: 'Anyone?' });
  // Counts the calls since the program started, so no earlier test may send a chat message.
  await eventually(() => expect(answer).toHaveBeenCalledTimes(2));
  const [first, second] = answer.mock.calls.map(([, callbacks]) => callbacks);
  // Comes after the second question has replaced this stream. Neither record may show it: the
  // first one holds only the `AbortError` that it got for being replaced.
  first!.onError(new Error('aborted'));
  second!.onData({ messageId: 'm', text: 'Yes.' });
  second!.onComplete({ messageId: 'm' });
  await eventually(async () => expect(await heardBy('second')).toHaveLength(2));
  expect(await heardBy('second')).toEqual([
    ['onData', { messageId: 'm', text: 'Yes.' }],
    ['onComplete', { messageId: 'm' }],
  ]);
  expect(await heardBy('first')).toEqual([['onError', expect.objectContaining({ name: 'AbortError' })]]);
});

test('a stopped reply sends no events to the next one', async () => {
  await begin('stopped', 'chat.sendMessage', { conversationId: 's', text: 'Hello?' });
  await eventually(() => expect(answer.mock.lastCall?.[0]).toMatchObject({ text: 'Hello?' }));
  const [, stopped, { abortSignal }] = answer.mock.lastCall!;
  // Like a real run, this one answers the abort with an error. It arrives about when the next
  // stream of the same chat starts, and must not end up there.
  abortSignal.addEventListener('abort', () => stopped.onError(new Error('aborted')));
  await begin('next', 'chat.sendMessage', { conversationId: 's', text: 'Anyone?' }, 'abort');
  await eventually(() => expect(answer.mock.lastCall?.[0]).toMatchObject({ text: 'Anyone?' }));
  answer.mock.lastCall![1].onComplete({ messageId: 'm' });
  await eventually(async () => expect(await heardBy('next')).toEqual([['onComplete', { messageId: 'm' }]]));
});

test('a question without a chat is refused with an error', async () => {
  await begin('nowhere', 'chat.sendMessage', { text: 'Hello?' });
  // The mock throws before it uses any callback; the page must still hear of it through `onError`.
  await eventually(async () => expect(await heardBy('nowhere')).toHaveLength(1));
  expect(await heardBy('nowhere')).toEqual([
    ['onError', expect.objectContaining({ message: 'Missing conversation id.' })],
  ]);
});

// Each case gives a way to lose the page. The crash address never loads normally, so the failed
// navigation is ignored.
test.each([
  ['reloaded', () => void running.program.windows.main!.reload()],
  ['reopened after a crash', () => void page.goto('chrome://crash').catch(() => {})],
])('when a page is %s, its prose stops but its chat reply continues', async (_, lose) => {
  await begin('prose', 'ai.generateProse', { sceneId: 'two' });
  await begin('talk', 'chat.sendMessage', { conversationId: 'e', text: 'Hello?' });
  await eventually(() => expect(answer.mock.lastCall?.[0]).toMatchObject({ conversationId: 'e' }));
  const [prose, chatReply] = [generateProse.mock.lastCall!, answer.mock.lastCall!].map(([, , run]) => run);
  lose();
  await eventually(() => expect(prose!.abortSignal.aborted).toBe(true));
  // The new page is ready when it has `chat` but no longer the record "talk". Only then does the
  // check below show that the reply has outlived the old page.
  await page.waitForFunction(() => 'chat' in globalThis && !('talk' in globalThis));
  expect(chatReply!.abortSignal.aborted).toBe(false);
});

test('closing a page stops its streams', async () => {
  await begin('prose', 'ai.generateProse', {});
  await begin('talk', 'chat.sendMessage', { conversationId: 'd', text: 'Hello?' });
  await eventually(() => expect(answer.mock.lastCall?.[0]).toMatchObject({ conversationId: 'd' }));
  // Unlike a reload, closing the window also aborts the chat reply. No page is left afterwards, so
  // this test has to stay last.
  await running.program.windows.main!.close();
  const runs = [generateProse.mock.lastCall!, answer.mock.lastCall!];
  await eventually(() =>
    expect(runs.map(([, , { abortSignal }]) => abortSignal.aborted)).toEqual([true, true]),
  );
});
