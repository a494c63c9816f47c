/*
 * Runs the lore tools against a database that is set up anew for each test. The tests prepare
 * entries and fields through tools.story, which writes to the store without the limits of the
 * tools, and then act as the model with tools.call, or with tools.begin when several calls belong
 * to one reply. They check both the answer and what is stored, since a value hidden from the model
 * must be absent from the first and intact in the second. Refused calls are checked by comparing
 * tools.stored() before and after.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, expect, test } from 'vitest';
import { openChatTools } from '../../../../../test/support/chat-tools';
import { paragraph } from '../../../../../test/support/small-novel';
import { richTextToPlainText } from '../../../../shared/documents/index';
import type { LoreFieldInput } from '../../../../shared/records/lore';
import { novelsTable, seriesTable } from '../../../storage/schema';

let tools: ReturnType<typeof openChatTools>;
beforeEach(() => {
  tools = openChatTools();
  tools.db.insert(seriesTable).values({ id: 'series', title: 'Rivers' }).run();
  // There is no where clause, so this puts every novel that exists so far into the series. The
  // novel 'other' is inserted only afterwards and therefore stays outside it, which the tests for
  // foreign lore rely on.
  tools.db.update(novelsTable).set({ seriesId: 'series' }).run();
  const at = '2026-01-01T00:00:00.000Z';
  const novel = { id: 'other', title: 'B', tense: 'past', language: 'en', createdAt: at, updatedAt: at };
  tools.db.insert(novelsTable).values(novel).run();
});

const own = { novelId: 'novel' };
/**
 * The values come last, so they can replace the owner: { novelId: null, seriesId: 'series' } makes
 * an entry of the series instead of the novel.
 */
const addEntry = (name: string, values = {}) =>
  tools.story.loreEntries.create({ name, ...own, ...values }).id;
const addField = (name: string, type = 'line', values: Partial<LoreFieldInput> = {}) =>
  tools.story.loreFields.create({ name, type, ...own, ...values }).id;
const entry = (id: string) => tools.story.loreEntries.getOne(id);
const names = (found: { matches: { name: string }[] }) => found.matches.map(({ name }) => name);

/**
 * A collapsible block with hideFromAi set, which the tools must neither show to the model nor lose
 * when they rewrite the text around it.
 */
const section = (text: string) => ({
  type: 'collapsible',
  attrs: { hideFromAi: true },
  content: paragraph(text).content,
});
const description = (...content: object[]) => JSON.stringify({ type: 'doc', content });
/**
 * The first block of a paragraph document, to be combined with other blocks in description().
 */
const words = (text: string) => paragraph(text).content![0]!;

test('lore can be searched, listed and read, except hidden entries and those of other novels', async () => {
  const ann = addEntry('Ann', { aliases: ['The Ferrywoman'], tags: ['river'], type: 'character' });
  const secret = addEntry('Secret', { aiVisibility: 'hidden', description: 'Ann did it.' });
  addEntry('Isle', { novelId: null, seriesId: 'series', description: 'Ann lives here.' });
  const foreign = addEntry('Stranger', { novelId: 'other' });

  // The query is trimmed and matched without regard to case. Ann matches by name and Isle by its
  // description, although Isle belongs to the series. Secret mentions Ann as well, but it is
  // hidden and must not appear.
  expect(names(await tools.call('search_lore_entries', { query: ' ANN ' }))).toEqual(['Ann', 'Isle']);
  // 'ferry' occurs only in the alias 'The Ferrywoman', so without aliases there is no match.
  const aliases = { query: 'ferry', includeAliases: false };
  expect(names(await tools.call('search_lore_entries', aliases))).toEqual([]);
  expect((await tools.call('list_lore_entries', { type: 'character' })).matches).toEqual([
    { id: ann, type: 'character', aliases: ['The Ferrywoman'], tags: ['river'], description: null },
  ]);

  // An unknown id is answered with null, whereas a hidden or foreign entry is refused with a
  // reason.
  expect(await tools.call('get_lore_entry', { id: 'gone' })).toEqual({ loreEntry: null });
  const hidden = /^Lore entry is hidden and cannot be accessed\.$/;
  await expect(tools.call('get_lore_entry', { id: secret })).rejects.toThrow(hidden);
  const notInNovel = /^Lore entry does not belong to the active novel\.$/;
  await expect(tools.call('get_lore_entry', { id: foreign })).rejects.toThrow(notInNovel);
});

