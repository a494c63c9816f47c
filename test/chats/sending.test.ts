/*
 * Sends chat questions to a running program and checks what is left in the stored messages, the
 * novels' acts and the undo history. The first tests share one scripted program, whose database is
 * seeded once before them, so chats and acts made by one test are still there for the next. The
 * last two start programs of their own on a temporary data folder, with a model server beside
 * them, and then start a second program on the stored data to see what survived. Replies are
 * judged by the messages read back, not by the events alone.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Bridge } from '#shared/channels/index';
import type { ChatMessage } from '#shared/records/chat';
import { startModels } from '../support/models';
import { callMember, startForTest, startProgram } from '../support/program';
import { eventually } from '../support/waiting';

const pageFolder = join(import.meta.dirname, '../support/plain-page');
/**
 * This goes into the text of a question and is stored with it, so a comparison with a stored
 * question must include it.
 */
const atOnce = '[e2e-chat:chunk-delay=0]';
let running: Awaited<ReturnType<typeof startProgram>>;
let page: Page;

beforeAll(async () => {
  running = await startProgram({ pageFolder });
  page = running.page;
  await running.call('e2e.seedDb');
});
afterAll(() => running.stop());

const chatTitles = () =>
  page.evaluate(async () => {
    // The callback runs inside the page, where globalThis carries the channels. Nothing from the
    // test's own scope is visible there, and only serializable values come back.
    const { data } = await (globalThis as unknown as Bridge).chat.listConversationSummaries({});
    return data.map(({ title }) => title);
  });

/** Asks the same question in a new chat of each novel at once. Returns the replies and the kinds of events. */
const askInEach = (novels: string[], text: string) =>
  page.evaluate(
    async (titles, question) => {
      const { chat, novels } = globalThis as unknown as Bridge;
      // A title that is not in this one page of results makes the lookup below throw, which fails
      // the whole call.
      const { data: novelList } = await novels.getList({ perPage: 100 });
      const ask = async (title: string) => {
        const novelId = novelList.find((novel) => novel.title === title)!.id;
        const { conversation, branch } = (await chat.createConversation({ novelId })).data;
        const ids = { conversationId: conversation.id, branchId: branch.id };
        const kinds = new Set<string>();
        // A set keeps the order of first insertion, so kinds shows which kind of event came first,
        // however often each one came.
        const record = (kind: string) => () => void kinds.add(kind);
        // The promise settles on the callbacks, so the messages are read only after the reply has
        // completed. An error rejects it and fails the test.
        await new Promise((resolve, reject) => {
          const callbacks = {
            onData: record('data'),
            onTool: record('tool'),
            onComplete: resolve,
            onError: reject,
          };
          chat.sendMessage({ ...ids, text: question }, callbacks);
        });
        const { data: messages } = await chat.listMessages(ids);
        return { novelId, ...ids, kinds: [...kinds], answer: messages.at(-1)! };
      };
      // Every chat is started before any reply is awaited, so the replies overlap. The results
      // keep the order of the titles, on which the callers rely when they destructure them.
      return Promise.all(titles.map(ask));
    },
    novels,
    text,
  );

type Exchange = Awaited<ReturnType<typeof askInEach>>[number];

const messagesOf = async (place: Pick<Exchange, 'conversationId' | 'branchId'>) =>
  ((await running.call('chat.listMessages', place)) as { data: ChatMessage[] }).data;

const actsOf = (novelId: string) =>
  page.evaluate(async (id) => {
    const { data } = await (globalThis as unknown as Bridge).acts.getList({ filter: { novelId: id } });
    return data.map(({ title }) => title);
  }, novelId);

// This has to run before the tests that create chats, because it expects the seeded ones and no
// others.
test('the chats of a scripted run are listed, newest first', async () => {
  expect(await chatTitles()).toEqual(['Seeded Chat Gamma', 'Seeded Chat Beta', 'Seeded Chat Alpha']);
});

test('simultaneous replies each change their own novel, and one undo reverts a whole reply', async () => {
  const novels = ['My Test Novel', 'Novel with Multiple Acts'];
  const before = ['The First Act', 'The Second Act'];
  const exchanges = await askInEach(novels, `[e2e-tool:create-outline] ${atOnce} Go on.`);
  for (const { kinds, answer } of exchanges) {
    expect(kinds).toEqual(['tool', 'data']);
    expect(answer).toMatchObject({
      role: 'assistant',
      content: expect.stringMatching(/^Created E2E outline/),
    });
  }
  // The order is that of novels: the first had no acts before the reply, the second had the two in
  // before.
  const [empty, full] = exchanges.map(({ novelId }) => novelId);
  expect(await actsOf(empty!)).toEqual(['E2E Act I']);
  expect(await actsOf(full!)).toEqual([...before, 'E2E Act I']);

  // A single call has to remove all that the reply did to this novel. The other novel must keep
  // its act, as the undo is given one novel's id.
  await running.call('undoHistory.undo', { novelId: full });
  expect(await actsOf(full!)).toEqual(before);
  expect(await actsOf(empty!)).toEqual(['E2E Act I']);
});

