/*
 * Checks that undoing one step leaves intact what was written after it, for four places that hold
 * a document: a scene, a note, a lore entry's description and one of its fields. The table `texts`
 * hides how each place is read and written, so one test body can run against several of them. Each
 * test opens its own database through `openText`, writes versions under a faked date, then undoes
 * and redoes chosen entries and compares the plain text. Three tests follow fixed stories, while
 * the last plays random walks of a page, its writer and chat replies.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../../test/support/database';
import { createRandom } from '../../../../test/support/seeded-random';
import { insertSmallNovel } from '../../../../test/support/small-novel';
import { docToPlainText, type EditorDocument, toEditorDocument } from '../../../shared/documents/index';
import { buildStory } from '../../app/story';
import { mergeIntoText } from '../../records/merge-documents';

beforeEach(() => {
  // Only the date is faked, so promises settle as usual and time passes for the story only when a
  // test advances it.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T10:00:00.000Z') });
});
afterEach(() => vi.useRealTimers());

type Story = ReturnType<typeof buildStory>;
/**
 * `known` is the text that the writer had in front of them and `basedOn` is its date. A write
 * without them gives only the new text.
 */
type Change = { text: EditorDocument; known?: EditorDocument; basedOn?: string };
/**
 * Undefined stands for the writer. All writes of one reply share an `undoGroupId`.
 */
type Author = { source: 'chat_tool'; undoGroupId: string } | undefined;

/**
 * The ids follow from the position, so a paragraph that keeps its place keeps its id from one
 * version to the next.
 */
const lines = (...texts: string[]): EditorDocument => ({
  type: 'doc',
  content: texts.map((text, index) => ({
    type: 'paragraph',
    attrs: { id: `block ${index}`, textAlign: null },
    content: [{ type: 'text', text }],
  })),
});

/** Functions that read and write each kind of text. Only scenes have a date. */
const texts = {
  scene: (story: Story) => ({
    read: () => toEditorDocument(story.scenes.getOne('dawn')!.content as EditorDocument),
    write: ({ text, known, basedOn }: Change, author: Author) =>
      story.scenes.update('dawn', { content: text, edit: { known, knownDate: basedOn } }, author),
    // The other kinds have no such function, which is why the tests call `stored.date?.()`.
    date: () => story.scenes.getOne('dawn')!.updatedAt,
  }),
  note: (story: Story) => {
    const { id } = story.notes.list({ filter: { novelId: 'novel' } }).data[0]!;
    return {
      read: () => toEditorDocument(story.notes.getOne(id)!.content as EditorDocument),
      write: ({ text, known }: Change, author: Author) =>
        story.notes.update(id, { content: text, edit: { known } }, author),
    };
  },
  // The document is stored as a JSON string here, so both the new text and the known one are
  // wrapped in the same kind of patch.
  description: (story: Story) => {
    const { id } = story.loreEntries.list({}).data[0]!;
    const asPatch = (text: EditorDocument) => ({ description: JSON.stringify(text) });
    return {
      read: () => toEditorDocument(story.loreEntries.getOne(id)!.description),
      write: ({ text, known }: Change, author: Author) =>
        story.loreEntries.update(id, { ...asPatch(text), edit: { known: known && asPatch(known) } }, author),
    };
  },
  detail: (story: Story) => {
    const { id } = story.loreEntries.list({}).data[0]!;
    const field = story.loreFields.list({}).data[0]!.id;
    const asPatch = (text: EditorDocument) => ({
      changedFields: { [field]: { textarea: { contents: JSON.stringify(text) } } },
    });
    // Reads the entry's first field value, which is the one that `openText` has filled.
    const stored = () => {
      const [value] = story.loreEntries.getOne(id)!.loreEntriesToLoreFields!;
      return (value!.content as { textarea: { contents: string } }).textarea.contents;
    };
    return {
      read: () => toEditorDocument(stored()),
      write: ({ text, known }: Change, author: Author) =>
        story.loreEntries.update(id, { ...asPatch(text), edit: { known: known && asPatch(known) } }, author),
    };
  },
};

