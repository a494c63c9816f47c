/*
 * Tests the prompt models against a real test database, with the undo history attached. Each test
 * gets a fresh database and a clock that moves only when the test moves it, because the merging of
 * undo steps and the age of components depend on time. Undo and redo run through buildStory on the
 * same handles, so they replay the steps that the models recorded. Some tests write rows directly,
 * to set up states that the models refuse or offer no method for.
 */
import { gzipSync } from 'node:zlib';
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { buildStory } from '../app/story';
import {
  llmProvidersTable,
  promptInputsTable,
  promptLibraryMessagesTable,
  promptLibraryTable,
  promptsTable,
} from '../storage/schema';
import { UndoHistoryModel } from '../story/undo/undo-log';
import { PromptLibraryModel } from './prompt-library';
import { PromptInputsModel, PromptMessagesModel, PromptModelsModel } from './prompt-parts';
import { PromptsModel } from './prompts';

let handles: ReturnType<typeof createTestDatabase>;
let undo: UndoHistoryModel;
let prompts: PromptsModel;
let inputs: PromptInputsModel;
let messages: PromptMessagesModel;
let models: PromptModelsModel;

beforeEach(() => {
  // The stopped clock makes time stamps comparable. Writes that follow each other without an
  // advance fall within the two seconds in which updates are merged.
  vi.useFakeTimers({ now: new Date('2026-03-01T10:00:00.000Z') });
  handles = createTestDatabase();
  undo = new UndoHistoryModel(handles.db);
  prompts = new PromptsModel(handles.db, undo);
  inputs = new PromptInputsModel(handles.db, prompts);
  messages = new PromptMessagesModel(handles.db, prompts);
  models = new PromptModelsModel(handles.db, prompts);
  // Both providers have the name "Studio" on purpose: the import test needs a connection name that
  // is ambiguous until the provider key decides.
  for (const [id, providerKey] of [
    ['lan', 'lmstudio'],
    ['cloud', 'ollama'],
  ] as const) {
    handles.db.insert(llmProvidersTable).values({ id, providerKey, name: 'Studio' }).run();
  }
});
afterEach(() => {
  vi.useRealTimers();
  handles.sqlite.close();
});

test('prompts are listed as a writer sorts names', () => {
  const names = ['вірш', 'Ірис', 'Абетка', 'Zest', 'apple'];
  for (const name of names) prompts.create({ name, type: 'chat' });
  const { data } = prompts.list({ sort: { field: 'name', order: 'ASC' } });
  // Sorting by character code would put "Zest" before "apple" and "Ірис" before "вірш". The
  // expected order ignores case and follows the alphabet, with Latin names before Cyrillic ones.
  expect(data.map(({ name }) => name)).toEqual(['apple', 'Zest', 'Абетка', 'вірш', 'Ірис']);
});

test('a damaged prompt hides only itself', () => {
  const [damaged, intact] = ['Old', 'New'].map((name) => prompts.create({ name, type: 'chat' }));
  // The row is damaged with plain SQL because create refuses an empty name.
  handles.sqlite.prepare("UPDATE prompts SET name = '' WHERE id = ?").run(damaged!.id);
  expect(prompts.list().data.map(({ id }) => id)).toEqual([intact!.id]);
});

/** A prompt with an input, a message and a model. */
function createWhole() {
  const { id } = prompts.create({ name: 'Outline', type: 'scene_beat_completion', description: 'Plans.' });
  inputs.create({
    promptId: id,
    name: 'Target length',
    type: 'content_selection',
    allowMultiple: true,
    settings: { scene: { enabled: true }, lore_entry: { enabled: true }, act: { enabled: false } },
  });
  // The connection has to be one of the providers inserted in beforeEach, since a foreign key
  // guards it.
  models.create({ promptId: id, connectionId: 'lan', modelId: 'm', settings: { temperature: { value: 1 } } });
  return prompts.getOne(id)!;
}
const addComponent = (name: string, content: string) => {
  const { id } = prompts.create({ name, type: 'component' });
  messages.create({ promptId: id, role: 'system', content });
  return id;
};
/**
 * Inserts the library row and its single message directly. The default name equals libraryId,
 * while the returned id has a prefix, so the two cannot be confused in a lookup.
 */
