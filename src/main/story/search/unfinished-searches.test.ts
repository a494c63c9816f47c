/*
 * Checks that search work cut off by a crash is made up for by `resumeSearches`. Each case changes
 * a story, copies the database before the follow-up work has run to its end, and resumes on the
 * copy with newly built services. The copy is compared before and after, so a test also fails if
 * there was nothing left to resume.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createTestDatabase } from '../../../../test/support/database';
import { insertSmallNovel } from '../../../../test/support/small-novel';
import { buildStory } from '../../app/story';
import { type DatabaseHandles, openDatabase } from '../../storage/database';
import { SeriesModel } from '../series';
import { resumeSearches } from './unfinished-searches';

/** A copy of the database as a crash would leave it now. */
function afterPowerCut({ sqlite }: DatabaseHandles): DatabaseHandles {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-test-'));
  const file = join(folder, 'app.db');
  // The bytes are taken at this moment, so later writes to the original do not reach the copy.
  writeFileSync(file, sqlite.serialize());
  const copy = openDatabase(file);
  onTestFinished(() => {
    // Closed before the folder is removed, since some systems refuse to delete an open file.
    copy.sqlite.close();
    rmSync(folder, { recursive: true });
  });
  return copy;
}

/**
 * `pluck` gives the first column instead of row objects, so ids can be compared as plain lists.
 */
const found = ({ sqlite }: DatabaseHandles) => ({
  mentions: sqlite.prepare('select source_id from lore_matches order by 1').pluck().all(),
  texts: sqlite.prepare('select scene_id from novel_search_documents order by 1').pluck().all(),
  left: sqlite.prepare('select count(*) from unfinished_searches').pluck().get(),
});

test('a search that a crash has interrupted is completed after the next start', async () => {
  const handles = createTestDatabase();
  insertSmallNovel(handles.db, { dawn: 'Ann rows.', noon: 'Ann waits.' });
  const story = buildStory(handles);
  await story.novelSearchIndex.rebuildAllDocuments();
  const whole = { mentions: ['dawn', 'noon'], texts: ['dawn', 'noon'], left: 0 };

  const { id } = story.loreEntries.create({ novelId: 'novel', name: 'Ann' });
  const named = afterPowerCut(handles);
  // The entry is stored, but its mentions are not yet searched for.
  expect(found(named).mentions).toEqual([]);
  await resumeSearches(named.db, buildStory(named));
  expect(found(named)).toEqual(whole);

  await story.mentions.whenMentionsUpdated();
  expect(found(handles)).toEqual(whole);
  story.scenes.remove('noon');
  // Not awaited until the copy is made, because the copy has to show the undo before its follow-up
  // work is done.
  const undoing = story.undoHistory.undo();
  const restored = afterPowerCut(handles);
  expect(found(restored).texts).toEqual(['dawn']);
  await resumeSearches(restored.db, buildStory(restored));
  expect(found(restored)).toEqual(whole);
  await undoing;
  expect(found(handles)).toEqual(whole);

  story.loreEntries.remove(id);
  const deleted = afterPowerCut(handles);
  // The opposite case: mentions of the deleted entry are still there and have to go.
  expect(found(deleted).mentions).toEqual(whole.mentions);
  await resumeSearches(deleted.db, buildStory(deleted));
  expect(found(deleted)).toEqual({ ...whole, mentions: [] });
});

test('a search for a name of a series is completed in each of its novels', async () => {
  const handles = createTestDatabase();
  insertSmallNovel(handles.db, { dawn: 'Ann rows.' });
  const story = buildStory(handles);
  const saga = new SeriesModel(handles.db).create({ title: 'Saga' });
  story.novels.update('novel', { seriesId: saga.id });
  const sequel = story.novels.create({ title: 'Sequel', seriesId: saga.id });
  const [act] = story.acts.outline(sequel.id);
  const [scene] = act!.chapters![0]!.scenes!;
  story.scenes.update(scene!.id, { summary: 'Ann waits.' });
  await story.mentions.whenMentionsUpdated();

  story.loreEntries.create({ seriesId: saga.id, name: 'Ann' });
  // Searches one of the two novels, so the copy has the mention in `dawn` but not the one in the
  // sequel.
  await story.mentions.rescanNovel('novel');
  const halfDone = afterPowerCut(handles);
  expect(found(halfDone).mentions).toEqual(['dawn']);
  await resumeSearches(halfDone.db, buildStory(halfDone));
  // The id of the new scene is generated, so its place beside `dawn` is not known in advance and
  // the expected list is sorted.
  expect(found(halfDone)).toMatchObject({ mentions: ['dawn', scene!.id].sort(), left: 0 });
});
