/*
 * Runs the story services against a fresh test database and checks which lore mentions are stored
 * after texts, names, visibility or series change. Rows written through `handles.db` stand for
 * changes that no model announces, so tests follow them with a sync or a rescan. Changes of names
 * fire database triggers, which schedule a search for a later turn of the event loop. A test
 * therefore either waits for that search or stays synchronous, so that it sees only what was
 * stored directly.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel, paragraph } from '../../../test/support/small-novel';
import { buildStory } from '../app/story';
import {
  loreEntriesTable,
  loreMatchesTable,
  notesTable,
  novelsTable,
  scenesTable,
  seriesTable,
} from '../storage/schema';
import type { LoreEntriesModel } from './lore-entries';
import { LoreMatchesModel } from './lore-matches';
import type { LoreMentionService } from './lore-mentions';
import { LorePassages } from './lore-passages';

let handles: ReturnType<typeof createTestDatabase>;
let mentions: LoreMentionService;
let entries: LoreEntriesModel;
let undo: ReturnType<typeof buildStory>['undoHistory'];

beforeEach(() => {
  handles = createTestDatabase();
  ({ mentions, loreEntries: entries, undoHistory: undo } = buildStory(handles));
  insertSmallNovel(handles.db, { dawn: 'Ann met Tom at the weir.', dusk: 'Nobody came.' });
});

// A test may end with a search still scheduled. If that search then fails on the closed database,
// `searchFor` logs the error, so there is no unhandled rejection.
afterEach(() => handles.sqlite.close());

/**
 * Returns before the whole novel has been searched for the new name. `more` comes last and can
 * override the defaults.
 */
const addEntry = (name: string, more: object = {}) => entries.create({ name, novelId: 'novel', ...more }).id;

/**
 * The triggers run inside the update statement, so a search for a changed name is already
 * scheduled when the wait begins.
 */
const update = async (...change: Parameters<LoreEntriesModel['update']>) => {
  entries.update(...change);
  await entries.whenMentionsUpdated();
};

/** The mentions in the form "dawn:manuscript Ann@0". */
const found = () =>
  handles.db
    .select()
    .from(loreMatchesTable)
    .orderBy(loreMatchesTable.sourceId, loreMatchesTable.sourceType, loreMatchesTable.startIndex)
    .all()
    .map((match) => `${match.sourceId}:${match.sourceType} ${match.matchedText}@${match.startIndex}`);

test('mentions are found in all visible texts, except those of an entry in its own description', async () => {
  const ann = addEntry('Ann', { description: 'Ann is the sister of Tom.' });
  addEntry('Tom', { aiVisibility: 'hidden' });
  addEntry('weir', { aiVisibility: 'manual' });
  handles.db.update(scenesTable).set({ summary: 'Tom waits.' }).where(eq(scenesTable.id, 'dawn')).run();
  handles.db
    .insert(notesTable)
    .values([
      { id: 'note', novelId: 'novel', content: paragraph('Ask Tom') },
      { id: 'old', novelId: 'novel', content: paragraph('Ask Tom'), state: 'deleted' },
    ])
    .run();
  // Adding the entries gave the names a new state, so this scan is not skipped and also picks up
  // the summary and the notes inserted above.
  await mentions.rescanNovel('novel');
  expect(found().sort()).toEqual(
    [
      `${ann}:lore_description Tom@21`,
      'dawn:manuscript Ann@0',
      'dawn:manuscript Tom@8',
      'dawn:summary Tom@0',
      'note:note Tom@4',
    ].sort(),
  );
});

test('descriptions mention other entries by whole names, including names without letters', async () => {
  for (const name of ['42', 'Dr. Ó Briain', 'Ann Lee', 'Lee']) addEntry(name);
  // "42" has no letters and is grouped under the empty word, which `find` looks up for every text.
  // "Ann Lee" is a candidate because its first word occurs, but the full name does not. "Leeds"
  // must not count as "Lee".
  const ann = addEntry('Ann', { description: 'Ann knows DR. Ó BRIAIN and lee, born in 42, not Leeds.' });
  // Nothing is awaited, so the manuscript has not been searched yet and only the mentions in the
  // description are stored.
  expect(found()).toEqual(
    ['DR. Ó BRIAIN@10', 'lee@27', '42@40'].map((mention) => `${ann}:lore_description ${mention}`),
  );
});

test('texts are searched for the current names, also after a rolled back change', () => {
  const ann = addEntry('Ann');
  mentions.syncForScene('dawn');
  expect(found()).toEqual(['dawn:manuscript Ann@0']);

  // The sync inside the transaction caches the name "Tom" under a new state. The rollback also
  // restores the old state in `lore_names`, so the cached names no longer fit and are read again.
  // Without that, the next sync would still search for "Tom".
  expect(() =>
    handles.db.transaction(() => {
      handles.db.update(loreEntriesTable).set({ name: 'Tom' }).where(eq(loreEntriesTable.id, ann)).run();
      mentions.syncForScene('dawn');
      throw new Error('Changed my mind');
    }),
  ).toThrow('Changed my mind');
  mentions.syncForScene('dawn');
  expect(found()).toEqual(['dawn:manuscript Ann@0']);

  entries.remove(ann);
  mentions.syncForScene('dawn');
  expect(found()).toEqual([]);
});