const addToLibrary = (libraryId: string, fields: object, content = '') => {
  const id = `prompt_lib_${libraryId}`;
  const now = new Date().toISOString();
  const row = { id, libraryId, name: libraryId, createdAt: now, updatedAt: now, ...fields };
  handles.db.insert(promptLibraryTable).values(row).run();
  handles.db
    .insert(promptLibraryMessagesTable)
    .values({ promptLibraryId: id, role: 'system', content })
    .run();
  return id;
};

test('a new prompt is a chat prompt with a message to begin with; a component is empty', () => {
  const { id, type } = prompts.create({ name: 'Fresh' });
  expect(type).toBe('chat');
  // The prompt is read again because create returns it without its messages.
  expect(prompts.getOne(id)?.messages).toMatchObject([
    { position: 0, role: 'system', content: expect.stringMatching(/^You are an expert novelist\. /) },
  ]);
  const component = prompts.create({ name: 'Part', type: 'component' });
  expect(prompts.getOne(component.id)?.messages).toEqual([]);
  expect(() => prompts.create({ name: '' })).toThrow('Name is required');
  // Without a sort the list is ordered by name, descending, so "Part" comes before "Fresh".
  expect(prompts.list().data.map(({ name }) => name)).toEqual(['Part', 'Fresh']);
});

test('an update changes only the given fields', () => {
  const { id } = createWhole();
  expect(prompts.update(id, { name: 'Plan' })).toMatchObject({
    name: 'Plan',
    type: 'scene_beat_completion',
    description: 'Plans.',
  });
  // Null clears a field, whereas a field that is left out keeps its value.
  expect(prompts.update(id, { description: null }).description).toBeNull();
  // The update statement matches no row and raises no error itself; the failure comes from reading
  // the prompt afterwards.
  expect(() => prompts.update('gone', { name: 'x' })).toThrow(
    expect.objectContaining({ message: 'Prompt not found after update.', code: 'gone' }),
  );
  expect(() => prompts.remove('gone')).toThrow('Prompt not found.');
});

test('a copy has everything of the original under ids of its own', () => {
  const original = createWhole();
  const copy = prompts.duplicate(original.id);
  // Removes id and promptId at each depth, because JSON.stringify leaves out properties whose
  // replacement is undefined. Time stamps stay in the comparison and match because the clock does
  // not move in this test.
  const withoutIds = (value: unknown) =>
    JSON.parse(JSON.stringify(value, (key, inner) => (/^(id|promptId)$/.test(key) ? undefined : inner)));
  expect(withoutIds(copy)).toEqual({ ...withoutIds(original), name: 'Outline (Copy)' });
  expect(copy.messages?.[0]?.id).not.toBe(original.messages?.[0]?.id);
  expect(() => prompts.duplicate('gone')).toThrow('Prompt not found.');
});

test('undoing a deletion brings the same prompt back, with the same parts', async () => {
  const whole = createWhole();
  prompts.remove(whole.id);
  // The model deletes only the prompt's row, so an empty input table shows that the database
  // removes the parts along with it.
  expect(handles.db.select().from(promptInputsTable).all()).toEqual([]);
  const [deletion] = undo.list();
  expect(deletion).toMatchObject({ actionType: 'prompt.delete', entityType: 'prompt', novelId: null });
  await buildStory(handles).undoHistory.undo();
  // The comparison includes the ids, so the restored prompt and its parts must be the same records
  // and not new copies.
  expect(prompts.getOne(whole.id)).toEqual(whole);
});

