/*
 * Runs the note tools by name against a stored novel and checks both their answers and what ends
 * up in storage. The first test covers searching and reading, the second a chain of edits followed
 * by one undo, and the third calls that must be refused. Notes that a test starts from are written
 * through the story, while the behaviour under test goes through tools.call.
 */
import { beforeEach, expect, test } from 'vitest';
import { openChatTools } from '../../../../../test/support/chat-tools';
import { paragraph } from '../../../../../test/support/small-novel';
import { novelsTable } from '../../../storage/schema';

let tools: ReturnType<typeof openChatTools>;
// The tests compare complete results, so notes left over from another test would break them.
beforeEach(() => {
  tools = openChatTools();
});

/**
 * A section kept from the AI. Edits must leave it in the note although the model never sees it.
 */
const hidden = { type: 'collapsible', attrs: { hideFromAi: true }, content: paragraph('The killer').content };
/**
 * Mentions a dragon, but text inside a beat must not count as a match. It also serves below as
 * content that a note refuses.
 */
const beat = { type: 'beat', content: paragraph('A dragon comes').content };
const note = (id: string) => tools.story.notes.getOne(id);

/**
 * Writes past the chat tools, so tools.undo() does not remove the note.
 */
function writeNote(name: string, content: object = paragraph('Nothing'), novelId = 'novel'): string {
  return tools.story.notes.create({ name, content, novelId }).id;
}

test('a search lists the notes that match, then the latest others', async () => {
  const both = writeNote('The Dragon', paragraph('The dragon sleeps'));
  writeNote('Beats', { type: 'doc', content: [beat, ...paragraph('Nothing').content!] });
  const text = writeNote('Weather', paragraph('Even a DRAGON gets wet'));
  // Keys the scopes by note name, which loses the order of the matches. The order is checked
  // separately with a limit of 1.
  const scopes = async (parameters: object) => {
    const { matches } = await tools.call('search_notes', parameters);
    return Object.fromEntries(
      matches.map(({ name, matchScope }: Record<string, string>) => [name, matchScope]),
    );
  };
  const none = { 'The Dragon': 'none', Beats: 'none', Weather: 'none' };

  // The spaces around the query are trimmed, and 'DRAGON' in the text matches in spite of its
  // capitals.
  expect(await scopes({ query: ' dragon ' })).toEqual({ ...none, 'The Dragon': 'both', Weather: 'content' });
  expect(await scopes({ query: 'dragon', scope: 'title' })).toEqual({ ...none, 'The Dragon': 'title' });
  expect(await scopes({})).toEqual(none);

  // The matching note was written first, yet it takes the only place, since matches go before
  // newer notes that do not match.
  const { matches } = await tools.call('search_notes', { query: 'dragon', limit: 1, scope: 'title' });
  expect(matches).toEqual([{ id: both, name: 'The Dragon', matchScope: 'title' }]);

  // The answer follows the requested ids: 'gone' is left out without an error, and the repeated id
  // appears twice.
  const { notes } = await tools.call('get_notes', { ids: [text, both, 'gone', text] });
  expect(notes.map(({ content }: { content: string }) => content)).toEqual([
    'Even a DRAGON gets wet',
    'The dragon sleeps',
    'Even a DRAGON gets wet',
  ]);
});

test('a note is created, changed and deleted, and one undo reverts all of it', async () => {
  const old = writeNote('Old', { type: 'doc', content: [...paragraph('First').content!, hidden] });
  // A single line break joins into one paragraph with a space, while any run of blank lines
  // separates paragraphs, so this text makes two.
  const contentText = 'One\nline.\n\n\nAnother.';
  const { note: created } = await tools.call('create_note', { name: '  Plot ', contentText });
  expect(note(created.id)).toMatchObject({
    name: 'Plot',
    novelId: 'novel',
    content: { content: [paragraph('One line.').content![0], paragraph('Another.').content![0]] },
  });

  await tools.call('update_note', { id: old, contentText: 'Second' });
  // A blank name clears the name. The content is not given, so 'Second' must still be there
  // afterwards.
  await tools.call('update_note', { id: old, name: ' ' });
  expect(note(old)).toMatchObject({
    name: null,
    content: { content: [...paragraph('Second').content!, hidden] },
  });

  // The same id twice in ids must lead to one removal, not to a second one that finds nothing.
  await tools.call('delete_notes', { id: created.id, ids: [old, old], confirm: true });
  expect([note(created.id), note(old)]).toEqual([null, null]);

  // Takes back the creation, both updates and the deletion together: the created note is gone, and
  // the old one has its first name and text again.
  await tools.undo();
  expect(note(created.id)).toBeNull();
  expect(note(old)).toMatchObject({
    name: 'Old',
    content: { content: [...paragraph('First').content!, hidden] },
  });
});

test('an invalid call returns the reason and changes nothing', async () => {
  const at = '2026-01-01T00:00:00.000Z';
  const novel = { id: 'other', title: 'B', tense: 'past', language: 'en', createdAt: at, updatedAt: at };
  tools.db.insert(novelsTable).values(novel).run();
  const own = writeNote('Own');
  const foreign = writeNote('Foreign', undefined, 'other');
  const before = tools.stored();
  // Each row holds a tool, its parameters and the expected reason. Deleting 'gone' without confirm
  // asks for confirmation, which shows that this comes before the lookup. The row with 'a' and 50
  // ids passes the schema and fails on the merged count of 51.
  const refusals: [string, object, RegExp][] = [
    ['get_notes', { ids: [] }, /at ids/],
    ['search_notes', { limit: 51 }, /at limit/],
    ['create_note', { content: { type: 'doc', content: [beat] } }, /cannot open/],
    ['create_note', { name: 7 }, /expected string.*\n.*at name/],
    ['update_note', { id: own }, /At least one field to update is required/],
    ['update_note', { id: foreign, name: 'Mine' }, /^Note not found for the active novel\.$/],
    ['update_note', { id: own, content: { type: 'doc', content: [{ type: 'script' }] } }, /cannot open/],
    ['delete_notes', { id: 'gone' }, /^Confirmation required: Deleting notes requires confirm=true\.$/],
    ['delete_notes', { confirm: true }, /id or ids is required/],
    [
      'delete_notes',
      { id: 'a', ids: Array.from({ length: 50 }, (_, n) => `${n}`), confirm: true },
      /Maximum allowed is 50/,
    ],
    ['delete_notes', { ids: [own, foreign, 'gone'], confirm: true }, new RegExp(`novel: ${foreign}, gone$`)],
  ];
  for (const [tool, parameters, reason] of refusals)
    await expect(tools.call(tool, parameters), tool).rejects.toThrow(reason);
  // The last refusal named an existing note beside two missing ones, so this also shows that a
  // partly valid deletion removes nothing.
  expect(tools.stored()).toEqual(before);
  // Reading a foreign note is no error; it is left out like an unknown id.
  expect((await tools.call('get_notes', { ids: [foreign] })).notes).toEqual([]);
});
