/*
 * Tests `buildRevisionComparison` on tiny novels of one act. `side` builds a side from chapters
 * and scene texts, and `compare` runs the comparison and shortens its groups to lines that the
 * tests can match. Unless a test passes its own sides, `older` on the left meets the draft `now`
 * on the right.
 */
import { expect, test } from 'vitest';
import type { NovelStructureSnapshot } from '#shared/records/revisions';
import { buildRevisionComparison, type ComparedSide } from './comparison';
import { flattenNovelStructure } from './flat-structure';
import { parseDiffScope } from './scopes';

/** Builds a novel of one act from the texts of its scenes by chapter. */
function side(chapters: Record<string, Record<string, string>>): ComparedSide {
  // Positions follow the order of the keys. Ids that look like whole numbers would break this,
  // since JavaScript lists such keys first.
  const act: NovelStructureSnapshot['acts'][number] = {
    id: 'act',
    chapters: Object.entries(chapters).map(([id, scenes], index) => ({
      id,
      position: index + 1,
      scenes: Object.keys(scenes).map((sceneId, place) => ({ id: sceneId, position: place + 1 })),
    })),
  };
  // All texts share one record, so a scene id may stand in only one chapter of a side.
  const texts = Object.assign({}, ...Object.values(chapters)) as Record<string, string>;
  return { structure: flattenNovelStructure([act]), textOf: (id) => texts[id] ?? '' };
}

const older = side({ water: { one: 'Rain.', two: 'Snow.' }, ashes: { three: 'Fire.' } });
/**
 * Compared with `older`, scene two was moved from water to salt and changed, four is new, and
 * three is gone with its chapter.
 */
const now = side({ water: { one: 'Rain.', four: 'Dawn.' }, salt: { two: 'Snow!' } });

async function compare(scope: string, right = now, left = older) {
  // The default right side has the very structure passed as `now`, which makes it the draft. Any
  // other right side counts as a revision.
  const { groups, ...totals } = await buildRevisionComparison({
    scope: parseDiffScope(scope),
    now: now.structure,
    left,
    right,
    labels: { chapter: ({ position }) => `Chapter ${position}`, scene: (_, id) => id, untitledNovel: '' },
    language: 'en',
  });
  const shown = groups.map(({ id, tone, blocks }) => {
    const scenes = blocks.map(({ id, changed }) => `${id}${changed ? '*' : ''}`);
    return [id, tone, ...scenes].filter(Boolean).join(' ');
  });
  return { shown, totals, groups };
}

// For "scene:two" the draft's chapter comes first, then the one in the revision. An id that cannot
// be parsed stands for the full novel.
test.each([
  // A scene that was moved is listed in both of its chapters.
  ['full', ['water one two* four*', 'salt added two*', 'ashes removed three*']],
  ['act:act', ['water one two* four*', 'salt added two*', 'ashes removed three*']],
  ['chapter:water', ['water one two* four*']],
  ['scene:two', ['salt added two*', 'water two*']],
  ['scene:one', ['water one']],
  ['nonsense', ['water one two* four*', 'salt added two*', 'ashes removed three*']],
])('compares with the draft: %s', async (scope, expected) => {
  expect((await compare(scope)).shown).toEqual(expected);
});

test('compares two revisions, and counts what changed', async () => {
  const later = side({ water: { one: 'Rain.', two: 'More snow.' } });
  const { shown, totals } = await compare('full', later);
  // The draft's chapter salt is in the scope too, but has no scene on either side and is left out.
  expect(shown).toEqual(['water one two*', 'ashes removed three*']);
  expect(totals).toEqual({ hasChanges: true, wordsAdded: 2, wordsRemoved: 2, sectionsEdited: 2 });
  expect((await compare('scene:one')).totals.hasChanges).toBe(false);
});

test('a scene that was moved is counted once', async () => {
  // "Snow!" for "Snow.", "Dawn." is new, and "Fire." is gone.
  expect((await compare('full')).totals).toMatchObject({ wordsAdded: 2, wordsRemoved: 2, sectionsEdited: 3 });
});

test('an empty scene is new only where the older side does not have it', async () => {
  // The tone goes by the structure: both texts of scene two are empty, yet only the right side has
  // the scene.
  const { groups } = await compare(
    'full',
    side({ water: { one: '', two: '' } }),
    side({ water: { one: '' } }),
  );
  expect(groups[0]!.blocks.map(({ tone }) => tone)).toEqual([undefined, 'added']);
});
