/*
 * Checks the index and the search together against a test database. Each test starts with a new
 * database and small novel, writes records straight into the tables and then syncs them by hand,
 * since a plain insert does not index anything. Results are read through `search` or, for the
 * stored documents themselves, through `texts`. Some tests leave out the sync on purpose to see
 * what the search or the database does without it.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, describe, expect, test } from 'vitest';
import type { EntitySearchRequest } from '#shared/records/search';
import { createTestDatabase } from '../../../../test/support/database';
import { insertSmallNovel, paragraph } from '../../../../test/support/small-novel';
import type { Database } from '../../storage/database';
import {
  chatBranchesTable,
  chatConversationsTable,
  chatMessagesTable,
  entitySearchDocumentsTable,
  loreEntriesTable,
  loreEntriesToLoreFields,
  loreFieldsTable,
  notesTable,
  novelsTable,
  seriesTable,
} from '../../storage/schema';
import { EntitySearchIndexService } from './entity-index';
import { EntitySearchService } from './entity-search';

let db: Database;
let index: EntitySearchIndexService;
let service: EntitySearchService;

beforeEach(() => {
  const handles = createTestDatabase();
  db = handles.db;
  insertSmallNovel(db);
  index = new EntitySearchIndexService(db);
  service = new EntitySearchService(handles.db);
});

/**
 * The day is put after a fixed zero, so it must be a single digit from 1 to 9.
 */
const at = (day: number) => ({
  createdAt: `2026-01-0${day}T00:00:00.000Z`,
  updatedAt: `2026-01-0${day}T00:00:00.000Z`,
});

/**
 * With the default text, a note gets a title document and no content document. The rebuild test
 * counts on this.
 */
function addNote(id: string, name: string, text = '', day = 1) {
  db.insert(notesTable)
    .values({ id, name, content: paragraph(text), novelId: 'novel', ...at(day) })
    .run();
  index.syncNotes([id]);
}

/**
 * `entry` is spread last, so a test can replace the defaults, as the series test does with a null
 * `novelId`.
 */
function addEntry(id: string, entry: Partial<typeof loreEntriesTable.$inferInsert>) {
  db.insert(loreEntriesTable)
    .values({ id, novelId: 'novel', ...at(1), ...entry })
    .run();
  index.syncLoreEntries([id]);
}

const search = (query: string, options: Partial<EntitySearchRequest> = {}) =>
  service.search({
    novelId: 'novel',
    query,
    mode: 'all_words',
    caseSensitive: false,
    sort: 'relevancy',
    entityTypes: ['lore', 'notes', 'chats'],
    chatBranchScope: 'current',
    ...options,
  });
/**
 * Maps each key to its text in the order the rows are read, which the chat test compares as well.
 */
const texts = () =>
  Object.fromEntries(
    db
      .select()
      .from(entitySearchDocumentsTable)
      .all()
      .map(({ documentKey, text }) => [documentKey, text]),
  );

