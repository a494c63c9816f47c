/*
 * Plays a chat model from a script and checks that its tool calls change the texts of a novel,
 * keep their formatting and get along with a writer who is typing. The program, the page and the
 * model server are shared by the tests. Each test adds a connection, creates its own novel and
 * sets `models.setting.play`, which picks an answer from the messages and tools of a request. The
 * test then acts as the writer in the page and compares the stored texts with the expected ones.
 * It removes its connection at the end, and the next test sets `play` anew.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type DocumentNode, richTextToPlainText } from '#shared/documents/index';
import type { LoreEntry } from '#shared/records/lore';
import { PROVIDER_KEYS } from '#shared/records/models';
import type { Note } from '#shared/records/notes';
import type { Act, Scene } from '#shared/records/structure';
import type { UndoHistoryEntry } from '#shared/records/undo';
import { type Answer, type Asked, startModels } from '../support/models';
import { startProgram } from '../support/program';
import { eventually } from '../support/waiting';

let models: Awaited<ReturnType<typeof startModels>>;
let program: Awaited<ReturnType<typeof startProgram>>;
let page: Page;

/**
 * Unwraps the `data` of an answer. The type is the caller's claim and is not checked at run time.
 */
const call = async <Data>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Data }).data;

beforeAll(async () => {
  models = await startModels();
  program = await startProgram({ scripted: false });
  page = program.page;
  await page.setViewport({ width: 1400, height: 900 });
});
// The optional calls matter when the setup fails halfway: the variables are then still unset, and
// a second error would hide the first.
afterAll(async () => {
  await program?.stop();
  await models?.stop();
});

/**
 * Without marks the spread gets 0 and adds nothing, so the node has no `marks` key at all.
 * `words('.')` gives just the type and the text, which is what the comparisons with stored
 * documents expect.
 */
const words = (text: string, ...marks: string[]) => ({
  type: 'text',
  text,
  ...(marks.length && { marks: marks.map((type) => ({ type })) }),
});
const block = (type: string, ...content: object[]) => ({ type, content }) as DocumentNode;
const doc = (...content: object[]) => ({ type: 'doc', content });

/** Formatted texts that contain the name. */
const textsWith = (name: string) => ({
  scene: doc(
    block('heading', words(`${name} wakes`)),
    block(
      'paragraph',
      words('The bell rang, and '),
      words(`${name} ran`, 'bold'),
      words(' down to the '),
      words('Heron', 'italic'),
      words('.'),
    ),
    block('beat', block('paragraph', words(`${name} meets her brother.`))),
    { type: 'horizontalRule' },
    block('blockquote', block('paragraph', words(`Dear ${name}, come home.`, 'italic'))),
  ),
  note: doc(
    block('bulletList', block('listItem', block('paragraph', words(`Where is ${name}?`, 'underline')))),
  ),
  entry: doc(
    block(
      'paragraph',
      words(`${name} `, 'bold'),
      words('rows '),
      words('the Heron', 'underline'),
      words('.'),
    ),
  ),
});

type Call = NonNullable<Answer['calls']>[number];
const asking = (name: string, args: object): Call => ({ name, arguments: args });

