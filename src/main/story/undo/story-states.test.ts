import { expect, test } from 'vitest';
import { createTestDatabase } from '../../../../test/support/database';
import { insertSmallNovel } from '../../../../test/support/small-novel';
import { buildStory } from '../../app/story';
import { StepRows } from './step-rows';
import { StoryStates } from './story-states';

test('what leads to earlier states has a limit, and the latest ones stay within reach', async () => {
  const { db, sqlite } = createTestDatabase();
  insertSmallNovel(db);
  const story = buildStory({ db });
  const states = new StoryStates(db, new StepRows(db));
  const change = { written: [], rowsBefore: '[]', rowsAfter: '[]' };
  const names = ['0'];
  for (let step = 0; step < 600; step += 1)
    names.push(states.keep('novel', { from: names.at(-1)!, stepIds: [`step ${step}`] }, change));
  const known = () => [...states.routesFrom('novel', states.present('novel')).keys()];
  story.chapters.update('chapter', { title: 'Fire' });
  await story.undoHistory.undo();
  expect(known()).toHaveLength(501);
  expect(known()).toEqual(expect.arrayContaining(names.slice(-500)));

  // One that is too large takes the place of all others, but the last undo can always be redone.
  const large = { ...change, rowsAfter: JSON.stringify('x'.repeat(11_000_000)) };
  const last = states.keep('novel', { from: names.at(-1)!, stepIds: ['large'] }, large);
  states.forgetOld('novel');
  expect(known()).toEqual([last, names.at(-1)]);
  sqlite.close();
});
