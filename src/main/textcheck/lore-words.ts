import { and, eq } from 'drizzle-orm';
import { cleanTexts } from '#shared/textcheck/settings';
import type { Database } from '../storage/database';
import { loreEntriesTable as entries } from '../storage/schema';
import { loreFilterFor, matchesLoreFilter } from '../story/lore-owners';

/** The names and aliases in the lore of a novel and its series. They never count as misspelt. */
export class LoreWordsResolver {
  private readonly cachedWords = new Map<string, string[]>();

  constructor(private readonly db: Database) {}

  resolveLoreWords(novelId: string): string[] {
    let words = this.cachedWords.get(novelId);
    if (!words) {
      const rows = this.db
        .select({ name: entries.name, aliases: entries.aliases })
        .from(entries)
        .where(and(matchesLoreFilter(entries, loreFilterFor(this.db, novelId)), eq(entries.state, 'active')))
        .all();
      words = cleanTexts(rows.flatMap(({ name, aliases }) => [name, ...aliases]));
      this.cachedWords.set(novelId, words);
    }
    return words;
  }

  /** Clears the cache for a novel, or for all novels. */
  invalidateCache(novelId?: string | null) {
    if (novelId?.trim()) this.cachedWords.delete(novelId);
    else this.cachedWords.clear();
  }
}
