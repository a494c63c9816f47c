import { beforeEach, expect, test, vi } from 'vitest';
import { undoHistory } from '#shared/channels/undo';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel, paragraph } from '../../../test/support/small-novel';
import { watchRecords } from '../records/watch-records';
import { promptMessagesTable, promptsTable } from '../storage/schema';
import { buildStory } from './story';
import { StoryChangeEvents } from './story-change-events';

let handles: ReturnType<typeof createTestDatabase>;
let story: ReturnType<typeof buildStory>;
let events: StoryChangeEvents;
/** Events that were sent to the windows, and texts that were checked again. */
let changes: string[];

beforeEach(() => {
  handles = createTestDatabase();
  insertSmallNovel(handles.db, { a: 'Ann rows.', b: 'Bea waits.' });
  story = buildStory(handles);
  changes = [];
  events = new StoryChangeEvents({
    broadcast: (event, payload) => {
      // Left out, so the lists hold only events about the records themselves.
      if (event === undoHistory.onChange) return;
      const { entity, action, ids } = payload as unknown as { entity: string; action: string; ids: string[] };
      // Generated ids differ in each run, so those longer than 10 characters become `new`. Ids
      // such as `a` or `novel` stay.
      changes.push(`${entity} ${action} ${ids.map((id) => (id.length > 10 ? 'new' : id))}`);
    },
    spellcheck: { invalidateLoreWordsCache: vi.fn() },
    rechecks: {
      refreshSceneTextChecks: async (id) => void changes.push(`check ${id.length > 10 ? 'new' : id}`),
      refreshNovelTextChecks: async (id) => void changes.push(`check ${id}`),
    },
  });
  watchRecords(handles.sqlite, events.handleChanges);
});

/**
 * Events leave in a `setImmediate` of their own. Waiting for two in a row lets one that was queued
 * before the wait run first.
 */
const turn = () => new Promise((resolve) => setImmediate(() => setImmediate(resolve)));

async function toldBy(change: () => unknown): Promise<string[]> {
  changes = [];
  await change();
  await turn();
  return changes;
}

test('each change is sent and checked once, whatever has made it', async () => {
  const write = () => story.scenes.update('a', { content: paragraph('Ann swims.') }, { source: 'chat_tool' });
  // The check comes first because it starts as soon as the change is reported, while the event
  // waits for the end of the turn.
  expect(await toldBy(write)).toEqual(['check a', 'scene updated a']);
  expect(await toldBy(() => story.undoHistory.undo())).toEqual(['check a', 'scene updated a']);

  const addZoe = () => story.loreEntries.create({ novelId: 'novel', name: 'Zoe' });
  // A lore entry can affect the text of any scene, so the whole novel is checked.
  expect(await toldBy(addZoe)).toEqual(['check novel', 'lore_entry created new']);
  const reorder = () => story.scenes.reorder('chapter', ['b', 'a']);
  // A new order leaves the texts alone, so no check follows.
  expect(await toldBy(reorder)).toEqual(['scene reordered a,b']);
  expect(await toldBy(() => story.scenes.remove('b'))).toEqual(['check b', 'scene deleted b']);
  const addPrompt = () => story.prompts.create({ name: 'Plot', type: 'chat' });
  expect(await toldBy(addPrompt)).toEqual(['prompt created new']);
  const addMessage = () =>
    handles.db.insert(promptMessagesTable).values({ promptId: 'voice', role: 'user', content: 'Row.' }).run();
  handles.db.insert(promptsTable).values({ id: 'voice', name: 'Voice', type: 'chat' }).run();
  // Lets the event of the new prompt pass first, or it would be mixed with that of the message.
  await turn();
  // A message has no event of its own: it counts as an update of its prompt.
  expect(await toldBy(addMessage)).toEqual(['prompt updated voice']);
});

test('simultaneous changes are sent together, and those of a failed transaction are not sent', async () => {
  const addNotes = () => {
    for (const name of ['One', 'Two']) story.notes.create({ novelId: 'novel', name });
  };
  // Both notes have the same novel and kind, so they share one event with two ids.
  expect(await toldBy(addNotes)).toEqual(['note created new,new']);
  const addInVain = () =>
    handles.db.transaction(() => {
      addNotes();
      throw new Error('No room.');
    });
  // The async wrapper turns the thrown error into a rejection that `rejects` can catch.
  await expect(async () => addInVain()).rejects.toThrow('No room.');
  // Changes nothing, but waits a turn in which an event of the undone notes would show up.
  expect(await toldBy(() => {})).toEqual([]);
});

test('changes of a scene’s text are not sent after `dropTextEvent`, but all other changes are', async () => {
  const type = (patch: object) => () => {
    story.scenes.update('a', { content: paragraph('Ann r'), ...patch });
    // Has to follow the save in the same turn, before the collected events are sent.
    events.dropTextEvent('a');
  };
  // Only the event is dropped; the check has already been started.
  expect(await toldBy(type({}))).toEqual(['check a']);
  // The summary is a change apart from the text, so it survives the drop and is sent as an update.
  expect(await toldBy(type({ content: paragraph('Ann ro'), summary: 'Rowing' }))).toEqual([
    'check a',
    'scene updated a',
  ]);
});
