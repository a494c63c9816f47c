/*
 * Saves scene texts in the ways that the app does and checks which revisions and undo steps
 * result. A page saves with `edit`, which says what text it was based on; a tool saves with a
 * source and an undo group; and an undo or redo inside the editor is first announced with
 * `syncSceneRevision` and then saved. Typed words wait without a revision until something makes
 * the story store them, so many tests are about what happens in between. A second `buildStory`
 * over the same database stands for a restart, in which everything held only in memory is lost.
 */
import { sql } from 'drizzle-orm';
import { beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel, paragraph } from '../../../test/support/small-novel';
import {
  addMarkToNodes,
  type DocumentNode,
  docToPlainText,
  type EditorDocument,
} from '../../shared/documents/index';
import { buildStory } from '../app/story';

/**
 * Kept apart from `story`, so that a test can build the story anew over the same data.
 */
let handles: ReturnType<typeof createTestDatabase>;
let story: ReturnType<typeof buildStory>;
beforeEach(() => {
  handles = createTestDatabase();
  insertSmallNovel(handles.db, { dawn: 'Ann rows.', noon: 'Tom waits.' });
  story = buildStory(handles);
});

/**
 * The plain texts of the stored revisions, the newest first. The current text of the scene is
 * missing here as long as it has no revision.
 */
const versions = (sceneId = 'dawn') =>
  story.sceneRevisions.list({ filter: { sceneId } }).data.map(({ contentText }) => contentText);
/**
 * This is more than a read: it stores a revision of the current text and returns it. Tests also
 * call it just to have a first revision to start from.
 */
const text = () =>
  story.sceneRevisions.create({ sceneId: 'dawn', content: story.scenes.getOne('dawn')!.content });

/** Returns a function that saves text as the editor of a page does, based on the current text. */
function openEditor(sceneId = 'dawn') {
  // Each editor remembers the date of its own last save. While no one else writes, the date
  // matches the stored one and nothing counts as displaced. If a save throws, the date stays as it
  // was, like in a page that got no answer.
  let knownDate = story.scenes.getOne(sceneId)!.updatedAt;
  return (words: string) => {
    const saved = story.scenes.update(sceneId, { content: paragraph(words), edit: { knownDate } });
    knownDate = saved.updatedAt;
    return saved.hasDisplacedText;
  };
}

test('typing stores no revisions of the writer’s own text, but one of a text that it replaces', () => {
  // Both editors start from the same date, so each one is outdated as soon as the other has saved.
  const [write, writeElsewhere] = [openEditor(), openEditor()];
  expect(['Ann rows home.', 'Ann rows home, sings.'].map(write)).toEqual([false, false]);
  expect(versions()).toEqual(['Ann rows.']);
  // This editor still has the date of `Ann rows.`, so it replaces words that it has not seen. The
  // first editor is then in the same position towards `Ann sinks.`. Both lost texts get a
  // revision, while the shorter `Ann rows home.` was only a stage of typing and gets none.
  expect(writeElsewhere('Ann sinks.')).toBe(true);
  expect(write('Ann rows home, sings low.')).toBe(true);
  expect(versions()).toEqual(['Ann sinks.', 'Ann rows home, sings.', 'Ann rows.']);
});

test('a save that has failed is not taken for the text of another author, and hides none', () => {
  const write = openEditor();
  write('Ann rows home.');
  const failToWrite = (words: string) => {
    // The trigger lets the save fail at its update of the novel, so the whole transaction is
    // rolled back. It is dropped afterwards so that the next attempt can succeed.
    handles.sqlite.exec(
      "create temp trigger full before update on novels begin select raise(abort, 'disk is full'); end",
    );
    expect(() => write(words)).toThrow('disk is full');
    handles.sqlite.exec('drop trigger full');
  };
  failToWrite('Ann rows home, sings.');
  // The same words are sent again with the same date. The failed attempt must leave no trace that
  // makes the writer look like someone else.
  expect(write('Ann rows home, sings.')).toBe(false);
  expect(versions()).toEqual(['Ann rows.']);
  openEditor()('Ann sinks.');
  // Here another author did write before the failure. The failed save must not use up that fact:
  // the second attempt still has to report the displaced text and keep it.
  failToWrite('Ann rows home, sings low.');
  expect(write('Ann rows home, sings low.')).toBe(true);
  expect(versions()[0]).toBe('Ann sinks.');
});

