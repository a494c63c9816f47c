/*
 * Checks which position `targetOf` reads from the path and query of a manuscript address. Each row
 * gives the part after `manuscript/` and the expected result, null being the beginning.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { targetOf } from './scroll-to-target';

afterEach(() => vi.unstubAllGlobals());

const block = { entryType: 'node', entryId: 'B' };
const scene = { entryType: 'node', entryId: '', sceneId: 'S' };

test.each([
  ['all', null],
  ['all/S', scene],
  ['scene/S', scene],
  ['act/A', { entryType: 'act', entryId: 'A' }],
  ['act/A/S', scene],
  ['chapter/C/S', scene],
  ['all?nodeId=B', { ...block, sceneId: null }],
  ['all/S?nodeId=B', { ...block, sceneId: 'S' }],
  ['chapter/C/S?nodeId=B', { ...block, sceneId: 'S' }],
  ['all?entryType=node&nodeId=B&sceneId=S', { ...block, sceneId: 'S' }],
])('the address manuscript/%s leads to %j', (address, target) => {
  // With nothing stored, a `nodeId` gets its position from the address alone.
  vi.stubGlobal('localStorage', { getItem: () => null });
  const { pathname, search } = new URL(`/novels/N/manuscript/${address}`, 'https://page');
  expect(targetOf({ pathname, search })).toEqual(target);
});
