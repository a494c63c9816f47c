import { richTextToMarkdown, richTextToPlainText } from '#shared/documents/index';
import { parseJson } from '#shared/documents/nesting-limit';
import { isEntryKeptFromAi, isFieldKeptFromAi, richTextForAi } from '#shared/kept-from-ai';
import { toCamelCase } from '#shared/prompts/input-keys';
import type { LoreAiContextMode, LoreAiVisibility } from '#shared/records/lore';
import { nestXmlElements, wrapXmlElement, xmlAttribute } from './elements';

/** An entry of the lore for models, or a stored row with its details. */
export interface LoreForPrompt {
  id: string;
  name?: string | null;
  type?: string | null;
  state?: string | null;
  aliases?: readonly string[] | null;
  description?: string | null;
  aiVisibility?: LoreAiVisibility | null;
  /** The values of custom details, by the detail's id. */
  fields?: Readonly<Record<string, unknown>>;
  loreEntriesToLoreFields?: readonly { loreFieldId: string; content?: unknown }[];
}

/** A custom detail of lore entries. Callers must leave out NSFW details where the prompt is not NSFW. */
export interface LoreDetail {
  id: string;
  name: string;
  type: string;
  state?: string | null;
  aiContext?: LoreAiContextMode | null;
  selectOptions?: readonly { id: string; label: string }[];
}

/** Removes duplicates, and converts stored details to `fields`. */
function loadLoreEntriesWithFields(entries: readonly LoreForPrompt[]): LoreForPrompt[] {
  const loaded = new Map<string, LoreForPrompt>();
  for (const entry of entries) {
    if (loaded.has(entry.id)) continue;
    const { loreEntriesToLoreFields: rows = [], fields, ...own } = entry;
    const details = {
      ...fields,
      ...Object.fromEntries(rows.map((row) => [row.loreFieldId, read(row.content)])),
    };
    loaded.set(entry.id, { ...own, ...(Object.keys(details).length && { fields: details }) });
  }
  return [...loaded.values()];
}

const read = (content: unknown) => (typeof content === 'string' ? (parseJson(content) ?? content) : content);

/** One XML element for each entry that models may see. */
export function formatLoreEntriesXml(
  entries: readonly LoreForPrompt[],
  details: readonly LoreDetail[],
): string[] {
  const visible = entries.filter((entry) => !isEntryKeptFromAi(entry));
  const names = new Map(visible.map(({ id, name }) => [id, name]));
  const known = details
    // Only the callers know whether the prompt is NSFW, and have left out such details if not. Here it counts as one.
    .filter((detail) => !isFieldKeptFromAi(detail, true))
    .sort((a, b) => a.name.localeCompare(b.name));
  return visible.map((entry) => {
    const attributes = [xmlAttribute('name', entry.name)];
    if (entry.aliases?.length) attributes.push(xmlAttribute('aliases', entry.aliases.join(' ')));
    const children: string[] = [];
    const description = richTextToMarkdown(richTextForAi(entry.description));
    if (description) children.push(wrapXmlElement('description', description));
    for (const detail of known) {
      const written = writeDetail(detail, entry.fields?.[detail.id], names);
      if (written?.attribute !== undefined)
        attributes.push(xmlAttribute(toCamelCase(detail.name), written.attribute));
      if (written?.child) children.push(written.child);
    }
    return nestXmlElements(entry.type || 'entry', children, attributes);
  });
}

type WrittenDetail = { attribute: string; child?: undefined } | { child: string; attribute?: undefined };

interface DetailContent {
  textarea?: { contents?: string };
  select?: { values?: string[] };
  reference?: { entryIds?: string[] };
}

/** Writes a detail: a short one as an attribute, long texts and references as child elements. */
function writeDetail(
  { name, type, selectOptions }: LoreDetail,
  content: unknown,
  names: ReadonlyMap<string, string | null | undefined>,
): WrittenDetail | undefined {
  const { textarea, select, reference } = (content ?? {}) as DetailContent;
  const text = textarea?.contents && richTextForAi(textarea.contents);
  const tag = toCamelCase(name);
  if (type === 'line') {
    const line = richTextToPlainText(text);
    return line ? { attribute: line } : undefined;
  }
  if (type === 'text' && text) {
    const markdown = richTextToMarkdown(text);
    return markdown ? { child: wrapXmlElement(tag, markdown) } : undefined;
  }
  if (type === 'dropdown') {
    const chosen = selectOptions?.find(({ id }) => id === select?.values?.[0]);
    return chosen && { attribute: chosen.label };
  }
  if (type !== 'lore_reference' || !reference?.entryIds?.length) return;
  const refs = reference.entryIds.map((id) => {
    const name = names.get(id);
    return nestXmlElements(
      'ref',
      [],
      [xmlAttribute('id', id), ...(name ? [xmlAttribute('name', name)] : [])],
    );
  });
  return { child: nestXmlElements(tag, refs) };
}

/** All entries in one `<lore>` element, or an empty text. */
export function formatLoreAsXml(entries: readonly LoreForPrompt[], details: readonly LoreDetail[]): string {
  const elements = formatLoreEntriesXml(loadLoreEntriesWithFields(entries), details);
  return elements.length ? nestXmlElements('lore', elements) : '';
}