test('an entry is created with its details, and a missing option is created once', async () => {
  const home = addField('Home', 'dropdown');
  addField('Age');
  addField('Past', 'text');
  addField('Friends', 'lore_reference');
  const bea = addEntry('Bea');
  // The first detail finds the field by name despite the spaces and the case, and creates the
  // option 'Isle'. The second names the same field by id and must find that new option for 'isle'
  // instead of creating another.
  const { loreEntry } = await tools.call('create_lore_entry', {
    name: 'Ann',
    type: 'character',
    description: 'Rows.',
    details: [
      { fieldName: ' home ', optionLabel: 'Isle', createOptionIfMissing: true },
      { fieldId: home, optionLabel: 'isle', createOptionIfMissing: true },
      { fieldName: 'Age', value: '40' },
      { fieldName: 'Past', value: 'A fire.' },
      { fieldName: 'Friends', entryIds: [bea] },
    ],
  });
  const details = loreEntry.customDetails.map(({ name, value }: Record<string, string>) => [name, value]);
  // Whatever the type of the field, the value is readable text: the option id becomes its label
  // and the entry id becomes the name Bea.
  expect(Object.fromEntries(details)).toEqual({ Home: 'Isle', Age: '40', Past: 'A fire.', Friends: 'Bea' });
  expect(loreEntry.xml).toMatch(/<character name="Ann".*age="40".*home="Isle"/);
  const { field } = await tools.call('get_lore_field', { id: home });
  // toMatchObject also compares the length of the array, so a second option would fail here.
  expect(field.selectOptions).toMatchObject([{ label: 'Isle' }]);

  // One undo takes back the whole call, the option that it created along the way as well as the
  // entry.
  await tools.undo();
  expect(entry(loreEntry.id)).toBeNull();
  expect(tools.story.loreFields.getOne(home)!.selectOptions).toEqual([]);
});

test('the options of a field that the writer keeps from models are not shown', async () => {
  const id = addField('Guilt', 'dropdown', { aiContext: 'never' });
  // The option is created through the store, and its label is the text that no answer below may
  // contain.
  const option = tools.story.loreFieldSelectOptions.create({ loreFieldId: id, label: 'Drowned the captain' });
  const ann = addEntry('Ann', { fields: { [id]: { select: { values: [option.id] } } } });
  // The order matters: delete_lore_field stands last because the calls before it need the field to
  // exist.
  const calls = {
    list_lore_fields: {},
    get_lore_field: { id },
    update_lore_field: { id, patch: { showInList: true } },
    update_lore_field_option: { id: option.id, patch: { position: 0 } },
    delete_lore_field_option: { id: option.id, confirm: true },
    set_lore_entry_details: { entryId: ann, details: [{ fieldId: id, optionLabel: 'None' }] },
    get_lore_entry: { id: ann },
    search_lore_entries: { query: 'Ann' },
    delete_lore_field: { id, confirm: true },
  };
  for (const [name, parameters] of Object.entries(calls)) {
    // A refusal is turned into a string like an answer, so a label that leaks through an error
    // message is caught too.
    const answer = await tools.call(name, parameters).then(JSON.stringify, String);
    expect(answer, name).not.toContain('Drowned');
    // Only list_lore_fields ends this way. The name of the field is still listed there; it is the
    // options that are withheld.
    if (name.endsWith('lore_fields')) expect(answer).toContain('Guilt');
  }
});

