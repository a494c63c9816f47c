/*
 * Follows a preference whose saving fails, from the moment it is changed until the stored value is
 * back. What is shown is the cached answer with the pending changes laid over it.
 */
import { QueryClient } from '@tanstack/react-query';
import { afterEach, expect, test, vi } from 'vitest';
import { preferencesQuery, saveNovelPreferences } from './novel-preferences';
import { shownOf } from './pending-changes';

afterEach(() => vi.unstubAllGlobals());

test('a changed preference is shown at once, and reset if it cannot be saved', async () => {
  const stored = { novelId: 'weir', rememberViewPosition: true };
  vi.stubGlobal('novelPreferences', {
    get: async () => ({ data: stored }),
    save: async () => {
      throw new Error('disk full');
    },
  });
  const client = new QueryClient();
  const query = preferencesQuery('weir');
  const shown = () => shownOf(['novelPreferences', 'weir'], client.getQueryData(query.queryKey) ?? null);
  await client.fetchQuery(query);
  // Not awaited, because the next line must see the change before the refusal arrives.
  const save = saveNovelPreferences(client, 'weir', { rememberViewPosition: false });
  expect(shown()).toMatchObject({ rememberViewPosition: false });
  await expect(save).rejects.toThrow('disk full');
  // With an endless stale time, this reads again only if the query was invalidated.
  await client.fetchQuery({ ...query, staleTime: Number.POSITIVE_INFINITY });
  expect(shown()).toEqual(stored);
});
