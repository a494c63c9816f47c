/*
 * Decides which lore a chat call may touch and who owns a new record. Ownership is a pair of ids,
 * novel and series, compared with the call's novel and the series looked up for it. Entry lookups
 * by id run through findLoreEntry, which applies the hidden check and the ownership check before a
 * row is handed out.
 */
import { eq } from 'drizzle-orm';
import { isEntryKeptFromAi } from '#shared/kept-from-ai';
import { loreEntriesTable } from '../../../storage/schema';
import { type LoreOwner, loreFilterFor } from '../../../story/lore-owners';
import type { ToolCall } from '../tool';

export function seriesOfNovel({ db, novelId }: ToolCall): string | null {
  return loreFilterFor(db, novelId).seriesId ?? null;
}

/** The owner for a new lore record. */
export function resolveLoreScope(call: ToolCall, scope: 'novel' | 'series' = 'novel') {
  // One id is set and the other is null, in both branches.
  if (scope === 'novel') return { novelId: call.novelId, seriesId: null };
  const seriesId = seriesOfNovel(call);
  if (!seriesId) throw new Error('Series scope requested but the active novel has no series.');
  return { novelId: null, seriesId };
}

export function assertInActiveScope(
  call: ToolCall,
  { novelId, seriesId }: LoreOwner,
  label = 'Entity',
): void {
  // A null id is not compared. With { novelId: null, seriesId: 's1' } the entry passes only if the
  // active novel is in 's1'; a novel without a series yields null, which differs from 's1', so it
  // throws.
  const isForeign = (novelId && novelId !== call.novelId) || (seriesId && seriesId !== seriesOfNovel(call));
  if (isForeign) throw new Error(`${label} does not belong to the active novel.`);
}

type LoreEntryRow = typeof loreEntriesTable.$inferSelect;

/** Returns null when the entry does not exist. Throws when it is hidden or belongs to another novel. */
export function findLoreEntry(call: ToolCall, id: string): LoreEntryRow | null {
  const entry = call.db.select().from(loreEntriesTable).where(eq(loreEntriesTable.id, id)).get();
  if (!entry) return null;
  // Tested before ownership, so an entry that is both hidden and foreign is reported as hidden.
  if (isEntryKeptFromAi(entry)) throw new Error('Lore entry is hidden and cannot be accessed.');
  assertInActiveScope(call, entry, 'Lore entry');
  return entry;
}

export function requireLoreEntry(call: ToolCall, id: string): LoreEntryRow {
  const entry = findLoreEntry(call, id);
  if (!entry) throw new Error('Lore entry not found.');
  return entry;
}
