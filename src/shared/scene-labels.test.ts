/*
 * Checks how scenes are numbered and titled, and how a point of view gets its name. The cases pass
 * plain objects to pure functions, so they share no state and can run in any order. Numbering is
 * checked twice, first for a single stored position and then for whole chapters, where rank
 * replaces the stored value.
 */
import { expect, test } from 'vitest';
import { resolvePointOfViewName } from './point-of-view';
import {
  buildSceneNumbersByChapter,
  buildSceneTitleRecord,
  positionToNumber,
  resolveSceneNumber,
} from './scene-labels';

test.each([
  [0, undefined, 1],
  [1, undefined, 1],
  [2.9, undefined, 2],
  [-3, undefined, 1],
  [null, 4, 5],
  [null, undefined, 1],
])('position %s at index %s is number %d', (position, index, number) => {
  // A position counts from one and is only rounded down and clamped, so 2.9 gives 2 and -3 gives
  // 1. An index counts from zero, so 4 gives 5.
  expect(positionToNumber(position, index)).toBe(number);
});

test('scenes are numbered without gaps in each chapter, and by their ids where positions are equal', () => {
  const scenes = [
    { id: 'late', chapterId: 'a', position: 5 },
    { id: 'nowhere', chapterId: 'a', position: null },
    { id: 'twin2', chapterId: 'a', position: 2 },
    { id: 'twin1', chapterId: 'a', position: 2 },
    { id: 'other', chapterId: 'b', position: 9 },
  ];
  const numbers = buildSceneNumbersByChapter(scenes);
  expect([...numbers.get('a')!.keys()]).toEqual(['twin1', 'twin2', 'late', 'nowhere']);
  // The stored position 9 is ignored here, since the scene is the first in its chapter. It only
  // counts for an id that the map lacks.
  expect(resolveSceneNumber('other', numbers.get('b'), 9)).toBe(1);
  expect(resolveSceneNumber('unknown', numbers.get('b'), 9)).toBe(9);
});

test('a scene is titled by its chapter, number and subtitle', () => {
  const scene = {
    chapterPosition: 2,
    chapterTitle: 'The Storm',
    scenePosition: 3,
    sceneSubtitle: ' Arrival ',
  };
  expect(buildSceneTitleRecord({ ...scene, povName: 'Anna' })).toEqual({
    title: 'Chapter 2: The Storm - Scene 3: Arrival',
    number: 3,
    subtitle: 'Arrival',
    pointOfView: 'Anna',
  });
  expect(buildSceneTitleRecord({ ...scene, sceneSubtitle: ' ', includeChapterTitle: false })).toEqual({
    title: 'Scene 3',
    number: 3,
  });
});

test.each([
  [{ type: 'first_person', characterId: 'ann' }, 'Ann'],
  [{ type: 'third_person_limited', characterId: 'unknown' }, 'third person limited'],
  [{ type: 'first_person', characterId: 'blank' }, 'first person'],
  [{ type: ' ' }, undefined],
  [null, undefined],
])('the point of view %j is named %s', (pov, name) => {
  const lore = [
    { id: 'ann', name: ' Ann ' },
    { id: 'blank', name: ' ' },
  ];
  // A list of entries and a map from id to name must give the same result.
  expect(resolvePointOfViewName(pov, lore)).toBe(name);
  expect(resolvePointOfViewName(pov, new Map(lore.map((entry) => [entry.id, entry.name])))).toBe(name);
});
