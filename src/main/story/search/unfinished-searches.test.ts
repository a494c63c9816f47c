import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createTestDatabase } from '../../../../test/support/database';
import { insertSmallNovel } from '../../../../test/support/small-novel';
import { buildStory } from '../../app/story';
import { type DatabaseHandles, openDatabase } from '../../storage/database';
import { resumeSearches } from './unfinished-searches';

/** A copy of the database as a crash would leave it now. */
function afterPowerCut({ sqlite }: DatabaseHandles): DatabaseHandles {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-test-'));
  const file = join(folder, 'app.db');
  writeFileSync(file, sqlite.serialize());
  const copy = openDatabase(file);
  onTestFinished(() => {
    copy.sqlite.close();
    rmSync(folder, { recursive: true });
  });
  return copy;
}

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
  expect(found(named).mentions).toEqual([]);
  await resumeSearches(named.db, buildStory(named));
  expect(found(named)).toEqual(whole);

  await story.mentions.whenMentionsUpdated();
  expect(found(handles)).toEqual(whole);
  story.scenes.remove('noon');
  const undoing = story.undoHistory.undo();
  const restored = afterPowerCut(handles);
  expect(found(restored).texts).toEqual(['dawn']);
  await resumeSearches(restored.db, buildStory(restored));
  expect(found(restored)).toEqual(whole);
  await undoing;
  expect(found(handles)).toEqual(whole);

  story.loreEntries.remove(id);
  const deleted = afterPowerCut(handles);
  expect(found(deleted).mentions).toEqual(whole.mentions);
  await resumeSearches(deleted.db, buildStory(deleted));
  expect(found(deleted)).toEqual({ ...whole, mentions: [] });
});
