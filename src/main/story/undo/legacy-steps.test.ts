/*
 * Builds databases as older versions of the program left them, brings them up to date and checks
 * that their undo histories still work. Each test opens an in-memory database with only the early
 * migrations, fills it with records and history entries, applies the remaining migrations and only
 * then builds the story on it. That order matters, because the entries have to be in place when
 * the later migrations run. The first test covers steps stored only as before and after states,
 * the second which undone steps may be redone, and the third an outline whose steps have stored
 * rows.
 */
import { copyFileSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { paragraph } from '../../../../test/support/small-novel';
import { buildStory } from '../../app/story';
import { openDatabase } from '../../storage/database';
import { applyMigrations } from '../../storage/migrations';
import { undoHistoryTable } from '../../storage/schema';

const migrations = resolve(import.meta.dirname, '../../../../resources/migrations');

/** Opens a database as it was before the later migrations. */
function openOldDatabase(version: number) {
  const folder = mkdtempSync(join(tmpdir(), 'old-history-'));
  // The number at the start of a name decides, so a name that starts with 0009 counts as 9. A name
  // without one gives NaN, which fails the comparison and is skipped.
  for (const name of readdirSync(migrations))
    if (Number.parseInt(name, 10) <= version) copyFileSync(join(migrations, name), join(folder, name));
  const handles = openDatabase(':memory:');
  applyMigrations(handles.sqlite, folder);
  // The database is in memory, so nothing in it depends on this folder once the migrations have
  // run.
  rmSync(folder, { recursive: true });
  return handles;
}

test('changes recorded by an old version without their rows can still be undone', async () => {
  const { db, sqlite } = openOldDatabase(1);

  const date = '2026-01-01T00:00:00.000Z';
  const ann = {
    id: 'ann',
    name: 'Ann',
    description: 'She rows.',
    aliases: ['The Ferrywoman'],
    tags: [],
    novelId: 'novel',
    createdAt: date,
    updatedAt: date,
  };
  // The key is the id of a lore field, so it has to match the `age` row inserted into
  // `lore_fields` below.
  const detail = { age: { textarea: { contents: '40' } } };
  // Only the state before the deletion carries these links. The create and update states have
  // none, and reading them must cope with that.
  const links = { scenes: [{ sceneId: 'dusk', state: 'active' }], relations: [] };
  const json = (text: string) => JSON.stringify(paragraph(text));
  // The present schema may have columns that these tables lack, so the SQL names its own.
  sqlite.exec(`
    insert into novels (id, title, tense, language) values ('novel', 'The Weir', 'past', 'en');
    insert into acts (id, title, position, novel_id, created_at, updated_at) values
      ('act', 'Two', 1, 'novel', '${date}', '${date}');
    insert into chapters (id, title, position, act_id) values ('chapter', 'Water', 1, 'act');
    insert into scenes (id, state, summary, content, position, chapter_id, created_at, updated_at) values
      ('dawn', 'deleted', null, '${json('Ann rows.')}', 1, 'chapter', '${date}', '${date}'),
      ('dusk', 'active', 'It rains.', '${json('Rain.')}', 1, 'chapter', '${date}', '${date}');
    insert into notes (id, name, novel_id) values ('note', 'Plot', 'novel');
    insert into lore_fields (id, name, type, novel_id) values ('age', 'Age', 'line', 'novel');
    insert into labels (id, label) values ('draft', 'Draft');
    insert into scenes_labels (scene_id, label_id) values ('dusk', 'draft')`);
  // Oldest first, each with entity type, entity id, action type, state before and state after. The
  // records inserted above are what these steps lead to: `dawn` is deleted, `dusk` has its summary
  // and label, and `ann` has no row because her deletion is the last of her three steps.
  const steps = [
    // Damaged. It must not keep the others from being undone.
    ['scene', 'dusk', 'scene.move', {}, {}],
    ['act', 'act', 'act.rename', { title: 'One' }, { title: 'Two' }],
    [
      'novel',
      'novel',
      'novel.structureMode',
      { structureMode: 'scenes_only' },
      { structureMode: 'chapters_scenes' },
    ],
    ['lore_entry', 'ann', 'lore.entry.create', null, { ...ann, fields: {} }],
    [
      'lore_entry',
      'ann',
      'lore.entry.update',
      { ...ann, fields: {} },
      { ...ann, tags: ['river'], fields: detail },
    ],
    ['lore_entry', 'ann', 'lore.entry.delete', { ...ann, tags: ['river'], fields: detail, links }, null],
    ['scene', 'dusk', 'scene.label.assign', null, { labelId: 'draft' }],
    ['note', 'note', 'note.create', null, { state: 'active' }],
    ['chapter', 'chapter', 'scene.reorder', { order: ['dusk', 'dawn'] }, { order: ['dawn', 'dusk'] }],
    ['scene', 'dusk', 'scene.summary', { summary: null }, { summary: 'It rains.' }],
    ['scene', 'dawn', 'scene.delete', { state: 'active' }, { state: 'deleted' }],
  ] as const;
  for (const [index, [entityType, entityId, actionType, beforeJson, afterJson]] of steps.entries()) {
    // Starting at 10 keeps the seconds at two digits, so the eleven times run from 10 to 20 and
    // sort correctly as text.
    const createdAt = `2026-01-01T00:00:${10 + index}.000Z`;
    const row = { entityType, entityId, actionType, beforeJson, afterJson, novelId: 'novel', createdAt };
    db.insert(undoHistoryTable).values(row).run();
  }

  // Damaged entries that an early version has left.
  sqlite.exec(`
    insert into undo_history (id, entity_type, entity_id, action_type, before_json, after_json, undone_at) values
      ('twice', 'chapter', 'chapter', 'scene.reorder', '{"order":["dawn","dusk","dawn"]}', '{"order":["dusk","dawn","dawn"]}', ''),
      ('damaged', 'act', 'act', 'act.rename', 'undefined', '{"title":', '')`);

  // The same database now gets the migrations that the temporary folder left out, with the old
  // entries already in it.
  applyMigrations(sqlite, migrations);
  const { undoHistory, acts, scenes, notes, loreEntries } = buildStory({ db });
  // The list runs from newest to oldest. It holds the damaged `scene.move` step, but neither of
  // the two entries inserted by SQL.
  expect(undoHistory.list().map(({ actionType }) => actionType)).toEqual(
    steps.map(([, , actionType]) => actionType).reverse(),
  );
  const column = (query: string) => sqlite.prepare(query).pluck().all();
  const order = () => scenes.list({ filter: { chapterId: 'chapter' } }).data.map(({ id }) => id);
  // From here each undo takes back the newest step that is still done, so the expectations follow
  // `steps` from its end upwards.
  await undoHistory.undo();
  expect(order()).toEqual(['dawn', 'dusk']);
  await undoHistory.undo();
  expect(scenes.getOne('dusk')?.summary).toBeNull();
  await undoHistory.undo();
  expect(order()).toEqual(['dusk', 'dawn']);
  await undoHistory.undo();
  expect(notes.getOne('note')).toBeNull();
  await undoHistory.undo();
  expect(column('select label_id from scenes_labels')).toEqual([]);
  await undoHistory.undo();
  // `updatedAt` is left out, so the comparisons below don't depend on when the entry was last
  // written.
  const { updatedAt: _, ...words } = ann;
  expect(loreEntries.getOne('ann')).toMatchObject({
    ...words,
    tags: ['river'],
    loreEntriesToLoreFields: [{ loreFieldId: 'age', content: detail.age }],
  });
  // The link comes from `links` in the state before the deletion, so undoing the deletion has to
  // restore more than the entry itself.
  expect(column('select scene_id from scenes_to_lore_entries')).toEqual(['dusk']);
  await undoHistory.undo();
  expect(loreEntries.getOne('ann')).toMatchObject({ tags: [], loreEntriesToLoreFields: [] });
  await undoHistory.undo();
  expect(loreEntries.getOne('ann')).toBeNull();
  await undoHistory.redo();
  expect(loreEntries.getOne('ann')).toMatchObject(words);
  // Takes the creation back again, so that the next step in line is the change of structure mode.
  await undoHistory.undo();
  await expect(undoHistory.undo()).rejects.toThrow('Unsupported undo action: novel.structureMode');

  // The refused step stays in the history and would be next again, so the older rename is undone
  // by its id.
  const rename = undoHistory.list().find(({ actionType }) => actionType === 'act.rename');
  await undoHistory.undo({ id: rename!.id });
  expect(acts.getOne('act')?.title).toBe('One');
});

test('no redo is offered that an old version refused, or that would remove later words', () => {
  const { db, sqlite } = openOldDatabase(9);
  const [one, two, three] = [1, 2, 3].map((day) => `2026-01-0${day}T00:00:00.000Z`);
  const undone = { createdAt: one, undoneAt: two };
  const text = { entityType: 'scene', entityId: 'dawn', actionType: 'scene.content.revision' } as const;
  const rename = { entityType: 'act', actionType: 'act.rename' } as const;
  // `a` was invalidated, which also rules out `b` from the same group, while `c` belongs to
  // another one. The first `dawn` revision was undone on day two and another was made at that same
  // time, so a redo would remove newer words. `noon` has no later revision.
  db.insert(undoHistoryTable)
    .values([
      { ...rename, entityId: 'a', ...undone, groupId: 'reply', invalidatedAt: three },
      { ...rename, entityId: 'b', ...undone, groupId: 'reply' },
      { ...rename, entityId: 'c', ...undone, groupId: 'other reply' },
      { ...text, ...undone },
      { ...text, createdAt: two },
      { ...text, entityId: 'noon', ...undone },
    ])
    .run();
  applyMigrations(sqlite, migrations);
  const redoable = buildStory({ db }).undoHistory.list({ status: 'redo' });
  // Sorted, because only the selection matters here and not its order.
  expect(redoable.map(({ entityId }) => entityId).sort()).toEqual(['c', 'noon']);
});

test('the outline of an old history can be undone to its start and redone, also what was left undone', async () => {
  const { sqlite, db } = openOldDatabase(11);
  // Keyed by the step ids used in `undo_history` below. Each change names a table, a record id and
  // the column values before and after, with column names as in the database.
  const rows = {
    create: [['scenes', 'd', { state: 'deleted' }, { state: 'active' }]],
    mode: [
      ['novels', 'novel', { structure_mode: 'acts_chapters_scenes' }, { structure_mode: 'scenes_only' }],
      ['chapters', 'two', { state: 'active' }, { state: 'archived' }],
      ['scenes', 'c', { chapter_id: 'two', position: 1 }, { chapter_id: 'one', position: 3 }],
    ],
    move: [
      ['scenes', 'b', { chapter_id: 'one', position: 2 }, { chapter_id: 'two', position: 1 }],
      ['scenes', 'c', { position: 1 }, { position: 2 }],
    ],
    remove: [
      ['chapters', 'one', { state: 'active' }, { state: 'deleted' }],
      ['chapters', 'two', { position: 2 }, { position: 1 }],
      ['scenes', 'a', { state: 'active' }, { state: 'chapter_deleted' }],
    ],
    rename: [['chapters', 'one', { title: 'Lake' }, { title: 'Water' }]],
    // It has only found the scene hidden, so the undo of `remove` shows it again.
    join: [
      ['novels', 'novel', { structure_mode: 'acts_chapters_scenes' }, { structure_mode: 'chapters_scenes' }],
      ['scenes', 'a', { state: 'chapter_deleted' }, { state: 'deleted' }],
    ],
  } as const;
  // The outline as it stands with `create` and `mode` undone and the other four steps done. So `d`
  // is deleted, chapter `one` is already called Water, and `c` is second in `two`, where `move`
  // put it.
  sqlite.exec(`
    insert into novels (id, title, tense, language, structure_mode) values
      ('novel', 'The Weir', 'past', 'en', 'chapters_scenes');
    insert into acts (id, title, position, novel_id) values ('act', 'One', 1, 'novel');
    insert into chapters (id, state, title, position, act_id) values
      ('one', 'deleted', 'Water', 1, 'act'), ('two', 'active', 'Fog', 1, 'act');
    insert into scenes (id, state, position, chapter_id) values
      ('a', 'deleted', 1, 'one'), ('b', 'active', 1, 'two'), ('c', 'active', 2, 'two'), ('d', 'deleted', 3, 'one');
    insert into undo_history (id, entity_type, entity_id, novel_id, action_type, created_at, undone_at) values
      ('create', 'scene', 'd', 'novel', 'scene.create', '2026-01-01T00:00:01.000Z', '2026-01-01T00:00:02.000Z'),
      ('mode', 'novel', 'novel', 'novel', 'novel.structureMode', '2026-01-01T00:00:03.000Z', '2026-01-01T00:00:04.000Z'),
      ('move', 'scene', 'b', 'novel', 'scene.move', '2026-01-01T00:00:05.000Z', null),
      ('remove', 'chapter', 'one', 'novel', 'chapter.delete', '2026-01-01T00:00:06.000Z', null),
      ('rename', 'chapter', 'one', 'novel', 'chapter.rename', '2026-01-01T00:00:07.000Z', null),
      ('join', 'novel', 'novel', 'novel', 'novel.structureMode', '2026-01-01T00:00:08.000Z', null)`);
  // The key of a row is stored as a JSON array of its primary key values, hence `json_array`. The
  // values follow the column order of the table, as no columns are named.
  const insert = sqlite.prepare('insert into undo_rows values (?, ?, json_array(?), ?, ?, 1)');
  for (const [step, changes] of Object.entries(rows))
    for (const [table, id, before, after] of changes)
      insert.run(step, table, id, JSON.stringify(before), JSON.stringify(after));
  applyMigrations(sqlite, migrations);

  const { undoHistory, undoLog } = buildStory({ db });
  // Awaited before the first undo, since the steps inserted above come with changed rows only.
  await undoLog.rows.outlines.noteOldHistories();
  // Gives one text for each visible chapter, such as `Fog: c`. The inner join leaves out chapters
  // without visible scenes.
  const chapters = sqlite.prepare(`
    select title || ': ' || group_concat(scenes.id, ' ' order by scenes.position)
    from chapters join scenes on chapter_id = chapters.id
    where chapters.state = 'active' and scenes.state = 'active' group by chapters.id order by chapters.position`);
  // Runs until no step is left to undo. `create` and `mode` were undone from the start, so `d`
  // stays hidden and both chapters are shown.
  while (await undoHistory.undo());
  expect(chapters.pluck().all()).toEqual(['Lake: a b', 'Fog: c']);
  // This also redoes `create` and `mode`. `d` returns, and `mode` archives chapter `two` and moves
  // `c` to `one`, so a single chapter remains. `a` is missing because of `remove`.
  while (await undoHistory.redo());
  expect(chapters.pluck().all()).toEqual(['Water: d b c']);
  // `rename` and `join` stay done, so the title is still Water, and `a` returns to its place
  // before the others.
  await undoHistory.undo({ id: 'remove' });
  expect(chapters.pluck().all()).toEqual(['Water: a d b c']);
});
