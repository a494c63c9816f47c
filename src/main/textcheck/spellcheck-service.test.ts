/*
 * Tests when the spellcheck service runs the engine, what it stores and what it returns, on a
 * small novel in a test database. The engine is replaced by the mock `run`, whose number of calls
 * shows whether an earlier result was used again. Results of checks that end in the background
 * arrive in `refreshed`. Each test starts with a new database and service, then changes settings
 * with `save` and scenes with `write`.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { beforeEach, expect, it, vi } from 'vitest';
import type { SceneTextCheckResult, SpellcheckSettings } from '#shared/records/textcheck';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel, paragraph } from '../../../test/support/small-novel';
import { eventually } from '../../../test/support/waiting';
import { TextRechecks } from '../app/text-rechecks';
import type { Database } from '../storage/database';
import {
  chaptersTable,
  ignoredGrammarOccurrencesTable,
  loreEntriesTable,
  novelPreferencesTable,
  novelsTable,
  scenesTable,
  sceneTextChecksTable,
  seriesTable,
} from '../storage/schema';
import { IgnoredGrammarOccurrencesModel } from '../story/ignored-grammar';
import { toFinding } from './findings';
import { TextCheckRunCancelledError } from './protocol';
import type { TextCheckRunInput, TextCheckRunOutput } from './runner';
import { SpellcheckService } from './spellcheck-service';

let db: Database;
let service: SpellcheckService;
let ignored: IgnoredGrammarOccurrencesModel;
let refreshed: SceneTextCheckResult[];
/**
 * Replaces the answer of the mock engine while it is set. It is read at each call, so a test can
 * change it between two checks.
 */
let answers: ((input: TextCheckRunInput) => Promise<TextCheckRunOutput>) | undefined;
const run = vi.fn((input: TextCheckRunInput) => answers?.(input) ?? findThreeLetters(input));

/** Replaces the engine: every "teh" is a misspelling, and every "xx" a grammar mistake. */
async function findThreeLetters({ text }: TextCheckRunInput): Promise<TextCheckRunOutput> {
  // The real `toFinding` builds the findings, so they carry the text, prefix and suffix by which
  // ignored findings are recognised.
  const broken = Array.from(text.matchAll(/xx/g), ({ index }) =>
    toFinding(text, {
      ruleId: 'X',
      kind: 'grammar',
      start: index,
      end: index + 2,
      explanation: '',
      replacements: [],
    }),
  );
  const words: TextCheckRunOutput['words'] = {};
  // Additional words are not looked at, so "teh" is reported even after the writer has accepted
  // it.
  if (/teh/.test(text)) words.teh = { word: 'teh', normalizedWord: 'teh', suggestions: ['the'] };
  return { words, grammarFindings: broken };
}

/**
 * An object is stored as JSON and a string as it is, which allows broken JSON. Each call replaces
 * all settings, so nothing from an earlier call remains.
 */
function save(settings: Partial<SpellcheckSettings> | string) {
  const spellcheckSettings = typeof settings === 'string' ? settings : JSON.stringify(settings);
  db.insert(novelPreferencesTable)
    .values({ novelId: 'novel', spellcheckSettings })
    .onConflictDoUpdate({ target: novelPreferencesTable.novelId, set: { spellcheckSettings } })
    .run();
}

/**
 * Changes only the database. The service is not told, so the test starts the check itself.
 */
function write(text: string, sceneId = 'one') {
  db.update(scenesTable)
    .set({ content: paragraph(text) })
    .where(eq(scenesTable.id, sceneId))
    .run();
}

const storedRow = (sceneId = 'one') =>
  db.select().from(sceneTextChecksTable).where(eq(sceneTextChecksTable.sceneId, sceneId)).get();

beforeEach(() => {
  ({ db } = createTestDatabase());
  // Only scene "one" has mistakes: one misspelling and one grammar finding.
  insertSmallNovel(db, { one: 'teh end xx.', two: 'Two.', three: 'Three.' });
  ignored = new IgnoredGrammarOccurrencesModel(db);
  refreshed = [];
  answers = undefined;
  // Clears the recorded calls but keeps the implementation.
  run.mockClear();
  service = new SpellcheckService(db, ignored, {
    runTextCheck: run,
    onAsyncSceneRefresh: (result) => refreshed.push(result),
  });
  // Without this setting, scenes would get no grammar findings.
  save({ grammarCheckEnabled: true });
});