describe('the documents', () => {
  test('of a lore entry contain its names, tags, description and texts under separate keys', () => {
    // The blank alias must vanish without moving the one after it, and the repeated alias must
    // stay. Hence the keys 0 and 2 below.
    const aliases = ['Kat', ' ', 'Kat'];
    const description = '<p>Of the&nbsp;mill</p>';
    addEntry('e', { name: 'Katherine', aliases, tags: ['miller'], description });
    const field = { id: 'f', name: 'Past', type: 'text', novelId: 'novel', ...at(1) };
    db.insert(loreFieldsTable).values(field).run();
    const content = { textarea: { contents: JSON.stringify(paragraph('Fled  the town')) } };
    db.insert(loreEntriesToLoreFields).values({ loreEntryId: 'e', loreFieldId: 'f', content }).run();
    // `addEntry` synced the entry before this value existed, so it has to be synced again through
    // its field.
    index.syncLoreEntriesByFieldIds(['f']);
    const all = {
      'lore:e:name': 'Katherine',
      'lore:e:description': 'Of the mill',
      'lore:e:alias:0': 'Kat',
      'lore:e:alias:2': 'Kat',
      'lore:e:tag:0': 'miller',
      'lore:e:custom_text_detail:f': 'Fled the town',
    };
    expect(texts()).toEqual(all);

    // Marks every row, so that rows written by the next sync can be told from those left alone.
    db.update(entitySearchDocumentsTable).set({ updatedAt: 'earlier' }).run();
    db.update(loreEntriesTable).set({ name: 'Katharina', tags: [] }).run();
    db.update(loreFieldsTable).set({ type: 'line' }).run();
    index.syncLoreEntriesByFieldIds(['f']);
    const { 'lore:e:tag:0': _, 'lore:e:custom_text_detail:f': __, ...left } = all;
    expect(texts()).toEqual({ ...left, 'lore:e:name': 'Katharina' });
    const rewritten = db.select().from(entitySearchDocumentsTable).all();
    // Four documents are left and only the name has changed, so the other three must still have
    // the mark.
    expect(rewritten.filter((document) => document.updatedAt !== 'earlier')).toHaveLength(1);
  });

  test('are deleted and restored with their note, also in the full-text table', () => {
    addNote('n', 'Weather', 'Rain at noon');
    const setState = (state: 'active' | 'deleted') => {
      db.update(notesTable).set({ state }).run();
      // The repeated id is indexed once, and the empty and unknown ids match no record. None of
      // them may disturb the sync.
      index.syncNotes(['n', '', 'n', 'unknown']);
    };
    setState('deleted');
    expect(texts()).toEqual({});
    expect(search('rain').notes).toEqual([]);
    setState('active');
    expect(search('rain').notes).toHaveLength(1);
  });

  test('are all replaced by a rebuild, including changes made meanwhile', async () => {
    for (let number = 0; number < 120; number += 1) addNote(`n${number}`, `Note ${number}`);
    // The rows keep their keys but belong to a record that does not exist. The rebuild can reach
    // them only because `knownIds` also collects ids from the documents. It lists those first, so
    // `nobody` falls into the first batch.
    db.update(entitySearchDocumentsTable).set({ text: 'spoilt', entityId: 'nobody' }).run();
    expect(index.isBackgroundRebuildRequired()).toBe(true);
    // Not awaited yet, so that the rename and its sync happen while the rebuild is still under
    // way. With batches of ten, 120 notes leave plenty to do.
    const rebuild = index.rebuildAllDocuments();
    db.update(notesTable).set({ name: 'Renamed' }).where(eq(notesTable.id, 'n119')).run();
    index.syncNotes(['n119']);
    await rebuild;
    expect(index.isBackgroundRebuildRequired()).toBe(false);
    expect(Object.keys(texts())).toHaveLength(120);
    expect(texts()).toMatchObject({ 'note:n0:title': 'Note 0', 'note:n119:title': 'Renamed' });
  });
});