/** Plays a model that reads all texts and replaces the name in them, as the question asks. */
function rename(messages: Asked['messages']): Answer {
  // Only tool results after the latest question count, so those of an earlier question in the same
  // chat are not mistaken for answers to this one.
  const questionIndex = messages.findLastIndex(({ role }) => role === 'user');
  // From "Ann is called Bea now." this takes Ann and Bea. Without a match both names stay
  // undefined, and the model ends with "Done." at once.
  const [, from, to] = /(\w+) is called (\w+)/.exec(messages[questionIndex]!.content) ?? [];
  const results = messages
    .slice(questionIndex + 1)
    .flatMap(({ role, content }) => (role === 'tool' ? [JSON.parse(content)] : []));
  // The number of results tells how far the model has come. None leads to the three overview
  // calls, three to the two reading calls, five to the updates, and more than five to "Done.". The
  // names fit only while results arrive in the order of the calls, so a call added to a round
  // shifts everything after it.
  const [structure, notes, lore, scenes, texts, ...done] = results;
  if (!from || done.length) return { text: 'Done.' };
  if (!structure)
    return {
      calls: [
        asking('get_novel_outline_snapshot', {}),
        asking('search_notes', {}),
        asking('list_lore_entries', {}),
      ],
    };
  const ids = (list: { id: string }[]) => list.map(({ id }) => id);
  if (!scenes)
    return {
      calls: [
        asking('get_scenes', { ids: ids(structure.scenes) }),
        asking('get_notes', { ids: ids(notes.matches) }),
      ],
    };
  const renamed = (text: string) => text.replaceAll(from, to!);
  // All updates go out in one answer. Scenes and notes get their new text alone, while a lore
  // entry also gets the new name as its own field.
  return {
    calls: [
      ...scenes.scenes.map(({ id, manuscript }: { id: string; manuscript: string }) =>
        asking('update_scene', { id, contentText: renamed(manuscript) }),
      ),
      ...texts.notes.map(({ id, content }: { id: string; content: string }) =>
        asking('update_note', { id, contentText: renamed(content) }),
      ),
      ...lore.matches.map(({ id, description }: { id: string; description: string }) =>
        asking('update_lore_entry', { id, patch: { name: to, description: renamed(description) } }),
      ),
    ],
  };
}

test.each(PROVIDER_KEYS)(
  'a model of %s can rename a character in all texts, which keep their formatting',
  async (service) => {
    // The request without tools asks for a title for the chat.
    models.setting.play = ({ messages, tools }) => (tools.length ? rename(messages) : { text: 'A new name' });
    const connection = await call<{ id: string }>('llmProviders.create', models.connection(service));
    await call('llmProviders.test', connection.id);
    const { id: novelId } = await call<{ id: string }>('novels.create', { title: `The Heron, ${service}` });
    const [act] = await call<Act[]>('acts.getOutline', novelId);
    const sceneId = act!.chapters![0]!.scenes![0]!.id;
    // The same builder makes the texts before and the texts expected afterwards, so the two differ
    // in nothing but the name.
    const before = textsWith('Ann');
    await call('scenes.update', sceneId, { content: before.scene });
    const note = await call<Note>('notes.create', { novelId, content: before.note });
    // A lore entry takes its description as a JSON string, whereas scenes and notes take the
    // document itself. `stored` parses it again to compare all three alike.
    const entry = await call<LoreEntry>('loreEntries.create', {
      novelId,
      name: 'Ann',
      type: 'character',
      description: JSON.stringify(before.entry),
    });
    const stored = async () => ({
      scene: (await call<Scene>('scenes.getOne', sceneId)).content,
      note: (await call<Note>('notes.getOne', note.id)).content,
      entry: JSON.parse((await call<LoreEntry>('loreEntries.getOne', entry.id)).description!),
    });

    await program.go(`/novels/${novelId}/manuscript/all`);
    await page.locator('aside [role=tab][aria-label="Chat"]').click();
    await page.locator('aside:has([aria-label="Send chat message"]) [role=textbox]').click();
    await page.keyboard.type('Ann is called Bea now.');
    await page.keyboard.press('Enter');
    // The model says "Done." only after it has received results of its updates, so the stored
    // texts can be read right after this without polling.
    await page.waitForFunction(() => document.querySelector('[role=feed]')?.textContent?.includes('Done.'));
    const after = textsWith('Bea');
    // Models cannot change the instructions in beats.
    after.scene.content[2] = before.scene.content[2]!;
    // The text that the model has written has ids, with which the page recognises its blocks.
    const written = JSON.stringify(await stored(), (key, value) => (key === 'attrs' ? undefined : value));
    expect(JSON.parse(written)).toEqual(after);
    await page.waitForSelector('.scene-text ::-p-text(Dear Bea, come home.)');

    await page.locator('[aria-label="Undo"]').click();
    await page.locator('[role="menuitem"]').click();
    // This time `attrs` are not stripped: one undo has to restore the scene, the note and the
    // entry exactly as they were before the reply, without the added ids.
    await eventually(async () => expect(await stored()).toEqual(before));
    await call('llmProviders.remove', connection.id);
  },
);