test('every change of a prompt, from creation to deletion, can be undone and redone', async () => {
  const { undoHistory } = buildStory(handles);
  // Leaves out updatedAt, so the states are compared by content and order, whatever time a
  // replayed step writes.
  const rows = () => prompts.list().data.map(({ updatedAt: _, ...prompt }) => prompt);
  const later = <Result>(write: () => Result) => {
    // Five seconds are more than the merging window of two, so each write becomes a step of its
    // own.
    vi.advanceTimersByTime(5000);
    return write();
  };
  const { id } = prompts.create({ name: 'First' });
  later(() => messages.create({ promptId: id, role: 'user', content: 'Go' }));
  later(() => prompts.duplicate(id));
  later(() => prompts.update(id, { name: 'Second', nsfw: true }));
  const end = rows();
  later(() => prompts.remove(id));
  const rowsAfter = rows();

  // Five writes were made: create, add a message, duplicate, update and remove. Five undos
  // therefore lead back to an empty list.
  for (let step = 0; step < 5; step += 1) await undoHistory.undo();
  expect(rows()).toEqual([]);
  // Four redos stop just before the deletion, where the state must equal the one saved in end. The
  // fifth repeats the deletion.
  for (let step = 0; step < 4; step += 1) await undoHistory.redo();
  expect(rows()).toEqual(end);
  await undoHistory.redo();
  expect(rows()).toEqual(rowsAfter);
});

test('a prompt whose model’s connection is gone comes back without that model', async () => {
  const whole = createWhole();
  models.create({ promptId: whole.id, connectionId: 'cloud', modelId: 'n' });
  const snapshot = prompts.getOne(whole.id)!;
  prompts.remove(whole.id);
  // The connection disappears while the prompt is deleted, so the stored step refers to a provider
  // that no longer exists.
  handles.db.delete(llmProvidersTable).where(eq(llmProvidersTable.id, 'lan')).run();
  await buildStory(handles).undoHistory.undo();
  const { models: restored, ...rest } = prompts.getOne(whole.id)!;
  // Only the model on "cloud" returns. The next check puts the old models back into the comparison
  // to show that nothing else was lost.
  expect(restored).toEqual([snapshot.models![1]]);
  expect({ ...rest, models: snapshot.models }).toEqual(snapshot);
});

test('edits that follow quickly are one step of undo, whatever part of the prompt they change', () => {
  const { id, messages: [first] = [] } = prompts.getOne(prompts.create({ name: 'Draft' }).id)!;
  const before = prompts.getOne(id);
  messages.update(first!.id, { content: 'One' });
  // 1.5 seconds is within the window, so the edit of the message and the renaming become one step.
  // Its before is the state ahead of the first edit and its after the state following the second.
  vi.advanceTimersByTime(1500);
  prompts.update(id, { name: 'Second draft' });
  const updates = () => undo.list().filter(({ actionType }) => actionType === 'prompt.update');
  expect(updates()).toMatchObject([
    { before, after: { name: 'Second draft', messages: [{ content: 'One' }] } },
  ]);

  // 2.5 seconds is past the window, so the next edit starts a new step.
  vi.advanceTimersByTime(2500);
  messages.update(first!.id, { content: 'Two', __undoGroupId: 'a' });
  // The same wait does not split the two edits of group "a", because they share a group id. The
  // edit of group "b" follows at once and still gets its own step.
  vi.advanceTimersByTime(2500);
  messages.update(first!.id, { content: 'Three', __undoGroupId: 'a' });
  messages.update(first!.id, { content: 'Four', __undoGroupId: 'b' });
  // The newest step comes first; null belongs to the merged edits that had no group.
  expect(updates().map(({ groupId }) => groupId)).toEqual(['b', 'a', null]);

  const steps = undo.list().length;
  // A patch with nothing but a group id changes nothing and adds no step, and neither does a write
  // with skipUndo.
  messages.update(first!.id, { __undoGroupId: 'c' });
  prompts.update(id, { name: 'Silent' }, { skipUndo: true });
  expect(undo.list()).toHaveLength(steps);
});

test('a renamed input keeps the key that templates use', () => {
  const { id: promptId } = prompts.create({ name: 'Draft' });
  // Inserted directly to get an input without a key, since the model would work one out.
  handles.db
    .insert(promptInputsTable)
    .values({ id: 'old', promptId, name: 'Main hero', type: 'checkbox' })
    .run();
  // The key comes from the old name "Main hero", not from "Villain".
  expect(inputs.update('old', { name: 'Villain' }).key).toBe('mainHero');
  expect(inputs.update('old', { key: ' foe ' }).key).toBe('foe');
  // A blank key asks for a new one, which now comes from the current name.
  expect(inputs.update('old', { key: ' ' }).key).toBe('villain');
  // A blank name gives no key. The prompt must still be readable.
  inputs.create({ promptId, name: ' ', type: 'checkbox' });
  expect(prompts.list().data[0]?.inputs?.map(({ key }) => key)).toEqual(['villain', null]);
  expect(() => inputs.update('gone', {})).toThrow('Prompt input not found');
});