it('checks an unchanged scene only once', async () => {
  // The second call starts while the first is running and shares its run.
  const [first, second] = await Promise.all([service.checkScene('one'), service.checkScene('one')]);
  expect(first).toMatchObject({
    sceneId: 'one',
    novelId: 'novel',
    words: { teh: {} },
    grammarFindings: [{ text: 'xx' }],
  });
  expect(second).toEqual(first);
  // The blank id and the repeated one are dropped, so one result comes back, and it is the stored
  // one.
  expect(await service.checkScenes(['one', '', 'one'])).toEqual([first]);
  expect(run).toHaveBeenCalledTimes(1);
});

it('returns the old result after a change of settings, but waits for a new one after a change of text', async () => {
  const first = await service.checkScene('one');
  save({ grammarCheckEnabled: true, quoteStyle: 'german' });
  expect(await service.checkScene('one')).toEqual(first);
  await eventually(() => expect(refreshed).toHaveLength(1));
  expect(refreshed[0]!.grammarFindings).toHaveLength(1);
  save({ grammarCheckEnabled: true, customWords: ['Teh'] });
  // The accepted word is gone from the returned result at once, although the mock engine keeps
  // reporting it. "Teh" also covers "teh", so case does not count.
  expect((await service.checkScene('one')).words).toEqual({});
  await eventually(() => expect(refreshed).toHaveLength(2));
  write('All is well.');
  expect(await service.checkScene('one')).toMatchObject({ words: {}, grammarFindings: [] });
  // The caller waited for the check of the new text, so its result is not sent as a refresh too.
  expect(refreshed).toHaveLength(2);
  // One run for the first check, one for each of the two changes of settings and one for the new
  // text.
  expect(run).toHaveBeenCalledTimes(4);
});

it('checks texts again after an update of their language data, one after another', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-data-'));
  vi.stubEnv('TAMBERLYN_TEXT_CHECK_ASSET_ROOT', folder);
  const install = (words: string) => writeFileSync(join(folder, 'uk', 'uk.dic'), words);
  try {
    mkdirSync(join(folder, 'uk'));
    install('old');
    save({ locales: ['uk-UA'] });
    const scenes = ['one', 'two', 'three'];
    const first = await service.checkScenes(scenes);
    expect(await service.checkScenes(scenes)).toEqual(first);
    expect(run).toHaveBeenCalledTimes(3);

    // "newer" is longer than "old", so the file size differs even if both writes get the same
    // modification time.
    install('newer');
    // Holds the functions that let the waiting checks go on. "Three." never waits, so its check
    // can overtake the others.
    const unfinished: (() => void)[] = [];
    answers = async (input) => {
      if (input.text !== 'Three.') await new Promise<void>((finish) => unfinished.push(finish));
      return findThreeLetters(input);
    };
    // The outdated results are returned at once, while new checks start in the background.
    expect(await service.checkScenes(scenes)).toEqual(first);
    // The writer saves the last scene. Its check does not wait for the others, and is not repeated after them.
    await service.recheckScene('three');
    // Only the check of "one" has reached the engine. That of "two" starts after it has finished.
    expect(unfinished).toHaveLength(1);
    unfinished[0]!();
    await eventually(() => expect(unfinished).toHaveLength(2));
    unfinished[1]!();
    // "three" is absent because `recheckScene` returned its result to the caller.
    await eventually(() => expect(refreshed.map(({ sceneId }) => sceneId)).toEqual(['one', 'two']));
    // Three runs before the update and three after it. A seventh would mean that "three" was
    // checked again in its turn.
    expect(run).toHaveBeenCalledTimes(6);
  } finally {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  }
});

