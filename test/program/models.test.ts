/*
 * Runs the program with scripted models in place of real services, and checks how it guards keys
 * and sends requests. The function in `models.setting.play` decides what the models answer, and
 * tests exchange it in the middle of a run. The first and the last test share one data folder, and
 * the last needs the connection that the first has stored there, so their order matters. Plain
 * calls return an object with `data`, while generated text arrives piece by piece through
 * callbacks, which `answerOf` gathers into one promise.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Bridge } from '#shared/channels/index';
import type { ReasoningChunk } from '#shared/records/generation';
import { PROVIDER_KEYS, type ProviderConnection } from '#shared/records/models';
import type { Prompt, PromptType } from '#shared/records/prompts';
import type { Act } from '#shared/records/structure';
import { startModels } from '../support/models';
import { startForTest } from '../support/program';

const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-models-'));
let models: Awaited<ReturnType<typeof startModels>>;
beforeAll(async () => {
  models = await startModels();
});
afterAll(async () => {
  await models.stop();
  rmSync(dataDir, { recursive: true });
});

/**
 * Must equal the key in `models.connection('openai')`, or the searches for it below would prove
 * nothing.
 */
const KEY = 'key-of-openai';
/**
 * The first test starts at the level `trace`, so that as much as possible gets into the logs that
 * it searches.
 */
const start = (level: string) => startForTest({ scripted: false, dataDir, env: { LOG_LEVEL: level } });

/** The content of all files in the data folder. */
function everythingStored(): string {
  // The list holds folders too, which cannot be read as files and are filtered out below.
  const files = readdirSync(dataDir, { recursive: true, encoding: 'utf8' }).map((name) =>
    join(dataDir, name),
  );
  // `latin1` turns each byte into one character, so that a plain key is also found inside binary
  // files.
  return files
    .filter((file) => statSync(file).isFile())
    .map((file) => readFileSync(file, 'latin1'))
    .join('\n');
}

test('an API key is not readable in any file, log, error or answer to a page', async () => {
  const running = await start('trace');
  const connection = models.connection('openai');
  // The last message decides: "Who goes there?" is answered, and "Go on." is refused with an error
  // that repeats the key, as a careless service might do.
  models.setting.play = ({ messages }) =>
    messages.at(-1)?.content.includes('Who')
      ? { text: 'Only the ferryman.' }
      : { refusal: { status: 401, message: `No such key: ${KEY}` } };
  // Runs in the page and returns all that the page was given, so that the key can be searched for
  // in it.
  const answers = await running.page.evaluate(async (input) => {
    const { llmProviders, chat } = globalThis as unknown as Bridge;
    const { data: created } = await llmProviders.create(input);
    const { data: tested } = await llmProviders.test(created.id);
    const modelConfig = { connectionId: created.id, modelId: 'model-a' };
    const { data } = await chat.createConversation({});
    const place = { conversationId: data.conversation.id, branchId: data.branch.id, modelConfig };
    const ask = (text: string) =>
      new Promise<string>((resolve) => {
        let answer = '';
        const onData = (piece: { text: string }) => {
          answer += piece.text;
        };
        chat.sendMessage(
          { ...place, text },
          { onData, onComplete: () => resolve(answer), onError: ({ message }) => resolve(message) },
        );
      });
    // The second question is asked after the first has been answered, as both belong to the same
    // branch.
    const said = [await ask('Who goes there?'), await ask('Go on.')];
    return { created, tested, said, listed: (await llmProviders.list()).data };
  }, connection);
  // Stops first, so that the search also covers what is written while the program ends.
  await running.stop();

  // Each `{}` fits any model, but the list must have exactly three.
  expect(answers.tested).toMatchObject({
    lastStatus: 'connected',
    hasApiKey: true,
    modelsCache: { chat: [{}, {}, {}] },
  });
  // The reason given by the service reaches the writer, with the key in it replaced.
  expect(answers.said).toEqual([
    'Only the ferryman.',
    'AI generation failed on OpenAI. Check the provider and try again. No such key: •••',
  ]);
  expect(JSON.stringify(answers)).not.toContain(KEY);
  expect(everythingStored()).not.toContain(KEY);
});

