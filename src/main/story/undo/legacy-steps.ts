import { getTableColumns, getTableName } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { UndoHistoryEntry } from '#shared/records/undo';
import type { Database } from '../../storage/database';
import {
  chaptersTable,
  labelsTable,
  loreEntriesRelations,
  loreEntriesTable,
  loreFieldsTable,
  novelsToLabels,
  loreFieldSelectOptionsTable as optionsTable,
  promptInputsTable,
  promptMessagesTable,
  promptModelsTable,
  promptsTable,
  scenesLabelsTable,
  scenesTable,
  scenesToLoreEntries,
  loreEntriesToLoreFields as valuesTable,
} from '../../storage/schema';
import { join, type RowChange, type Values } from './row-changes';
import { columnsOf } from './row-triggers';

type Rows = [table: SQLiteTable, rows: object[]];

const placed = (ids: string[], first: number, others = {}) =>
  ids.map((id, index) => ({ id, position: first + index, ...others }));
const ownedBy = (owner: object, rows: object[] = []) => rows.map((row) => ({ ...row, ...owner }));

/** The rows that the state in a history entry describes, by action type. `id` is the id of the changed record. */
// biome-ignore lint/suspicious/noExplicitAny: each action type has its own states
const rowsIn: Record<string, (state: any, id: string) => Rows[]> = {
  'scene.pov': (state, id) => [[scenesTable, [{ ...state, id }]]],
  'scene.move': ({ fromOrder, toOrder, fromChapterId, toChapterId }) => [
    [scenesTable, placed(fromOrder, 1, { chapterId: fromChapterId })],
    [scenesTable, placed(toOrder, 1, { chapterId: toChapterId })],
  ],
  'chapter.move': ({ fromOrder, toOrder, fromActId, toActId }) => [
    [chaptersTable, placed(fromOrder, 1, { actId: fromActId })],
    [chaptersTable, placed(toOrder, 1, { actId: toActId })],
  ],
  'scene.label': ({ labelId }, sceneId) => [[scenesLabelsTable, [{ sceneId, labelId, state: 'active' }]]],
  'scene.lore': ({ loreEntryId }, sceneId) => [
    [scenesToLoreEntries, [{ sceneId, loreEntryId, state: 'active' }]],
  ],
  'label.reorder': ({ order }) => [[labelsTable, placed(order, 0)]],
  label: (state, labelId) => [
    [labelsTable, [state]],
    [novelsToLabels, state.novelIds.map((novelId: string) => ({ novelId, labelId }))],
    [scenesLabelsTable, ownedBy({ labelId }, state.sceneLinks)],
  ],
  'lore.field.option.reorder': ({ order }) => [[optionsTable, placed(order, 0)]],
  'lore.field.option': (state) => [[optionsTable, [state]]],
  'lore.field': (state, loreFieldId) => [
    [loreFieldsTable, [state]],
    [optionsTable, ownedBy({ loreFieldId }, state.selectOptions)],
  ],
  'lore.entry': ({ fields, links, ...state }, loreEntryId) => [
    [loreEntriesTable, [state]],
    [
      valuesTable,
      Object.entries(fields).map(([loreFieldId, content]) => ({ loreEntryId, loreFieldId, content })),
    ],
    [scenesToLoreEntries, ownedBy({ loreEntryId }, links?.scenes)],
    [loreEntriesRelations, links?.relations ?? []],
  ],
  prompt: (state, promptId) => [
    [promptsTable, [state]],
    [promptInputsTable, ownedBy({ promptId }, state.inputs)],
    [promptMessagesTable, ownedBy({ promptId }, state.messages)],
    [promptModelsTable, ownedBy({ promptId }, state.models)],
  ],
};

/**
 * The row changes of a step that was recorded before the program stored them, derived from the states in its history
 * entry. Null if the action type does not allow it.
 */
export function rowsOfLegacyStep(
  db: Database,
  step: Pick<UndoHistoryEntry, 'actionType' | 'entityId' | 'before' | 'after'>,
): RowChange[] | null {
  const { actionType, entityId, before, after } = step;
  // The creation, change and deletion of a record have the same states.
  const read = rowsIn[actionType] ?? rowsIn[actionType.replace(/\.\w+$/, '')];
  if (!read) return null;
  const stored = (state: object | null) =>
    (state ? read(state, entityId) : []).flatMap(([table, rows]) =>
      rows.map((row) => toStored(db, table, row)),
    );
  // The undo of a new field or option archives it instead of deleting it.
  const hidden = /^lore\.field.*create$/.test(actionType) ? { ...after, state: 'archived' } : null;
  return join([
    ...stored(before ?? hidden).map(({ values, ...row }) => ({ ...row, before: values, after: null })),
    ...stored(after).map(({ values, ...row }) => ({ ...row, before: null, after: values })),
  ]);
}

function toStored({ $client: sqlite }: Database, table: SQLiteTable, row: object) {
  const [name, columns] = [getTableName(table), getTableColumns(table)];
  const values: Values = {};
  for (const [field, value] of Object.entries(row)) {
    const column = columns[field];
    if (column) values[column.name] = value === null ? null : column.mapToDriverValue(value);
  }
  if (table === valuesTable) {
    // The ids of field values changed with every save, so the current id is looked up.
    const { lore_entry_id: entryId, lore_field_id: fieldId } = values;
    const present = sqlite.prepare(`select id from ${name} where lore_entry_id = ? and lore_field_id = ?`);
    values.id = present.pluck().get(entryId, fieldId) ?? `${entryId} ${fieldId}`;
  }
  return { table: name, key: JSON.stringify(columnsOf(sqlite, name).keys.map((key) => values[key])), values };
}