test('a revision keeps the words of another author that the page could not merge with the writer’s', () => {
  // The date is read before the other editor saves, so it is older than the text that the page
  // names as known.
  const { updatedAt: knownDate } = story.scenes.getOne('dawn')!;
  openEditor()('Ann sinks.');
  // The page has read the text, so it names that as known, with the date of the text that it has shown.
  story.scenes.update('dawn', {
    content: paragraph('Ann flies.'),
    edit: { knownDate, known: paragraph('Ann sinks.') },
  });
  // Although the page knew `Ann sinks.`, its new text contains none of it. A revision is the only
  // place where those words survive.
  expect(versions()).toEqual(['Ann sinks.', 'Ann rows.']);
});

test('no undo step is stored when an editor adds ids to a text', async () => {
  text();
  const { content, updatedAt: knownDate } = story.scenes.getOne('dawn')!;
  const textBefore = structuredClone(content) as EditorDocument;
  // The text before the change now differs from the stored one only in attributes, as if an editor
  // had opened it and numbered its blocks.
  for (const block of textBefore.content ?? []) block.attrs = { id: 'new', textAlign: null };
  const applied = { source: 'ai', undoGroupId: 'taken', textBefore } as const;
  story.scenes.update('dawn', { content: paragraph('Ann sinks.'), edit: { knownDate, applied } });
  // Only the accepted text counts as a step. If the new ids counted as well, there would be two,
  // and one undo would seem to do nothing.
  expect(story.undoHistory.list()).toHaveLength(1);
  await story.undoHistory.undo();
  expect(story.scenes.getOne('dawn')!.content).toEqual(textBefore);
});

test('an accepted text of the AI is stored as such, even as the first revision of its novel', () => {
  const { updatedAt: knownDate } = story.scenes.getOne('dawn')!;
  // `Ann rows home.` was typed but not saved before the text was accepted, so it reaches the story
  // only as `textBefore`.
  const applied = { source: 'ai', undoGroupId: 'taken', textBefore: paragraph('Ann rows home.') } as const;
  story.scenes.update('dawn', { content: paragraph('Ann rows home. Rain.'), edit: { knownDate, applied } });
  const revisions = story.sceneRevisions.list({ filter: { sceneId: 'dawn' } }).data;
  // One save gives three revisions: the stored text, the typed words and the accepted text. Only
  // the last has the source `ai`, so the writer's own words are not credited to the model.
  expect(revisions.map(({ source, contentText }) => [source, contentText])).toEqual([
    ['ai', 'Ann rows home. Rain.'],
    ['auto', 'Ann rows home.'],
    ['auto', 'Ann rows.'],
  ]);
});

test('the first words of a scene can be undone after a crash', async () => {
  const { id } = story.scenes.create({ chapterId: 'chapter' });
  openEditor(id)('Ann rows.');
  // The words were saved but had no revision of their own yet. The restarted story must find them
  // in the scene and make a step of them.
  story = buildStory(handles);
  expect(story.undoHistory.list()[0]).toMatchObject({ entityId: id, actionType: 'scene.content.revision' });
  const words = () => docToPlainText(story.scenes.getOne(id)!.content);
  await story.undoHistory.undo();
  expect(words()).toBe('');
  await story.undoHistory.redo();
  expect(words()).toBe('Ann rows.');
});

test('a crash between an undo in the editor and its save loses no step of the history', async () => {
  const write = openEditor();
  for (const words of ['Ann rows home.', 'Ann rows home. Rain.']) {
    write(words);
    // Ends the waiting of the typed words, so that each of the two texts becomes a step of its
    // own.
    story.sceneRevisions.storeTyped();
  }
  // The editor has gone back two steps and announced both, but the matching save does not follow.
  // The scene therefore still holds `Ann rows home. Rain.` at the restart.
  for (const words of ['Ann rows home.', 'Ann rows.'])
    story.undoHistory.syncSceneRevision({ sceneId: 'dawn', content: paragraph(words), direction: 'undo' });
  story = buildStory(handles);
  const words = () => docToPlainText(story.scenes.getOne('dawn')!.content);
  openEditor()('Ann rows home. Rain. Wind.');
  // The history must agree with the stored text again and not with the announced undo. Otherwise
  // the new words would follow on `Ann rows.`, and the two steps between would be lost.
  for (const earlier of ['Ann rows home. Rain.', 'Ann rows home.', 'Ann rows.']) {
    await story.undoHistory.undo();
    expect(words()).toBe(earlier);
  }
});

