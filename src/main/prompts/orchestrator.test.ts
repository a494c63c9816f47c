import { beforeEach, expect, test, vi } from 'vitest';
import { findNodes } from '#shared/documents/index';
import type { LlmMessage } from '#shared/records/generation';
import { createSampleNovel } from '../../../test/support/sample-novel';
import type { GenerationCallbacks, LlmService } from '../llm/generation';
import { NO_CONNECTIONS } from '../llm/missing-settings';
import { llmProvidersTable } from '../storage/schema';
import { AiOrchestrator } from './orchestrator';
import { PromptMessagesModel, PromptModelsModel } from './prompt-parts';

let sample: ReturnType<typeof createSampleNovel>;
let ai: AiOrchestrator;
const llm = {
  generate: vi.fn<LlmService['generate']>(async (_messages, { onData, onComplete }) => {
    for (const text of ['It ', 'was night. ', ' ']) onData({ text });
    onComplete();
  }),
  estimateTokens: vi.fn<LlmService['estimateTokens']>(async ({ messages }) => ({
    promptTokens: messages.length,
  })),
} satisfies LlmService;

beforeEach(() => {
  vi.clearAllMocks();
  sample ??= createSampleNovel();
  ai ??= new AiOrchestrator(sample.db, sample.story.prompts, llm);
});

const promptOf = (libraryId: string) =>
  sample.story.prompts.list().data.find((prompt) => prompt.libraryPromptId === `prompt_lib_${libraryId}`)!.id;
const scene = () => sample.scenes.find(({ content }) => findNodes(content!, 'beat').length)!;
const prose = () => ({
  sceneId: scene().id,
  beatNodeId: String(findNodes(scene().content!, 'beat')[0]!.attrs!.id),
  promptId: promptOf('general_prose_generation'),
  inputValues: {},
});
const sent = (): LlmMessage[] => llm.generate.mock.lastCall![0];

/** Runs a streamed request to its end. */
function run(member: 'generateProse' | 'generateTextEnhancement' | 'generateDialogueLine', request: object) {
  return new Promise<string>((resolve, reject) => {
    const pieces: string[] = [];
    const callbacks: GenerationCallbacks = {
      onData: ({ text }) => pieces.push(text),
      onComplete: () => resolve(pieces.join('')),
      onError: reject,
    };
    ai[member](request, callbacks);
  });
}

test('a model gets exactly the messages that the preview shows', async () => {
  expect(await run('generateProse', prose())).toBe('It was night.  ');
  const { messages, missingComponents, warnings } = await ai.previewPrompt(prose());
  expect(sent()).toEqual(messages);
  expect([missingComponents, warnings]).toEqual([[], []]);
  expect(messages.map(({ role }) => role)).toEqual(['system', 'user']);
  expect(await ai.estimateProseTokens(prose())).toEqual({ promptTokens: 2 });
});

test('rewrites, lines of dialogue and summaries send what they are about', async () => {
  const { id: sceneId } = scene();
  const rewrite = { promptId: promptOf('rewrite'), inputValues: {}, sourceText: 'The rain fell.' };
  await run('generateTextEnhancement', { ...rewrite, targetType: 'scene', sceneId, instruction: 'Colder.' });
  expect(sent().at(-1)!.content).toMatch(/The rain fell\.[\s\S]*Colder\./);

  const lore = sample.story.loreEntries.list({ perPage: 500 }).data;
  const pia = lore.find(({ name }) => name === 'Pia Laskaris')!;
  const line = { sceneId, promptId: promptOf('dialogue_line_default'), textBeforeCursor: 'Snow.' };
  const asked = { ...line, textAfterCursor: 'He laughed.', loreEntryId: pia.id };
  await run('generateDialogueLine', asked);
  expect(sent().at(-1)!.content).toMatch(/Pia Laskaris[\s\S]*nine years old[\s\S]*Snow\.[\s\S]*He laughed\./);

  const summary = {
    sceneId,
    promptId: promptOf('scene_summary'),
    mode: 'update',
    existingSummary: 'Old news.',
  };
  expect(await ai.generateSceneSummary({ ...summary, reasoningEffort: 'off' })).toEqual({
    summary: 'It was night.',
  });
  expect(sent().at(-1)!.content).toContain('Old news.');
  expect(llm.generate.mock.lastCall?.[3]).toEqual({ reasoningEffort: 'off' });

  const place = lore.find(({ type }) => type === 'location')!;
  await expect(run('generateDialogueLine', { ...asked, loreEntryId: place.id })).rejects.toThrow(
    'Dialogue lines can only be generated for character lore entries.',
  );
  await expect(run('generateDialogueLine', { ...asked, promptId: promptOf('rewrite') })).rejects.toThrow(
    'Selected prompt is not a dialogue-line prompt.',
  );
});