/** Undoes or redoes the latest reply from the history menu. */
async function chooseReply(status: 'undo' | 'redo') {
  await page.locator(`[aria-label="Open ${status} history"]`).click();
  await page.waitForSelector('[role=menuitem]');
  // The place in this list is used as the place in the open menu, so both must have the same
  // order. If two steps of typing come first, the reply has index 2 and is the third child.
  // Without any reply the index is -1, and `:nth-child(0)` matches nothing, so the click fails.
  const entries = await call<UndoHistoryEntry[]>('undoHistory.list', { status });
  const place = entries.findIndex(({ performedByChatTool }) => performedByChatTool);
  await page.locator(`[role=menuitem]:nth-child(${place + 1})`).click();
  // Waits until the menu is gone, so that a following call does not find the items of the old one.
  await page.waitForSelector('[role=menuitem]', { hidden: true });
}

/**
 * Shows the tab, then opens the card. The selector returned is the same for every card because the
 * editor sits in a dialog, and callers wait for it themselves.
 */
const textOfCard = async (tab: string, id: string) => {
  await page.locator(`aside [role=tab][aria-label="${tab}"]`).click();
  await page.locator(`[data-stop="${id}"]`).click();
  return '[role=dialog] .ProseMirror';
};

/** The kinds of texts, with functions to read, write and open each one. */
const textsOfNovel = {
  // Fills the first scene that a new novel already has, instead of creating one as the other two
  // kinds do.
  async scene(novelId: string, content: object) {
    const [act] = await call<Act[]>('acts.getOutline', novelId);
    const { id } = act!.chapters![0]!.scenes![0]!;
    await call('scenes.update', id, { content });
    return {
      stored: async () => (await call<Scene>('scenes.getOne', id)).content,
      reading: asking('get_scenes', { ids: [id] }),
      textIn: ({ scenes: [scene] }) => scene.manuscript,
      writing: (contentText) => asking('update_scene', { id, contentText }),
      deleting: asking('delete_scene', { id, confirm: true }),
      // The manuscript page that the tests visit shows the scene already, so there is nothing to
      // click and only its selector is returned.
      open: async () => `[data-scene-id="${id}"] .scene-text .ProseMirror`,
    };
  },
  async note(novelId: string, content: object) {
    const { id } = await call<Note>('notes.create', { novelId, content });
    return {
      stored: async () => (await call<Note>('notes.getOne', id)).content,
      reading: asking('get_notes', { ids: [id] }),
      textIn: ({ notes: [note] }) => note.content,
      writing: (contentText) => asking('update_note', { id, contentText }),
      deleting: asking('delete_notes', { id, confirm: true }),
      open: () => textOfCard('Note Book', id),
    };
  },
  async 'lore entry'(novelId: string, content: object) {
    const values = { novelId, name: 'Ann', type: 'character', description: JSON.stringify(content) };
    const { id } = await call<LoreEntry>('loreEntries.create', values);
    return {
      // Gives the description as the string it is stored as. The tests pass it to
      // `richTextToPlainText`, just like the documents of the other kinds.
      stored: async () => (await call<LoreEntry>('loreEntries.getOne', id)).description,
      reading: asking('list_lore_entries', {}),
      textIn: ({ matches: [entry] }) => entry.description,
      writing: (description) => asking('update_lore_entry', { id, patch: { description } }),
      deleting: asking('delete_lore_entry', { id, confirm: true }),
      open: () => textOfCard('Lore Book', id),
    };
  },
} satisfies Record<string, (novelId: string, content: object) => Promise<TextOfNovel>>;

/** The results of the reading tools. */
interface Readings {
  scenes: [{ manuscript: string }];
  notes: [{ content: string }];
  matches: [{ description: string }];
}

