/*
 * Tests the stores for a novel's settings, its last view position and its ignored grammar
 * findings. Each test starts with a new database that holds one novel, 'novel', with the empty
 * scenes 'dawn' and 'dusk'. The tests cover merging of partial updates, repair of damaged settings
 * and the rules by which an ignored finding is kept or dropped.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel } from '../../../test/support/small-novel';
import { DeferredLogger } from '../storage/logging';
import { novelPreferencesTable } from '../storage/schema';
import { IgnoredGrammarOccurrencesModel } from './ignored-grammar';
import { NovelPreferencesModel } from './preferences';
import { NovelViewPositionsModel } from './view-positions';

let handles: ReturnType<typeof createTestDatabase>;
let preferences: NovelPreferencesModel;

beforeEach(() => {
  handles = createTestDatabase();
  preferences = new NovelPreferencesModel(handles.db);
  insertSmallNovel(handles.db, { dawn: '', dusk: '' });
});

afterEach(() => {
  vi.restoreAllMocks();
  handles.sqlite.close();
});

test('an update changes only the given settings', () => {
  // The small novel comes without a preferences row, so the first upsert has to create it.
  expect(preferences.getForNovel('novel')).toBeNull();
  preferences.upsert({
    novelId: 'novel',
    outlineSidebarOpen: false,
    exportSettings: { includedSectionColors: [] },
    spellcheckSettings: { learntWords: ['Weir', 'Ostrevek'], autocorrect: { quotes: { typedInput: true } } },
  });
  // Learnt words are added to the list and forgotten ones taken out: 'Weir' and 'Ostrevek', plus
  // 'weir' and 'Zorvath', minus 'Ostrevek'. Case counts, so 'Weir' and 'weir' both stay. The two
  // flags under `quotes` are merged, and a null for the dialogue lines gives the default.
  preferences.upsert({
    novelId: 'novel',
    formatSettings: { textSize: 'lg' },
    dialogueLineSettings: null,
    spellcheckSettings: {
      autocorrect: { quotes: { pastedText: true } },
      learntWords: ['weir', 'Zorvath'],
      forgottenWords: ['Ostrevek'],
    },
  });
  expect(preferences.getForNovel('novel')).toMatchObject({
    rememberViewPosition: true,
    outlineSidebarOpen: false,
    formatSettings: { textSize: 'lg' },
    exportSettings: { includedSectionColors: [] },
    dialogueLineSettings: { promptId: null },
    autoSummarySettings: { mode: 'off' },
    spellcheckSettings: {
      locales: ['en-US'],
      customWords: ['Weir', 'weir', 'Zorvath'],
      autocorrect: { quotes: { typedInput: true, pastedText: true } },
    },
    floaterSettings: null,
  });
  // The summary settings are incomplete. The valid `rememberViewPosition` beside them must not be
  // stored either.
  const incomplete = { novelId: 'novel', rememberViewPosition: false, autoSummarySettings: { mode: 'off' } };
  expect(() => preferences.upsert(incomplete as never)).toThrow();
  expect(preferences.getForNovel('novel')?.rememberViewPosition).toBe(true);
});

test('each damaged setting is replaced with its default', () => {
  // Replaced on the prototype, so the call is caught whichever logger instance makes it.
  const warn = vi.spyOn(DeferredLogger.prototype, 'warn').mockImplementation(() => {});
  handles.db
    .insert(novelPreferencesTable)
    .values({
      novelId: 'novel',
      formatSettings: '{"textSize":',
      autoSummarySettings: '{"mode":"smart"}',
      spellcheckSettings: '{"locales":["xx"],"quoteStyle":"german"}',
      dialogueLineSettings: '[1]',
      exportSettings: '{}',
      floaterSettings: '{"loreFloaters":[{"sourceId":"a","x":"left","y":1,"mode":"compact"}]}',
    })
    .run();
  expect(preferences.getForNovel('novel')).toMatchObject({
    formatSettings: null,
    autoSummarySettings: { mode: 'smart', model: null, includeRewriteApply: false },
    spellcheckSettings: { locales: ['en-US'], quoteStyle: 'german' },
    dialogueLineSettings: { promptId: null },
    exportSettings: null,
    floaterSettings: null,
  });
  // Only `formatSettings` is broken JSON. The others parse, and their wrong parts are replaced
  // without a warning: the locale 'xx' gives way to 'en-US' while 'german' stays.
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    'Failed to parse novel formatSettings JSON, ignoring',
    expect.objectContaining({ novelId: 'novel' }),
  );
});

test('rules that need removed language data are switched off', () => {
  const spellcheckSettings = { locales: ['en-GB'], englishNgramRulesEnabled: true };
  preferences.upsert({ novelId: 'novel', spellcheckSettings });
  expect(preferences.disableEnglishNgramsForAllNovels()).toEqual(['novel']);
  expect(preferences.getForNovel('novel')?.spellcheckSettings).toMatchObject({
    locales: ['en-GB'],
    englishNgramRulesEnabled: false,
  });
  // The ids returned are those of changed novels, so a second run has none.
  expect(preferences.disableEnglishNgramsForAllNovels()).toEqual([]);
});

test('a novel has one view position, which is the latest', () => {
  const places = new NovelViewPositionsModel(handles.db);
  expect(places.getForNovel('novel')).toBeNull();
  const { id } = places.upsert({ novelId: 'novel', entryType: 'node', entryId: 'p1', sceneId: 'dawn' });
  // Takes over the same row, and the omitted `sceneId` becomes null instead of keeping 'dawn'.
  places.upsert({ novelId: 'novel', entryType: 'act', entryId: 'act' });
  expect(places.getForNovel('novel')).toEqual({
    id,
    novelId: 'novel',
    entryType: 'act',
    entryId: 'act',
    sceneId: null,
  });
});

test('a finding stays ignored while the text on one side of it is unchanged', () => {
  const ignored = new IgnoredGrammarOccurrencesModel(handles.db);
  const finding = { ruleId: 'COMMA', text: 'and', prefix: 'salt', suffix: 'pepper' };
  const { text: matchedText, ...anchor } = finding;
  const ignore = (sceneId: string, surface: 'default' | 'summary' = 'default') =>
    ignored.create({ novelId: 'novel', sceneId, surface, matchedText, ...anchor });

  const first = ignore('dawn');
  // The same finding in the same place gives back the stored record. Another surface or scene
  // makes a new one, hence three in all.
  expect(ignore('dawn').id).toBe(first.id);
  ignore('dawn', 'summary');
  ignore('dusk');
  expect(
    ignored
      .list({ novelId: 'novel' })
      .data.map(({ sceneId }) => sceneId)
      .sort(),
  ).toEqual(['dawn', 'dawn', 'dusk']);

  const prune = (findings: object[]) =>
    ignored.pruneStaleForSceneSurface('dawn', 'default', findings as never).data;
  expect(prune([finding])).toEqual([]);
  // A match also stores the new neighbours. After 'vinegar' replaces 'pepper', the next line
  // matches by 'vinegar' and stores 'oil'. With 'bread' and 'wine' neither side fits, and the
  // record goes.
  expect(prune([{ ...finding, suffix: 'vinegar' }])).toEqual([]);
  expect(prune([{ ...finding, prefix: 'oil', suffix: 'vinegar' }])).toEqual([]);
  expect(prune([{ ...finding, prefix: 'bread', suffix: 'wine' }])).toEqual([{ id: first.id }]);
  // The two left are the summary record of 'dawn' and the one for 'dusk', which the pruning did
  // not touch.
  expect(ignored.clearForNovel({ novelId: 'novel' }).total).toBe(2);
  expect(ignored.remove({ id: first.id })).toBeNull();
  expect(() => ignored.list({ novelId: '' })).toThrow();
});
