/*
 * Answers three lore lookups for a chat call: a text search, a list by type and a fetch by id.
 * Each loads the entries through readLore with the current call, narrows them in memory and
 * returns plain objects. Search and fetch share describeLoreEntry for the shape of an entry, while
 * the list builds a shorter one itself. The fetch first passes the checks of findLoreEntry.
 */
import { z } from 'zod';
import { richTextToMarkdown, richTextToPlainText } from '#shared/documents/index';
import { foldText } from '#shared/text-occurrences';
import { readingTool } from '../tool';
import { describeLoreEntry, readLore } from './described-lore';
import { findLoreEntry } from './scope';

const MAX_ENTRIES = 50;

export const searchLoreEntries = readingTool({
  name: 'search_lore_entries',
  description: 'Search the lore entries of the active novel and its series by name, text, alias or tag.',
  input: z.object({
    query: z.string().min(1),
    includeAliases: z.boolean().default(true),
    includeTags: z.boolean().default(true),
    limit: z.int().min(1).max(MAX_ENTRIES).default(20),
  }),
  run({ query, includeAliases, includeTags, limit }, call) {
    const lore = readLore(call);
    // Query and entry texts go through the same folding, so the two sides stay comparable.
    const foldedQuery = foldText(query.trim());
    // One matching text is enough to keep an entry. The truthiness test skips empty or absent
    // texts before they are folded.
    const found = lore.entries.filter(({ name, description, aliases, tags }) =>
      [
        name,
        richTextToPlainText(description),
        ...(includeAliases ? aliases : []),
        ...(includeTags ? tags : []),
      ].some((text) => text && foldText(text).includes(foldedQuery)),
    );
    // Cutting to the limit comes before describing, so entries beyond it are not described. The
    // whole lore is passed on, not just the matches.
    return { matches: found.slice(0, limit).map((entry) => describeLoreEntry(call, entry, lore)) };
  },
});

export const listLoreEntries = readingTool({
  name: 'list_lore_entries',
  description: 'List the lore entries of the active novel and its series, all or those of one type.',
  input: z.object({
    type: z.string().optional(),
    limit: z.int().min(1).max(MAX_ENTRIES).default(MAX_ENTRIES),
  }),
  run({ type: wantedType, limit }, call) {
    const ofType = readLore(call).entries.filter(
      ({ type }) => wantedType === undefined || type === wantedType,
    );
    const matches = ofType.slice(0, limit).map(({ id, type, aliases, tags, description }) => {
      // Remembers the stored description, not the Markdown made from it, and only for entries
      // within the limit.
      call.knownTexts.remember(id, description);
      return { id, type, aliases, tags, description: richTextToMarkdown(description) || null };
    });
    return { matches };
  },
});

export const getLoreEntry = readingTool({
  name: 'get_lore_entry',
  description: 'Get one lore entry with its custom details.',
  input: z.object({ id: z.string(), includeCustomDetails: z.boolean().default(true) }),
  run({ id, includeCustomDetails }, call) {
    // Only an unknown id gives null. A hidden or foreign entry makes findLoreEntry throw, so the
    // call fails instead.
    if (!findLoreEntry(call, id)) return { loreEntry: null };
    const lore = readLore(call);
    // The assertion relies on readLore listing each entry that findLoreEntry lets through.
    const entry = lore.entries.find((entry) => entry.id === id)!;
    const loreEntry = describeLoreEntry(call, entry, lore);
    // The key stays with an empty list, so the result has the same shape either way.
    return { loreEntry: includeCustomDetails ? loreEntry : { ...loreEntry, customDetails: [] } };
  },
});