test('a model can choose an option as it has read it', async () => {
  const home = addField('Home', 'dropdown');
  for (const label of ['Isle', 'Shore'])
    await tools.call('create_lore_field_option', { loreFieldId: home, label });
  const entryId = addEntry('Ann');
  // The first value repeats the label exactly and the second differs in case. The empty optionId
  // and optionLabel must count as not given, so that value decides.
  for (const value of ['Isle', 'shore']) {
    const { loreEntry } = await tools.call('set_lore_entry_details', {
      entryId,
      details: [{ fieldId: home, value, optionId: '', optionLabel: '', createOptionIfMissing: true }],
    });
    // Both sides are lowercased, so the stored spelling 'Shore' is accepted for 'shore'.
    expect(loreEntry.customDetails[0].value.toLowerCase()).toBe(value.toLowerCase());
  }
});

test('a misnamed parameter empties no detail and no list', async () => {
  const option = { select: { values: ['option'] } };
  const text = { textarea: { contents: 'Old' } };
  // One field of each type, all with a value, because each type stores its content in another
  // shape and could be emptied in its own way.
  const fields = {
    [addField('home', 'dropdown')]: option,
    [addField('age')]: text,
    [addField('past', 'text')]: text,
    [addField('friends', 'lore_reference')]: { reference: { entryIds: ['bea'] } },
  };
  const id = addEntry('Ann', { fields, aliases: ['A'] });
  const before = tools.stored();
  // The new value is sent as text instead of value. It must be refused for each type of field, not
  // read as a request to clear the detail.
  for (const key of ['home', 'age', 'past', 'friends'])
    await expect(
      tools.call('update_lore_entry', { id, customDetails: [{ key, text: 'New' }] }),
      key,
    ).rejects.toThrow(/^"\w+" needs a new value\. Pass an empty text/);
  // The misnamed key is refused even though it is the only content of the change. The tests below
  // use set, add and remove for lists.
  const aliases = { replace: ['B'] };
  await expect(tools.call('update_lore_entry', { id, aliases })).rejects.toThrow(/key: "replace"/);
  // The patch is valid by itself, but the unknown key in details refuses the whole call, so the
  // name must stay Ann.
  const details = { age: '41' };
  const patch = { name: 'Anna' };
  await expect(tools.call('update_lore_entry', { id, patch, details })).rejects.toThrow(/key: "age"/);
  expect(tools.stored()).toEqual(before);

  // An explicit empty value, unlike a missing one, does clear the detail, and it does so for all
  // four types.
  const customDetails = ['home', 'age', 'past', 'friends'].map((key) => ({ key, value: '' }));
  const { loreEntry } = await tools.call('update_lore_entry', { id, customDetails });
  expect(loreEntry.customDetails.filter(({ value }: { value: string | null }) => value)).toEqual([]);
});

test('empty values for parameters that a model does not use remove nothing', async () => {
  const id = addEntry('Ann', {
    type: 'character',
    description: description(words('Rows.')),
    aliases: ['Anna'],
  });
  const before = tools.stored();
  // Each change mixes a real edit, such as the new name, with an empty value for something else.
  // The empty part is taken as a parameter that the model merely filled in, so the call is refused
  // and names what it would empty.
  for (const change of [
    { patch: { name: 'Anna', description: null } },
    { patch: { name: 'Anna', description: '' } },
    { patch: { name: 'Anna', type: null } },
    { patch: { name: 'Anna' }, aliases: { set: [] } },
    { patch: { description: null }, tags: { add: ['river'] } },
  ])
    await expect(tools.call('update_lore_entry', { id, ...change })).rejects.toThrow('would also empty: ');
  expect(tools.stored()).toEqual(before);
  // Removing a named alias is an explicit request, so it may go together with a new name.
  await tools.call('update_lore_entry', { id, patch: { name: 'Anna' }, aliases: { remove: ['Anna'] } });
  // Here everything in the call empties something, so the intent is plain and the call passes.
  await tools.call('update_lore_entry', { id, patch: { description: '' }, aliases: { set: [] } });
  const { description: emptied, ...others } = entry(id)!;
  expect(richTextToPlainText(emptied)).toBe('');
  expect(others).toMatchObject({ name: 'Anna', aliases: [] });
});