test('reordering ignores the messages of other prompts', () => {
  // A component starts without messages, so the first one added gets position 0.
  const ofPrompt = { promptId: prompts.create({ name: 'Draft', type: 'component' }).id };
  const other = prompts.getOne(prompts.create({ name: 'Other' }).id)!.messages![0]!.id;
  // A new message without a position goes to the end.
  const [a, b, c] = ['a', 'b', 'c'].map(
    (content) => messages.create({ ...ofPrompt, role: 'user', content }).id,
  );
  expect([a, b, c].map((id) => messages.getOne(id!)?.position)).toEqual([0, 1, 2]);
  // The foreign id takes up index 1 but matches no row. Message positions start at 1 when
  // reordered, so c gets 1, a gets 3 and b gets 4.
  messages.reorder(ofPrompt.promptId, [c!, other, a!, b!]);
  const { data, total } = messages.list({ filter: ofPrompt, sort: { order: 'ASC' } });
  expect(data.map(({ content, position }) => [content, position])).toEqual([
    ['c', 1],
    ['a', 3],
    ['b', 4],
  ]);
  expect(total).toBe(3);
  // The other prompt's message must not have moved to 2, the position its place in the list would
  // give.
  expect(messages.getOne(other)?.position).toBe(0);
});

test('new models and copies go to the end', () => {
  const ofPrompt = { promptId: prompts.create({ name: 'Draft' }).id, connectionId: 'lan' };
  const fast = models.create({ ...ofPrompt, name: ' Fast ', modelId: 'm' });
  const slow = models.create(ofPrompt);
  // The blank name counts as missing, so the copy is called "Fast Copy". It lands behind slow and
  // not next to its original.
  const copy = models.clone({ id: fast.id, name: '  ' });
  expect([fast, slow, copy]).toMatchObject([
    { name: 'Fast', position: 0 },
    { name: '', position: 1, modelId: null, settings: {} },
    { name: 'Fast Copy', position: 2, modelId: 'm' },
  ]);
  const temperature = { enabled: true, value: 0.5 };
  models.update(fast.id, { settings: { temperature } });
  // The second update names only modelId, so the settings from the first must still be there.
  expect(models.update(fast.id, { modelId: null })).toMatchObject({
    name: 'Fast',
    modelId: null,
    settings: { temperature },
  });
  const setTooHot = () => models.update(fast.id, { settings: { temperature: { enabled: true, value: 3 } } });
  expect(setTooHot).toThrow();
  expect(() => models.create({ ...ofPrompt, connectionId: 'gone' })).toThrow('FOREIGN KEY');
  expect(() => models.remove('gone')).toThrow('Prompt model gone not found.');
});

test('an include uses the writer’s copy of a library component first, then a component of that name, then the library', () => {
  // The library component, the writer's own component and the copy all start with the name
  // "style", so only the order of precedence decides which one is found.
  const inLibrary = addToLibrary('style', { type: 'component', version: 3 }, 'library');
  const found = () => prompts.getComponentTemplateByReference('style');
  expect(found()).toBe('library');
  expect(prompts.getComponentByReference('style')).toMatchObject({ libraryPromptVersion: 3 });
  addComponent('style', 'named');
  expect(found()).toBe('named');
  const copy = new PromptLibraryModel(handles.db).addToMyPrompts(inLibrary);
  messages.update(copy.messages![0]!.id, { content: 'copied' });
  // After the renaming only the link to the library can lead from "style" to this copy.
  prompts.update(copy.id, { name: 'My style' });
  expect(found()).toBe('copied');

  prompts.create({ name: 'chat' });
  // A prompt of that name exists but is no component, so the reference finds nothing.
  expect(prompts.getComponentTemplateByReference('chat')).toBeNull();
  addComponent('blank', '');
  // An empty component exists and gives an empty text, which callers must tell apart from the null
  // of a missing one.
  expect(prompts.getComponentTemplateByReference('blank')).toBe('');
});