// Each row holds the end of the test's name, the calls to make in order, and the role of the last
// stored message afterwards. A reply that goes on leaves the assistant's message last; one that is
// stopped before it has text leaves the question last.
test.each([
  ['is merged into the main window continues', ['mergeToMain', 'closeDetached'], 'assistant'],
  ['is closed stops', ['closeDetached'], 'user'],
])('a reply in a chat window that %s', async (_, members, last) => {
  const [{ novelId, ...place }] = (await askInEach(['Novel without Acts'], `Hello? ${atOnce}`)) as [Exchange];
  await running.call('chat.openDetached', place);
  const isOfChat = (candidate: Page) => candidate.url().includes(place.conversationId);
  const window = (await running.windows()).find(isOfChat)!;
  // The delay keeps the stored reply empty while the window is merged or closed.
  const request = { ...place, text: `Go on. ${atOnce} [e2e-chat:first-chunk-delay=2000]` };
  // The detached window itself sends the question, so the reply depends on that window. No
  // callbacks are given, and the test follows the reply through the stored messages.
  await callMember(window, 'chat.sendMessage', [request, {}]);
  // Second to last means that an entry for the reply already follows the question. Before that,
  // this place holds the earlier question, which has another text.
  await eventually(async () => expect((await messagesOf(place)).at(-2)!.content).toBe(request.text));

  for (const member of members) await running.call(`chat.${member}`, place);
  // An empty last message is a reply still pending. Either its text arrives or the entry goes and
  // the question, which is never empty, becomes the last one.
  const isSettled = async () => expect((await messagesOf(place)).at(-1)!.content).not.toBe('');
  await eventually(isSettled);
  expect((await messagesOf(place)).at(-1)!.role).toBe(last);
});

test('a reply that is interrupted by quitting keeps its text so far', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-sending-'));
  const models = await startModels({
    // The text is long so that much of it is still to come when the program stops.
    play: () => ({ text: 'the bell was heard far away and '.repeat(100) }),
    pace: 5,
  });
  const start = () => startForTest({ scripted: false, dataDir, pageFolder });
  let writer = await start();
  await writer.call('llmProviders.create', models.connection('ollama'));
  const ids = await writer.page.evaluate(async () => {
    const { chat } = globalThis as unknown as Bridge;
    const { conversation, branch } = (await chat.createConversation({})).data;
    const ids = { conversationId: conversation.id, branchId: branch.id };
    await new Promise<void>((resolve, reject) => {
      // The first piece of data resolves the promise, so the program is stopped in the middle of
      // the reply.
      const callbacks = { onData: () => resolve(), onComplete: () => {}, onError: reject };
      chat.sendMessage({ ...ids, text: 'What was heard?' }, callbacks);
    });
    return ids;
  });
  await writer.stop();

  writer = await start();
  const { data } = (await writer.call('chat.listMessages', ids)) as { data: ChatMessage[] };
  // Only the beginning is compared, since the amount that had arrived varies from run to run.
  expect(data.map(({ content }) => content)).toEqual(['What was heard?', expect.stringMatching(/^the bell/)]);
  await writer.stop();
  await models.stop();
  rmSync(dataDir, { recursive: true });
});

test('a question that a model had when the program was killed is stored once when it is asked again', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-sending-'));
  const models = await startModels({ fault: 'silent' });
  const start = (folder: string) => startForTest({ scripted: false, dataDir: folder, pageFolder });
  let writer = await start(dataDir);
  await writer.call('llmProviders.create', models.connection('ollama'));
  const { conversation, branch } = (
    (await writer.call('chat.createConversation', {})) as { data: Record<string, { id: string }> }
  ).data;
  const ids = { conversationId: conversation!.id, branchId: branch!.id };
  const ask = () => writer.call('chat.sendMessage', { ...ids, text: 'What was heard?' }, {});
  const contents = async () =>
    ((await writer.call('chat.listMessages', ids)) as { data: ChatMessage[] }).data.map(
      ({ content }) => content,
    );
  await ask();
  // The copy must not be taken before both the question and its empty reply are stored.
  await eventually(async () => expect(await contents()).toEqual(['What was heard?', '']));
  // The copy is what a killed program leaves.
  const left = mkdtempSync(join(tmpdir(), 'tamberlyn-killed-'));
  // The copy is made while the program still runs, so nothing that an orderly stop writes can get
  // into it. The filter skips paths that contain "browser".
  cpSync(dataDir, left, { recursive: true, filter: (path) => !path.includes('browser') });
  await writer.stop();

  writer = await start(left);
  models.setting.fault = null;
  await ask();
  // Two messages instead of four show that asking again did not add a second question or leave the
  // empty reply behind.
  await eventually(async () => expect(await contents()).toEqual(['What was heard?', 'WHAT WAS HEARD?']));
  await writer.stop();
  await models.stop();
  for (const folder of [dataDir, left]) rmSync(folder, { recursive: true });
});
