/*
 * Checks how lore entries, groups, fields and select options are stored, merged, listed and
 * undone, using the real models on a new test database for each test. The models from one
 * `buildStory` call share that database and one undo log, so a change made through `entries` or
 * `fields` can be checked in `undo` and reversed through `undoHistory`. Where a model offers no
 * view of a side effect, such as a link row, the tests query the tables directly. Expected step
 * lists are written newest first, the order in which the undo log returns them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel, paragraph } from '../../../test/support/small-novel';
import { docToPlainText, toEditorDocument } from '../../shared/documents/index';
import { buildStory } from '../app/story';
import { loreEntriesRelations, novelsTable, scenesToLoreEntries, seriesTable } from '../storage/schema';
import type { LoreEntriesModel } from './lore-entries';
import type { LoreFieldSelectOptionsModel } from './lore-field-options';
import type { LoreFieldsModel } from './lore-fields';
import { LoreGroupsModel } from './lore-groups';
import type { UndoHistoryModel } from './undo/undo-log';
import type { UndoHistoryService } from './undo/undo-service';

let handles: ReturnType<typeof createTestDatabase>;
let undo: UndoHistoryModel;
let undoHistory: UndoHistoryService;
let entries: LoreEntriesModel;
let fields: LoreFieldsModel;
let options: LoreFieldSelectOptionsModel;

// The clock is fixed before anything is stored, so the dates in the rows do not depend on when the
// tests run.
beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-03-01T10:00:00.000Z') });
  handles = createTestDatabase();
  const story = buildStory(handles);
  undo = story.undoLog;
  undoHistory = story.undoHistory;
  entries = story.loreEntries;
  fields = story.loreFields;
  options = story.loreFieldSelectOptions;
  insertSmallNovel(handles.db, { dawn: '' });
  // The series starts without a connection to the novel. The outline test relies on this and
  // connects them halfway through.
  handles.db.insert(seriesTable).values({ id: 'series', title: 'Rivers' }).run();
});

// The fake clock is global to the worker and the database handle stays open, so both must be given
// back even if a test fails.
afterEach(() => {
  vi.useRealTimers();
  handles.sqlite.close();
});

/**
 * The first item is the latest step, which is why a test can look at `steps()[0]` right after a
 * change.
 */
const steps = () => undo.list().map(({ actionType }) => actionType);
const addField = (name: string, type = 'text') => fields.create({ name, type, novelId: 'novel' }).id;
/**
 * The stored form of a text value. `contents` may be plain text or a serialized editor document,
 * and the tests use both.
 */
const textarea = (contents: string) => ({ textarea: { contents } });

// The columns are the text the page last knew, the stored text, the page's unsent text and the
// expected result. In the first row the stored text has gained " Tired." and the page has turned
// "Grey." into "Dark grey.", so both changes survive. In the second both replace the same word,
// and the page wins. Without a known text, as in the third, both texts are kept as paragraphs, the
// page's first. In the fourth the page clears the text, yet the addition it had not seen remains.
test.each([
  ['Grey.', 'Grey. Tired.', 'Dark grey.', 'Dark grey. Tired.'],
  ['Grey.', 'Blue.', 'Green.', 'Green.'],
  [null, 'Tired.', 'Grey.', 'Grey.\n\nTired.'],
  ['Grey.', 'Grey. Tired.', null, 'Tired.'],
  ['Grey.', 'Blue.', null, ''],
])(
  'unsent text of a closed page is merged with later changes of the text %j',
  async (known, theirs, own, both) => {
    const eyes = addField('Eyes');
    // A null text passes through as null, which clears the field, while other texts are wrapped.
    // The same shape serves as patch and as `known`, so the two can be compared field by field.
    const changeTo = (text: string | null) => ({ changedFields: { [eyes]: text && textarea(text) } });
    const { id } = entries.create({ name: 'Ann', novelId: 'novel', fields: changeTo(theirs).changedFields });
    const entry = entries.update(id, { ...changeTo(own), edit: { known: changeTo(known) } });
    const content = entry!.loreEntriesToLoreFields![0]!.content as ReturnType<typeof textarea> | null;
    // Compared as plain text, because the merged value may be a string or a document. Paragraphs
    // are then separated by a blank line.
    expect(docToPlainText(toEditorDocument(content?.textarea.contents))).toBe(both);
  },
);