/**
 * The seeds start at 1, so WALKS=200 plays the seeds 1 to 200 for each kind of text.
 */
const walks = Array.from({ length: Number(process.env.WALKS ?? 10) }, (_, index) => index + 1);

/** Creates a story in which a text of the given kind has these paragraphs. */
function openText(kind: string, start: EditorDocument) {
  const handles = createTestDatabase();
  insertSmallNovel(handles.db, { dawn: '', noon: 'Tom waits.' });
  const story = buildStory(handles);
  // Passed to each write of the setup, since the tests look for their steps in the history and
  // undo until nothing is left.
  const silent = { skipUndo: true };
  story.notes.create({ novelId: 'novel', content: start }, silent);
  const field = story.loreFields.create({ novelId: 'novel', name: 'Past', type: 'text' }, silent);
  const description = JSON.stringify(start);
  const fields = { [field.id]: { textarea: { contents: description } } };
  story.loreEntries.create({ novelId: 'novel', name: 'Pell', description, fields }, silent);
  story.scenes.update('dawn', { content: start }, silent);
  // The cast gives all kinds the type of the scene, so `date` seems to exist for each of them
  // although it may be missing at run time.
  const stored = texts[kind as keyof typeof texts](story) as ReturnType<(typeof texts)['scene']>;
  return { handles, story, stored };
}

test.each(Object.keys(texts))(
  'the undo of one step in the %s keeps what others have changed since the writer asked for it',
  async (kind) => {
    const start = lines('One.', 'Two.', 'Three.');
    const { handles, story, stored } = openText(kind, start);
    story.sceneRevisions.create({ sceneId: 'dawn', content: start });
    const write = async (...words: string[]) => {
      const [known, basedOn] = [stored.read(), stored.date?.()];
      await stored.write({ text: lines(...words), known, basedOn }, undefined);
      vi.advanceTimersByTime(10_000);
    };
    await write('One. Mine.', 'Two.', 'Three.');
    story.sceneRevisions.storeTyped();
    // Taken before the next two writes, so that the undo below asks for the oldest of the three
    // changes and not for the latest.
    const { id } = story.undoHistory.list()[0]!;
    await write('One. Mine.', 'Two.', 'Three. Theirs.');
    await write('One. Mine.', 'Two.', 'Three. Theirs.', 'Theirs too.');
    const text = () => docToPlainText(stored.read()).replaceAll('\n\n', ' ');
    await story.undoHistory.undo({ id, by: 'key' });
    expect(text()).toBe('One. Two. Three. Theirs. Theirs too.');
    await story.undoHistory.redo({ id, by: 'key' });
    expect(text()).toBe('One. Mine. Two. Three. Theirs. Theirs too.');
    // Without an id each call undoes the next step, until it returns something falsy. The text
    // must then be back at its start, even though the entries were separated before.
    while (await story.undoHistory.undo());
    expect(text()).toBe('One. Two. Three.');
    handles.sqlite.close();
  },
);

/** The text, the reply, what the writer makes of it, and what is left of that after the undo of the reply. */
const correctedReplies: [versions: string[][], undone: string][] = [
  [
    [
      ['One.', 'Two.'],
      ['One came.', 'Two.'],
      ['One ran.', 'Two. Mine.'],
    ],
    'One. Two. Mine.',
  ],
  [
    [
      ['One came home. Two slept well.'],
      ['One ran home. Two snored loudly.'],
      ['One left home. Two snored loudly.'],
      ['One left home. Mine. Two snored loudly.'],
    ],
    'One came home. Two slept well. Mine.',
  ],
];