test('an update keeps the sections and details that are hidden from the model', async () => {
  const old = addField('Old');
  const secret = addField('Secret', 'line', { aiContext: 'never' });
  const past = addField('Past', 'text');
  // Values for two fields that the model will not see: one that is about to be removed and one
  // that the writer keeps from models.
  const fields = Object.fromEntries([old, secret].map((id) => [id, { textarea: { contents: 'Kept' } }]));
  const text = description(words('Old'), section('The killer'));
  const id = addEntry('Ann', {
    description: text,
    fields: { ...fields, [past]: { textarea: { contents: text } } },
  });
  // The field is removed only after the entry has a value for it, which leaves that value stored
  // without an active field.
  tools.story.loreFields.remove(old);

  // The aliases start empty. Adding A, B and A and removing B leaves ['A'], so duplicates collapse
  // and the removal wins over the addition. The details are given inside the patch here, while
  // other tests pass them beside it.
  const { loreEntry } = await tools.call('update_lore_entry', {
    id,
    patch: {
      description: { mode: 'append', value: ' more' },
      customDetails: [{ key: 'past', value: 'New' }],
    },
    aliases: { add: ['A', 'B', 'A'], remove: ['B'] },
  });
  expect(loreEntry).toMatchObject({
    description: 'Old more',
    aliases: ['A'],
    customDetails: [{ name: 'Past', value: 'New' }],
  });
  // Neither the hidden sections nor the values of the removed and the secret field may be in the
  // answer.
  expect(JSON.stringify(loreEntry)).not.toMatch(/killer|Kept/);
  const stored = entry(id)!;
  const contents = Object.fromEntries(
    stored.loreEntriesToLoreFields!.map(({ loreFieldId, content }) => [loreFieldId, content]),
  );
  // The fields object holds only the removed and the secret field, and both must still have the
  // text 'Kept'.
  expect(contents).toMatchObject(fields);
  const pastText = contents[past] as { textarea: { contents: string } };
  // Both texts are parsed so that their blocks are compared instead of their spelling as JSON.
  const texts = [stored.description!, pastText.textarea.contents].map((text) => JSON.parse(text));
  // The appended ' more' joins the visible paragraph, giving 'Old more' before the hidden section,
  // not after it. The replaced detail becomes 'New', and its hidden section follows it unchanged.
  expect(texts).toMatchObject(
    ['Old more', 'New'].map((text) => JSON.parse(description(words(text), section('The killer')))),
  );
});

test('destructive calls need a confirmation', async () => {
  const id = addEntry('Ann', { type: 'character' });
  const field = addField('Age');
  // Sends the call without confirm, which must be refused, and then the same call with it. The
  // second one really takes effect, so later steps start from its result.
  const expectConfirmation = async (tool: string, parameters: object) => {
    await expect(tools.call(tool, parameters), tool).rejects.toThrow(/^Confirmation required: /);
    return tools.call(tool, { ...parameters, confirm: true });
  };
  // The type is the one that the entry already has, so nothing is lost and no confirmation is
  // needed.
  await tools.call('update_lore_entry', { id, patch: { type: 'character' } });
  await expectConfirmation('update_lore_entry', { id, patch: { type: 'location' } });
  await expectConfirmation('batch_update_lore_entries', { updates: [{ id, patch: { type: 'location' } }] });
  const details = [{ fieldName: 'Age', value: '40' }];
  // It is the clear list that makes this call destructive, even though a new value is set for the
  // same field.
  await expectConfirmation('set_lore_entry_details', { entryId: id, details, clear: ['Age'] });
  // Renaming with an unchanged type passes without confirmation.
  await tools.call('update_lore_field', { id: field, patch: { type: 'line', name: 'Years' } });
  // This has to come before the next call, because only a dropdown field accepts options.
  await expectConfirmation('update_lore_field', { id: field, patch: { type: 'dropdown' } });
  const { option } = await tools.call('create_lore_field_option', { loreFieldId: field, label: 'Old' });
  await expectConfirmation('delete_lore_field_option', { id: option.id });
  await expectConfirmation('delete_lore_field', { id: field });
  // The entry goes last, since the calls above need it. Its type is 'location' because the
  // confirmed update changed it from 'character'.
  expect(await expectConfirmation('delete_lore_entry', { id })).toEqual({
    deleted: { id, name: 'Ann', type: 'location' },
  });
});

