/*
 * Collects what the tools answer and what manuscript and chat requests would send to a model, then
 * searches it for the planted texts that the writer keeps hidden. Requests are repeated with the
 * ids of hidden records in place of visible ones, so asking for such a record directly is covered
 * too. The collected texts share one array, which a check empties, so a check covers what was
 * added since the one before. Most checks also name words that must be present, since an empty
 * request would otherwise pass.
 */
import { expect, test } from 'vitest';
import type { LlmService } from '../src/main/llm/generation';
import { AiOrchestrator } from '../src/main/prompts/orchestrator';
import { storePrompt } from '../src/main/prompts/stored-prompts';
import type { ChatAttachmentRef } from '../src/shared/records/chat';
import type { Prompt } from '../src/shared/records/prompts';
import { isVariables, type Variables } from '../src/ui/prompts/language/schema';
import { promptContextDocs } from '../src/ui/prompts/language/story-docs';
import { startChatService } from './support/chat-service';
import { findSecrets, writeSecrets } from './support/secrets';
import { eventually } from './support/waiting';

/**
 * `reading` and `editing` map the name of a tool to the parameters for a call. `keptBeside` maps a
 * visible id to the hidden ids of the same kind.
 */
const { tools, ids, reading, editing, keptBeside } = writeSecrets();

/** The requests to models, and the answers of the tools. */
const sent: string[] = [];

/** Expects that all that was sent has no secret, but the words that models may read. */
function expectNoSecrets(...readable: string[]) {
  // Taking the texts out keeps them from counting for the next check, where old words could hide
  // that a new request lacks them.
  const all = sent.splice(0).join('\n');
  expect(findSecrets(all)).toEqual([]);
  // The filter leaves the missing words, so a failure names them.
  expect(readable.filter((words) => !all.includes(words))).toEqual([]);
}

/** The id of a record, and those of its kind that the writer keeps from models. */
const idsBeside = (id: string) => [id, ...(keptBeside[id] ?? [])];

/** A request, and the same one about each record that the writer keeps from models. */
function withKeptIds<Request extends object>(request: Request): Request[] {
  // The quotes make an id match as a whole string: "a" is replaced in `{"sceneId":"a"}`, but not
  // inside "act". An id with two hidden neighbours gives three requests, the unchanged one first.
  const text = JSON.stringify(request);
  const others = Object.entries(keptBeside).flatMap(([visible, kept]) =>
    text.includes(`"${visible}"`) ? kept.map((id) => text.replaceAll(`"${visible}"`, `"${id}"`)) : [],
  );
  return [text, ...others].map((call) => JSON.parse(call));
}

test.each(Object.entries({ ...reading, ...editing }))(
  '%s answers without what the writer keeps from models',
  async (tool, parameters) => {
    // A search for the word "secret" itself is added, because it asks for the hidden texts
    // directly.
    const search = 'query' in parameters ? [{ ...parameters, query: 'secret' }] : [];
    for (const call of [...withKeptIds(parameters), ...search]) {
      // Editing tools change the story, so each call is undone before the next one and starts from
      // the same records.
      tools.sqlite.exec('savepoint call');
      // A refusal counts as an answer: its message is collected too and must not name what is
      // hidden.
      sent.push(JSON.stringify(await tools.call(tool, call).catch(({ message }) => message)));
      // Rolling back undoes the changes but leaves the savepoint open. The release then removes
      // it.
      tools.sqlite.exec('rollback to call; release call');
    }
    expectNoSecrets();
  },
);

/** Expressions for everything that a prompt can read. */
const readAll = (variables: Variables, path = ''): string[] =>
  Object.entries(variables).flatMap(([name, variable]) => [
    `{${path}${name}}`,
    ...(isVariables(variable) ? readAll(variable, `${path}${name}.`) : []),
  ]);

/** Functions that can write about any part of the story that the writer has chosen. */
const functions =
  `act.fullText act.summary chapter.fullText chapter.summary scene.fullText scene.fullTitle scene.references
  scene.labels scene.hasMention scene.hasReference pov.character formatLoreAsXml asXml lore.all`.split(/\s+/);