it('ignores stored results without anchors', async () => {
  await service.checkScene('one');
  // Takes one anchor out of the stored finding. Text and settings stay the same, so only the
  // missing field can cause the second run.
  const { prefix: _, ...old } = storedRow()!.grammarFindings[0]!;
  db.update(sceneTextChecksTable)
    .set({ grammarFindings: [old as never] })
    .run();
  await service.checkScene('one');
  expect(run).toHaveBeenCalledTimes(2);
});

it('checks nothing for a novel whose checks are off', async () => {
  save({ locales: [] });
  expect(await service.checkScene('one')).toMatchObject({ words: {}, novelId: 'novel' });
  expect(storedRow()).toMatchObject({ locale: 'disabled', words: {} });
  await service.checkScene('one');
  // The locale in the request does not switch the checks on again for this novel.
  expect(await service.checkDraftText({ text: 'teh', novelId: 'novel', locale: 'en-US' })).toMatchObject({
    words: {},
  });
  expect(run).not.toHaveBeenCalled();
});

it('accepts the names in the lore of the novel and its series, and the words of the writer', async () => {
  const entry = { type: 'character', novelId: 'novel' };
  db.insert(seriesTable).values({ id: 'series', title: 'Lanterns' }).run();
  db.update(novelsTable).set({ seriesId: 'series' }).run();
  db.insert(loreEntriesTable)
    .values([
      { ...entry, name: ' Elowen ', aliases: ['Wren', 'Elowen'] },
      { ...entry, name: 'Gone', state: 'archived' },
      { type: 'location', seriesId: 'series', name: 'Weirmouth' },
    ])
    .run();
  save({ customWords: ['glimmer'], autoAcceptLorePossessiveForms: true });
  await service.checkScene('one');
  // The words of the writer come first, then the lore of the series, then that of the novel. "
  // Elowen " is trimmed and merged with the equal alias, and the archived "Gone" is left out.
  expect(run.mock.lastCall![0]).toMatchObject({
    additionalWords: ['glimmer', 'Weirmouth', 'Elowen', 'Wren'],
    deriveEnglishPossessivesFromAdditionalWords: true,
    locale: 'en-US',
    level: 'picky',
  });
  db.delete(loreEntriesTable).run();
  // The entries were deleted directly in the database, so the service has to be told to drop the
  // lore words that it keeps.
  service.invalidateLoreWordsCache('novel');
  await service.checkDraftText({ text: 'x', novelId: 'novel', additionalWords: [' new '] });
  expect(run.mock.lastCall![0].additionalWords).toEqual(['glimmer', 'new']);
});

it('hides ignored findings, and forgets them when they are gone from the text', async () => {
  const [finding] = (await service.checkScene('one')).grammarFindings;
  const { ruleId, text: matchedText, prefix, suffix } = finding!;
  ignored.create({
    novelId: 'novel',
    sceneId: 'one',
    surface: 'default',
    ruleId,
    matchedText,
    prefix,
    suffix,
  });
  // The finding is hidden when the stored result is read, so no new run is needed.
  expect((await service.checkScene('one')).grammarFindings).toEqual([]);
  expect(run).toHaveBeenCalledTimes(1);
  const kept = () => db.select().from(ignoredGrammarOccurrencesTable).all().length;

  // Neither of the next two checks can tell whether "xx" is still in the text: the first has
  // grammar switched off, and the second is skipped. The ignored occurrence must survive both.
  save({ grammarCheckEnabled: false });
  await service.recheckScene('one');
  save({ grammarCheckEnabled: true });
  answers = async () => ({ words: {}, grammarFindings: [], skipped: true });
  await service.recheckScene('one');
  expect(kept()).toBe(1);
  // A skipped check also leaves no stored result, so the scene is not taken for checked.
  expect(storedRow()).toBeUndefined();

  answers = undefined;
  // This time the check is complete and finds no "xx", so the occurrence is deleted.
  write('The end.');
  await service.recheckScene('one');
  expect(kept()).toBe(0);
});