describe('the search', () => {
  // Operators, brackets, quotes and a null character must not be read as query syntax or break the
  // query.
  test.each(['say "no" OR', '(never) AND *', 'a:b -c', 'no\0w'])('searches for %j as plain text', (query) => {
    addNote('n', `They ${query} more`);
    expect(search(query, { mode: 'exact_phrase' }).notes).toHaveLength(1);
  });

  // The three spellings use the straight apostrophe, the curly one and the modifier letter. Each
  // query must find all three entries.
  test.each(["Дар'я", 'Дар’я', 'Дарʼя'])(
    'finds a name with every apostrophe when it is asked for %s',
    (query) => {
      for (const [id, name] of Object.entries({ a: "Дар'я", b: 'Дар’я', c: 'Дарʼя' })) addEntry(id, { name });
      for (const mode of ['exact_phrase', 'all_words'] as const)
        expect(search(query, { mode }).lore).toHaveLength(3);
    },
  );

  // Cyrillic words match from their beginning with any ending, so `марко` finds `Маркові` but
  // `арко` finds nothing. Latin words get no such freedom: `Letter` does not find `Letters`.
  test.each<[string, EntitySearchRequest['mode'], string[]]>([
    ['марко', 'all_words', ['Листи Маркові', 'Марко']],
    ['лист Марк', 'all_words', ['Листи Маркові']],
    ['листи марк', 'exact_phrase', ['Листи Маркові']],
    ["дар'я", 'any_word', ['Дар’ян']],
    ['арко', 'any_word', []],
    ['Letter', 'all_words', []],
  ])('finds %j as %s with every Ukrainian ending', (query, mode, found) => {
    for (const name of ['Марко', 'Листи Маркові', 'Дар’ян', 'Letters']) addNote(name, name);
    const titles = search(query, { mode }).notes.map(({ title }) => title);
    // Sorted, because this test is about what is found and not about its rank.
    expect(titles.sort()).toEqual(found);
  });

  test('finds words with a sign between them', () => {
    addNote('n', 'Tom & Jerry');
    expect(search('jerry & tom').notes).toHaveLength(1);
    // Both words are in the note, but the plus sign is not, so a sign standing alone counts as
    // something to be found.
    expect(search('tom + jerry').notes).toEqual([]);
    expect(search('&&').notes).toEqual([]);
  });

  test('finds the entries of the novel and its series', () => {
    const titles = ['Rivers', 'Hills'];
    db.insert(seriesTable)
      .values(titles.map((title) => ({ id: title, title })))
      .run();
    db.update(novelsTable).set({ seriesId: 'Rivers' }).run();
    for (const title of titles)
      addEntry(title, { name: `Rain in the ${title}`, novelId: null, seriesId: title });
    addEntry('own', { name: 'Rain' });
    // Both entries have the same date, so the date alone does not settle their order. The entry of
    // the series `Hills` is absent because the novel belongs to `Rivers`.
    expect(search('rain', { sort: 'updated_at' }).lore.map((hit) => hit.entityId)).toEqual(['own', 'Rivers']);
    expect(search('rain', { novelId: 'other' }).lore).toEqual([]);
  });

  test('scores by the kind of match, its place and the number of places', () => {
    addEntry('name', { name: 'Old mill', aliases: ['Old mill', 'The old mill'] });
    addEntry('text', { name: 'Weir', description: 'By the old mill.' });
    addEntry('words', { name: 'Road', tags: ['mill of old'] });
    const { lore } = search('old mill');
    // Each of the two words counts as an occurrence: three names with both give 6. Dividing by
    // 10,000 hides the finer parts of the score. The phrase in a description (425) still ranks
    // above the same words out of order in a tag (335), although the mode asks just for all words.
    expect(lore.map((hit) => [hit.entityId, hit.occurrenceCount, Math.floor(hit.score / 10_000)])).toEqual([
      ['name', 6, 460],
      ['text', 2, 425],
      ['words', 2, 335],
    ]);
    // Ranges count from 0 and exclude their end: `old` fills 7 to 9 and `mill` 11 to 14.
    expect(lore[1]).toMatchObject({
      entityType: 'lore',
      title: 'Weir',
      snippets: [
        {
          scope: 'lore.description',
          text: 'By the old mill.',
          highlightRanges: [
            { from: 7, to: 10 },
            { from: 11, to: 15 },
          ],
        },
      ],
    });
  });

  test('counts occurrences in full but scores at most twenty', () => {
    // The names are empty, so all occurrences lie in the content and the scores differ by their
    // number alone.
    for (const count of [19, 20, 25]) addNote(`${count} times`, '', 'rain '.repeat(count));
    const hitOf = (id: string) => search('rain').notes.find((hit) => hit.entityId === id)!;
    expect(hitOf('25 times').occurrenceCount).toBe(25);
    expect(hitOf('25 times').score).toBe(hitOf('20 times').score);
    expect(hitOf('20 times').score).toBeGreaterThan(hitOf('19 times').score);
    expect(hitOf('25 times').snippets).toHaveLength(3);
  });

  // Words such as `not` and `OR` are searched like others: `rain OR` puts `c` first, which
  // contains both. The star is no wildcard, and a single letter does not match the start of a
  // word. By date, the newest note comes first.
  test.each<[string, Partial<EntitySearchRequest>, string[]]>([
    ['not', {}, ['a']],
    ['NOT "so"', { mode: 'any_word' }, ['a']],
    ['ra*', {}, []],
    ['rain OR', { mode: 'any_word' }, ['c', 'b']],
    ['rain snow', { mode: 'any_word' }, ['c', 'b']],
    ['Rain', { caseSensitive: true }, ['b']],
    ['in the northern', { mode: 'exact_phrase' }, ['c']],
    ['the in northern', { mode: 'exact_phrase' }, []],
    ['r', {}, []],
    ['rain', { entityTypes: ['lore'] }, []],
    ['rain', { novelId: 'other' }, []],
    ['rain snow', { mode: 'any_word', sort: 'updated_at' }, ['c', 'b']],
  ])('%j with %j finds %j', (query, options, found) => {
    addNote('a', 'It is not "so"', '', 1);
    addNote('b', 'Rain', '', 2);
    addNote('c', 'Weather', 'rain, or snow in the northern hills', 3);
    expect(search(query, options).notes.map((hit) => hit.entityId)).toEqual(found);
  });

  test('finds no deleted records, even if their documents still exist', () => {
    addNote('n', 'Rain');
    // Changed without a sync, so the document remains and the search has to check the state of the
    // note itself.
    db.update(notesTable).set({ state: 'deleted' }).run();
    expect(search('rain').notes).toEqual([]);
  });
});