test('after a crash between an undo in the editor and its save, the words can be undone but not redone', () => {
  const countSteps = () =>
    (['undo', 'redo'] as const).map((status) => story.undoHistory.list({ status }).length);
  expect(countSteps()).toEqual([0, 0]);
  openEditor()('Ann rows home.');
  const undone = { sceneId: 'dawn', content: paragraph('Ann rows.'), direction: 'undo' } as const;
  story.undoHistory.syncSceneRevision(undone);
  // The announcement alone moves the step from undo to redo, before any text is saved.
  expect(countSteps()).toEqual([0, 1]);
  story = buildStory(handles);
  // The scene still has `Ann rows home.`, so after the restart that change is one to undo. A redo
  // would lead to words that are already there.
  expect(countSteps()).toEqual([1, 0]);
});

test('words that were stored with their new scene and undone in the editor can be redone', async () => {
  const { id, updatedAt } = story.scenes.create({
    chapterId: 'chapter',
    content: paragraph('Ann rows home.'),
  });
  const undone = { content: paragraph('Ann rows.'), edit: { knownDate: updatedAt, step: 'undo' } } as const;
  // The words came with the new scene and had no revision when the editor left them. This save has
  // to keep them first, or the redo would have nothing to return to.
  story.scenes.update(id, undone);
  await story.undoHistory.redo();
  expect(docToPlainText(story.scenes.getOne(id)!.content)).toBe('Ann rows home.');
});

test('bold type that was undone in the editor can be redone', async () => {
  const [plain, bold] = [paragraph('Ann rows home.'), paragraph('Ann rows home.')];
  // The words are the same in both documents, so a comparison of plain text would see no change.
  // The last check therefore compares the whole document.
  bold.content![0]!.content![0]!.marks = [{ type: 'bold' }];
  const { updatedAt: knownDate } = story.scenes.getOne('dawn')!;
  const saved = story.scenes.update('dawn', { content: bold, edit: { knownDate } });
  story.undoHistory.syncSceneRevision({ sceneId: 'dawn', content: plain, direction: 'undo' });
  story.scenes.update('dawn', { content: plain, edit: { knownDate: saved.updatedAt, step: 'undo' } });
  await story.undoHistory.redo();
  expect(story.scenes.getOne('dawn')!.content).toEqual(bold);
});

test('bold type that was undone in the editor leaves no undo step, though the editor has given ids to the blocks', () => {
  text();
  const [plain, bold] = [paragraph('Ann rows.'), paragraph('Ann rows.')];
  // The first revision was stored without ids, while both texts of the editor have one. The undone
  // text must still be recognised as that revision.
  for (const { content } of [plain, bold]) content![0]!.attrs = { id: 'first' };
  bold.content![0]!.content![0]!.marks = [{ type: 'bold' }];
  const { updatedAt } = story.scenes.getOne('dawn')!;
  const { updatedAt: knownDate } = story.scenes.update('dawn', {
    content: bold,
    edit: { knownDate: updatedAt },
  });
  story.undoHistory.syncSceneRevision({ sceneId: 'dawn', content: plain, direction: 'undo' });
  story.scenes.update('dawn', { content: plain, edit: { knownDate, step: 'undo' } });
  // If ids made a difference here, the way back to `Ann rows.` would be left as a step of its own.
  expect(story.undoHistory.list()).toEqual([]);
});

