/*
 * Checks which place `lineInAddress` finds for an address in a small novel. A block wins over its
 * scene, a scene over the chapter or act around it, and a deleted id gives an empty result.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { NovelStructure } from '../novel/novel-structure';
import { lineInAddress } from './line-in-address';

afterEach(() => vi.unstubAllGlobals());

const block = { sceneId: 'S', blockId: 'B', offset: 40 };
const scene = { sceneId: 'S', partId: 'scene-S' };
/**
 * The empty chapter comes first, so `act/A` has to pass over it to reach scene S.
 */
const chapters = [
  { id: 'D', scenes: [] },
  { id: 'C', scenes: [{ id: 'S' }] },
];
const structure = {
  acts: [
    { id: 'A', chapters },
    { id: 'E', chapters: [] },
  ],
} as unknown as NovelStructure;

test.each([
  ['all', {}],
  ['all/S', scene],
  ['all/deleted', {}],
  ['scene/S', scene],
  ['act/A', { sceneId: 'S', partId: 'act-A' }],
  ['act/E', { sceneId: undefined, partId: 'act-E' }],
  ['act/deleted', {}],
  ['act/A/S', scene],
  ['chapter/C', { sceneId: 'S', partId: 'chapter-C' }],
  ['chapter/D', { sceneId: undefined, partId: 'chapter-D' }],
  ['chapter/C/S', scene],
  ['all/S?nodeId=B', block],
  ['chapter/C/S?nodeId=B', block],
  ['all?entryType=node&nodeId=B&sceneId=S', block],
])('the address manuscript/%s leads to %j', (address, line) => {
  // Nothing is stored, so the result depends on the address and the structure alone.
  vi.stubGlobal('window', { localStorage: { getItem: () => null } });
  const { pathname, search } = new URL(`/novels/N/manuscript/${address}`, 'https://page');
  // `toEqual` treats an undefined `sceneId` like a missing one.
  expect(lineInAddress({ pathname, search }, structure)).toEqual(line);
});