describe('chats', () => {
  beforeEach(() => {
    const chat = { id: 'chat', title: 'Rain plans', novelId: 'novel', activeBranchId: 'two', ...at(1) };
    db.insert(chatConversationsTable).values(chat).run();
    // The index serves as the day, which makes `one` the oldest branch and `three` the newest. The
    // labels number them in this order.
    const branches = ['one', 'two', 'three'].map((id, day) => ({
      id,
      conversationId: 'chat',
      ...at(day + 1),
    }));
    db.insert(chatBranchesTable).values(branches).run();
    // `extra` comes last and can replace the role or the dates.
    const message = (id: string, branchId: string, extra = {}) => ({
      ...{ id, branchId, conversationId: 'chat', role: 'user' as const, content: 'More rain' },
      ...at(5),
      ...extra,
    });
    db.insert(chatMessagesTable)
      .values([
        message('m1', 'one'),
        message('m2', 'two', { role: 'assistant', ...at(6) }),
        message('m3', 'two', { isStale: true }),
        message('m4', 'two', { role: 'tool' }),
      ])
      .run();
    // Must follow the inserts, because the ids of the messages are read from the table.
    index.syncChatConversationTree(['chat']);
  });
  const hits = (options: Partial<EntitySearchRequest> = {}) =>
    search('rain', options).chats.map((hit) => [
      hit.branchLabel,
      hit.occurrenceCount,
      hit.updatedAt.slice(0, 10),
    ]);

  test('are searched in their active branch or in all branches', () => {
    expect(Object.keys(texts())).toEqual([
      'chat:chat:title',
      'chat_message:m1:message',
      'chat_message:m2:message',
    ]);
    // The title and `m2` give one occurrence each, and the date is that of `m2`.
    expect(hits()).toEqual([['Branch 2 of 3', 2, '2026-01-06']]);
    // The title is counted with the active branch alone, so branch `one` has just the occurrence
    // in `m1`. Branch `three` has no messages and gives no hit.
    expect(hits({ chatBranchScope: 'all' })).toEqual([
      ['Branch 2 of 3', 2, '2026-01-06'],
      ['Branch 1 of 3', 1, '2026-01-05'],
    ]);
  });

  test('without an active branch are searched in their oldest one, and deleted ones are not found', () => {
    // No branch has this id, so the search falls back to `one`, which now gets the title as well:
    // two occurrences, dated by `m1`.
    db.update(chatConversationsTable).set({ activeBranchId: 'lost' }).run();
    expect(hits()).toEqual([['Branch 1 of 3', 2, '2026-01-05']]);
    // No sync follows, so the documents must disappear through the deletion of the conversation
    // itself.
    db.delete(chatConversationsTable).run();
    expect(texts()).toEqual({});
  });
});