test('a model can hide an entry, and cannot read it afterwards', async () => {
  addField('Friends', 'lore_reference');
  const [ann, bea] = [addEntry('Ann'), addEntry('Bea')];
  const hide = { id: ann, patch: { name: 'The killer', aiVisibility: 'hidden' } };
  // The call that hides the entry still answers with it; only later calls are refused.
  expect(await tools.call('update_lore_entry', hide)).toMatchObject({ loreEntry: { name: 'The killer' } });

  const friends = entry(bea)!;
  const [field] = tools.story.loreFields.list({ filter: own }).data;
  // Bea is given a reference to Ann through the store, after Ann was hidden, so that an answer
  // about Bea could give away the name of the hidden entry.
  tools.story.loreEntries.update(friends.id, { fields: { [field!.id]: { reference: { entryIds: [ann] } } } });
  const updates = [hide, { id: bea, patch: { name: 'Beate' } }];
  const { results } = await tools.call('batch_update_lore_entries', { updates });
  // Hiding Ann a second time fails because she can no longer be reached, while the update of Bea
  // goes through.
  expect(results).toMatchObject([{ status: 'error' }, { status: 'updated', loreEntry: { name: 'Beate' } }]);
  expect(JSON.stringify(results)).not.toContain('killer');
});

test('clearing a detail keeps its hidden section', async () => {
  const past = addField('Past', 'text');
  // Within this test it takes the place of the helper of the same name and adds a title to the
  // block.
  const section = {
    type: 'collapsible',
    attrs: { title: 'Truth', hideFromAi: true },
    content: paragraph('He did it.').content,
  };
  // The visible text is 'A cook.' and the hidden section follows it. Clearing must remove the
  // first and keep the second.
  const contents = JSON.stringify({ type: 'doc', content: [...paragraph('A cook.').content!, section] });
  const clear = [{ fieldName: 'Past' }];
  // The three tools that can clear a detail, each with its own way to ask for it. The parameters
  // are functions because each round works on a new entry. The last one names the field twice, in
  // clear and with a null value.
  const calls: [string, (id: string) => object][] = [
    ['update_lore_entry', (id) => ({ id, details: { clear } })],
    ['batch_update_lore_entries', (id) => ({ updates: [{ id, details: { clear } }] })],
    [
      'set_lore_entry_details',
      (entryId) => ({ entryId, clear: ['Past'], details: [{ fieldName: 'Past', value: null }] }),
    ],
  ];
  for (const [tool, parameters] of calls) {
    const id = addEntry('Bo', { fields: { [past]: { textarea: { contents } } } });
    // Reading and clearing belong to the same reply, so the entry has been read before it is
    // changed, and the answer must then carry no notice.
    const reply = tools.begin();
    await reply.execute({}, { tool: 'get_lore_entry', parameters: { id } });
    const answer = await reply.execute({}, { tool, parameters: { ...parameters(id), confirm: true } });
    const kept = JSON.stringify(entry(id)!.loreEntriesToLoreFields);
    // The first value checks that the hidden text is still stored, the second that the visible
    // text is gone.
    expect([kept.includes('He did it.'), kept.includes('A cook.')], tool).toEqual([true, false]);
    expect(answer, tool).not.toHaveProperty('notice');
  }
});