test('strict models of all services answer every kind of request', async () => {
  const running = await startForTest({ scripted: false });
  // Unwraps `data`. The type is stated by the caller and not checked.
  const call = async <Data>(member: string, ...args: unknown[]) =>
    ((await running.call(member, ...args)) as { data: Data }).data;
  const { id: novelId } = await call<{ id: string }>('novels.create', { title: 'The Heron' });
  // A new novel already has an act with a chapter and a scene.
  const [act] = await call<Act[]>('acts.getOutline', novelId);
  const sceneId = act!.chapters![0]!.scenes![0]!.id;
  // The id of this node is what `beatNodeId` refers to below.
  const beat = { type: 'beat', attrs: { id: 'beat' }, content: [paragraph('Ann rows home.')] };
  const content = { type: 'doc', content: [paragraph('It was late.'), beat] };
  await call('scenes.update', sceneId, { content });
  const character = { novelId, name: 'Ann', type: 'character' };
  const { id: loreEntryId } = await call<{ id: string }>('loreEntries.create', character);

  const prompts = await call<Prompt[]>('prompts.getList');
  // Takes the first prompt of a type. The list was read before `own` was created, so this cannot
  // return `own`.
  const promptOf = (wanted: PromptType) => prompts.find(({ type }) => type === wanted)!.id;
  const own = await call<Prompt>('prompts.create', { name: 'Own', type: 'scene_beat_completion' });
  // A difficult order for strict models: it begins and ends with the assistant, has two user
  // messages in a row and puts the system message late.
  const roles = ['assistant', 'user', 'user', 'system', 'assistant'] as const;
  for (const [position, role] of roles.entries())
    await call('promptMessages.create', { promptId: own.id, role, content: `Part ${position}.`, position });

  const inScene = { sceneId, inputValues: {} };
  const atBeat = { ...inScene, beatNodeId: 'beat' };
  const passage = { ...inScene, targetType: 'scene', sourceText: 'It was late.' };
  const line = { ...inScene, loreEntryId, textBeforeCursor: 'Ann said:', textAfterCursor: '' };
  // These requests stream their text and go through `answerOf`. The summary further down comes
  // back as one reply and is called directly.
  const requests: [string, object][] = [
    ['ai.generateProse', { ...atBeat, promptId: promptOf('scene_beat_completion') }],
    ['ai.generateProse', { ...atBeat, promptId: own.id }],
    ['ai.generateTextEnhancement', { ...passage, promptId: promptOf('text_enhancement') }],
    ['ai.generateDialogueLine', { ...line, promptId: promptOf('dialogue_line') }],
  ];
  const chats = [{ novelId }, { novelId, kind: 'character', characterLoreEntryId: loreEntryId }];
  const attachments = [{ type: 'scene', entityId: sceneId }];
  const text = 'The river rose.';
  const answer = () => ({ text: `I plan.</think>${text}` });
  for (const service of PROVIDER_KEYS) {
    // The requests name no connection. Each round creates one and removes it at the end, so that
    // the next service gets its turn.
    const { id } = await call<{ id: string }>('llmProviders.create', models.connection(service));
    models.setting.play = answer;
    for (const [member, request] of requests)
      expect(await answerOf(running.page, member, request), `${service}: ${member}`).toBe(text);
    const summary = { ...inScene, promptId: promptOf('scene_summarization') };
    expect(await call('ai.generateSceneSummary', summary)).toEqual({ summary: text });
    for (const chat of chats) {
      const { conversation, branch } = await call<ChatPlace>('chat.createConversation', chat);
      const place = { conversationId: conversation.id, branchId: branch.id, attachments };
      const ask = (question: string) =>
        answerOf(running.page, 'chat.sendMessage', { ...place, text: question });
      expect(await ask('Who rows?'), `${service}: chat`).toBe(text);
      // A refusal in the middle of a chat leaves a question without an answer in it. The next
      // question must work in spite of that.
      models.setting.play = () => ({ refusal: { status: 402, message: 'No credit.' } });
      expect(await ask('And then?')).toContain('No credit.');
      models.setting.play = answer;
      expect(await ask('Why?'), `${service}: chat after a failure`).toBe(text);
    }
    await call('llmProviders.remove', id);
  }
});

type ChatPlace = Record<'conversation' | 'branch', { id: string }>;

const paragraph = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] });

/** The streamed answer to a request of a page, or the message of its error. */
const answerOf = (page: Page, member: string, request: object) =>
  page.evaluate(
    ([area, name], request) =>
      new Promise<string>((resolve) => {
        let answer = '';
        // biome-ignore lint/suspicious/noExplicitAny: the streams of all areas
        (globalThis as any)[area!][name!](request, {
          onData: ({ text }: { text: string }) => {
            answer += text;
          },
          // Text that was already delivered as an answer can turn out to be reasoning. What has
          // been gathered so far is then dropped.
          onReasoning: ({ wasAnswer }: ReasoningChunk) => {
            if (wasAnswer) answer = '';
          },
          onComplete: () => resolve(answer),
          // Resolves instead of rejecting, so that a test can compare an error in the same way as
          // an answer.
          onError: ({ message }: Error) => resolve(message),
        });
      }),
    member.split('.'),
    request,
  );

test('a key that cannot be decrypted does not prevent the start, and its connection is still listed', async () => {
  // Puts another key in place of the stored one, so that what the first test has encrypted no
  // longer fits it.
  writeFileSync(join(dataDir, 'key'), Buffer.alloc(32).toString('base64'));
  const running = await start('info');
  const { data } = (await running.call('llmProviders.list')) as { data: ProviderConnection[] };
  await running.stop();
  // The connection was saved with an API key, but now counts as one without.
  expect(data.find(({ providerKey }) => providerKey === 'openai')).toMatchObject({ hasApiKey: false });
});