test('one undo in the editor can take back what the history has in two steps', () => {
  const typed = (words: string) => {
    const content = paragraph(words);
    content.content![0]!.attrs = { id: 'first' };
    return content;
  };
  const { content } = story.scenes.getOne('dawn')!;
  const save = (words: string, step?: 'undo') => {
    const { updatedAt: knownDate } = story.scenes.getOne('dawn')!;
    // An undo is announced before it is saved, in the order that a page uses. Plain typing has no
    // step and is only saved.
    if (step)
      story.undoHistory.syncSceneRevision({ sceneId: 'dawn', content: typed(words), direction: step });
    story.scenes.update('dawn', { content: typed(words), edit: { knownDate, step } });
  };
  const first = docToPlainText(content);
  for (const words of [`${first} One.`, `${first} One. Two.`]) {
    save(words);
    story.sceneRevisions.storeTyped();
  }
  expect(story.undoHistory.list()).toHaveLength(2);
  // The editor groups its own steps differently and jumps over `One.` straight to the first words.
  // The history must follow by taking back both of its steps, not just the latest.
  save(first, 'undo');
  expect(story.undoHistory.list()).toEqual([]);
});

test('a redo in the editor to words that no revision has does not end the redo of other changes', async () => {
  text();
  story.scenes.update('dawn', { summary: 'Rain' });
  // The change of the summary now waits to be redone. Ordinary new typing would end that, but a
  // redo in the editor is no new change.
  await story.undoHistory.undo();
  const { updatedAt: knownDate } = story.scenes.getOne('dawn')!;
  const content = paragraph('Ann rows home.');
  story.undoHistory.syncSceneRevision({ sceneId: 'dawn', content, direction: 'redo' });
  story.scenes.update('dawn', { content, edit: { knownDate, step: 'redo' } });
  const [summary] = story.undoHistory.list({ status: 'redo' });
  // The summary is redone by its id, as the text may have added to the list too.
  await story.undoHistory.redo({ id: summary!.id, by: 'key' });
  expect(story.scenes.getOne('dawn')!.summary).toBe('Rain');
});

test('words in a novel that was deleted before they had a revision hinder no later change', async () => {
  const other = story.novels.create({ title: 'Other' });
  // These words still wait for a revision when their novel is deleted. The next change anywhere
  // makes the story store what waits, and it must cope with a scene that is gone.
  openEditor()('Ann rows home.');
  story.novels.remove('novel');
  await story.novels.finishRemovals();
  expect(story.acts.create({ novelId: other.id }).novelId).toBe(other.id);
});

test('an undo in the editor of a scene that was deleted meanwhile is ignored', () => {
  const step = { sceneId: 'gone', content: paragraph('Ann rows.'), direction: 'undo' } as const;
  // The page may not know yet that the scene is gone, so the answer is null and not an error.
  expect(story.undoHistory.syncSceneRevision(step)).toBeNull();
});

test('a text is refused if another author has written since the save before it, which may have failed', () => {
  const { updatedAt: knownDate } = story.scenes.getOne('dawn')!;
  openEditor()('Ann sinks.');
  // The page builds on `Ann rows home.`, which it sent before without knowing the outcome. The
  // scene holds `Ann sinks.` instead, so the new text rests on words that were not stored. The
  // save is refused, and the other author's text stays.
  const edit = { knownDate, known: paragraph('Ann rows home.'), isAhead: true };
  expect(() => story.scenes.update('dawn', { content: paragraph('Ann rows home. Rain.'), edit })).toThrow(
    'changed during the last save',
  );
  expect(text().contentText).toBe('Ann sinks.');
});

test('a text that was undone completely in the editor stays undone, even if it was saved in between', async () => {
  const { id: sceneId } = story.scenes.create({ chapterId: 'chapter' });
  let { updatedAt: knownDate } = story.scenes.getOne(sceneId)!;
  // Without words the paragraph has no text node at all, like the one of an empty scene.
  const document = (words: string) =>
    words ? paragraph(words) : { type: 'doc', content: [{ type: 'paragraph' }] };
  const save = (words: string, step?: 'undo' | 'redo') => {
    const change = { content: document(words), edit: { knownDate, step } };
    knownDate = story.scenes.update(sceneId, change).updatedAt;
  };
  // Every text on the way is announced, but only the last one is saved, as when a key is pressed
  // several times in quick succession.
  const step = (direction: 'undo' | 'redo', ...texts: string[]) => {
    for (const words of texts)
      story.undoHistory.syncSceneRevision({ sceneId, content: document(words), direction });
    save(texts.at(-1)!, direction);
  };
  const steps = () => story.undoHistory.list().filter(({ actionType }) => /content/.test(actionType)).length;
  save('One. Two. Three.');
  step('undo', 'One. Two.', 'One.');
  step('redo', 'One. Two.', 'One. Two. Three.');
  // Going back to the empty text must also take back what the earlier pauses left behind. Saves
  // happened at `One.` and at the full text, and neither may remain as a step.
  step('undo', 'One. Two.', 'One.', '');
  expect(steps()).toBe(0);
  await story.undoHistory.redo();
  // The redo stops at `One.` because that text was saved on the way. `One. Two.` was only
  // announced.
  expect(docToPlainText(story.scenes.getOne(sceneId)!.content)).toBe('One.');
});

