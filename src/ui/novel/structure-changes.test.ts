import { expect, test } from 'vitest';
import type { StructureAct } from './novel-structure';
import { withNewPart, withoutPart, withPartFields } from './structure-changes';

const scene = (id: string, position: number) => ({ id, position });
const acts = [
  {
    id: 'act',
    position: 1,
    chapters: [
      { id: 'one', position: 1, scenes: [scene('a', 1), scene('b', 2)] },
      { id: 'two', position: 2, scenes: [scene('c', 1)] },
    ],
  },
  { id: 'last act', position: 2, chapters: [{ id: 'three', position: 1, scenes: [] }] },
] as unknown as StructureAct[];

/** The ids of all parts that are no longer the same objects. */
function changedParts(changed: StructureAct[]): string[] {
  const parts = (all: StructureAct[]) =>
    all.flatMap((act) => [act, ...act.chapters.flatMap((chapter) => [chapter, ...chapter.scenes])]);
  return parts(changed).flatMap((part) => (parts(acts).includes(part) ? [] : part.id));
}

// A part that is another object is rendered again, which takes long in a whole novel.
test.each([
  ['a new scene', withNewPart('scene', 'new', 'one'), ['act', 'one', 'new']],
  ['a new chapter', withNewPart('chapter', 'new', 'act'), ['act', 'new']],
  ['a deleted scene', withoutPart('scene', 'a'), ['act', 'one', 'b']],
  ['a subtitle', withPartFields('scene', 'c', { subtitle: 'Fog' }), ['act', 'two', 'c']],
])('%s changes only the parts around it', (_, change, expected) => {
  expect(changedParts(change(acts))).toEqual(expected);
});