test('the last of several changes to a text in one call counts, and a failed one is forgotten', async () => {
  const past = addField('Past', 'text');
  const contents = description(words('A cook from the old town.'));
  const id = addEntry('Bo', { description: contents, fields: { [past]: { textarea: { contents } } } });
  const reply = tools.begin();
  await reply.execute({}, { tool: 'get_lore_entry', parameters: { id } });
  const set = (value: string) => ({ fieldName: 'Past', value });
  // Within one update the detail is cleared and then set twice, and the last value, 'A baker by
  // the sea.', must be the one that remains.
  const details = { clear: [{ fieldName: 'Past' }], set: [set('A smith.'), set('A baker by the sea.')] };
  // The first update fails because there is no field called Gone, so its sailor must leave no
  // trace. The next two both write the description, and the later one counts.
  const updates = [
    { id, patch: { description: 'A sailor with one eye.' }, details: { set: [{ fieldName: 'Gone' }] } },
    { id, patch: { description: 'A smith.' } },
    { id, patch: { description: 'A baker by the sea.' }, details },
  ];
  const parameters = { updates, confirm: true };
  const answer = await reply.execute({}, { tool: 'batch_update_lore_entries', parameters });
  const loreEntry = { description: 'A baker by the sea.', customDetails: [{ value: 'A baker by the sea.' }] };
  // The empty object accepts any result for the second update, since only the failure and the
  // final state matter here.
  expect(answer).toMatchObject({ results: [{ status: 'error' }, {}, { loreEntry }] });
  expect(answer).not.toHaveProperty('notice');
});

test('a batch continues after a failure, and the failed entry is unchanged', async () => {
  const [ann, bea] = [addEntry('Ann'), addEntry('Bea')];
  // The third update has a valid name and an unknown field. Its failure must take back the name as
  // well, while the first update stays.
  const { results } = await tools.call('batch_update_lore_entries', {
    updates: [
      { id: ann, patch: { name: 'Anna' } },
      { id: 'gone', patch: { name: 'Nobody' } },
      { id: bea, patch: { name: 'Beate' }, customDetails: [{ key: 'Shoes', value: '8' }] },
    ],
  });
  expect(results).toMatchObject([
    { id: ann, status: 'updated', loreEntry: { name: 'Anna' } },
    { id: 'gone', status: 'error', error: 'Lore entry not found.' },
    { id: bea, status: 'error', error: 'Lore field not found: Shoes' },
  ]);
  // The stored name shows that an update within a batch is applied completely or not at all.
  expect(entry(bea)!.name).toBe('Bea');
  // The undo also covers a batch in which some updates failed.
  await tools.undo();
  expect(entry(ann)!.name).toBe('Ann');
});

test('a batch ends when the answer is stopped', async () => {
  // There are enough entries for the batch to be still at work when the stop arrives. They are
  // numbered from 0, so the last one is 'Ann 199'.
  const ids = Array.from({ length: 200 }, (_, number) => addEntry(`Ann ${number}`));
  const stop = new AbortController();
  const updates = ids.map((id) => ({ id, patch: { name: 'Bea' } }));
  const batch = tools.call('batch_update_lore_entries', { updates }, { abortSignal: stop.signal });
  // The batch has already been started, and the abort follows in a later turn of the event loop.
  // The batch can notice it only if it lets the event loop run between its updates.
  setImmediate(() => stop.abort());
  await expect(batch).rejects.toThrow(/abort/i);
  // The last entry keeps its name, so the batch ended early instead of finishing before it
  // reported the abort.
  expect(entry(ids.at(-1)!)!.name).toBe('Ann 199');
});