test('a damaged text is kept in a revision before the writer replaces it', () => {
  const { db } = handles;
  // The JSON breaks off in the middle, so it cannot be read as a document.
  db.run(sql`update scenes set content = '{"type":"doc","content":[{"text":"Ann rows ho' where id = 'dawn'`);
  openEditor()('Ann.');
  // The revision keeps the raw characters, from which the words can still be recovered by hand.
  // After the save they would exist nowhere else.
  expect(versions()).toEqual([expect.stringContaining('Ann rows ho')]);
});

test('a text that no editor can open is refused', () => {
  // A list item stands directly in the document, without a list around it.
  const content = { type: 'doc', content: [{ type: 'listItem', content: paragraph('Ann sinks.').content }] };
  const options = { source: 'chat_tool', undoGroupId: 'chat_message:1' } as const;
  expect(() => story.scenes.update('dawn', { content }, options)).toThrow('cannot open');
  // `text()` runs first and stores the only revision there is. The refused save has left neither a
  // text nor a revision.
  expect([text().contentText, versions()]).toEqual(['Ann rows.', ['Ann rows.']]);
});

test('one undo takes back all changes of a reply', async () => {
  openEditor()('Ann rows home.');
  const options = { source: 'chat_tool', undoGroupId: 'chat_message:1' } as const;
  story.scenes.update('dawn', { content: paragraph('Ann flies.') }, options);
  story.scenes.update('dawn', { content: paragraph('Ann flies home.') }, options);
  await story.undoHistory.undo();
  // Both changes of the group are gone, but the typed words before them stay. The check also
  // stores a revision between undo and redo, which must not end the redo.
  expect(text().contentText).toBe('Ann rows home.');
  await story.undoHistory.redo();
  expect(text().contentText).toBe('Ann flies home.');
});

const withBlocks = (...blocks: DocumentNode[]) => {
  // The blocks are added to what is stored now, so that the earlier ones keep their ids and marks.
  // A text built from scratch would look like a replacement.
  const { content, ...document } = story.scenes.getOne('dawn')!.content as EditorDocument;
  return { ...document, content: [...content!, ...blocks] };
};

test.each<[how: string, meet: () => unknown, left: string]>([
  ['nobody', () => undefined, 'Ann rows. Rain.'],
  [
    'a tool',
    () => {
      const content = withBlocks(...paragraph('Wind.').content!);
      story.scenes.update('dawn', { content }, { source: 'chat_tool', undoGroupId: 'reply' });
    },
    'Ann rows home. Rain.',
  ],
])(
  'text that the writer has not accepted yet stays out of the history while %s changes the scene',
  async (_, meet, left) => {
    story.undoHistory.list();
    const save = (content: EditorDocument) =>
      story.scenes.update('dawn', { content, edit: { knownDate: story.scenes.getOne('dawn')!.updatedAt } });
    const [line] = paragraph('Ann rows home.').content!;
    save({ type: 'doc', content: [{ ...line!, attrs: { id: 'line' } }] });
    // The mark `aiInteraction` stands for text that was offered but not accepted. It is saved with
    // the scene, yet the revision leaves it out.
    save(withBlocks(...addMarkToNodes(paragraph('Rain.').content!, { type: 'aiInteraction' })));
    const words = () => docToPlainText(story.scenes.getOne('dawn')!.content).replaceAll('\n\n', ' ');
    expect([words(), text().contentText]).toEqual(['Ann rows home. Rain.', 'Ann rows home.']);
    meet();
    const whole = words();
    // With nobody else writing, the latest step is the typed line, so `home` goes while the
    // waiting `Rain.` stays. If a tool has added `Wind.`, that is the latest step, and only it
    // goes.
    await story.undoHistory.undo();
    expect(words()).toBe(left);
    await story.undoHistory.redo();
    expect(words()).toBe(whole);
  },
);

