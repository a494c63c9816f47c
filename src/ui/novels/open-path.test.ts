/*
 * Checks how a saved position becomes the address at which a novel opens. The first table covers
 * the pure conversion to a path, and the later tests replace the two lookups to see which position
 * wins: the saved one, none, or the one passed in.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { novelOpenPath, resolveNovelOpenPath } from './open-path';

// A position at a node goes into the query, where URLSearchParams writes the space of "B 1" as a
// plus sign. Without a scene, both the path segment and the sceneId parameter are left out.
test.each([
  [null, '/all'],
  [{ entryType: 'act', entryId: 'A' }, '/act/A'],
  [{ entryType: 'chapter', entryId: 'C' }, '/chapter/C'],
  [{ entryType: 'node', entryId: 'B 1', sceneId: 'S' }, '/all/S?entryType=node&nodeId=B+1&sceneId=S'],
  [{ entryType: 'node', entryId: 'B' }, '/all?entryType=node&nodeId=B'],
] as const)('%j opens at %s', (viewPosition, path) => {
  expect(novelOpenPath({ novelId: 'N', viewPosition })).toBe(`/novels/N/manuscript${path}`);
});

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['the saved place', { rememberViewPosition: true }, '/chapter/new'],
  ['the whole novel when places are not remembered', { rememberViewPosition: false }, '/all'],
])('a novel opens at %s', async (_, preferences, path) => {
  vi.stubGlobal('novelPreferences', { get: async () => ({ data: preferences }) });
  vi.stubGlobal('novelViewPositions', {
    get: async () => ({ data: { entryType: 'chapter', entryId: 'new' } }),
  });
  // The outdated position differs from the saved one, so a result with "old" would show that the
  // lookup was ignored.
  const fallbackViewPosition = { entryType: 'chapter', entryId: 'old' } as const;
  const resolved = await resolveNovelOpenPath({ novelId: 'N', fallbackViewPosition });
  expect(resolved).toBe(`/novels/N/manuscript${path}`);
});

test('a lookup that fails opens the place that came with the list', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // One rejected lookup makes Promise.all reject, so the passed position stays in use.
  vi.stubGlobal('novelPreferences', { get: () => Promise.reject(new Error('closed')) });
  vi.stubGlobal('novelViewPositions', { get: async () => ({ data: null }) });
  const fallbackViewPosition = { entryType: 'act', entryId: 'A' } as const;
  expect(await resolveNovelOpenPath({ novelId: 'N', fallbackViewPosition })).toBe(
    '/novels/N/manuscript/act/A',
  );
});