test('an entry contains its custom fields, and an update changes only the given ones', async () => {
  const [eyes, home] = [addField('Eyes'), addField('Home')];
  const { id } = entries.create({ name: '', novelId: 'novel', fields: { [eyes]: textarea('grey') } });
  // Names are sorted because the order of an entry's fields is not part of what is tested.
  const details = () =>
    entries
      .getOne(id)
      ?.loreEntriesToLoreFields?.map(({ loreField }) => loreField.name)
      .sort();
  expect(entries.getOne(id)).toMatchObject({ name: 'Untitled Entry', aliases: [], aiVisibility: 'visible' });
  // A patch without any field key must leave the custom fields alone.
  entries.update(id, { color: 'red' });
  expect(details()).toEqual(['Eyes']);
  // `changedFields` adds or replaces single values, so Eyes stays although it is not mentioned.
  entries.update(id, { changedFields: { [home]: textarea('the mill') } });
  expect(details()).toEqual(['Eyes', 'Home']);
  // Null and removal differ: Home keeps its row with null content, while the row of Eyes is
  // deleted.
  entries.update(id, { changedFields: { [home]: null }, removedFields: [eyes] });
  expect(entries.getOne(id)?.loreEntriesToLoreFields).toMatchObject([{ loreFieldId: home, content: null }]);
  // `fields` is the complete set, unlike `changedFields`. Home is not in it and therefore
  // disappears, and an empty set removes the rest.
  entries.update(id, { fields: { [eyes]: textarea('green') } });
  expect(details()).toEqual(['Eyes']);
  entries.update(id, { fields: {} });
  expect(details()).toEqual([]);

  // The five updates form one step, with the state before the first and the state after the last.
  expect(undo.list()).toMatchObject([
    {
      actionType: 'lore.entry.update',
      before: { color: null, fields: { [eyes]: textarea('grey') } },
      after: { color: 'red', fields: {} },
    },
    { actionType: 'lore.entry.create', before: null, after: { fields: { [eyes]: textarea('grey') } } },
    { actionType: 'lore.field.create' },
    { actionType: 'lore.field.create' },
  ]);
  // The unknown field makes the whole update fail, so the new name in the same patch must not be
  // stored either.
  expect(() => entries.update(id, { name: 'x', fields: { gone: null } })).toThrow();
  expect(entries.getOne(id)?.name).toBe('Untitled Entry');
  // An unknown entry gives null here, whereas removing one throws.
  expect(entries.update('gone', { name: 'x', fields: { [eyes]: textarea('blue') } })).toBeNull();
});

test('a restored entry gets all of its links back', async () => {
  const ann = entries.create({ name: 'Ann', novelId: 'novel' }).id;
  const tom = entries.create({ name: 'Tom', novelId: 'novel' }).id;
  handles.db.insert(scenesToLoreEntries).values({ sceneId: 'dawn', loreEntryId: ann }).run();
  // The relation is stored on Tom's side, so deleting Ann has to find it through `relatedId`.
  handles.db.insert(loreEntriesRelations).values({ loreEntryId: tom, relatedId: ann }).run();
  handles.db.run(
    `insert into chat_conversations (id, title, novel_id, character_lore_entry_id) values ('chat', 'Talk', 'novel', '${ann}')`,
  );
  // The third value is null if the conversation has lost its character, but would be undefined if
  // the conversation itself were gone.
  const tied = () => [
    handles.db.select().from(scenesToLoreEntries).all().length,
    handles.db.select().from(loreEntriesRelations).all().length,
    handles.sqlite.prepare('select character_lore_entry_id from chat_conversations').pluck().get(),
  ];
  expect(entries.remove(ann)).toMatchObject({ id: ann, name: 'Ann' });
  expect(tied()).toEqual([0, 0, null]);
  await undoHistory.undo();
  expect(tied()).toEqual([1, 1, ann]);
  expect(() => entries.remove('gone')).toThrow('Lore entry to delete not found');
});

test('a novel lists its own lore, and that of its series on request', () => {
  const groups = new LoreGroupsModel(handles.db);
  // Entries and groups must answer the same filters in the same way, so both go through identical
  // steps.
  for (const service of [entries, groups]) {
    service.create({ name: 'Mill', novelId: 'novel' });
    service.create({ name: 'River', seriesId: 'series' });
    const names = (filter: object) => service.list({ filter }).data.map(({ name }) => name);
    expect(names({ novelId: 'novel' })).toEqual(['Mill']);
    expect(names({ seriesId: 'series' })).toEqual(['River']);
    // Two owners widen the result: a record matches if it belongs to the novel or to the series.
    expect(names({ novelId: 'novel', seriesId: 'series' })).toEqual(['River', 'Mill']);
    expect(names({ q: 'MIL' })).toEqual(['Mill']);
    // The name has a curly apostrophe and Cyrillic capitals, the query a straight one and small
    // letters. SQLite's own case folding covers ASCII alone, so a plain LIKE would not find it.
    service.create({ name: 'О’Мара' });
    expect(names({ q: "о'м" })).toEqual(['О’Мара']);
  }
  const { id } = groups.create({ name: 'People', tags: ['a'], novelId: 'novel' });
  expect(groups.update(id, { name: 'Folk' })).toMatchObject({ name: 'Folk', tags: ['a'] });
  expect(groups.remove(id).name).toBe('Folk');
  expect(groups.getOne(id)).toBeNull();
});