test('of two components with one name the oldest is included, also after an undo of its deletion', async () => {
  const oldest = addComponent('Tone', 'Warm.');
  // One millisecond is enough to give the two components different creation times.
  vi.advanceTimersByTime(1);
  addComponent('Tone', 'Cold.');
  const found = () => prompts.getComponentByReference('Tone')!.id;
  const listed = () => prompts.list({ sort: { field: 'name', order: 'ASC' } }).data.map(({ id }) => id);
  const order = listed();
  expect(found()).toBe(oldest);
  // Deletes and restores each component in turn. A restored row must keep whatever decides its age
  // and its place in the list, or the lookup would switch to the other one.
  for (const id of order) {
    prompts.remove(id);
    await buildStory(handles).undoHistory.undo();
    expect([found(), listed()]).toEqual([oldest, order]);
  }
});

test('missing components are found through other components, even through ones that include each other', () => {
  const a = addComponent('A', '{include("B")}{include("Z")}');
  addComponent('B', '{include("A")}{include("C")}');
  // A is read first and lacks Z; B is read next and lacks C. B's include of A must not start the
  // search again.
  expect(prompts.findMissingComponents(a)).toEqual(['Z', 'C']);
  expect(prompts.findMissingComponents('gone')).toEqual([]);
});

test('a library prompt is copied once, and brings its components', () => {
  const library = new PromptLibraryModel(handles.db);
  const tone = addToLibrary('tone', { type: 'component', name: 'Tone' });
  const scene = addToLibrary('scene', { type: 'chat', name: 'Scene', description: 'Writes Dialogue' });
  // Makes Tone a dependency of Scene, which is what causes it to be copied too.
  handles.sqlite
    .prepare(
      'insert into prompt_library_dependencies (id, prompt_library_id, dependency_prompt_library_id) values (?, ?, ?)',
    )
    .run('d', scene, tone);
  const copy = library.addToMyPrompts(scene);
  expect(copy).toMatchObject({
    name: 'Scene... (copy)',
    libraryPromptId: scene,
    messages: [{ role: 'system' }],
  });
  // The second call must return the existing copy, with the same ids.
  expect(library.addToMyPrompts(scene)).toEqual(copy);
  const names = handles.db.select().from(promptsTable).all();
  // The chat prompt gets the suffix and the component keeps its name, so that includes of "Tone"
  // still work.
  expect(names.map(({ name }) => name).sort()).toEqual(['Scene... (copy)', 'Tone']);
  expect(() => library.addToMyPrompts('gone')).toThrow('Prompt not found in library.');

  expect(library.getOne(scene)?.dependencies).toEqual([{ id: tone, name: 'Tone', type: 'component' }]);
  // The search term is trimmed, ignores case and matches here in the description, not in the name.
  expect(library.list({ filter: { q: ' DIALOGUE ' } })).toMatchObject({ total: 1, data: [{ id: scene }] });
  expect(library.list().data.map(({ name }) => name)).toEqual(['Scene', 'Tone']);
});

/**
 * Builds an import string in the expected layers: JSON, compressed with gzip, written as base64.
 */
const encode = (value: unknown) => gzipSync(JSON.stringify(value)).toString('base64');

test('a prompt sent to another writer arrives whole, without its models', () => {
  const original = createWhole();
  const { encoded } = prompts.exportToEncoded(original.id);
  // Puts a space and a line break after each 40 characters, as a mail program might. The import
  // has to ignore them.
  const broken = encoded.replace(/(.{40})/g, '$1 \r\n');
  const copy = prompts.importFromEncoded({ encoded: broken });
  const { name, description, type, nsfw } = original;
  expect(copy).toMatchObject({ name, description, type, nsfw, models: [] });
  expect(copy.messages).toMatchObject([{ role: 'system', content: original.messages![0]!.content }]);
  // The ids are left out because the import gives its parts new ones.
  const { id: _, promptId: __, ...input } = original.inputs![0]!;
  expect(copy.inputs).toMatchObject([input]);
  expect(undo.list()[0]).toMatchObject({ actionType: 'prompt.create', entityId: copy.id });
});