it('does not check a saved draft again, and keeps ignored findings of unsaved text', async () => {
  const text = 'Then xx came.';
  const draft = { novelId: 'novel', targetRef: { type: 'scene', targetId: 'one' } } as const;
  const [finding] = (await service.checkDraftText({ text, ...draft })).grammarFindings;
  const { ruleId, text: matchedText, prefix, suffix } = finding!;
  ignored.create({
    novelId: 'novel',
    sceneId: 'one',
    surface: 'default',
    ruleId,
    matchedText,
    prefix,
    suffix,
  });
  // This checks the text in the database, which does not contain the draft yet.
  await service.recheckScene('one');
  run.mockClear();
  write(text);
  // The saved text is now equal to the draft that was checked before, so the result of the draft
  // is used and the engine does not run.
  expect((await service.recheckScene('one')).grammarFindings).toEqual([]);
  expect(run).not.toHaveBeenCalled();
  // The new sentence changes what follows "xx" in the text, but the ignored finding must still be
  // recognised.
  const goneOn = await service.checkDraftText({ text: `${text} It was late.`, ...draft });
  expect(goneOn.grammarFindings).toEqual([]);
});

it('keeps a finding that is ignored in unsaved text while the saved text is checked', async () => {
  let finish = () => {};
  const engine = new Promise<void>((resolve) => {
    finish = resolve;
  });
  // Keeps the check of the saved text open until the test calls `finish`.
  answers = (input) => engine.then(() => findThreeLetters(input));
  write('All is well.');
  const check = service.recheckScene('one');
  await eventually(() => expect(run).toHaveBeenCalled());
  // The running check already waits for its own promise, so this affects only the draft below.
  answers = undefined;
  const draft = { novelId: 'novel', targetRef: { type: 'scene', targetId: 'one' } } as const;
  const typed = await service.checkDraftText({ text: 'All is well. xx', ...draft });
  const { ruleId, text: matchedText, prefix, suffix } = typed.grammarFindings[0]!;
  const place = { novelId: 'novel', sceneId: 'one', surface: 'default' } as const;
  ignored.create({ ...place, ruleId, matchedText, prefix, suffix });
  finish();
  await check;
  // The saved text has no "xx", but the occurrence was created after its check had started. The
  // end of that check must not delete it.
  expect(ignored.listForScene('one', 'default')).toHaveLength(1);
});

it('returns an empty result for a scene in a deleted chapter', async () => {
  // The scene itself stays as it was. The state of its chapter is enough to exclude it.
  db.update(chaptersTable).set({ state: 'deleted' }).run();
  expect(await service.recheckScene('one')).toMatchObject({
    sceneId: 'one',
    novelId: null,
    contentHash: null,
    words: {},
  });
  expect(storedRow()).toBeUndefined();
  expect(run).not.toHaveBeenCalled();
});

it('stores nothing for a scene that is deleted while it is checked', async () => {
  // Deletes the scene after the check has read it and before the result could be stored.
  answers = async (input) => {
    db.delete(scenesTable).where(eq(scenesTable.id, 'one')).run();
    return findThreeLetters(input);
  };
  // `checkedAt` is a time here because the check did run. After a failed check it is null.
  expect(await service.checkScene('one')).toMatchObject({
    novelId: null,
    words: {},
    checkedAt: expect.any(String),
  });
});

it('`checkScene` returns an empty result when the check fails', async () => {
  answers = async () => Promise.reject(new Error('broken'));
  expect(await service.checkScene('one')).toMatchObject({ checkedAt: null, words: {} });
  // Unlike `checkScene`, these two methods pass the failure on to the caller.
  await expect(service.recheckScene('one')).rejects.toThrow('broken');
  await expect(service.checkDraftText({ text: 'x' })).rejects.toThrow('broken');
  // A cancelled check is not passed on as a failure: the draft gets an empty result.
  answers = async () => Promise.reject(new TextCheckRunCancelledError());
  expect(await service.checkDraftText({ text: 'x' })).toMatchObject({ sceneId: 'draft', words: {} });
});

it('checks a scene again if its text changes during a check', async () => {
  const both = [service.recheckScene('one')];
  // The first check has already started with the old text, so its result still contains "teh".
  write('Better.');
  both.push(service.recheckScene('one'), service.recheckScene('one'));
  const [before, after, shared] = await Promise.all(both);
  expect([before!.words, after!.words]).toEqual([{ teh: expect.anything() }, {}]);
  // The last two calls ask for the same text and share one run, so both get the very same object.
  expect(shared).toBe(after);
  // The stored result belongs to the newer text, not to the check that started first.
  expect(storedRow()!.words).toEqual({});
  expect(run).toHaveBeenCalledTimes(2);
});