test('the outline of the lore contains the fields shown in lists, including the lore of the series', () => {
  const side = fields.create({ name: 'Side', type: 'dropdown', showInList: true }).id;
  const [trade, secret] = [
    fields.create({ name: 'Trade', type: 'line', showInList: true }).id,
    addField('Secret'),
  ];
  const north = options.create({ loreFieldId: side, label: 'North', color: 'blue' }).id;
  // A text value that is a serialized document must appear in the outline as its plain text,
  // "Miller".
  const said = JSON.stringify(paragraph('Miller'));
  entries.create({
    name: 'Ann',
    novelId: 'novel',
    description: JSON.stringify({
      type: 'doc',
      content: ['She rows.', 'x'.repeat(900)].map((text) => paragraph(text).content![0]!),
    }),
    fields: {
      [side]: { select: { values: [north] } },
      [trade]: textarea(said),
      [secret]: textarea('Her father'),
    },
  });
  // The chosen option does not exist, so River is expected to show no details although Side is a
  // listed field.
  entries.create({ name: 'River', seriesId: 'series', fields: { [side]: { select: { values: ['gone'] } } } });
  // The paragraphs are joined by a space and cut at 200 characters: "She rows. " takes 10, which
  // leaves 190 of the 900. Secret is absent because it is not shown in lists.
  expect(entries.outline('novel')).toMatchObject([
    {
      name: 'Ann',
      description: `She rows. ${'x'.repeat(190)}`,
      shownDetails: [
        { fieldId: side, value: 'North', color: 'blue' },
        { fieldId: trade, value: 'Miller' },
      ],
    },
  ]);
  // From here on the novel belongs to the series, so the same call also returns River.
  handles.db.update(novelsTable).set({ seriesId: 'series' }).run();
  expect(entries.outline('novel').map(({ name, shownDetails }) => [name, shownDetails.length])).toEqual([
    ['Ann', 2],
    ['River', 0],
  ]);
});

test('an update changes only the given values of a field, and is not recorded if nothing differs', () => {
  const { id } = fields.create({ name: 'Eyes', type: 'line', collects: ['character'], aiContext: 'never' });
  const renamed = { name: 'Gaze', aiContext: 'never', collects: ['character'], showInList: false };
  expect(fields.update(id, { name: 'Gaze' })).toMatchObject(renamed);
  // Lists are compared by content: a new array with the same item is no change, so the log keeps a
  // single update.
  fields.update(id, { name: 'Gaze', collects: ['character'] });
  expect(steps()).toEqual(['lore.field.update', 'lore.field.create']);
  expect(() => fields.update('gone', {})).toThrow('Lore field to update not found');
});

test('a removed field is hidden with its options, and restored with them', async () => {
  const id = addField('Side', 'dropdown');
  const [north, south] = ['North', 'South'].map((label) => options.create({ loreFieldId: id, label }).id);
  // North is removed on its own before the field, so restoring the field later must not bring it
  // back.
  options.remove(north!);
  const shown = () => fields.getOne(id)?.selectOptions?.map(({ label }) => label);
  expect(shown()).toEqual(['South']);

  expect(fields.remove(id).state).toBe('archived');
  // Removing an archived field again succeeds without effect, and the log holds one deletion. A
  // single undo is therefore enough.
  expect(fields.remove(id).state).toBe('archived');
  expect([fields.list().total, shown(), options.getOne(south!)?.state]).toEqual([0, [], 'archived']);
  expect(steps().filter((step) => step === 'lore.field.delete')).toHaveLength(1);

  await undoHistory.undo();
  expect([fields.list().total, shown()]).toEqual([1, ['South']]);
});

test('options can be reordered', () => {
  const id = addField('Side', 'dropdown');
  expect(() => options.create({ loreFieldId: id, label: '' })).toThrow('Label is required');
  const [a, b, c] = ['a', 'b', 'c'].map((label) => options.create({ loreFieldId: id, label }).id);
  options.update(c!, { position: 5 });
  // A missing label gets a default, and the position follows the highest one in use: 5 + 1 = 6.
  expect(options.create({ loreFieldId: id })).toMatchObject({ label: 'Untitled Option', position: 6 });
  const order = () =>
    fields
      .getOne(id)
      ?.selectOptions?.map((option) => option.label.slice(0, 1))
      .join('');

  // a and b already stand in this order, so nothing is recorded.
  fields.reorderOptions(id, [a!, b!]);
  expect(steps()[0]).not.toBe('lore.field.option.reorder');
  // Unknown ids are skipped, and options left out follow in their old order: from a, b, c, U the
  // call puts c and a first, then b and U.
  fields.reorderOptions(id, [c!, 'gone', a!]);
  expect(order()).toBe('cabU');
  // A new order is recorded as a change of the field, not of its options.
  expect(undo.list()[0]).toMatchObject({ entityType: 'lore_field', entityId: id, novelId: 'novel' });
  expect(() => options.update('gone', {})).toThrow('Lore field option to update not found');
});