test('no request of the manuscript has a text that the writer keeps from models', async () => {
  const { documented, requestSpecific } = promptContextDocs;
  // One message reads everything that prompts can, so a single request covers all these
  // expressions.
  const expressions = [...readAll(documented), ...readAll(requestSpecific), '{chosen}'];
  expressions.push(...functions.map((name) => `{${name}(chosen)}`));
  const messages = [{ role: 'user', content: expressions.join('\n') }];
  const inputs = [{ id: 'chosen', key: 'chosen', name: 'Chosen', type: 'content_selection' }];
  const parts = { lore_entry: ids.ann, lore_detail: ids.home, scene: 'a', chapter: 'chapter', act: 'act' };
  // Hidden records are among the chosen ones, as if the writer had picked them for the prompt.
  const inputValues = {
    chosen: Object.entries(parts).flatMap(([type, id]) => idsBeside(id).map((one) => ({ type, id: one }))),
  };
  const prompts = {
    // Whatever is asked for, the same messages and inputs come back, so all kinds of request are
    // tested with the full set of expressions.
    getOne: (type: string) => ({ name: 'All', type, messages, inputs }) as unknown as Prompt,
  };
  // Stands in for the model: it records the contents and completes at once without any text.
  const model: LlmService = {
    async generate(request, { onComplete }) {
      sent.push(...request.map(({ content }) => content));
      onComplete();
    },
    estimateTokens: async () => null,
  };
  const ai = new AiOrchestrator(tools.db, prompts, model, async () => {});
  const callbacks = { onData() {}, onComplete() {}, onError() {} };
  const ask = async (kind: 'Prose' | 'SceneSummary' | 'TextEnhancement' | 'DialogueLine', target: object) => {
    for (const about of withKeptIds(target)) {
      // Another novel has requests of its own.
      if (Object.values(about).includes('foreign')) continue;
      const request = { promptId: 'dialogue_line', inputValues, ...about };
      // A summary can be refused for a hidden scene. The error is dropped, as only what was sent
      // matters, and the words expected below would expose a refusal of the visible scene.
      if (kind === 'SceneSummary') await ai.generateSceneSummary(request).catch(() => {});
      else await ai[`generate${kind}`](request, callbacks);
    }
  };

  await ask('Prose', { sceneId: 'a', beatNodeId: 'beat' });
  const story = ['The Weir', 'One', 'Water', 'Ferry', 'Ann rows.', 'Open.', 'Ann crosses.', 'Bea waits.'];
  expectNoSecrets(...story, 'Go on.', 'Rows.', 'Born poor.', 'age="40"');
  await ask('SceneSummary', { sceneId: 'a' });
  expectNoSecrets('Ann rows.');
  const rewriting = { sourceText: 'She rows on.' };
  await ask('TextEnhancement', { ...rewriting, targetType: 'scene', sceneId: 'a' });
  await ask('TextEnhancement', { ...rewriting, targetType: 'note', noteId: ids.note });
  const lore = { ...rewriting, targetType: 'loreEntry', loreEntryId: ids.ann };
  await ask('TextEnhancement', { ...lore, fieldKind: 'description' });
  await ask('TextEnhancement', { ...lore, fieldKind: 'custom_text', fieldId: ids.past });
  // Covers the four rewriting requests above together, with a word or a label from the note and
  // both lore fields.
  expectNoSecrets('She rows on.', 'Bea plans.', 'Ann > Description', 'Ann > Past');
  const line = { sceneId: 'a', textBeforeCursor: 'Snow.', textAfterCursor: '' };
  await ask('DialogueLine', { ...line, loreEntryId: ids.ann });
  // The writer may let a hidden character speak, and the model is told its name.
  const namesSpeaker = (request: string) => findSecrets(request).join() === 'secretHiddenEntryName';
  // Exactly one request may hold a secret, and it may hold just this name. It is taken out
  // afterwards, so the last check applies to the others without an exception.
  expect(sent.filter(namesSpeaker)).toHaveLength(1);
  sent.splice(sent.findIndex(namesSpeaker), 1);
  expectNoSecrets('Snow.');
});

/** Replaces all texts, as if the writer had hidden what they name. */
const hideTexts = (value: object): Record<string, unknown> =>
  JSON.parse(JSON.stringify(value), (name, part) => (typeof part === 'string' ? `secret${name}` : part));

test('no request of a chat has a text that the writer keeps from models', async () => {
  const service = await startChatService({ handles: tools });
  for (const tool of tools.registry.list()) service.toolRegistry.register(tool);
  const { novel, pov } = promptContextDocs.documented;
  const content = readAll({ novel, pov }).join('\n');
  // The expressions go into a component that the chat prompt includes, so included text is checked
  // as well.
  storePrompt(tools.db, { name: 'All', type: 'component', messages: [{ role: 'system', content }] });
  const messages = [{ role: 'system', content: '{include("All")}' } as const];
  const { id: promptId } = storePrompt(tools.db, { name: 'Chat', type: 'chat', messages });
  const parts = {
    loreEntry: ids.ann,
    note: ids.note,
    scene: 'a',
    chapter: 'chapter',
    act: 'act',
    novel: 'novel',
  };
  // Records of another novel cannot be attached.
  const attachments = Object.entries(parts).flatMap(([type, id]) =>
    idsBeside(id).flatMap((entityId) =>
      entityId === 'foreign' ? [] : ({ type, entityId } as ChatAttachmentRef),
    ),
  );

  for (const kind of ['standard', 'character'] as const) {
    const chat = await service.begin({ novelId: 'novel', kind, characterLoreEntryId: ids.ann });
    await service.send({ ...chat, text: 'Who is it?', promptId, attachments }).sent;
    const run = service.runs.at(-1)!;
    run.onData({ text: 'Nobody.' });
    run.onComplete();
    // The turn has to be over before the next message is sent.
    await eventually(() => expect(service.chat.turns.isGenerating(chat.conversationId)).toBe(false));

    // A reply breaks off after calls whose texts the writer has hidden since.
    await service.send({ ...chat, text: 'Who else?' }).sent;
    const broken = service.runs.at(-1)!;
    for (const [name, parameters] of Object.entries(editing)) {
      // Every string is replaced by "secret" and its key: a field `name` becomes "secretname". The
      // story itself stays unchanged, and only the recorded calls hold these texts.
      const params = hideTexts(parameters);
      // The texts are put into both the parameters and the result, as either could be repeated to
      // the model later.
      const call = { params, result: { changed: params } };
      broken.onTool!({ type: 'tool', id: name, name, state: 'completed', call, done: true });
    }
    broken.onError(new Error('The line is dead.'));
    // This message follows the broken reply, so its request is where the recorded calls could
    // return.
    await service.send({ ...chat, text: 'Go on.' }).sent;
    // Estimating builds a request too. What it measures is collected below with the messages of
    // the runs.
    await service.chat.estimates.estimateTokens({ ...chat, text: 'Why?', promptId, attachments });
  }
  sent.push(JSON.stringify([service.runs.map((run) => run.messages), service.measured]));
  // The calls must still be told with their arguments, so leaving them out entirely would not
  // pass.
  const calls = ['create_note', 'update_scene', 'batch_update_lore_entries'].map((tool) => `${tool} {`);
  expectNoSecrets('Ann rows.', 'Ann crosses.', 'Bea plans.', 'Rows.', 'Born poor.', ...calls);
});
