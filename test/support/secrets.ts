import { eq, getTableColumns, is } from 'drizzle-orm';
import { type SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import {
  actsTable,
  chaptersTable,
  databaseSchema,
  labelsTable,
  loreEntriesRelations,
  loreEntriesTable,
  loreEntriesToLoreFields,
  loreFieldSelectOptionsTable,
  loreFieldsTable,
  loreMatchesTable,
  notesTable,
  novelsTable,
  scenesLabelsTable,
  scenesTable,
  scenesToLoreEntries,
} from '../../src/main/storage/schema';
import type { DocumentNode, EditorDocument } from '../../src/shared/documents/index';
import { paragraph } from './small-novel';
import { prepareToolCalls } from './tool-calls';

/** The word that stands in one place only, and that no model may read. */
const secret = (...place: string[]) =>
  `secret${place.map((part) => part[0]!.toUpperCase() + part.slice(1)).join('')}`;

/** The places whose words stand in a text for a model. */
export const findSecrets = (text: string) => [...new Set(text.match(/secret\w+/gi))];

/** A row whose texts are all secret. Its id, and those of the records to which it belongs, are the same. */
function secretRow(table: SQLiteTable, id: string, values: object = {}) {
  const fill = (name: string, { columnType, default: byDefault }: SQLiteColumn) => {
    const word = secret(id, name);
    const isText = columnType === 'SQLiteText';
    if (/^id$|Id$/.test(name)) return isText ? id : 99;
    if (/At$/.test(name)) return '2026-01-01T00:00:00.000Z';
    if (columnType === 'SQLiteInteger') return 99;
    if (Array.isArray(byDefault)) return [word];
    // States, types and other fixed values have a default.
    if (byDefault) return undefined;
    return isText ? word : columnType === 'SQLiteCustomColumn' ? paragraph(word) : undefined;
  };
  const columns = Object.entries(getTableColumns(table));
  return { ...Object.fromEntries(columns.map(([name, column]) => [name, fill(name, column)])), ...values };
}

/** A text with a sentence that models may read, and hidden sections at several depths. */
function withSecrets(sentence: string, place: string): EditorDocument {
  const section = (hideFromAi: boolean, ...content: DocumentNode[]): DocumentNode => ({
    type: 'collapsible',
    attrs: { hideFromAi, title: hideFromAi ? secret(place, 'title') : 'Open' },
    content,
  });
  const words = (text: string) => paragraph(text).content![0]!;
  return {
    type: 'doc',
    content: [
      words(sentence),
      section(true, words(secret(place, 'section'))),
      section(false, words('Open.'), section(true, words(secret(place, 'inner')))),
      { type: 'blockquote', content: [section(true, words(secret(place, 'quote')))] },
    ],
  };
}

const hidden = { aiVisibility: 'hidden' } as const;
const deleted = { state: 'deleted' } as const;
const archived = { state: 'archived' } as const;

/**
 * Creates a novel in which each text that the writer keeps from models has a word of its own: the texts of hidden, archived
 * and deleted records, hidden sections, excluded details, research notes, and everything that belongs to another novel.
 */
export function writeSecrets() {
  const novel = prepareToolCalls();
  const { tools, ids } = novel;
  const { db, sqlite } = tools;
  const own = { novelId: 'novel', seriesId: null };
  /** The ids of the hidden records, by that of a visible one of the same kind. */
  const keptBeside: Record<string, string[]> = Object.fromEntries(
    [ids.ann, ids.home, ids.note, 'a', 'chapter', 'act'].map((id) => [id, ['foreign']]),
  );
  keptBeside[ids.past] = keptBeside[ids.home]!;
  const insert = (table: SQLiteTable, id: string, values: object, visibleId?: string) => {
    db.insert(table)
      .values(secretRow(table, id, values) as never)
      .run();
    if (visibleId) keptBeside[visibleId]!.push(id);
  };
  const detail = (loreEntryId: string, loreFieldId: string, content: object) =>
    db
      .insert(loreEntriesToLoreFields)
      .values({ loreEntryId, loreFieldId, content } as never)
      .run();
  const textDetail = (document: EditorDocument) => ({ textarea: { contents: JSON.stringify(document) } });

  // The visible records, with hidden parts.
  const pov = { type: 'third_person_limited', characterId: 'hiddenEntry' } as const;
  db.update(novelsTable).set({ pov }).run();
  db.update(scenesTable).set({ pov }).where(eq(scenesTable.id, 'b')).run();
  const [instruction, , , quote] = withSecrets('Go on.', 'beat').content!;
  const beat = { type: 'beat', attrs: { id: 'beat' }, content: [instruction!, quote!] };
  const content = [...withSecrets('Ann rows.', 'scene').content!, beat];
  db.update(scenesTable)
    .set({ subtitle: 'Ferry', content: { type: 'doc', content } })
    .where(eq(scenesTable.id, 'a'))
    .run();
  db.update(notesTable)
    .set({ content: withSecrets('Bea plans.', 'note') })
    .where(eq(notesTable.id, ids.note))
    .run();
  db.update(loreEntriesTable)
    .set({
      type: 'character',
      description: JSON.stringify(withSecrets('Rows.', 'description')),
      notes: secret('research'),
    })
    .where(eq(loreEntriesTable.id, ids.ann))
    .run();
  db.update(loreEntriesToLoreFields)
    .set({ content: textDetail(withSecrets('Born poor.', 'detail')) })
    .where(eq(loreEntriesToLoreFields.loreFieldId, ids.past))
    .run();

  // The records of another novel all have the same id, so that they belong to each other.
  sqlite.pragma('foreign_keys = off');
  for (const table of Object.values(databaseSchema)) if (is(table, SQLiteTable)) insert(table, 'foreign', {});
  sqlite.pragma('foreign_keys = on');

  for (const [way, state] of Object.entries({ deleted, archived })) {
    // A model that deletes a note once more is told its name.
    insert(notesTable, `${way}Note`, { ...own, name: 'Old', ...state }, ids.note);
    insert(actsTable, `${way}Act`, { ...own, ...state }, 'act');
    insert(chaptersTable, `${way}Chapter`, { actId: 'act', ...state }, 'chapter');
    insert(scenesTable, `${way}Scene`, { chapterId: 'chapter', pov: null, ...state }, 'a');
    insert(loreFieldSelectOptionsTable, `${way}Option`, { loreFieldId: ids.home, ...state });
  }
  insert(labelsTable, 'removedLabel', {});
  db.insert(scenesLabelsTable)
    .values({ sceneId: 'a', labelId: 'removedLabel', ...deleted })
    .run();
  const [ofAct, ofChapter] = [{ state: 'act_deleted' }, { state: 'chapter_deleted' }];
  insert(chaptersTable, 'deletedActChapter', { actId: 'deletedAct', ...ofAct }, 'chapter');
  insert(scenesTable, 'deletedActScene', { chapterId: 'deletedActChapter', pov: null, ...ofAct }, 'a');
  insert(scenesTable, 'deletedChapterScene', { chapterId: 'deletedChapter', pov: null, ...ofChapter }, 'a');
  const friends = tools.story.loreFields.create({ ...own, name: 'Friends', type: 'lore_reference' }).id;
  const entryIds = Object.entries({ hidden, deleted, archived }).map(([way, state]) => {
    const id = `${way}Entry`;
    insert(loreEntriesTable, id, { ...own, type: 'character', ...state }, ids.ann);
    detail(id, ids.past, textDetail(paragraph(secret(id, 'past'))));
    db.insert(scenesToLoreEntries).values({ sceneId: 'a', loreEntryId: id }).run();
    db.insert(loreEntriesRelations).values({ loreEntryId: ids.ann, relatedId: id }).run();
    insert(loreMatchesTable, `${way}Match`, { sceneId: 'a', loreEntryId: id, sourceId: 'a' });
    return id;
  });
  detail(ids.ann, friends, { reference: { entryIds } });
  // Models know that there is an excluded detail, so that they do not add it again.
  const known = { name: 'Private', collects: [] };
  const ways = {
    never: { aiContext: 'never', ...known },
    nsfw: { aiContext: 'nsfw', ...known },
    deleted,
    archived,
  };
  for (const [way, state] of Object.entries(ways))
    for (const type of ['text', 'line', 'dropdown']) {
      const id = `${way}${type}Detail`;
      insert(loreFieldsTable, id, { ...own, type, ...state }, ids.home);
      insert(loreFieldSelectOptionsTable, `${id}Option`, { loreFieldId: id });
      const text = textDetail(paragraph(secret(id, 'value')));
      detail(ids.ann, id, type === 'dropdown' ? { select: { values: [`${id}Option`] } } : text);
    }

  return { ...novel, keptBeside };
}