// Two kinds with two stories each make four tests. The first version is the start, the second the
// reply, and the rest are what the writer makes of it.
test.each(['scene', 'note'].flatMap((kind) => correctedReplies.map((texts) => [kind, ...texts] as const)))(
  'each undo of a reply in the %s keeps what the writer has typed since, even if they have corrected the reply, too: %j',
  async (kind, [start, reply, ...corrected], undone) => {
    const { handles, story, stored } = openText(kind, lines(...start!));
    const write = async (paragraphs: string[], author?: Author) => {
      const [known, basedOn] = [stored.read(), stored.date?.()];
      await stored.write({ text: lines(...paragraphs), known, basedOn }, author);
      story.sceneRevisions.storeTyped();
      vi.advanceTimersByTime(10_000);
    };
    await write(reply!, { undoGroupId: 'chat_message:1', source: 'chat_tool' });
    for (const paragraphs of corrected) await write(paragraphs);
    // Only the reply was written with a group, so the entry with a `groupId` belongs to it.
    const { id } = story.undoHistory.list().find(({ groupId }) => groupId)!;
    const text = () => docToPlainText(stored.read()).replaceAll('\n\n', ' ');
    // The second round starts from a history that the first undo may have rearranged, and must
    // give the same texts.
    for (let round = 0; round < 2; round += 1) {
      await story.undoHistory.undo({ id });
      expect(text()).toBe(undone);
      await story.undoHistory.redo({ id });
      // Redoing the reply alone need not bring back corrections of its words, such as "left" in
      // place of "ran". The loop after it redoes whatever remains, and only then is the full text
      // compared.
      expect(text()).toContain('Mine.');
      while (await story.undoHistory.redo());
      expect(text()).toBe(corrected.at(-1)!.join(' '));
    }
    handles.sqlite.close();
  },
);

test.each(['note', 'description', 'detail'])(
  'a reply that has arrived in the %s while the writer began a sentence is redone before that sentence',
  async (kind) => {
    const { handles, story, stored } = openText(kind, lines('One.'));
    const write = async (words: string, author?: Author) => {
      const [known, basedOn] = [stored.read(), stored.date?.()];
      await stored.write({ text: lines(words), known, basedOn }, author);
      story.sceneRevisions.storeTyped();
      vi.advanceTimersByTime(10_000);
    };
    await write('One. Mi');
    await write('One. Theirs. Mi', { undoGroupId: 'chat_message:1', source: 'chat_tool' });
    // The newest entry comes first in the list, hence the reply before the typed words.
    const [reply, typed] = story.undoHistory.list().map(({ id }) => ({ id, by: 'key' as const }));
    // The older step is undone first and the reply second. The redo below takes the opposite
    // order, yet "Theirs." must again stand before "Mi".
    for (const step of [typed, reply]) await story.undoHistory.undo(step);
    const text = () => docToPlainText(stored.read());
    expect(text()).toBe('One.');
    for (const step of [reply, typed]) await story.undoHistory.redo(step);
    expect(text()).toBe('One. Theirs. Mi');
    handles.sqlite.close();
  },
);