/**
 * What the tests need to handle each kind of text alike: `reading` and `deleting` are finished
 * calls, while `writing` builds one from the new text, which is known only during the reply.
 */
interface TextOfNovel {
  stored: () => Promise<unknown>;
  reading: Call;
  textIn: (result: Readings) => string;
  writing: (text: string) => Call;
  deleting: Call;
  /** Opens the text. Returns the selector of its editor. */
  open: () => Promise<string>;
}

test.each(Object.entries(textsOfNovel))(
  'a model can rename a character in the %s in which the writer is typing',
  async (_, write) => {
    const connection = await call<{ id: string }>('llmProviders.create', models.connection('ollama'));
    await call('llmProviders.test', connection.id);
    const { id: novelId } = await call<{ id: string }>('novels.create', { title: 'The Heron at night' });
    // The middle line has no full stop, because the writer's numbers are typed at its end.
    const lines = ['Ann woke.', 'It rained on Ann', 'Ann slept.'];
    const text: TextOfNovel = await write(
      novelId,
      doc(...lines.map((line) => block('paragraph', words(line)))),
    );
    // Shared by the typing loop below and the model above it: the loop adds to it, and the model
    // reads it to learn whether the writer has begun.
    let typed = '';
    // `isWritten` is set when the model asks for the change, `isRenamed` one request later, when
    // the program comes back after handling that call.
    let [isWritten, isRenamed] = [false, false];
    // A model may call tools eight times. Slow answers keep it at work until the writer has opened the text.
    models.setting.pace = 400;
    models.setting.play = ({ messages, tools }) => {
      // The request for a title must return before the flags are touched, or it could pass for a
      // step of the reply.
      if (!tools.length) return { text: 'A new name' };
      const read = messages.findLast(({ role }) => role === 'tool');
      // Takes the value from the previous request, so this line has to stay above the one that
      // sets `isWritten`.
      isRenamed = isWritten;
      if (isWritten) return { text: 'Done.' };
      // Reads again in each round until there is both a result and something typed. The change
      // then always meets a text in which the writer is at work.
      if (!read || !typed) return { text: 'I read it first. '.repeat(9), calls: [text.reading] };
      isWritten = true;
      // Writes back the whole text as last read, which may lack what was typed since. If it was
      // read with " 1 2" and the writer is at 5 by now, the numbers 3 to 5 must still survive.
      return { calls: [text.writing(text.textIn(JSON.parse(read.content)).replaceAll('Ann', 'Bea'))] };
    };

    await program.go(`/novels/${novelId}/manuscript/all`);
    await page.locator('aside [role=tab][aria-label="Chat"]').click();
    await page.locator('aside:has([aria-label="Send chat message"]) [role=textbox]').click();
    await page.keyboard.type('Ann is called Bea now.');
    await page.keyboard.press('Enter');
    const editor = await text.open();
    await page.locator(`${editor} p:nth-child(2)`).wait();
    await page.focus(editor);
    // Selects the second paragraph. The arrow key then collapses the selection to its end, where
    // the typing has to start.
    await page.$eval(`${editor} p:nth-child(2)`, (line) => getSelection()!.selectAllChildren(line));
    await page.keyboard.press('ArrowRight');
    models.setting.pace = 20;
    // Goes on until the change is made and the counter reaches a multiple of 20, so typing usually
    // continues past the change. If it is made while 33 is typed, the numbers up to 39 follow and
    // the loop ends at 40.
    for (let number = 1; !isRenamed || number % 20; number += 1) {
      typed += ` ${number}`;
      await page.keyboard.type(` ${number}`, { delay: 20 });
    }
    models.setting.pace = 0;
    // Both sides have to be kept: the new name in all three lines and every number in the middle
    // one.
    const merged = `Bea woke.\n\nIt rained on Bea${typed}\n\nBea slept.`;
    await eventually(async () => expect(richTextToPlainText(await text.stored())).toBe(merged));
    const shown = () => page.$$eval(`${editor} > p`, (all) => all.map((line) => line.textContent));
    // The database and the open editor are checked separately, since either could lag behind or
    // lose letters on its own.
    await eventually(async () => expect((await shown()).join('\n\n')).toBe(merged));
    await chooseReply('undo');
    // Undoing the reply takes back the names only. The numbers stay, including those typed before
    // and after the change.
    const alone = `Ann woke.\n\nIt rained on Ann${typed}\n\nAnn slept.`;
    await eventually(async () => expect((await shown()).join('\n\n')).toBe(alone));
    await eventually(async () => expect(richTextToPlainText(await text.stored())).toBe(alone));
    await chooseReply('redo');
    await eventually(async () => expect((await shown()).join('\n\n')).toBe(merged));
    await eventually(async () => expect(richTextToPlainText(await text.stored())).toBe(merged));
    await call('llmProviders.remove', connection.id);
  },
);

