/*
 * Fills the transitions of a novel directly and then makes real edits, to check which earlier
 * states can still be reached once old transitions are forgotten.
 */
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
  // `keep` itself forgets nothing, so all 600 transitions stay for now. With the state at the
  // start that makes 601.
  for (let step = 0; step < 600; step += 1)
    names.push(states.keep('novel', { from: names.at(-1)!, stepIds: [`step ${step}`] }, change));
  const known = () => [...states.routesFrom('novel', states.present('novel')).keys()];
  expect(known(), 'before the writer goes on').toHaveLength(601);
  story.chapters.update('chapter', { title: 'Fire' });
  // The undo first records the new edit as a transition, which triggers the forgetting. The 500
  // transitions left form a chain of 501 states.
  await story.undoHistory.undo();
  expect(known()).toHaveLength(501);
  expect(known()).toEqual(expect.arrayContaining(names.slice(-500)));

  // One that is too large takes the place of all others, but the last step can always be undone and redone.
  const large = { ...change, rowsAfter: JSON.stringify('x'.repeat(11_000_000)) };
  // Its 11 million characters exceed the limit of 10 million bytes as soon as a newer transition
  // stands before it.
  states.keep('novel', { from: names.at(-1)!, stepIds: ['large'] }, large);
  story.chapters.update('chapter', { title: 'Smoke' });
  await story.undoHistory.undo();
  expect(known()).toHaveLength(2);
  sqlite.close();
});