test('mentions move with the text around them', () => {
  for (const name of ['Ann', 'Tom']) addEntry(name);
  const places = (text: string) => {
    handles.db
      .update(scenesTable)
      .set({ content: paragraph(text) })
      .where(eq(scenesTable.id, 'dawn'))
      .run();
    mentions.syncForScene('dawn');
    return found().map((mention) => mention.replace('dawn:manuscript ', ''));
  };
  expect(places('Ann met Tom. Ann left.')).toEqual(['Ann@0', 'Tom@8', 'Ann@13']);
  expect(places('So Ann met Tom. Ann left.')).toEqual(['Ann@3', 'Tom@11', 'Ann@16']);
  expect(places('Tom met Ann, and Ann left. Ann!')).toEqual(['Tom@0', 'Ann@8', 'Ann@17', 'Ann@27']);
  expect(places('Ann left.')).toEqual(['Ann@0']);
  // Only one row is left by now, so `get` without a condition is enough. "Ann" covers 0 to 3, with
  // the end exclusive.
  expect(handles.db.select().from(loreMatchesTable).get()?.endIndex).toBe(3);
});

test('a text can contain thousands of mentions, and lose them again', async () => {
  const often = paragraph('a '.repeat(40_000));
  handles.db.update(scenesTable).set({ content: often }).where(eq(scenesTable.id, 'dawn')).run();
  const entry = addEntry('A');
  // The name stays the same, so this update starts no search of its own. It waits for the one that
  // adding the entry has scheduled.
  await update(entry, { name: 'A' });
  expect(found()).toHaveLength(40_000);
  await update(entry, { name: 'Ann' });
  expect(found()).toEqual([]);
});

test('renaming an entry searches the whole novel again', async () => {
  const entry = addEntry('Nobody');
  await update(entry, { name: 'Ann' });
  expect(found()).toEqual(['dawn:manuscript Ann@0']);
  await update(entry, { name: 'Zoe', aliases: ['Nobody'] });
  expect(found()).toEqual(['dusk:manuscript Nobody@0']);
  await update(entry, { aliases: [] });
  expect(found()).toEqual([]);
  addEntry('Tom');
  await update(entry, { name: 'Zoe', aliases: [], description: 'Rows with Tom.' });
  // The entry's id is generated, so its row may come before or after "dawn". Sorting the expected
  // list gives the same order as `found`.
  expect(found()).toEqual([`${entry}:lore_description Tom@10`, 'dawn:manuscript Tom@8'].sort());
  // The names stay as they were, so no scan of the novel clears the old mention. It goes because
  // an empty description is synced with an empty list of matches.
  await update(entry, { name: 'Zoe', aliases: [], description: '' });
  expect(found()).toEqual(['dawn:manuscript Tom@8']);
});

test('the whole novel is searched for a new entry and for one that is shown again', async () => {
  const tom = addEntry('Tom');
  // Polls instead of asking for the update, which shows that the search starts by itself after an
  // insert.
  await vi.waitFor(() => expect(found()).toEqual(['dawn:manuscript Tom@8']));
  await update(tom, { aiVisibility: 'manual' });
  expect(found()).toEqual([]);
  await update(tom, { aiVisibility: 'always' });
  expect(found()).toEqual(['dawn:manuscript Tom@8']);
});

test('novels mention the entries of their series, also after joining it later', async () => {
  handles.db.insert(seriesTable).values({ id: 'series', title: 'Rivers' }).run();
  const weir = entries.create({ name: 'weir', seriesId: 'series' }).id;
  await mentions.rescanNovel('novel');
  expect(found()).toEqual([]);
  // Joining a series changes the state of the names through a trigger on novels. Otherwise the
  // next rescan would be skipped, as no lore entry has changed since the last one.
  handles.db.update(novelsTable).set({ seriesId: 'series' }).run();
  await mentions.rescanNovel('novel');
  expect(found()).toEqual(['dawn:manuscript weir@19']);
  // The entry belongs to no novel directly. The search reaches this one through the series.
  await update(weir, { name: 'Ann' });
  expect(found()).toEqual(['dawn:manuscript Ann@0']);
});

test('a page replaces all mentions of a text, or none if one is invalid', () => {
  const matches = new LoreMatchesModel(handles.db);
  const loreEntryId = addEntry('Ann');
  const match = { loreEntryId, startIndex: 0, endIndex: 3, matchedText: 'Ann' };
  // Only the scene is given. The expected row below shows that it also becomes the source, with
  // "manuscript" as its type.
  expect(matches.sync({ sceneId: 'dawn', matches: [match] })).toEqual({ count: 1 });
  // The failed call must leave the earlier match in place, so old rows may not be lost before the
  // new ones are accepted.
  expect(() => matches.sync({ sceneId: 'dawn', matches: [{ ...match, loreEntryId: 'gone' }] })).toThrow();
  expect(matches.listAll(loreEntryId)).toMatchObject({
    total: 1,
    data: [{ sceneId: 'dawn', sourceId: 'dawn', sourceType: 'manuscript', isManual: false, ...match }],
  });
  matches.sync({ sceneId: 'dawn', matches: [] });
  expect(matches.listAll().total).toBe(0);
  expect(() => matches.sync({ matches: [match] })).toThrow('Lore match sync requires a sourceId.');
});