test.each(['note', 'lore entry'] as const)(
  'when a model changes and deletes the %s in which the writer is typing, an undo restores it with every letter',
  async (kind) => {
    const connection = await call<{ id: string }>('llmProviders.create', models.connection('ollama'));
    await call('llmProviders.test', connection.id);
    const { id: novelId } = await call<{ id: string }>('novels.create', { title: 'The Heron alone' });
    // An empty scene next to the text under test. It would show letters that land in the wrong
    // editor once the deleted text has closed.
    const scene = await textsOfNovel.scene(novelId, doc(block('paragraph')));
    const text = await textsOfNovel[kind](novelId, doc(block('paragraph', words('Ann: '))));
    let typed = '';
    let typedBefore = '';
    let [isDeleted, isDone] = [false, false];
    models.setting.pace = 400;
    models.setting.play = ({ messages, tools }) => {
      if (!tools.length) return { text: 'A new name' };
      // Set one request after the deletion was asked for, like `isRenamed` in the test above, so
      // the typing goes on until the calls were handled.
      isDone = isDeleted;
      if (isDeleted) return { text: 'Done.' };
      const read = messages.findLast(({ role }) => role === 'tool');
      if (!read || !typed) return { text: 'I read it first. '.repeat(9), calls: [text.reading] };
      isDeleted = true;
      // Keeps what had been typed when the deletion was asked for. At least this much has to come
      // back.
      typedBefore = typed;
      const renamed = text.textIn(JSON.parse(read.content)).replace('Ann', 'Bea');
      // Change and deletion belong to one reply, so a single undo must reverse both and bring back
      // "Ann", not "Bea".
      return { calls: [text.writing(renamed), text.deleting] };
    };

    await program.go(`/novels/${novelId}/manuscript/all`);
    // Puts the cursor into the scene first, so that it is an editor the writer has already used
    // when the other text closes.
    await page.locator(await scene.open()).click();
    await page.locator('aside [role=tab][aria-label="Chat"]').click();
    await page.locator('aside:has([aria-label="Send chat message"]) [role=textbox]').click();
    await page.keyboard.type('Delete it.');
    await page.keyboard.press('Enter');
    await page.locator(await text.open()).click();
    await page.keyboard.press('End');
    models.setting.pace = 0;
    for (let number = 1; !isDone; number += 1)
      for (const letter of `${number},`) {
        await page.keyboard.sendCharacter(letter);
        // Added only after the letter was sent, so `typedBefore` never holds a letter that the
        // page has not been given.
        typed += letter;
      }
    await chooseReply('undo');
    await eventually(async () => {
      const restored = richTextToPlainText(await text.stored());
      // The restored text lies between two bounds, as the moment of closing is not known exactly.
      // With "1,2," typed before the deletion and "1,2,3,4," in all, "Ann: 1,2,3," passes, but
      // "Ann: 1," does not.
      expect(restored).toContain(`Ann: ${typedBefore}`);
      // The letters typed after the text had closed belong to no other one.
      expect(`Ann: ${typed}`).toContain(restored);
    });
    // Letters typed after the text had closed must not have ended up in the scene behind it.
    expect(richTextToPlainText(await scene.stored())).toBe('');
    await call('llmProviders.remove', connection.id);
  },
);
