/*
 * Turns lore entries into the answers of the lore tools, with their descriptions as Markdown, the
 * values of their custom details and the entry as XML. Describing an entry also records its texts
 * as known to the model, and later merges with the writer's changes build on that record. After a
 * change, the entry is read from the lore again, so that the answer shows what is stored.
 */
import { richTextToMarkdown, richTextToPlainText } from '#shared/documents/index';
import type { LoreFieldValueContent } from '#shared/records/lore';
import { formatLoreAsXml } from '../../../prompts/xml';
import { type LoreEntryForAi, type LoreForAi, readLoreForAi } from '../../../story/lore-for-ai';
import type { ToolCall } from '../tool';

/** Reads the lore of the novel and its series that the model may see, and the entries that this call has written. */
export const readLore = ({ db, novelId, isNsfw }: ToolCall, writtenEntryIds?: string[]): LoreForAi =>
  readLoreForAi(db, novelId, { isNsfw, writtenEntryIds });

/** The entry as the tools return it. */
export function describeLoreEntry(call: ToolCall, entry: LoreEntryForAi, { entries, fields }: LoreForAi) {
  call.knownTexts.rememberEntry(entry);
  const { id, name, type, aliases, tags, aiVisibility, description } = entry;
  const customDetails = fields.flatMap((field) => {
    const content = entry.fields[field.id];
    // A detail that the entry lacks is left out, whereas a stored null goes on to describeValue.
    if (content === undefined) return [];
    const value = describeValue(field, content, entries);
    return [{ fieldId: field.id, name: field.name, type: field.type, value }];
  });
  return {
    id,
    name,
    type,
    aliases,
    tags,
    aiVisibility,
    description: richTextToMarkdown(description) || null,
    customDetails,
    xml: formatLoreAsXml([entry], fields),
  };
}

function describeValue(
  { type, selectOptions }: LoreForAi['fields'][number],
  content: LoreFieldValueContent,
  entries: LoreEntryForAi[],
): string | null {
  const { textarea, select, reference } = (content ?? {}) as {
    textarea?: { contents?: string };
    select?: { values?: string[] };
    reference?: { entryIds?: string[] };
  };
  if (type === 'dropdown') return selectOptions.find(({ id }) => id === select?.values?.[0])?.label ?? null;
  if (type === 'line') return richTextToPlainText(textarea?.contents);
  if (type === 'text') return richTextToMarkdown(textarea?.contents);
  // The names come in the order of `entries`, not of the stored ids. An id that is not among the
  // entries adds no name, and if none is found, the value is null.
  const referenced = entries.filter(({ id }) => reference?.entryIds?.includes(id));
  return referenced.map(({ name }) => name).join(', ') || null;
}

/** Reads an entry again after a call has changed it. */
export function readLoreEntry(call: ToolCall, id: string, errorIfMissing: string) {
  const lore = readLore(call, [id]);
  const entry = lore.entries.find((entry) => entry.id === id);
  if (!entry) throw new Error(errorIfMissing);
  return describeLoreEntry(call, entry, lore);
}