test('a request that cannot be sent whole sends nothing', async () => {
  const { prompts } = sample.story;
  const component = prompts.create({ name: 'Broken', type: 'component' });
  const withMessage = (content: string) => {
    const { id } = prompts.create({ name: 'Test', type: 'scene_beat_completion' });
    const [message] = prompts.getOne(id)!.messages!;
    new PromptMessagesModel(sample.db, prompts).update(message!.id, { content });
    return { ...prose(), promptId: id };
  };
  new PromptMessagesModel(sample.db, prompts).create({
    promptId: component.id,
    role: 'user',
    content: '{#if a}',
  });
  const unfinished = withMessage('{include("Broken")}');
  const missing = withMessage('{include("A")} {#if 1}{include( "B" )}{#endif}');
  const failures: [object, string][] = [
    [{ ...prose(), sceneId: 'gone' }, 'Scene with ID gone not found.'],
    [{ ...prose(), promptId: 'gone' }, 'Prompt with ID gone not found.'],
    [
      { ...prose(), model: { connectionId: 'c' } },
      'No AI provider is connected. Configure a provider and try again before generating.',
    ],
    [missing, 'Prompt components "A", "B" were not found.'],
    [unfinished, "Unclosed if statement, expected '{#endif}' but found end of template"],
  ];
  for (const [request, message] of failures) {
    await expect(run('generateProse', request)).rejects.toThrow(message);
  }
  expect(llm.generate).not.toHaveBeenCalled();

  expect((await ai.previewPrompt(missing)).missingComponents).toEqual(['A', 'B']);
  const { messages } = await ai.previewPrompt(unfinished);
  expect(messages[0]?.content).toMatch(
    /^--- TAMBERPROMPT RENDER ERROR: Unclosed .* ---\n\n\{include\("Broken"\)\}$/,
  );
});

test('the page’s choice of a model comes first, then the prompt’s own', async () => {
  const { prompts } = sample.story;
  const { id: promptId } = prompts.duplicate(prose().promptId);
  sample.db.insert(llmProvidersTable).values({ id: 'c', providerKey: 'ollama', name: 'C' }).run();
  const models = new PromptModelsModel(sample.db, prompts);
  models.create({ promptId, connectionId: 'c' });
  models.create({ promptId, connectionId: 'c', modelId: ' small ' });
  const chosen = async (model: unknown) => {
    await run('generateProse', { ...prose(), promptId, model });
    return llm.generate.mock.lastCall?.[2];
  };
  const large = { connectionId: 'c', modelId: 'large' };
  expect([await chosen(large), await chosen(null), await chosen('?')]).toEqual([
    large,
    { connectionId: 'c', modelId: 'small' },
    { connectionId: 'c', modelId: 'small' },
  ]);

  llm.estimateTokens.mockRejectedValueOnce(new Error(NO_CONNECTIONS));
  expect(await ai.estimateProseTokens(prose())).toBeNull();
  llm.estimateTokens.mockRejectedValueOnce(new Error('no route'));
  await expect(ai.estimateProseTokens(prose())).rejects.toThrow('no route');
});
