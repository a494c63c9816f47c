/*
 * Sends requests through the whole orchestrator to a local model server, using a sample novel.
 * `run` turns the callbacks of a streamed request into a promise, and `play` supplies the answer
 * and records what was asked, for `conversation` and `request` to read. Novel, connection and
 * orchestrator are set up once and shared, so changes made by one test remain for the next.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { findNodes } from '#shared/documents/index';
import { type Asked, startModels } from '../../../test/support/models';
import { createSampleNovel } from '../../../test/support/sample-novel';
import { LlmProvidersModel } from '../llm/connections';
import type { GenerationCallbacks } from '../llm/generation';
import { createLlmService } from '../llm/service';
import { ModelAvailabilityModel, ModelOverridesModel } from '../llm/stored-models';
import { AiOrchestrator } from './orchestrator';
import { PromptMessagesModel, PromptModelsModel } from './prompt-parts';

/** A local model that always answers the same. */
const play = vi.fn((_asked: Asked) => ({ text: ' It was night. ' }));

let models: Awaited<ReturnType<typeof startModels>>;
let sample: ReturnType<typeof createSampleNovel>;
let connections: LlmProvidersModel;
let connectionId: string;
let ai: AiOrchestrator;

beforeAll(async () => {
  models = await startModels({ play });
  sample = createSampleNovel();
  const { db, story } = sample;
  // Sealing and opening both return the text unchanged.
  const plain = { seal: async (text: string) => text, open: async (text: string) => text };
  connections = new LlmProvidersModel(db, plain);
  ({ id: connectionId } = await connections.create(models.connection('ollama')));
  const llm = createLlmService(connections, new ModelOverridesModel(db), new ModelAvailabilityModel(db));
  // The last argument stores unsaved pages. The tests write through the models directly, so it has
  // nothing to do.
  ai = new AiOrchestrator(db, story.prompts, llm, async () => {});
});
afterAll(() => models.stop());
// Forgets the calls but keeps the answer. Without it, the check that nothing was sent would see
// calls of earlier tests.
beforeEach(() => play.mockClear());

const promptOf = (libraryId: string) =>
  sample.story.prompts.list().data.find((prompt) => prompt.libraryPromptId === `prompt_lib_${libraryId}`)!.id;
const scene = () => sample.scenes.find(({ content }) => findNodes(content!, 'beat').length)!;
/**
 * The smallest prose request, for the first beat of the scene. It names no model, so the choice
 * falls to the prompt or the service.
 */
const prose = () => ({
  sceneId: scene().id,
  beatNodeId: String(findNodes(scene().content!, 'beat')[0]!.attrs!.id),
  promptId: promptOf('general_prose_generation'),
  inputValues: {},
});
const conversation = () => play.mock.lastCall![0];
/**
 * The last message is the one with the request itself; the system message comes first.
 */
const request = () => conversation().messages.at(-1)!.content;

/** Runs a streamed request to its end. */
function run(member: 'generateProse' | 'generateTextEnhancement' | 'generateDialogueLine', payload: object) {
  // The orchestrator reports failures through `onError`, so they become rejections here that a
  // test can expect.
  return new Promise<string>((resolve, reject) => {
    const pieces: string[] = [];
    const callbacks: GenerationCallbacks = {
      onData: ({ text }) => pieces.push(text),
      onComplete: () => resolve(pieces.join('')),
      onError: reject,
    };
    // The returned promise can be ignored, since the method catches its own errors and the
    // callbacks settle the outer promise.
    ai[member](payload, callbacks);
  });
}

test('a model gets exactly the messages that the preview shows', async () => {
  // `problems` takes whatever else the preview returns, so an additional field would fail the
  // comparison below.
  const { messages, ...problems } = await ai.previewPrompt(prose());
  expect(problems).toEqual({ missingComponents: [], warnings: [] });
  expect(messages.map(({ role }) => role)).toEqual(['system', 'user']);
  expect(await run('generateProse', prose())).toBe(' It was night. ');
  expect(conversation().messages).toEqual(messages);
});