test('a description from a failed batch is written when the model sends it again', async () => {
  const id = addEntry('Ann', { description: 'She rows.' });
  const reply = tools.begin();
  // Both calls use one reply and the same description; only the extra details differ.
  const update = (details: object) =>
    reply.execute(
      {},
      {
        tool: 'batch_update_lore_entries',
        parameters: { updates: [{ id, patch: { description: 'She sails.' }, ...details }] },
      },
    );
  // The unknown field Shoes makes the update fail, so the description is not stored at this point.
  expect(await update({ customDetails: [{ key: 'Shoes', value: '8' }] })).toMatchObject({
    results: [{ status: 'error' }],
  });
  // The repeated text must not be taken for one that was already written, because the first
  // attempt was taken back.
  await update({});
  expect(entry(id)!.description).toContain('She sails.');
});

test('fields and options can be changed for the novel or its series, and undone from the novel', async () => {
  // This field collects only locations, so the listing for 'character' below must leave it out.
  addField('Age', 'line', { collects: ['location'] });
  // One option is given as a plain label and the other as an object with a color; both forms are
  // accepted.
  const { field } = await tools.call('create_lore_field', {
    name: 'Home',
    type: 'dropdown',
    scope: 'series',
    collects: ['character'],
    options: ['Isle', { label: 'Shore', color: 'blue' }],
  });
  expect(field).toMatchObject({ novelId: null, seriesId: 'series', selectOptions: [{ label: 'Isle' }, {}] });
  const [isle, shore] = field.selectOptions.map(({ id }: { id: string }) => id);
  await tools.call('update_lore_field_option', { id: isle, patch: { label: 'Island', color: null } });
  // The ids are given in the new order, so Shore comes before the option that was first.
  await tools.call('reorder_lore_field_options', { loreFieldId: field.id, optionIds: [shore, isle] });
  await tools.call('update_lore_field', { id: field.id, patch: { name: 'House' } });
  const { fields } = await tools.call('list_lore_fields', { collects: 'character' });
  // The list shows the three changes together: the new field name, the new label and the new
  // order.
  expect(fields).toMatchObject([{ name: 'House', selectOptions: [{ label: 'Shore' }, { label: 'Island' }] }]);

  // This single undo reaches back beyond the rename to the creation of the field. The record is
  // not deleted by it but ends up archived.
  await tools.undo();
  expect(tools.story.loreFields.getOne(field.id)!.state).toBe('archived');
});