test('passages show whole words around a mention and leave out deleted sources', async () => {
  const matches = new LoreMatchesModel(handles.db);
  const tom = addEntry('Tom');
  const water = 'water '.repeat(30);
  // The third text has 180 characters on each side of "Tom". The margin of 120 holds 20 times
  // "water" with its space, and the outermost word is dropped, which leaves 19.
  const texts = ['One two Tom four five six seven', 'Tom', `${water}Tom ${water}`];
  handles.db
    .insert(notesTable)
    .values(
      texts.map((text, at) => ({
        id: `${at}`,
        name: `Note ${at}`,
        novelId: 'novel',
        content: paragraph(text),
      })),
    )
    .run();
  await mentions.rescanNovel('novel');
  const match = { loreEntryId: tom, startIndex: 0, endIndex: 3, matchedText: 'Tom' };
  // This must follow the rescan and names a note that does not exist. Its mention is still listed,
  // but without a name or surrounding words.
  matches.sync({ sourceId: 'gone', sourceType: 'note', matches: [match] });
  const passages = await new LorePassages(handles.db, matches).read(tom);
  const shown = passages.map(({ sourceId, sourceName, before, after }) => [
    sourceId,
    sourceName,
    before,
    after,
  ]);
  expect(shown.sort()).toEqual([
    ['0', 'Note 0', '...two ', ' four five six...'],
    ['1', 'Note 1', '', ''],
    ['2', 'Note 2', `...${'water '.repeat(19)}`, `${' water'.repeat(19)}...`],
    ['dawn', undefined, '...met ', ' at the...'],
    ['gone', undefined, undefined, undefined],
  ]);
});

test('searching a long novel does not block other requests', async () => {
  // The endings are letters because only letters count towards a first word. With digits, all
  // names would share the word "person", and the choice of possible entries by first word would no
  // longer narrow anything.
  const names = Array.from({ length: 300 }, (_, index) => `Person${toLetters(index)}`);
  for (const name of names) addEntry(name, { description: `${name} knows ${names[7]}.` });
  // Every 50th of the 2000 words is a name, which gives 40 mentions per scene. Only the names at
  // 0, 50, 100, 150, 200 and 250 occur, so renaming number 9 below does not change that count.
  const text = Array.from({ length: 2000 }, (_, at) => (at % 50 ? 'water' : names[at % 300])).join(' ');
  for (let scene = 0; scene < 150; scene++) {
    const row = { id: `long-${scene}`, chapterId: 'chapter', content: paragraph(text) };
    handles.db.insert(scenesTable).values(row).run();
  }
  let turns = 0;
  const watch = setInterval(() => turns++, 1);
  // All names have the same length, so the filter can match only this entry. No turn has passed
  // since the entries were added, so one search covers them and the new name.
  await update(entries.list({ filter: { q: names[9] } }).data[0]!.id, { name: 'Renamed' });
  clearInterval(watch);
  // The timer can only fire while the scan gives up its turn between slices.
  expect(turns).toBeGreaterThan(2);
  expect(found().filter((mention) => mention.startsWith('long-149:'))).toHaveLength(40);
});

test('a search that has already begun is awaited, too', async () => {
  const ann = addEntry('Ann');
  await update(ann, { name: 'Nobody' });
  entries.update(ann, { name: 'Tom' });
  // Lets the scheduled search begin, which clears `scheduledSearch`. The wait below then depends
  // on `lastScan`.
  await new Promise(setImmediate);
  await mentions.whenMentionsUpdated();
  expect(found()).toEqual(['dawn:manuscript Tom@8']);
});

/**
 * Gives distinct pairs for numbers below 676, such as "aa" for 0, "ja" for 9 and "bb" for 27.
 */
const toLetters = (number: number) => String.fromCharCode(97 + (number % 26), 97 + Math.floor(number / 26));

test('when one of two entries with the same name is removed, the other is found instead', async () => {
  const first = addEntry('Ann');
  const second = addEntry('Ann');
  // Waits first, because undoing a change and removing an entry also alter the names and are
  // searched for later.
  const named = async () => {
    await mentions.whenMentionsUpdated();
    return handles.db
      .select()
      .from(loreMatchesTable)
      .all()
      .map(({ loreEntryId }) => loreEntryId);
  };
  // Both entries match the same word, but just one mention is stored, for the entry added last.
  expect(await named()).toEqual([second]);
  await update(second, { state: 'archived' });
  expect(await named()).toEqual([first]);
  await undo.undo({ novelId: 'novel' });
  expect(await named()).toEqual([second]);
  entries.remove(second);
  expect(await named()).toEqual([first]);
  await undo.undo({ novelId: 'novel' });
  expect(await named()).toEqual([second]);
});