test('text of a model that waits since an earlier start is part of the next revision, and undone alone', async () => {
  const { updatedAt: knownDate } = story.scenes.getOne('dawn')!;
  story.undoHistory.list();
  const rain = addMarkToNodes(paragraph('Rain.').content!, { type: 'aiInteraction' });
  const content = { type: 'doc', content: [...paragraph('Ann rows home.').content!, ...rain] };
  story.scenes.update('dawn', { content, edit: { knownDate } });
  expect(text().contentText).toBe('Ann rows home.');
  story = buildStory(handles);
  // Before the restart the offered text was left out of revisions. This call counts it as
  // accepted, as no page is left to decide on it, so the next revision includes it.
  story.sceneRevisions.acceptOldTexts();
  expect(text().contentText).toBe('Ann rows home.\n\nRain.');
  // The earlier revision lacks `Rain.`, so the undo takes back only the offered text and keeps the
  // typed words.
  await story.undoHistory.undo();
  expect(text().contentText).toBe('Ann rows home.');
});

test.each(['dawn', 'noon'])(
  'one undo takes a reply back from all scenes and keeps the words typed in %s meanwhile',
  async (typedIn) => {
    const options = { source: 'chat_tool', undoGroupId: 'chat_message:1' } as const;
    const texts = () => story.scenes.texts(['dawn', 'noon']).map(({ content }) => docToPlainText(content));
    const before = texts();
    for (const id of ['dawn', 'noon']) story.scenes.update(id, { content: paragraph('Rain.') }, options);
    // The editor opens after the reply, so its words are added to the text of the reply and
    // displace nothing.
    openEditor(typedIn)('Rain. It stops.');
    const typed = texts();
    // In `dawn`, `Ann rows.` became `Rain.` and then `Rain. It stops.`. Undoing the reply
    // exchanges only its own part, which gives `Ann rows. It stops.`.
    const left =
      typedIn === 'dawn' ? ['Ann rows. It stops.', before[1]] : [before[0], 'Tom waits. It stops.'];
    // The second round shows that a redo leaves the history in the same state as before the undo.
    for (let round = 0; round < 2; round += 1) {
      await story.undoHistory.undo({ novelId: 'novel' });
      expect(texts()).toEqual(left);
      await story.undoHistory.redo({ novelId: 'novel' });
      expect(texts()).toEqual(typed);
    }
    await story.undoHistory.undo({ novelId: 'novel' });
    // The first undo takes the reply back from both scenes, and the second takes the typed words.
    await story.undoHistory.undo({ novelId: 'novel' });
    expect(texts()).toEqual(before);
    for (let step = 0; step < 2; step += 1) await story.undoHistory.redo({ novelId: 'novel' });
    expect(texts()).toEqual(typed);
  },
);

/**
 * Each `|` starts a new paragraph, which keeps the texts in the table below on one line.
 */
const lines = (text: string): EditorDocument => ({
  type: 'doc',
  content: text.split('|').flatMap((line) => paragraph(line).content!),
});