test('an imported component gets a new name when a component of that name exists', () => {
  const inLibrary = addToLibrary('style', { type: 'component' }, 'library');
  const component = { type: 'component', messages: [{ text: 'foreign' }] };
  const link = { tamberlyn: { libraryPromptId: inLibrary, libraryPromptVersion: 1 } };
  // The name "style" is taken by the library alone at first, which already forces "style (2)"; the
  // second import then finds that taken and gets "style (3)". The link to the library is dropped,
  // since a linked component would be found ahead of the library's own.
  const names = [1, 2].map(() => prompts.importFromEncoded(encode({ ...component, ...link, name: 'style' })));
  expect(names).toMatchObject([
    { name: 'style (2)', libraryPromptId: null },
    { name: 'style (3)', libraryPromptId: null },
  ]);
  expect(prompts.getComponentTemplateByReference('style')).toBe('library');
  expect(prompts.importFromEncoded(encode({ ...component, name: 'Mood' })).name).toBe('Mood');
});

test('an imported prompt of another program keeps everything that is recognized', () => {
  const line = encode({
    name: 'Foreign',
    type: 'Scene Summarization',
    extra: 1,
    messages: [{ content: 'One' }, { type: 'USER', text: 'Two' }],
    inputs: [
      { name: '  ' },
      { name: 'Parts', mode: 'Multiple', types: ['Notes', 'lore', 'saga'] },
      { name: 'Free text' },
    ],
    tamberlyn: {
      libraryPromptId: 'prompt_lib_gone',
      libraryPromptVersion: 2,
      models: [
        { connectionName: 'Studio', providerKey: 'ollama', modelId: 'm' },
        { connectionName: 'Studio', name: 'Which?' },
        { connectionId: 'cloud', modelId: '' },
      ],
    },
  });
  // The input with a blank name is dropped but still counts, so the others have positions 1 and 2.
  // The first model is settled by its provider key, the second is dropped because "Studio" fits
  // two connections, and the third is found by its id, with its blank modelId turned into null.
  const prompt = prompts.importFromEncoded(line);
  expect(prompt).toMatchObject({
    type: 'scene_summarization',
    libraryPromptId: null,
    libraryPromptVersion: null,
    messages: [
      { role: 'system', content: 'One' },
      { role: 'user', content: 'Two' },
    ],
    inputs: [
      { position: 1, key: 'parts', type: 'content_selection', allowMultiple: true },
      { position: 2, key: 'freeText', type: 'custom_content', settings: { allowCustom: true } },
    ],
    models: [
      { connectionId: 'cloud', modelId: 'm', position: 0 },
      { connectionId: 'cloud', modelId: null },
    ],
  });
  // "Notes" and "lore" are recognized, "saga" is not and disappears without an error.
  expect(prompt.inputs![0]!.settings).toEqual({
    note: { enabled: true },
    lore_entry: {
      enabled: true,
      allowedEntryTypes: ['character', 'location', 'object', 'lore', 'subplot', 'other'],
    },
  });
});

// The cases follow the stages of an import: empty text, decoding, JSON, structure and the number
// of parts. The 30 million characters shrink to a short string, so that case shows a limit on the
// unpacked size. The 2000 nested brackets are valid JSON and fail only at the structure stage.
test.each([
  [' \n ', 'Import string is empty. Please paste the copied value from the other service.'],
  ['aGVsbG8=', 'Unable to decode prompt import. Double-check that you copied the entire value.'],
  [
    encode('x'.repeat(30_000_000)),
    'Unable to decode prompt import. Double-check that you copied the entire value.',
  ],
  [
    gzipSync('{').toString('base64'),
    'The imported data is not valid JSON. Please ensure you copied the correct string.',
  ],
  [
    gzipSync(`{"name":"A","x":${'['.repeat(2000)}${']'.repeat(2000)}}`).toString('base64'),
    'The imported prompt structure is not recognized. Please verify the export format.',
  ],
  [
    encode({ name: 'A', messages: Array(30_000).fill({ text: '' }) }),
    'The imported prompt has 30000 parts. 500 are the most that a prompt can have.',
  ],
  [encode({ name: '' }), 'The imported prompt structure is not recognized. Please verify the export format.'],
])('%.12s is refused with a reason', (line, message) => {
  expect(() => prompts.importFromEncoded(line)).toThrow(message);
  // A refused import must not leave a prompt behind.
  expect(prompts.list().total).toBe(0);
});
