/*
 * Checks the sentences and details that the history shows for its entries. Minimal entries go
 * through historyActionLabel or historyDetails, mostly with a structure of a single scene, and the
 * results are compared with translated texts. The table of cases covers which stored value wins as
 * a name, while separate tests cover reordering by structure mode, default names in another
 * language and the details of a scene. The language test changes the locale of the shared `texts`
 * and sets it back at its end.
 */
import { expect, test } from 'vitest';
import type { StructureMode } from '#shared/records/novels';
import type { UndoHistoryEntry } from '#shared/records/undo';
import { createTexts, texts } from '../../i18n';
import type { NovelStructure } from '../../novel/novel-structure';
import { historyActionLabel, historyDetails } from './history-labels';

const { translate } = createTexts('en');
/**
 * Neither an id nor a structure mode is set, so the mode stays undefined and the reorder case in
 * the table names the act.
 */
const structure = {
  acts: [{ chapters: [{ scenes: [{ id: 'opening', position: 0 }] }] }],
} as unknown as NovelStructure;

/**
 * The entity type is the part before the first dot, so `scene.lore.assign` gives `scene`. `more`
 * comes last and can replace it, as the `chapter.reorder` case does with `act`.
 */
const entry = (actionType: string, more: Partial<UndoHistoryEntry>) =>
  ({
    actionType,
    entityType: actionType.split('.')[0],
    before: null,
    after: null,
    ...more,
  }) as UndoHistoryEntry;

test.each([
  ['scene.summary', { entityId: 'opening' }, 'Edited scene summary "Scene 1"'],
  ['scene.summary', { entityId: 'of another novel' }, 'Edited scene summary "Untitled Scene"'],
  ['scene.summary', { entityLabel: ' Arrival ' }, 'Edited scene summary "Arrival"'],
  [
    'novel.structureMode',
    {
      novelLabel: 'Mist',
      before: { structureMode: 'chapters_scenes' },
      after: { structureMode: 'scenes_only' },
    },
    'Changed structure mode for "Mist" from "Chapters + Scenes" to "Scenes only"',
  ],
  ['act.rename', { before: { title: 'Fog' }, after: { title: '' } }, 'Renamed act "Fog" to ""'],
  [
    'note.rename',
    { entityLabel: 'Tides', before: { name: null }, after: { name: 'Tides' } },
    'Renamed note "Unnamed Note" to "Tides"',
  ],
  ['act.rename', { entityLabel: 'Fog', before: { title: 'Fog' }, after: { title: 'Fog' } }, 'Changed "Fog"'],
  ['chapter.rename', { entityLabel: 'Now' }, 'Renamed chapter "Now" to "Now"'],
  ['chapter.reorder', { entityType: 'act', entityLabel: 'One' }, 'Reordered chapters in "One"'],
  ['prompt.delete', { before: { name: 'Gone' }, entityLabel: 'Other' }, 'Deleted prompt "Gone"'],
  ['scene.subtitle', { after: { subtitle: 'New' } }, 'Added scene subtitle for "Untitled Scene"'],
  ['scene.subtitle', { before: { subtitle: '' }, after: { subtitle: 'New' } }, 'Edited scene subtitle for'],
  ['scene.pov', { before: { pov: { type: 'first_person' } } }, 'Removed scene POV for "Untitled Scene"'],
  [
    'scene.lore.assign',
    { entityLabel: 'Arrival', after: { loreEntryName: 'Ada' } },
    'Added lore entry "Ada" to "Arrival"',
  ],
  ['label.reorder', {}, 'Reordered labels'],
  ['something.new', { description: 'Did something new' }, 'Did something new'],
  ['something.new', {}, 'Change'],
] as [string, Partial<UndoHistoryEntry>, string][])('%s %j', (actionType, more, text) => {
  // Only a part of the sentence has to match, so a case can leave out its end, as `Edited scene
  // subtitle for` does.
  expect(historyActionLabel(entry(actionType, more), translate, structure)).toContain(text);
});

test('a new order in a novel without acts or chapters names the novel', () => {
  const reordered = (actionType: string, structureMode: StructureMode) =>
    historyActionLabel(
      entry(actionType, { novelId: 'mist', novelLabel: 'Mist', entityLabel: 'One' }),
      translate,
      { ...structure, id: 'mist', structureMode },
    );
  // A chapter reorder names the act only in `acts_chapters_scenes`, so here the label `One` gives
  // way to the novel.
  expect(reordered('chapter.reorder', 'chapters_scenes')).toBe('Reordered chapters in "Mist"');
  expect(reordered('scene.reorder', 'chapters_scenes')).toBe('Reordered scenes in "One"');
  expect(reordered('scene.reorder', 'scenes_only')).toBe('Reordered scenes in "Mist"');
});

test('default names are translated into the language of the page', async () => {
  await texts.changeLocale('uk');
  const before = { title: 'Untitled Chapter' };
  const label = (actionType: string, more: Partial<UndoHistoryEntry>) =>
    historyActionLabel(entry(actionType, more), texts.translate, null);
  expect(label('chapter.rename', { before, after: { title: 'Гребля' } })).toContain('«Розділ без назви»');
  expect(label('act.delete', { entityLabel: 'Untitled Act' })).toContain('«Акт без назви»');
  // The locale belongs to the shared `texts` object and would otherwise stay Ukrainian for
  // whatever uses it next.
  await texts.changeLocale('en');
});

test('an entry tells the place of its scene and what was written there', () => {
  const summary = { summary: 'Ann rows out.\nTom waits.' };
  const linesFor = (entityId: string) =>
    historyDetails(entry('scene.summary', { entityId, after: summary }), translate, structure);
  // The line break in the summary becomes a space. For an unknown scene id, the place is left out
  // and only the text remains.
  expect(linesFor('opening')).toEqual(['Chapter 1, Scene 1', '“Ann rows out. Tom waits.”']);
  expect(linesFor('of another novel')).toEqual(['“Ann rows out. Tom waits.”']);
});