// A row names the first text of the reply, sometimes a later one, the text after the writer's
// typing, and what must remain without the reply. In `Rains.` the writer's letter goes with the
// word, as it means nothing alone, whereas ` Tom came` behind the word stays.
test.each<[where: string, reply: string[], typed: string, left: string]>([
  ['between its paragraphs', ['Ann rows.|Rain.|Wind.'], 'Ann rows.|Rain.|Tom!|Wind.', 'Ann rows.|Tom!'],
  ['behind its words', ['Ann rows.|Rain.'], 'Ann rows.|Rain. Tom came', 'Ann rows.|Tom came'],
  ['in a word of it', ['Ann rows.|Rain.'], 'Ann rows.|Rains.', 'Ann rows.'],
  ['before it goes on', ['Bea rows.', 'Bea rows.|Rain.'], 'Bea rows. Far.', 'Ann rows. Far.'],
])(
  'words that the writer types %s stay when the reply is undone',
  async (_, [first, second], typed, left) => {
    // Notes follow the same rule as scenes. The note starts with the text of `dawn`, so the same
    // expectations hold for both, and each kind has its own undo group.
    for (const kind of ['scenes', 'notes'] as const) {
      const id =
        kind === 'scenes' ? 'dawn' : story.notes.create({ novelId: 'novel', content: lines('Ann rows.') }).id;
      const options = { source: 'chat_tool', undoGroupId: `chat_message:${kind}` } as const;
      const words = () =>
        docToPlainText(story[kind].getOne(id)!.content as EditorDocument).replace(/\n+/g, '|');
      const write = (text: string, author?: typeof options) =>
        story[kind].update(id, { content: lines(text) }, author);
      write(first!, options);
      write(typed);
      // The typed words get a revision of their own, so in a scene they stand as a separate step
      // between the two parts of the reply.
      if (kind === 'scenes') story.sceneRevisions.create({ sceneId: id, content: lines(typed) });
      // The reply goes on after the typing, in the same group. Its two parts surround the writer's
      // words, and the undo must remove both without touching those.
      write(`${typed}|${second ?? 'The end.'}`, options);
      const end = words();
      const change = story.undoHistory.list().find(({ groupId }) => groupId === options.undoGroupId)!;
      // The change is undone by its id, so the result does not depend on which step is the latest.
      await story.undoHistory.undo({ id: change.id });
      expect(words()).toBe(left);
      await story.undoHistory.redo();
      expect(words()).toBe(end);
    }
  },
);

test('typed text gets a revision when the writer pauses or changes something else', () => {
  const write = openEditor();
  for (const words of ['Ann rows h', 'Ann rows home.']) write(words);
  expect(versions()).toEqual(['Ann rows.']);
  // A change to another scene ends the waiting of the typed words. They are stored first, so the
  // steps stay in the order in which the writer made them.
  story.scenes.update('noon', { subtitle: 'Noon' });
  const steps = story.undoHistory.list().map(({ entityId, actionType }) => [entityId, actionType]);
  expect(steps).toEqual([
    ['noon', 'scene.subtitle'],
    ['dawn', 'scene.content.revision'],
  ]);
  write('Ann rows home. Rain.');
  // Only the date is set forward, by 31 seconds, which counts as a pause. Real timers go on
  // working. The next save then stores `Ann rows home. Rain.` as it was before the pause, while
  // the words with `Wind.` wait in turn.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 31_000 });
  write('Ann rows home. Rain. Wind.');
  vi.useRealTimers();
  expect(versions()).toEqual(['Ann rows home. Rain.', 'Ann rows home.', 'Ann rows.']);
});

test('an accepted text of the AI is undone in one step, even if a reply has changed the scene meanwhile', async () => {
  const { content, updatedAt: knownDate } = story.scenes.getOne('dawn')!;
  // The words stay the same, but this save and the reply after it make the date read above an old
  // one.
  openEditor()('Ann rows.');
  const reply = { source: 'chat_tool', undoGroupId: 'chat_message:1' } as const;
  story.scenes.update('dawn', { content: lines('Bea rows.') }, reply);
  const textBefore = lines('Ann rows. Slowly.');
  const applied = { source: 'ai', undoGroupId: 'taken', textBefore } as const;
  // The page has seen neither the reply nor its `Bea`. It names `Ann rows.` as known, so its own
  // additions, `Slowly.` and `Rain.`, can be told apart and carried over to the changed text.
  const taken = { content: lines('Ann rows. Slowly.|Rain.'), edit: { knownDate, known: content, applied } };
  story.scenes.update('dawn', taken);
  const words = () => docToPlainText(story.scenes.getOne('dawn')!.content).replace(/\n+/g, '|');
  expect(words()).toBe('Bea rows. Slowly.|Rain.');
  await story.undoHistory.undo();
  // Only the accepted `Rain.` is undone. `Slowly.` was typed before it, and `Bea` belongs to the
  // reply.
  expect(words()).toBe('Bea rows. Slowly.');
  const change = story.undoHistory.list().find(({ groupId }) => groupId === reply.undoGroupId)!;
  await story.undoHistory.undo({ id: change.id });
  // Undoing the older reply puts `Ann` back and leaves the word that was typed after it.
  expect(words()).toBe('Ann rows. Slowly.');
});