test('the estimate follows the story, and there is none without a model', async () => {
  const before = await ai.estimateProseTokens(prose());
  // The summary becomes 1,300 characters long, enough for more than 200 extra tokens if the
  // estimate reads the story afresh.
  sample.story.scenes.update(scene().id, { summary: 'They row on. '.repeat(100) });
  expect((await ai.estimateProseTokens(prose()))!.promptTokens).toBeGreaterThan(before!.promptTokens! + 200);
  // Without an enabled connection the service has no model to fall back on, and the estimate turns
  // that error into null.
  await connections.update(connectionId, { enabled: false });
  expect(await ai.estimateProseTokens(prose())).toBeNull();
  // The later tests use the same connection.
  await connections.update(connectionId, { enabled: true });
});

test('rewrites, lines of dialogue and summaries send the text or character concerned', async () => {
  const { id: sceneId } = scene();
  const rewrite = { promptId: promptOf('rewrite'), inputValues: {}, sourceText: 'The rain fell.' };
  await run('generateTextEnhancement', { ...rewrite, targetType: 'scene', sceneId, instruction: 'Colder.' });
  expect(request()).toMatch(/The rain fell\.[\s\S]*Colder\./);

  const lore = sample.story.loreEntries.list({ perPage: 500 }).data;
  const pia = lore.find(({ name }) => name === 'Pia Laskaris')!;
  const line = { sceneId, promptId: promptOf('dialogue_line_default'), textBeforeCursor: 'Snow.' };
  const ofPia = { ...line, textAfterCursor: 'He laughed.', loreEntryId: pia.id };
  await run('generateDialogueLine', ofPia);
  // The pattern also fixes the order: the speaker with her description, then the text before the
  // cursor, then the text after it.
  expect(request()).toMatch(
    /speaker name="Pia Laskaris"[\s\S]*Patient with adults[\s\S]*Snow\.[\s\S]*He laughed\./,
  );

  const update = { mode: 'update', existingSummary: 'Old news.' };
  const summary = await ai.generateSceneSummary({ sceneId, promptId: promptOf('scene_summary'), ...update });
  // A summary is trimmed, whereas streamed prose keeps the spaces around the same answer.
  expect(summary).toEqual({ summary: 'It was night.' });
  expect(request()).toContain('Old news.');

  const place = lore.find(({ type }) => type === 'location')!;
  await expect(run('generateDialogueLine', { ...ofPia, loreEntryId: place.id })).rejects.toThrow(
    'Dialogue lines can only be generated for character lore entries.',
  );
  // The type of the prompt is checked after the context is read, so this case needs a valid
  // character to get that far.
  await expect(run('generateDialogueLine', { ...ofPia, promptId: promptOf('rewrite') })).rejects.toThrow(
    'Selected prompt is not a dialogue-line prompt.',
  );
});

