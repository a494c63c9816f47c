/*
 * Brings links, mentions and search entries in line with rows that an undo or redo has already
 * written. The list of changes tells which records to look at, but the state now in the database
 * decides whether a record is shown or hidden.
 */
import type { Database } from '../../storage/database';
import { afterWriting } from '../../storage/slices';
import type { LoreMentionService } from '../lore-mentions';
import type { SceneVisibility } from '../scene-visibility';
import type { EntitySearchIndexService } from '../search/entity-index';
import { showLinks } from '../shown-links';
import type { RowChange } from './row-changes';

export interface IndexServices {
  visibility: SceneVisibility;
  mentions: LoreMentionService;
  entitySearchIndex: EntitySearchIndexService;
}

/** Updates links, mentions and search after an undo or redo has written the rows. */
export function indexRestored(
  db: Database,
  { visibility, mentions, entitySearchIndex: search }: IndexServices,
  written: RowChange[],
): void {
  const { $client: sqlite } = db;
  // Inserted and deleted rows count whatever the columns, and without columns every change of the
  // table does. A scene of which only `position` has changed is not among those for `state`.
  const changed = (table: string, ...columns: string[]) =>
    written.filter(
      ({ before, after, ...change }) =>
        change.table === table &&
        (!before || !after || !columns.length || columns.some((name) => name in after)),
    );
  // Takes the first value of the primary key, so the key `["s1"]` gives `s1`.
  const idsOf = (changes: RowChange[]) => changes.map(({ key }) => JSON.parse(key)[0] as string);
  const stateOf = (table: string, id: string) =>
    sqlite.prepare(`select state from ${table} where id = ?`).pluck().get(id) as string | undefined;

  const scenes = idsOf(changed('scenes', 'state'));
  const visibleIds = scenes.filter((id) => stateOf('scenes', id) === 'active');
  visibility.show(visibleIds);
  // A scene whose row is gone has no state and is therefore treated as hidden.
  visibility.hideLinks(scenes.filter((id) => !visibleIds.includes(id)));
  // A label may return after its scenes.
  showLinks(db, { sceneIds: idsOf(changed('scenes_labels')) });
  for (const id of idsOf(changed('scenes', 'summary', 'subtitle')))
    if (stateOf('scenes', id) === 'active') afterWriting(`scene ${id}`, () => visibility.indexTexts(id));

  const notes = idsOf(changed('notes'));
  for (const id of notes) {
    if (stateOf('notes', id) === 'active') mentions.syncForNote(id);
    else mentions.removeMentionsForSource(id);
  }
  search.syncNotes(notes);

  // A deleted value is no longer in its table, so the id of its entry is taken from the change.
  const entriesOfValues = changed('lore_entries_to_lore_fields').flatMap(({ key, before, after }) => {
    const entry = sqlite
      .prepare('select lore_entry_id from lore_entries_to_lore_fields where id = ?')
      .pluck();
    // The present row comes first, then the values of the change. The empty list lets `flatMap`
    // drop a value whose entry is unknown.
    return (entry.get(...JSON.parse(key)) ?? before?.lore_entry_id ?? after?.lore_entry_id ?? []) as string;
  });
  search.syncLoreEntries([...idsOf(changed('lore_entries')), ...entriesOfValues]);
  search.syncLoreEntriesByFieldIds(idsOf(changed('lore_fields')));
  for (const id of idsOf(changed('lore_entries', 'state')))
    if (stateOf('lore_entries', id) === 'active') showLinks(db, { entryId: id });
  for (const id of idsOf(changed('lore_entries', 'description'))) {
    // An entry in any state is synced here, unlike a note, which has to be active. Only a missing
    // row loses its mentions.
    if (stateOf('lore_entries', id)) afterWriting(`description ${id}`, () => mentions.syncForLoreEntry(id));
    else mentions.removeMentionsForSource(id);
  }
}
