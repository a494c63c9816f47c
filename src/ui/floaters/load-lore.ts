/*
 * Reads lore and novels over the bridge and turns each failure into an empty result, so callers
 * need no error handling but cannot tell a failed request from a missing record.
 */
import type { LoreEntry, LoreField } from '#shared/records/lore';
import { bridge } from '../kit/bridge';

/** Loads lore for the floaters. Errors are logged, and the record counts as missing. */

export async function fetchLoreEntry(id: string): Promise<LoreEntry | null> {
  const entry = await attempt(
    'Failed to load lore entry for floaters',
    async () => (await bridge.loreEntries.getOne(id)).data,
  );
  return entry && entry.state !== 'deleted' ? entry : null;
}

export async function fetchSeriesId(novelId: string): Promise<string | null> {
  const novel = await attempt(
    'Failed to load novel for floaters',
    async () => (await bridge.novels.getOne(novelId)).data,
  );
  return novel?.seriesId ?? null;
}

export async function fetchLoreFields(
  novelId: string,
  seriesId: string | null,
): Promise<Map<string, LoreField>> {
  // Without a series the key is left out entirely instead of being sent as null.
  const filter = { novelId, ...(seriesId && { seriesId }) };
  const fields = await attempt(
    'Failed to load lore fields for floaters',
    async () => (await bridge.loreFields.getList({ filter, page: 1, perPage: 1000 })).data,
  );
  // After a failure fields is null, and the Map is empty.
  return new Map(fields?.map((field) => [field.id, field]));
}

async function attempt<Answer>(complaint: string, ask: () => Promise<Answer>): Promise<Answer | null> {
  try {
    // The await is needed here: a promise returned directly would reject outside this try.
    return await ask();
  } catch (error) {
    console.warn(complaint, error);
    return null;
  }
}