test.each(walks.flatMap((seed) => Object.keys(texts).map((kind) => [kind, seed] as const)))(
  'the undo of a reply keeps everything typed in the %s meanwhile, and redo restores the reply: walk %i',
  async (kind, seed) => {
    const { below, pick } = createRandom(seed);
    const start = lines('Pell woke.', 'It rained on Pell.', 'Pell slept.');
    const { handles, story, stored } = openText(kind, start);
    const done: string[] = [];

    /** The expected text, with `@` in place of the name that replies change. */
    const expected = ['@ woke.', 'It rained on @.', '@ slept.'];
    // The last name is the one in the text now, and the one before it is what an undo of the
    // latest reply must restore.
    const names = ['Pell'];
    const textWith = (name: string) => expected.join('\n\n').replaceAll('@', name);
    const present = () => docToPlainText(stored.read());

    // The state of the page.
    let known = stored.read();
    // What the page shows, with words not saved yet. It is the same object as `known` while
    // nothing is unsaved.
    let own = known;
    let basedOn = stored.date?.();
    let words = 0;
    // Adds a numbered word to the page and to the expected text alike, such as "Pell woke. w1."
    // beside "@ woke. w1.", so a lost or doubled word shows up in the comparison.
    const type = () => {
      const place = below(3);
      words += 1;
      expected[place] += ` w${words}.`;
      const content = own.content!.map((block, index) =>
        index === place
          ? {
              ...block,
              content: [
                { type: 'text', text: `${docToPlainText({ type: 'doc', content: [block] })} w${words}.` },
              ],
            }
          : block,
      );
      own = { ...own, content };
    };
    // Afterwards `known` is the page's own text, not the stored one, which may hold words of a
    // reply that the page has not shown. `basedOn` also keeps its old date until `show`.
    const save = async () => {
      if (own === known) return;
      await stored.write({ text: own, known, basedOn }, undefined);
      known = own;
    };
    // Brings what has changed in the store since `known` into the page without dropping unsaved
    // words.
    const show = () => {
      const now = stored.read();
      own = mergeIntoText('plain', own, [known, now]).text ?? own;
      // An equal text is replaced by the very object that becomes `known`, because `save` compares
      // by identity and would otherwise write a text without changes.
      if (own !== known) own = JSON.stringify(own) === JSON.stringify(now) ? now : own;
      known = now;
      basedOn = stored.date?.();
    };

    let replies = 0;
    // The keys are what a walk picks from. Typing is listed twice, so it has two chances in seven.
    const act = {
      type,
      typeOn: type,
      save,
      leave: () => story.sceneRevisions.storeTyped(),
      pause: () => vi.advanceTimersByTime(60_000),
      show,
      async reply() {
        replies += 1;
        const author = { source: 'chat_tool', undoGroupId: `chat_message:${replies}` } as const;
        const [name, next] = [names.at(-1)!, `Q${replies}`];
        // A reply of two writes passes through a name of its own: the third one turns Q2 into Q3x
        // and then Q3x into Q3. Undoing its group must return to Q2, not to Q3x.
        const steps = 1 + below(2);
        for (let step = 0; step < steps; step += 1) {
          const from = step ? `${next}x` : name;
          const to = step + 1 < steps ? `${next}x` : next;
          const text = JSON.parse(JSON.stringify(stored.read()).replaceAll(from, to));
          await stored.write({ text }, author);
          vi.advanceTimersByTime(1000);
          // The writer goes on between and after the writes of the reply, so their entries end up
          // among those of its group.
          for (let count = below(4); count > 0; count -= 1)
            await pick<() => unknown>([type, save, show, act.leave])();
        }
        names.push(next);
      },
    };
    try {
      for (let count = 0; count < 25; count += 1) {
        const name = pick(Object.keys(act) as (keyof typeof act)[]);
        done.push(name);
        await act[name]();
        vi.advanceTimersByTime(pick([300, 3000]));
      }
      // Each walk ends with a reply and a save, so there is a group to undo and no typed word is
      // left only in the page.
      await act.reply();
      await save();
      expect(present()).toBe(textWith(names.at(-1)!));
      for (let round = 0; round < 2; round += 1) {
        const id = story.undoHistory.list().find(({ groupId }) => groupId === `chat_message:${replies}`)!.id;
        await story.undoHistory.undo({ id });
        expect(present(), 'undone').toBe(textWith(names.at(-2)!));
        await story.undoHistory.redo({ id });
        expect(present(), 'made again').toBe(textWith(names.at(-1)!));
      }
    } catch (error) {
      // Names the seed and the outer actions. Those made within a reply are not listed, but the
      // same seed repeats them.
      console.error(`Walk ${seed}: ${done.join(' ')}`);
      throw error;
    }
    handles.sqlite.close();
  },
);