// The numbers are the misspelt words and grammar findings expected in "teh xx". Grammar is off by
// default for scenes but on for summaries and chat, and summaries and notes have switches of their
// own.
it.each([
  ['default', {}, 1, 0],
  ['default', { grammarCheckEnabled: true }, 1, 1],
  ['summary', {}, 1, 1],
  ['summary', { summaryGrammarCheckEnabled: false }, 1, 0],
  ['summary', { summarySpellcheckEnabled: false }, 0, 0],
  ['chat', {}, 1, 1],
  ['notes', { notesGrammarCheckEnabled: false }, 1, 0],
] as const)('checks a draft of surface %s with %j', async (surface, settings, words, findings) => {
  save(settings);
  // The service has to trim the id, or the saved settings of the novel would not be found.
  const result = await service.checkDraftText({ text: 'teh xx', novelId: ' novel ', surface });
  expect(Object.keys(result.words)).toHaveLength(words);
  expect(result.grammarFindings).toHaveLength(findings);
  expect(run.mock.lastCall?.[0].inputFormat).toBe(surface === 'chat' ? 'markdown' : undefined);
});

it('hides findings that were ignored in a summary only in that summary', async () => {
  const occurrence = { ruleId: 'X', matchedText: 'xx', prefix: '', suffix: '' };
  ignored.create({ novelId: 'novel', sceneId: 'one', surface: 'summary', ...occurrence });
  const check = async (slot: string) => {
    // The two calls differ only in `slot`, so the slot alone decides whether the ignored
    // occurrence applies.
    const targetRef = { type: 'scene', targetId: 'one', slot } as const;
    return service.checkDraftText({ text: 'xx', novelId: 'novel', surface: 'summary', targetRef });
  };
  expect(await check('summary')).toMatchObject({ sceneId: 'one', grammarFindings: [] });
  expect((await check('content')).grammarFindings).toHaveLength(1);
});

it('falls back to the defaults where the settings cannot be read', () => {
  // The JSON is cut off and cannot be parsed, so the default locale is used.
  save('{"locales":');
  expect(service.resolveSettings('novel').locales).toEqual(['en-US']);
  save({ locales: ['uk', 'uk-UA', 'fr'] });
  // "uk" and "uk-UA" become one locale and "fr" is dropped, which leaves one of the three.
  expect(service.resolveSettings('novel').locales).toEqual(['uk-UA']);
  // `novelsUsing` takes the language without a region, so "uk" finds a novel that uses "uk-UA".
  expect(service.novelsUsing('uk')).toEqual(['novel']);
  expect(service.novelsUsing('en')).toEqual([]);
});

it('checks a novel once after many changes, and sends the result of every scene that can be checked', async () => {
  const checkedIds: string[] = [];
  let isQuitting = false;
  const rechecks = new TextRechecks({
    spellcheck: service,
    broadcast: (_, payload) => void checkedIds.push((payload as SceneTextCheckResult).sceneId),
    isQuitting: () => isQuitting,
  });
  // The failure of "two" must not stop the pass. Its result is just not sent, while "three" after
  // it is.
  answers = async (input) => {
    if (input.text === 'Two.') throw new Error('broken');
    return findThreeLetters(input);
  };
  await Promise.all([1, 2, 3].map(() => rechecks.refreshNovelTextChecks('novel')));
  await eventually(() => expect(checkedIds.sort()).toEqual(['one', 'three']));
  // The three requests lead to one pass over the three scenes, not to nine runs.
  expect(run).toHaveBeenCalledTimes(3);

  await rechecks.refreshSceneTextChecks('one');
  expect(checkedIds).toHaveLength(3);
  isQuitting = true;
  await rechecks.refreshSceneTextChecks('one');
  await rechecks.refreshNovelTextChecks('novel');
  // The single scene added the fourth run. After `isQuitting` turned true, neither call reached
  // the engine.
  expect(run).toHaveBeenCalledTimes(4);
});