test('an invalid call returns the reason and changes nothing', async () => {
  const home = addField('Home', 'dropdown');
  const other = addField('Other', 'dropdown');
  // The two names differ only in case, which makes the name 'TWICE' ambiguous in a call.
  addField('Twice');
  addField('twice');
  const line = addField('Age');
  const secret = addField('Secret', 'line', { aiContext: 'never' });
  const foreignField = addField('Foreign', 'dropdown', { novelId: 'other' });
  // This option belongs to another dropdown than Home, so using its id for Home must fail although
  // the option exists.
  const option = tools.story.loreFieldSelectOptions.create({ loreFieldId: other, label: 'Isle' }).id;
  const foreignOption = tools.story.loreFieldSelectOptions.create({ loreFieldId: foreignField }).id;
  const ann = addEntry('Ann');
  const hidden = addEntry('Hidden', { aiVisibility: 'hidden' });
  const foreign = addEntry('Foreign', { novelId: 'other' });
  addField('Friends', 'lore_reference');
  // Taken after all the preparation, so any later difference comes from a call that should have
  // been refused.
  const stored = tools.stored();

  // Shortens the many cases that differ only in a single detail for Ann.
  const detail = (input: object) => ['set_lore_entry_details', { entryId: ann, details: [input] }] as const;
  const create = { optionLabel: 'New', createOptionIfMissing: true };
  // Each row holds a tool, its parameters and the expected reason. The patterns matter because a
  // call could fail for another reason than the one meant. In the row with Shoes, the first detail
  // asks for a new option before the second one fails, so that option must not remain.
  const refusals: (readonly [string, object, RegExp])[] = [
    ['search_lore_entries', { query: '' }, /at query/],
    ['create_lore_entry', { name: 'Cid', color: 'red' }, /Unrecognized key: "color"/],
    ['create_lore_entry', { type: 'ship' }, /"character"\|"location".*\n.*at type/],
    [
      'create_lore_entry',
      { details: [{ fieldId: home, ...create }, { fieldName: 'Shoes' }] },
      /not found: Shoes$/,
    ],
    ['update_lore_entry', { id: ann }, /At least one update field is required/],
    [
      'update_lore_entry',
      { id: ann, patch: { description: { mode: 'append', value: '' } } },
      /^No updates prov/,
    ],
    ['update_lore_entry', { id: foreign, patch: { name: 'Mine' } }, /does not belong to the active novel/],
    ['update_lore_entry', { id: hidden, patch: { name: 'Mine' } }, /hidden and cannot be accessed/],
    [
      'update_lore_field',
      { id: secret, patch: { aiContext: 'always' } },
      /keeps the lore field "Secret" from/,
    ],
    ['delete_lore_entry', { id: foreign, confirm: true }, /does not belong to the active novel/],
    [...detail({ value: 'x' }), /fieldId or fieldName is required/],
    [...detail({ fieldName: 'TWICE', value: 'x' }), /^Ambiguous field name "TWICE"\.$/],
    [...detail({ fieldName: 'Secret', value: 'x' }), /keeps the lore field "Secret"/],
    [...detail({ fieldId: home, optionId: option }), new RegExp(`^Dropdown option not found: ${option}$`)],
    [...detail({ fieldId: home, optionLabel: 'Isle' }), /^Dropdown option not found: Isle$/],
    [...detail({ fieldId: home, value: 'Isle' }), /^Dropdown option not found: Isle$/],
    [...detail({ fieldName: 'Friends', value: 'Ann' }), /^"Friends" takes the ids/],
    [...detail({ fieldName: 'Friends', entryIds: ['gone', ann] }), /^Referenced lore entry not found: gone$/],
    [...detail({ fieldName: 'Friends', entryIds: [hidden] }), new RegExp(`cannot be accessed: ${hidden}$`)],
    [...detail({ fieldName: 'Friends', entryIds: [foreign] }), /does not belong to the active novel/],
    ['create_lore_field', { name: 'Eyes', type: 'text', options: [] }, /only valid for dropdown fields/],
    ['update_lore_field', { id: line, patch: {} }, /At least one field to update is required/],
    ['update_lore_field', { id: foreignField, patch: { name: 'Mine' } }, /^Lore field does not belong/],
    ['create_lore_field_option', { loreFieldId: line }, /^Lore field is not a dropdown\.$/],
    [
      'update_lore_field_option',
      { id: foreignOption, patch: { label: 'Mine' } },
      /^Lore field does not belong/,
    ],
    ['delete_lore_field_option', { id: 'gone', confirm: true }, /^Lore field option not found\.$/],
    ['reorder_lore_field_options', { loreFieldId: foreignField, optionIds: ['a'] }, /does not belong/],
  ];
  for (const [tool, parameters, reason] of refusals)
    await expect(tools.call(tool, parameters), tool).rejects.toThrow(reason);
  // Without a series, the scope 'series' has no owner to resolve to, so creating an entry there is
  // refused.
  tools.db.update(novelsTable).set({ seriesId: null }).where(eq(novelsTable.id, 'novel')).run();
  await expect(tools.call('create_lore_entry', { scope: 'series' })).rejects.toThrow(
    /novel has no series\.$/,
  );
  // The series is put back before the comparison, so that the novel is as it was when the snapshot
  // was taken.
  tools.db.update(novelsTable).set({ seriesId: 'series' }).where(eq(novelsTable.id, 'novel')).run();
  expect(tools.stored()).toEqual(stored);
});
