/*
 * Checks the statistics that compare revisions with the draft, using the real text store on top of
 * mocked requests. The fixtures hold a scene that changed, one that exists only in an old revision
 * and one that exists only in the draft. Besides the totals, the tests cover how often texts are
 * requested and how failures stay separate.
 */
import { expect, test, vi } from 'vitest';
import type { NovelRevision } from '#shared/records/revisions';
import { paragraph } from '../../../test/support/small-novel';
import type { StructureScene } from '../novel/novel-structure';
import { ComparedTexts } from './compared-texts';
import { RevisionStatistics } from './revision-stats';

const revisionTexts: Record<string, string> = {
  'one-1': 'The river rose.',
  'one-2': 'The river fell.',
  'two-1': 'Rain.',
  'gone-1': 'Long ago.',
};
const drafts: Record<string, string> = { one: 'The river fell.', two: 'More rain.', new: 'Dawn.' };

/**
 * Shared by the tests, and nothing here resets them, so the call counts in the first test rely on
 * no earlier test having used them.
 */
const requests = {
  revisions: vi.fn(async (ids: string[]) => ({
    data: ids.map((id) => ({ id, contentText: revisionTexts[id]! })),
  })),
  drafts: vi.fn(async (ids: string[]) => ({
    data: ids.map((id) => ({ id, content: paragraph(drafts[id]!), updatedAt: '1' })),
  })),
};
/**
 * Returns a reader, not a revision, because the statistics load a revision only when its turn
 * comes.
 */
const revision = (sceneRevisionMap: Record<string, string>) => async () =>
  ({ sceneRevisionMap }) as NovelRevision;
const draft = {
  scenes: ['one', 'two', 'new'].map((id) => ({ id, updatedAt: '1' }) as StructureScene),
  language: 'en',
};
const { signal } = new AbortController();

test('counts what has changed between each revision and the draft, and reads no text twice', async () => {
  const statistics = new RevisionStatistics(new ComparedTexts(requests));
  const [newest, oldest] = await Promise.all([
    statistics.getStats(revision({ one: 'one-2', two: 'two-1' }), draft, signal),
    statistics.getStats(revision({ one: 'one-1', two: 'two-1', gone: 'gone-1' }), draft, signal),
  ]);
  // "More rain." for "Rain.", and "Dawn." is new.
  expect(newest).toEqual({
    wordCount: 4,
    wordsAdded: 3,
    wordsRemoved: 1,
    sectionsEdited: 2,
    hasChanges: true,
  });
  // Words of the revision: 3 + 1 + 2 = 6. Added are "fell.", "More rain." and "Dawn.", which makes
  // 4; removed are "rose.", "Rain." and "Long ago.", also 4. All four scenes differ.
  expect(oldest).toEqual({
    wordCount: 6,
    wordsAdded: 4,
    wordsRemoved: 4,
    sectionsEdited: 4,
    hasChanges: true,
  });
  // Both revisions contain "two-1", yet it may appear only once in the requested ids. The sorted
  // comparison ignores the order of loading.
  const read = requests.revisions.mock.calls.flatMap(([ids]) => ids);
  expect(read.toSorted()).toEqual(Object.keys(revisionTexts).toSorted());
  expect(requests.drafts).toHaveBeenCalledOnce();
});

test('a text that has not been read is never taken for an empty one', () => {
  const texts = new ComparedTexts(requests);
  expect(() => texts.revision('one-1')).toThrow('has not been read');
  expect(() => texts.draft('one')).toThrow('has not been read');
});

test('a revision that cannot be read fails alone', async () => {
  const statistics = new RevisionStatistics(new ComparedTexts(requests));
  const [lost, found] = await Promise.allSettled([
    statistics.getStats(() => Promise.reject(new Error('Revision not found')), draft, signal),
    statistics.getStats(revision({}), draft, signal),
  ]);
  expect(lost).toMatchObject({ reason: new Error('Revision not found') });
  // An empty revision has no words, so all 3 + 2 + 1 words of the draft count as added.
  expect(found).toMatchObject({ value: { wordCount: 0, wordsAdded: 6 } });
});