test('a prompt that cannot be rendered completely is not sent', async () => {
  const { prompts } = sample.story;
  const messages = new PromptMessagesModel(sample.db, prompts);
  const component = prompts.create({ name: 'Broken', type: 'component' });
  messages.create({ promptId: component.id, role: 'user', content: '{#if a}' });
  // Makes a prompt with the given text and returns a request for it. A new prompt already has a
  // message, which is overwritten so that no other text is rendered.
  const withMessage = (content: string) => {
    const { id } = prompts.create({ name: 'Test', type: 'scene_beat_completion' });
    messages.update(prompts.getOne(id)!.messages![0]!.id, { content });
    return { ...prose(), promptId: id };
  };
  const unfinished = withMessage('{include("Broken")}');
  // One component is missing at the top level and one inside a condition; both must be reported,
  // in this order.
  const missing = withMessage('{include("A")} {#if 1}{include( "B" )}{#endif}');
  // Starts with 2 characters and doubles them 20 times, which makes 2,097,152 characters from a
  // short template.
  const long = `{local("a", "ab")}${'{local("a", local("a") + local("a"))}'.repeat(20)}{local("a")}`;
  // A prose request has no `textEnhancement`, so the condition drops the only text.
  const empty = withMessage('{#if textEnhancement}Rewrite it.{#endif}');
  const endless = withMessage(long);
  // With these two, the prompt has three such messages.
  for (let more = 0; more < 2; more++) {
    messages.create({ promptId: endless.promptId, role: 'user', content: long });
  }
  // Each payload is paired with the error it must cause. The one with a `model` lacks a `modelId`,
  // and a schema error in that field is reported as a missing provider.
  const failures: [object, string][] = [
    [{ ...prose(), sceneId: 'gone' }, 'Scene with ID gone not found.'],
    [{ ...prose(), promptId: 'gone' }, 'Prompt with ID gone not found.'],
    [
      { ...prose(), model: { connectionId } },
      'No AI provider is connected. Configure a provider and try again before generating.',
    ],
    [missing, 'Prompt components "A", "B" were not found.'],
    [empty, 'The prompt "Test" has no text for this request.'],
    [endless, 'The template makes too much text.'],
    [unfinished, "Unclosed if statement, expected '{#endif}' but found end of template"],
  ];
  for (const [payload, message] of failures) {
    await expect(run('generateProse', payload)).rejects.toThrow(message);
  }
  expect(play).not.toHaveBeenCalled();

  expect((await ai.previewPrompt(missing)).missingComponents).toEqual(['A', 'B']);
  // A preview does not throw for a broken template: it shows the error, followed by the source of
  // the message.
  const preview = await ai.previewPrompt(unfinished);
  expect(preview.messages[0]?.content).toMatch(
    /^--- TAMBERPROMPT RENDER ERROR: Unclosed .* ---\n\n\{include\("Broken"\)\}$/,
  );
});

test('the page’s choice of a model comes first, then the prompt’s own', async () => {
  const { prompts } = sample.story;
  // Works on a duplicate, so that the models added here do not affect the shared prompt.
  const { id: promptId } = prompts.duplicate(prose().promptId);
  const ofPrompt = new PromptModelsModel(sample.db, prompts);
  // Has no `modelId`, so it is incomplete and passed over in favour of the next, whose name is
  // trimmed to `model-b`.
  ofPrompt.create({ promptId, connectionId });
  ofPrompt.create({ promptId, connectionId, modelId: ' model-b ' });
  // `null` and `'?'` are no objects, so they are dropped before validation and the prompt's own
  // model is used.
  const chosen = async (model: unknown) => {
    await run('generateProse', { ...prose(), promptId, model });
    return conversation().model;
  };
  const large = { connectionId, modelId: 'model-c' };
  expect([await chosen(large), await chosen(null), await chosen('?')]).toEqual([
    'model-c',
    'model-b',
    'model-b',
  ]);
});

test('a detail for NSFW prompts is left out of all other prompts', async () => {
  const { prompts, loreFields, loreEntries } = sample.story;
  const field = loreFields.create({
    name: 'Scars',
    type: 'line',
    aiContext: 'nsfw',
    novelId: sample.novelId,
  });
  const { id } = loreEntries.list({ perPage: 500 }).data.find(({ name }) => name === 'Runa Halle')!;
  // The entry's present fields are sent along with the new one.
  const fields = loreEntries.buildSnapshot(id)!.fields;
  loreEntries.update(id, {
    fields: { ...fields, [field.id]: { textarea: { contents: 'On her back.' } } },
  });
  const { id: promptId } = prompts.duplicate(prose().promptId);
  // Searching the whole preview as text covers every message, wherever the detail might appear.
  const preview = async () => JSON.stringify(await ai.previewPrompt({ ...prose(), promptId }));
  expect(await preview()).not.toContain('On her back.');
  // Nothing but this flag changes between the two previews, so it alone decides whether the detail
  // is included.
  prompts.update(promptId, { nsfw: true });
  expect(await preview()).toContain('On her back.');
});
