/*
 * Checks that undo steps stored under the first migration can still be undone after the full set
 * of migrations has been applied. The test builds the old database by hand, migrates it and then
 * walks back through its history.
 */
import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { insertSmallNovel } from '../../../test/support/small-novel';
import { buildStory } from '../app/story';
import { openDatabase } from '../storage/database';
import { applyMigrations } from '../storage/migrations';
import { notesTable, undoHistoryTable } from '../storage/schema';

test('a database from before steps knew their rows opens, and its history is undone as far as it tells', async () => {
  const migrations = resolve(import.meta.dirname, '../../../resources/migrations');
  const folder = mkdtempSync(join(tmpdir(), 'old-history-'));
  mkdirSync(join(folder, 'migrations'));
  // With just this file in the folder, the database stops at its first schema, and the steps below
  // are stored in the old form.
  copyFileSync(join(migrations, '0001.sql'), join(folder, 'migrations', '0001.sql'));
  const { db, sqlite } = openDatabase(':memory:');
  applyMigrations(sqlite, join(folder, 'migrations'));
  rmSync(folder, { recursive: true });

  insertSmallNovel(db, { dawn: 'Ann rows.', dusk: 'Rain.' });
  db.insert(notesTable).values({ id: 'note', novelId: 'novel', name: 'Plot' }).run();
  // Brings the rows to the state that the steps describe. With 'dawn' deleted, 'dusk' has moved up
  // to position 1.
  sqlite.exec(`
    update acts set title = 'Two'; update scenes set state = 'deleted' where id = 'dawn';
    update scenes set position = 1 where id = 'dusk'; update scenes set summary = 'It rains.'`);
  // Oldest first. The index becomes the seconds of `createdAt`, so 'act.rename' gets 00 and
  // 'scene.delete' gets 05, and undo starts from the end.
  const steps = [
    ['act', 'act', 'act.rename', { title: 'One' }, { title: 'Two' }],
    ['label', 'label', 'label.create', null, { id: 'label', label: 'Draft' }],
    ['note', 'note', 'note.create', null, { state: 'active' }],
    ['chapter', 'chapter', 'scene.reorder', { order: ['dusk', 'dawn'] }, { order: ['dawn', 'dusk'] }],
    ['scene', 'dusk', 'scene.summary', { summary: null }, { summary: 'It rains.' }],
    ['scene', 'dawn', 'scene.delete', { state: 'active' }, { state: 'deleted' }],
  ] as const;
  for (const [index, [entityType, entityId, actionType, beforeJson, afterJson]] of steps.entries()) {
    const createdAt = `2026-01-01T00:00:0${index}.000Z`;
    const row = { entityType, entityId, actionType, beforeJson, afterJson, novelId: 'novel', createdAt };
    db.insert(undoHistoryTable).values(row).run();
  }

  applyMigrations(sqlite, migrations);
  const { undoHistory, acts, scenes, notes } = buildStory({ db, sqlite });
  expect(undoHistory.list().map(({ actionType }) => actionType)).toEqual(
    steps.map(([, , actionType]) => actionType).reverse(),
  );
  const order = () => scenes.list({ filter: { chapterId: 'chapter' } }).data.map(({ id }) => id);
  // Undoes 'scene.delete': 'dawn' takes the first place again, and 'dusk' comes after it.
  await undoHistory.undo();
  expect(order()).toEqual(['dawn', 'dusk']);
  await undoHistory.undo();
  expect(scenes.getOne('dusk')?.summary).toBeNull();
  await undoHistory.undo();
  expect(order()).toEqual(['dusk', 'dawn']);
  await undoHistory.undo();
  expect(notes.getOne('note')).toBeNull();
  // The label step blocks plain undo, which would otherwise reach the older rename next. Choosing
  // the rename by its id passes over it.
  await expect(undoHistory.undo()).rejects.toThrow('Unsupported undo action: label.create');

  const rename = undoHistory.list().find(({ actionType }) => actionType === 'act.rename');
  await undoHistory.undo({ id: rename!.id });
  expect(acts.getOne('act')?.title).toBe('One');
});
