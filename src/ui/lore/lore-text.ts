/*
 * Builds the Markdown of an export without reading or storing anything itself. `loreText` goes
 * through the requested types, turns each remaining entry into a list of blocks and joins the
 * blocks with blank lines. Its helpers return empty lists for missing content, so that `flatMap`
 * and spreading leave out the heading too.
 */
import { richTextToMarkdown } from '#shared/documents/index';
import type { LoreEntry, LoreEntryType, LoreField } from '#shared/records/lore';
import { choiceIn, type DetailContent, detailsOf, entriesIn, lineIn, textIn } from './custom-details';
import { typeOf } from './entry-types';

interface Lore {
  title: string;
  /** All entries, sorted by name. References need those of other types too. */
  entries: readonly LoreEntry[];
  /**
   * Their order is the order of the groups.
   */
  types: readonly LoreEntryType[];
  /**
   * Their order is that of the details within an entry, whatever order its values are stored in.
   */
  details: readonly LoreField[];
}

type Translate = (key: string, options?: object) => string;

/** Writes entries as Markdown, grouped by type. */
export function loreText({ title, entries, types, details }: Lore, translate: Translate): string {
  const nameOf = ({ name }: LoreEntry) => name?.trim() || translate('lore.unnamedEntry');

  // Also called for details that the entry has no value for; `section` then drops the empty
  // result.
  const textOfDetail = (detail: LoreField, content: DetailContent) => {
    if (detail.type === 'text') return richTextToMarkdown(textIn(content));
    // A dropdown stores the id of its option. If that option no longer exists, the text is empty.
    if (detail.type === 'dropdown')
      return detail.selectOptions?.find(({ id }) => id === choiceIn(content))?.label ?? '';
    // Ids without an entry become empty lists and vanish, so no stray comma is left.
    if (detail.type === 'lore_reference')
      return entriesIn(content)
        .flatMap((id) => entries.find((other) => other.id === id) ?? [])
        .map(nameOf)
        .join(', ');
    return lineIn(content);
  };
  const section = (heading: string, text: string | null | undefined) =>
    text?.trim() ? [`#### ${heading}`, text.trim()] : [];
  const named = (key: string, names: readonly string[]) =>
    names.length ? [translate(`search.sidebar.preview.${key}`, { names: names.join(', ') })] : [];

  const blocksOf = (entry: LoreEntry) => {
    const contents = detailsOf(entry);
    return [
      `### ${nameOf(entry)}`,
      ...named('aliases', entry.aliases),
      ...named('tags', entry.tags),
      ...[richTextToMarkdown(entry.description)].filter(Boolean),
      ...details.flatMap((detail) => section(detail.name, textOfDetail(detail, contents.get(detail.id)))),
      ...section(translate('lore.researchTab.notes'), entry.notes),
    ];
  };
  const groups = types.flatMap((type) => {
    // Entries without a type count as 'other'. A type with no members left gets no heading.
    const members = entries.filter((entry) => typeOf(entry) === type && entry.state !== 'archived');
    return members.length
      ? [`## ${translate(`lore.sidebar.groups.${type}`)}`, ...members.flatMap(blocksOf)]
      : [];
  });
  return `${[`# ${title}`, ...groups].join('\n\n')}\n`;
}
