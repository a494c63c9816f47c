import { lineToPlainText } from '#shared/documents/index';
import type { LoreEntry, LoreField, LoreFieldValueContent } from '#shared/records/lore';
import { useWholeList } from '../kit/records/whole-list';
import { useOpenNovel } from '../novel/NovelEditorProvider';
import { typeOf } from './entry-types';

export type DetailContent = LoreFieldValueContent | undefined;

/** The custom details of the open novel and its series, sorted by name. */
export function useCustomDetails() {
  const novel = useOpenNovel();
  const filter = { novelId: novel?.id, seriesId: novel?.seriesId ?? undefined };
  return useWholeList(
    'loreFields',
    { filter, sort: { field: 'name', order: 'ASC' } },
    { enabled: Boolean(novel) },
  );
}

/** The contents of an entry's details, by the id of the detail. */
export const detailsOf = ({ loreEntriesToLoreFields = [] }: LoreEntry): Map<string, DetailContent> =>
  new Map(loreEntriesToLoreFields.map(({ loreFieldId, content }) => [loreFieldId, content as DetailContent]));

/** The details that an entry of this type can have and does not have yet. */
export function missingDetails(details: readonly LoreField[], entry: LoreEntry): LoreField[] {
  const filledIds = detailsOf(entry);
  return details.filter(
    ({ id, collects }) => !filledIds.has(id) && (!collects.length || collects.includes(typeOf(entry))),
  );
}

export const textIn = (content: DetailContent) =>
  content && 'textarea' in content ? content.textarea.contents : '';

export const lineIn = (content: DetailContent) => lineToPlainText(textIn(content));

export const choiceIn = (content: DetailContent) =>
  (content && 'select' in content && content.select.values[0]) || '';

export const entriesIn = (content: DetailContent) =>
  content && 'reference' in content ? content.reference.entryIds : [];
