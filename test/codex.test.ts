/*
 * Writes lore entries and notes in a browser page and checks that what was typed is stored, once
 * and in the right place. Tests type through the page but mostly read the result directly from the
 * program, which also lets them play another author who changes the same record. Requests and
 * answers are held back on chosen channels to force the orders in which words could get lost: a
 * late answer, a failed save, a page that goes away. One program and one page serve all tests,
 * while each test has a novel of its own. Saving takes time, so most checks poll.
 */
import { readFile, rm } from 'node:fs/promises';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { loreEntries, loreFields, notes } from '#shared/channels/lore';
import { undoHistory } from '#shared/channels/undo';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { LoreEntry, LoreField } from '#shared/records/lore';
import type { Note } from '#shared/records/notes';
import type { Act } from '#shared/records/structure';
import { delayAnswer, delayRequest } from './support/delayed-requests';
import { startProgram } from './support/program';
import { paragraph } from './support/small-novel';
import { eventually } from './support/waiting';

let program: Awaited<ReturnType<typeof startProgram>>;
let page: Page;
let novelId: string;
let sceneId: string;

/**
 * These calls do not pass through the open card. To the page, a change made this way is one that
 * came from elsewhere.
 */
const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;

beforeAll(async () => {
  program = await startProgram();
  page = program.page;
  await page.setViewport({ width: 1400, height: 900 });
  await page.waitForSelector('#main-content');
});
afterAll(() => program?.stop());

/** Each test writes in a novel of its own, with one scene. */
beforeEach(async () => {
  // The parentheses are needed, as a line that starts with a brace would be read as a block. The
  // id goes into the shared variable that the helpers use.
  ({ id: novelId } = await call<{ id: string }>('novels.create', { title: 'The Weir' }));
  // A new novel comes with an act, a chapter and a scene, and the first of each is taken.
  const acts = await call<Act[]>('acts.getOutline', novelId);
  sceneId = acts[0]!.chapters![0]!.scenes![0]!.id;
  // The text names Mara and Old Tom, each once. The tests that count marked names and mentions
  // depend on this.
  const text = paragraph('Mara waits at the weir. Old Tom rows.');
  await call('scenes.update', sceneId, { content: text });
});

async function openNovel(tab: 'Lore Book' | 'Note Book' = 'Lore Book') {
  await page.evaluate((hash) => {
    // Only the hash changes, so the page is not loaded anew and keeps what it holds in memory.
    location.hash = hash;
  }, `#/novels/${novelId}/manuscript/all`);
  // The editor of this test's scene shows that the page has left the novel of the test before.
  // Without the wait, the next click could still land in the old one.
  await page.waitForSelector(`[data-scene-id="${sceneId}"] .ProseMirror`);
  await page.locator(`aside [role=tab][aria-label="${tab}"]`).click();
}

/**
 * The selector is bound to the open card, because the page behind it may have controls with the
 * same label.
 */
const field = (label: string) => `[role=dialog] [aria-label="${label}"]`;
const typedIn = (label: string) => page.$eval(field(label), (input) => (input as HTMLInputElement).value);
const focused = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label'));
const choose = (item: string) => page.locator(`[role=menuitem]::-p-text(${item})`).click();
const marks = () =>
  page.$$eval(`[data-scene-id="${sceneId}"] .lore-match`, (all) => all.map((mark) => mark.textContent));
const entries = () => call<LoreEntry[]>('loreEntries.getList', { filter: { novelId } });
async function press(letter: 'y' | 'z') {
  await page.keyboard.down('Control');
  await page.keyboard.press(letter);
  await page.keyboard.up('Control');
}

/** Past the pause after which a burst of typing is saved, and is a step of its own. */
const pause = async (isSaved: () => Promise<boolean>) => {
  // The store is asked first, because the page may still show "saved" from an earlier burst. Only
  // then does the status on the page mean this one.
  await eventually(async () => expect(await isSaved()).toBe(true));
  // The page has heard of it.
  await page.waitForSelector('[data-saving-status=saved]');
};

test('a new entry is made once, while the writer types on, and is marked in the text', async () => {
  await openNovel();
  await page.locator('[aria-label="Create new lore entry"]').click();
  await choose('Character');
  await page.waitForSelector(field('Lore entry name'));
  await eventually(async () => expect(await focused()).toBe('Lore entry name'));
  // The slow keys spread the name over more than one save. The entry is thus made while the writer
  // is still typing.
  await page.keyboard.type('Mar', { delay: 150 });
  await page.keyboard.type('a Quill', { delay: 150 });
  // The caret goes to the start on purpose. If the answer to a save put the field anew, the caret
  // would jump and "Old " or "and wise " would end up in the wrong place.
  await page.keyboard.press('Home');
  await page.keyboard.type('Old ');
  await pause(async () => (await entries())[0]?.name === 'Old Mara Quill');
  await page.keyboard.type('and wise ');
  await pause(async () => (await entries())[0]?.name === 'Old and wise Mara Quill');
  expect(await focused()).toBe('Lore entry name');
  // Each burst was saved, but the later ones had to change the entry that the first one made.
  expect(await entries()).toHaveLength(1);

  await page.click(field('Aliases and nicknames'));
  await page.keyboard.type('Mara');
  await page.keyboard.press('Enter');
  // No Enter follows the second alias. It has to count for the marks in the text while the caret
  // is still behind it.
  await page.keyboard.type('Old Tom');
  await eventually(async () => expect(await marks()).toEqual(['Mara', 'Old Tom']));
  expect(await typedIn('Aliases and nicknames')).toBe('Mara, Old Tom');
  await page.locator('[role=dialog] [role=tab]::-p-text(Mentions)').click();
  // Two places in the scene match, "Mara" and "Old Tom". The backslashes are doubled so that the
  // selector receives escaped brackets.
  await page.locator('[role=dialog] [role=tab]::-p-text(Manuscript \\(2\\))').wait();
  await page.locator('[role=dialog] [role=link]').click();
  await page.waitForFunction((id) => location.hash.endsWith(`/manuscript/all/${id}`), {}, sceneId);
});

test('an entry that comes from elsewhere while the writer looks at the shelf is there when the novel opens again', async () => {
  await openNovel();
  await page.waitForSelector('[aria-label="Create new lore entry"]');
  await program.go('/novels');
  // The entry may be created only when the novel is off the page. Otherwise the open novel could
  // hear of it, and nothing would be shown about opening it again.
  await page.waitForSelector(`[data-scene-id="${sceneId}"]`, { hidden: true });
  await call('loreEntries.create', { novelId, type: 'character', name: 'Old Tom' });
  await openNovel();
  await page.waitForSelector(`[data-scene-id="${sceneId}"] .lore-match`);
  expect(await marks()).toEqual(['Old Tom']);
});

test('one key takes back one burst of typing, in fields and in formatted texts', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  const stored = () => call<LoreEntry>('loreEntries.getOne', id);
  const described = async () => docToPlainText((await stored()).description);
  const text = () => page.$eval('[role=dialog] .ProseMirror', (editor) => editor.textContent);
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await eventually(async () => expect(await focused()).toBe('Lore entry name'));
  // The caret stands behind the name when the card opens, so the words are added to "Mara" and do
  // not replace it.
  await page.keyboard.type(' Quill');
  // Waiting for the save ends the burst. Without it both additions would be one step, and the
  // first undo would take them back together.
  await pause(async () => (await stored()).name === 'Mara Quill');
  await page.keyboard.type(' the Elder');
  await pause(async () => (await stored()).name === 'Mara Quill the Elder');
  await page.click('[role=dialog] .ProseMirror');
  await page.keyboard.type('She rows.');
  await pause(async () => (await described()) === 'She rows.');
  await page.keyboard.type(' She sings.');
  await pause(async () => (await described()) === 'She rows. She sings.');

  // Two bursts need two undos: "She rows. She sings." becomes "She rows." and then an empty text.
  for (const left of ['She rows.', '']) {
    await press('z');
    await eventually(async () => expect(await text()).toBe(left));
  }
  // The emptied description has to be saved before the writer goes to the name, so that the steps
  // of the two fields do not mix.
  await pause(async () => (await described()) === '');
  await page.click(field('Lore entry name'));
  // The name has its own steps. They run from "Mara Quill the Elder" back to "Mara", and the redo
  // below climbs the same way up.
  for (const left of ['Mara Quill', 'Mara']) {
    await press('z');
    await eventually(async () => expect(await typedIn('Lore entry name')).toBe(left));
  }
  for (const back of ['Mara Quill', 'Mara Quill the Elder']) {
    await press('y');
    await eventually(async () => expect(await typedIn('Lore entry name')).toBe(back));
  }
  // Taking back and bringing back must change the one entry, not leave a second one behind.
  expect(await entries()).toHaveLength(1);
});

/** As the page does it by itself. */
const reload = () => Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);

test('an answer to an earlier save that comes late takes nothing from the field that the writer is in', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  const stored = () => call<LoreEntry>('loreEntries.getOne', id);
  const { router } = program.program;
  // The original method is kept before it is replaced. Calling it through the router later would
  // call the replacement again, without end.
  const ask = router.handleRequest.bind(router);
  // The promise hands out its resolve function, so the test decides when the wait ends. The empty
  // function satisfies the compiler until then.
  let letGo = () => {};
  const isLetGo = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  const answered: string[] = [];
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (channel, payload, asking) => {
    // The request is carried out at once and just its answer is held. The store therefore has the
    // new name while the page still waits to hear so.
    const answer = await ask(channel, payload, asking);
    if (channel === loreEntries.getOne.channel) {
      const { data: entry } = answer as { data: LoreEntry };
      // Readings are noted with their text, so that the test can tell when the page has seen "She
      // rows".
      answered.push(`read: ${docToPlainText(entry.description)}`);
    }
    if (channel !== loreEntries.update.channel) return answer;
    // The first changed field tells the saves apart: the one of the name is held back, the one of
    // the description passes.
    const field = Object.keys((payload as { data: object }).data)[0]!;
    if (field === 'name') await isLetGo;
    answered.push(field);
    return answer;
  });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await eventually(async () => expect(await focused()).toBe('Lore entry name'));
  await page.keyboard.type(' Quill');
  await eventually(async () => expect((await stored()).name).toBe('Mara Quill'));
  await page.click('[role=dialog] .ProseMirror');
  await page.keyboard.type('She rows');
  // The page has read the entry again, so that nothing else puts it right.
  await eventually(() => expect(answered).toEqual(expect.arrayContaining(['description', 'read: She rows'])));
  await call('appInfo.getInfo');
  // The answer to the save of the name comes now, after the one of the description. What it
  // carries is older than the text in the editor.
  letGo();
  await page.waitForSelector('[data-saving-status=saved]');
  // The caret has not been moved since "She rows". If the late answer had replaced the text or
  // taken the focus, the sentence would not come out whole.
  await page.keyboard.type(' home.');
  await eventually(async () => expect(docToPlainText((await stored()).description)).toBe('She rows home.'));
  // The router serves the tests that follow too, so its own method has to come back.
  line.mockRestore();
});

test('a reload right after the last key loses nothing that was typed', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  const note = await call<Note>('notes.create', { novelId, name: 'Ideas' });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  // There is no wait for a save between these words and the reload below, apart from the typing of
  // the tags.
  await page.keyboard.type('She rows');
  await page.locator(field('Add new tag')).click();
  // No Enter ends the second tag. The unfinished words still have to be stored as two tags, split
  // at the comma.
  await page.keyboard.type('family, boats');
  await reload();
  // The store is read once and without polling, so the words must have been saved by the time the
  // page is back.
  const { description, tags } = await call<LoreEntry>('loreEntries.getOne', id);
  expect([docToPlainText(description), ...tags]).toEqual(['She rows', 'family', 'boats']);

  await openNovel('Note Book');
  await page.locator(`[data-stop="${note.id}"]`).click();
  await eventually(async () => expect(await focused()).toBe('Note name'));
  await page.keyboard.type(' for the flood');
  // Enter leads from the name to the text, so the reload finds unsaved words in two fields of one
  // note.
  await page.keyboard.press('Enter');
  await page.keyboard.type('The boats are gone');
  await reload();
  const { name, content } = await call<Note>('notes.getOne', note.id);
  expect([name, docToPlainText(content as EditorDocument)]).toEqual([
    'Ideas for the flood',
    'The boats are gone',
  ]);
});

test('a reload right after the last key loses nothing, also when the first save fails', async () => {
  const description = JSON.stringify(paragraph('A ferry.'));
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', description });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  // The first call fails and later ones pass, as the mock then returns nothing. The words survive
  // only if the page tries again.
  const save = vi.fn().mockRejectedValueOnce(new Error('The file is locked'));
  delayRequest(program, loreEntries.update.channel, save);
  await page.keyboard.press('End');
  await page.keyboard.type(' She rows.');
  await reload();
  // A second attempt may come after the page is loaded, so this check polls, unlike the test
  // before.
  await eventually(async () =>
    expect(docToPlainText((await call<LoreEntry>('loreEntries.getOne', id)).description)).toBe(
      'A ferry. She rows.',
    ),
  );
});

/** Another author is quicker than the next save of the page. */
function changeBeforeSave(id: string, words: string) {
  let isFirst = true;
  delayRequest(program, notes.update.channel, async () => {
    if (!isFirst) return;
    // The flag is set before the call, not after it. A save that arrives meanwhile then passes
    // without starting another change.
    isFirst = false;
    await call('notes.update', id, { content: paragraph(words) });
  });
}

test('the words that another author adds to a note during a save stay', async () => {
  const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas', content: paragraph('Boats.') });
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  // The helper is set up before the first key, so that the change lands between the typing and the
  // very first save.
  changeBeforeSave(id, 'Boats. A flood.');
  const stored = async () => docToPlainText((await call<Note>('notes.getOne', id)).content as EditorDocument);
  await page.keyboard.press('Home');
  await page.keyboard.type('Many ');
  // Both sides started from "Boats." The writer put "Many " in front, the other author added " A
  // flood." at the end, and the stored note has to hold both.
  await eventually(async () => expect(await stored()).toBe('Many Boats. A flood.'));
  // The caret must still be behind "Many " after the texts were joined, or this word would land
  // elsewhere.
  await page.keyboard.type('old ');
  await eventually(async () => expect(await stored()).toBe('Many old Boats. A flood.'));
});

test('the words of another author stay when the page goes away with unsaved words', async () => {
  const content = paragraph('Boats.');
  // An entry takes its formatted text as a JSON string, while a note takes the document itself.
  const description = JSON.stringify(content);
  const entry = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', description });
  const note = await call<Note>('notes.create', { novelId, name: 'Ideas', content });
  const type = async (tab: 'Lore Book' | 'Note Book', id: string) => {
    await openNovel(tab);
    await page.locator(`[data-stop="${id}"]`).click();
    await page.locator('[role=dialog] .ProseMirror').click();
    await page.keyboard.press('Home');
    await page.keyboard.type('Many ');
    // One save has passed when the next words are typed.
    await page.waitForSelector('[data-saving-status=saved]');
    await page.keyboard.type('old ');
  };
  // The same course is run for a note and for an entry, as both must keep the words of the other
  // author.
  for (const channel of [notes.getOne.channel, loreEntries.getOne.channel]) {
    const isNote = channel === notes.getOne.channel;
    const { id } = isNote ? note : entry;
    await type(isNote ? 'Note Book' : 'Lore Book', id);
    const stored = async () =>
      docToPlainText(
        isNote
          ? ((await call<Note>('notes.getOne', id)).content as EditorDocument)
          : (await call<LoreEntry>('loreEntries.getOne', id)).description,
      );
    // The page is kept from reading the changed record until it goes away. It cannot join the two
    // texts before the reload, so its last save is based on an older text.
    const line = delayRequest(program, channel, () => page.waitForNavigation());
    // The other author builds on what was saved, "Many Boats.", and does not know of the word "old
    // ", which is still unsaved.
    const changed = paragraph('Many Boats. A flood.');
    if (isNote) await call('notes.update', id, { content: changed });
    else await call('loreEntries.update', id, { description: JSON.stringify(changed) });
    await reload();
    // This comes before the store is read again: a read that passes through the held channel would
    // wait for a navigation that does not come.
    line.mockRestore();
    // The word "old " comes from the page, " A flood." from the other author, and neither may push
    // the other out.
    expect(await stored()).toBe('Many old Boats. A flood.');
  }
});

test('a reload right after naming a new entry leaves one entry, not two', async () => {
  await openNovel();
  await page.locator('[aria-label="Create new lore entry"]').click();
  await choose('Character');
  await eventually(async () => expect(await focused()).toBe('Lore entry name'));
  await page.keyboard.type('Old Tom');
  // The reload may fall into the time when the entry is being made. The page must then neither
  // lose the name nor send it as a second entry.
  await reload();
  expect((await entries()).map(({ name }) => name)).toEqual(['Old Tom']);
});

test.each(['Enter', 'Tab'] as const)('%s leads from the name of a note to its text', async (key) => {
  const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas' });
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await eventually(async () => expect(await focused()).toBe('Note name'));
  // The key can lead to the text only when the editor is there, which may be later than the name
  // field.
  await page.locator('[role=dialog] .ProseMirror').wait();
  await page.keyboard.press(key);
  await page.keyboard.type('Boats');
  expect(await page.$eval('[role=dialog] .ProseMirror', (text) => text.textContent)).toBe('Boats');
});

test('a new note takes the words that are typed for it at once as its name, also after a double click', async () => {
  await openNovel('Note Book');
  // A double click must not make two notes. The name is typed right away, without a wait for the
  // card.
  await page.locator('aside [aria-label="Create new note"]').click({ count: 2 });
  await page.keyboard.type('Ask for oars');
  await eventually(async () => {
    const notes = await call<Note[]>('notes.getList', { filter: { novelId } });
    expect(notes.map(({ name }) => name)).toEqual(['Ask for oars']);
  });
});

// The rows differ in the channel whose answer comes late: the one that creates the note, or the
// one that reads it afterwards. In both cases the writer leaves before the page has the note.
test.each([
  ['before the note is there', notes.create],
  ['before it can be read', notes.getOne],
])('a new note keeps the name that was typed when the writer opens an entry %s', async (_, late) => {
  await call('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  await openNovel('Note Book');
  let letGo = () => {};
  const entryIsOpen = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  // The answer waits until the card of the entry is open, so that the note arrives when the writer
  // is already elsewhere.
  delayAnswer(program, late.channel, () => entryIsOpen);
  await page.locator('aside [aria-label="Create new note"]').click();
  await page.keyboard.type('Ask for oars');
  await page.locator('aside [role=tab][aria-label="Lore Book"]').click();
  // The panel of the other tab may stay in the page while it is hidden, so the selector leaves
  // hidden ones out.
  await page.locator('aside [role=tabpanel]:not([hidden]) [data-stop]').click();
  await page.waitForSelector('[role=dialog][aria-label="Lore entry"]');
  letGo();
  await eventually(async () => {
    const notes = await call<Note[]>('notes.getList', { filter: { novelId } });
    expect(notes.map(({ name }) => name)).toEqual(['Ask for oars']);
  });
  // The late note takes its name but not the screen: the card of the entry has to stay open.
  expect(await page.$('[role=dialog][aria-label="Lore entry"]')).not.toBeNull();
});

test('a new scene and two new notes have each what was typed for them, however late the answers come', async () => {
  await openNovel('Note Book');
  const later = () => new Promise((resolve) => setTimeout(resolve, 1500));
  // With this delay the second note is asked for while the first is still on its way.
  delayAnswer(program, notes.create.channel, later);
  const wishes = [
    ['.add-buttons button ::-p-text(New Scene)', 'Low tide'],
    ['aside [aria-label="Create new note"]', 'Ask for oars'],
    ['aside [aria-label="Create new note"]', 'Mend the net'],
  ] as const;
  // The loop does not wait for a name field between a click and the words. What is typed has to be
  // kept for the item that was asked for last.
  for (const [button, words] of wishes) {
    await page.locator(button).click();
    await page.keyboard.type(words);
  }
  await page.waitForSelector('.scene-text .ProseMirror ::-p-text(Low tide)');
  // By now the scene has its text, but the writer is still in the last note. The two characters
  // must go there: "Mend the net" becomes "Mend the nets."
  await page.keyboard.type('s.');
  await eventually(async () => {
    const notes = await call<Note[]>('notes.getList', { filter: { novelId } });
    // The order of the list is of no concern here, so the names are sorted before they are
    // compared.
    expect(notes.map(({ name }) => name).toSorted()).toEqual(['Ask for oars', 'Mend the nets.']);
  });
});

test('the words that another author adds to a note stay while the writer has their caret there', async () => {
  const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas', content: paragraph('Boats.') });
  const shown = () => page.$eval('[role=dialog] .ProseMirror', (editor) => editor.textContent);
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  // The caret is in the text but nothing is unsaved. The page has to take over the words from
  // elsewhere even though the writer is in the editor.
  await page.keyboard.press('End');
  await call('notes.update', id, { content: paragraph('Boats. A flood.') });
  await eventually(async () => expect(await shown()).toBe('Boats. A flood.'));
  // The new words may have come in behind the caret, so End is pressed again to write after them.
  await page.keyboard.press('End');
  await page.keyboard.type(' A bridge.');
  await eventually(async () => {
    const { content } = await call<Note>('notes.getOne', id);
    expect(docToPlainText(content as EditorDocument)).toBe('Boats. A flood. A bridge.');
  });
});

test('an undo in the open note takes back the words of another author for good', async () => {
  const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas', content: paragraph('Boats.') });
  const text = '[role=dialog] .ProseMirror';
  const shows = (words: string) =>
    eventually(async () => expect(await page.$eval(text, (editor) => editor.textContent)).toBe(words));
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator(text).click();
  await call('notes.update', id, { content: paragraph('Boats. A flood.') });
  await shows('Boats. A flood.');
  // The step taken back is the change of the other author, as the writer has typed nothing in this
  // note.
  await press('z');
  await shows('Boats.');
  await page.keyboard.press('End');
  await page.keyboard.type(' A bridge.');
  await eventually(async () => {
    const { content } = await call<Note>('notes.getOne', id);
    // The next save must carry the undone state. If it were joined with the stored text again, " A
    // flood." would come back.
    expect(docToPlainText(content as EditorDocument)).toBe('Boats. A bridge.');
  });
  // The editor is checked once more after the save, since the answer to it could bring the words
  // back on the screen.
  await shows('Boats. A bridge.');
});

test("the writer's words win when another author has replaced the same ones; they are told, and an undo brings the others", async () => {
  const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas', content: paragraph('Boats.') });
  const stored = async () => docToPlainText((await call<Note>('notes.getOne', id)).content as EditorDocument);
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  // This time the other author changes the very words that the writer is about to replace, so the
  // two changes cannot both stay.
  changeBeforeSave(id, 'Ships.');
  await page.keyboard.press('End');
  // With Shift held, Home selects from the end of the line to its start, and the typed word
  // replaces "Boats."
  await page.keyboard.down('Shift');
  await page.keyboard.press('Home');
  await page.keyboard.up('Shift');
  await page.keyboard.type('Rafts.');
  await page.waitForSelector('::-p-text(This text was changed elsewhere while you wrote.)');
  await eventually(async () => expect(await stored()).toBe('Rafts.'));
  await page.locator('[aria-label="Open undo history"]').click();
  // The click takes the first item of the history, which must lead from "Rafts." to the text of
  // the other author.
  await page.locator('[role=menuitem]').click();
  await eventually(async () => expect(await stored()).toBe('Ships.'));
  // Keys wait until the page shows it too, and those of the next test would wait with them.
  await page.locator('[role=dialog] .ProseMirror').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' Boats.');
  await eventually(async () => expect(await stored()).toBe('Ships. Boats.'));
});

test('the words of another author stay when the card is closed right after the last key', async () => {
  const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas', content: paragraph('Boats.') });
  const text = '[role=dialog] .ProseMirror';
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator(text).click();
  // The change from elsewhere comes with the save that closing the card sets off, or with one
  // shortly before it.
  changeBeforeSave(id, 'Boats. A flood.');
  await page.keyboard.press('Home');
  await page.keyboard.type('Many ');
  await page.keyboard.press('Escape');
  // The card has gone, so no open editor is left to join the two texts on the screen. The stored
  // note has to hold both all the same.
  await page.waitForSelector(text, { hidden: true });
  await eventually(async () => {
    const { content } = await call<Note>('notes.getOne', id);
    expect(docToPlainText(content as EditorDocument)).toBe('Many Boats. A flood.');
  });
});

// Each row is a way to leave the note while the redo is unfinished. The point in the first row
// lies close to the lower right corner of the window of 1400 by 900, beside the card.
test.each([
  ['clicks beside it', () => page.mouse.click(1390, 890)],
  ['goes on in another one', () => page.locator('aside [data-stop]:not([aria-current])').click()],
  ['has the page loaded anew', () => reload()],
] as const)(
  'a note has what was typed in it while a redo takes its time, also when the writer %s',
  async (way, leave) => {
    const { id: otherId } = await call<Note>('notes.create', { novelId, name: 'Fish' });
    const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas', content: paragraph('Boats.') });
    await openNovel('Note Book');
    await page.locator(`[data-stop="${id}"]`).click();
    await page.locator('[role=dialog] .ProseMirror').click();
    let letGo = () => {};
    const isOver = new Promise<void>((resolve) => {
      letGo = resolve;
    });
    // The redo needs this list to know its step. Holding the request keeps the redo under way
    // until the test lets it go.
    delayRequest(program, undoHistory.list.channel, () => isOver);
    await press('y');
    await page.keyboard.press('Home');
    // These keys fall into the time of the redo and have to be kept until it is over.
    await page.keyboard.type('Many ');
    await leave();
    const isInOther = way === 'goes on in another one';
    // The card of the other note is open now. The words must reach its name and not the text of
    // the note that was left.
    if (isInOther) await page.keyboard.type(' soup');
    // The hold ends only after the writer has left, so the kept words have to find their way to a
    // note that is no longer open.
    letGo();
    await eventually(async () => {
      const [note, other] = [await call<Note>('notes.getOne', id), await call<Note>('notes.getOne', otherId)];
      // The first text has to be complete in each case. The other note is "Fish soup" if the
      // writer went on there, and stays "Fish" otherwise.
      expect([docToPlainText(note.content as EditorDocument), other.name]).toEqual([
        'Many Boats.',
        isInOther ? 'Fish soup' : 'Fish',
      ]);
    });
  },
);

test('one kind of entries goes into a file', async () => {
  await call('loreEntries.create', { novelId, name: 'Mara', type: 'character', notes: 'Rows.' });
  // An entry of another kind has to exist, or the file would look the same if the choice of the
  // kind had no effect.
  await call('loreEntries.create', { novelId, name: 'The weir', type: 'location' });
  await openNovel();
  await page.locator('[aria-label="Lore settings"]').click();
  await choose('Characters');
  const notice = await page.locator('::-p-text(Exported to)').waitHandle();
  // The notice ends with the path of the file. Everything up to and including "Exported to " is
  // cut off.
  const path = await notice.evaluate((element) => element.textContent!.replace(/^.*Exported to /, ''));
  const text = await readFile(path, 'utf8');
  // The file is removed before the comparison, so a failing check does not leave it behind.
  await rm(path);
  expect(text).toBe('# The Weir - Characters\n\n## Characters\n\n### Mara\n\n#### Notes\n\nRows.\n');
});

test('a detail is made up, given to an entry and changed without the mouse', async () => {
  const mara = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  const trade = await call<LoreField>('loreFields.create', { novelId, name: 'Trade', type: 'line' });
  // Mara has a detail with a value from the start. Adding another one later must leave it as it
  // is.
  await call('loreEntries.update', mara.id, {
    changedFields: { [trade.id]: { textarea: { contents: 'Rower' } } },
  });
  await openNovel();
  await page.waitForSelector(`[data-stop="${mara.id}"]`);
  await page.focus(`[data-stop="${mara.id}"]`);
  await page.keyboard.press('Enter');
  await eventually(async () => expect(await focused()).toBe('Lore entry name'));
  await page.focus('[aria-label="Add custom details to this entry"]');
  await page.keyboard.press('Enter');
  await choose('Manage custom details');
  await page.focus('[aria-label="Create new custom detail"]');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=menu]');
  // The arrow moves on from the item that has the focus when the menu opens, so Enter takes the
  // next kind of detail.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await eventually(async () =>
    expect(await page.$eval('#lore-detail-name', (input) => input.matches(':focus'))).toBe(true),
  );
  // One Backspace has to be enough to clear the name that the field came with, as the detail must
  // then be called just "Eyes".
  await page.keyboard.press('Backspace');
  await page.keyboard.type('Eyes');
  // The settings close, but the card of Mara stays, with the button that the next line needs.
  await page.keyboard.press('Escape');

  await page.focus('[aria-label="Add custom details to this entry"]');
  await page.keyboard.press('Enter');
  await choose('Eyes');
  // It waits for the words that it was added for.
  await page.keyboard.type('grey');
  const details = async () => {
    const { loreEntriesToLoreFields = [] } = await call<LoreEntry>('loreEntries.getOne', mara.id);
    return loreEntriesToLoreFields.map(
      ({ loreField, content }) => `${loreField.name}: ${JSON.stringify(content)}`,
    );
  };
  // The order of the details does not matter here. What counts is that the new one has its words
  // and the old one kept its own.
  await eventually(async () =>
    expect((await details()).sort()).toEqual([
      'Eyes: {"textarea":{"contents":"grey"}}',
      'Trade: {"textarea":{"contents":"Rower"}}',
    ]),
  );
  await page.focus(field('Lore entry name'));
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // The card was opened with Enter from the list, so closing it by key has to lead back to that
  // place in the list.
  expect(await focused()).toBe('View details for Mara');
});

test('a detail that refers to entries takes the next one as soon as the writer types on', async () => {
  // The calls may finish in any order, but the results keep the order of the names, so each
  // variable gets the right entry.
  const [mara, tom, ben] = await Promise.all(
    ['Mara', 'Tom', 'Ben'].map((name) => call<LoreEntry>('loreEntries.create', { novelId, name })),
  );
  const { id: kin } = await call<LoreField>('loreFields.create', {
    novelId,
    name: 'Kin',
    type: 'lore_reference',
  });
  // The empty reference gives Mara the detail without a value, so that its field is shown on the
  // card.
  await call('loreEntries.update', mara!.id, { changedFields: { [kin]: { reference: { entryIds: [] } } } });
  await openNovel();
  await page.locator(`[data-stop="${mara!.id}"]`).click();
  await page.locator(field('Kin')).click();
  // The field is clicked once, before the loop. After Tom is chosen, the letters of "Ben" have to
  // open the next search without another click.
  for (const name of ['Tom', 'Ben']) {
    await page.keyboard.type(name, { delay: 60 });
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
  }
  await eventually(async () => {
    const { loreEntriesToLoreFields } = await call<LoreEntry>('loreEntries.getOne', mara!.id);
    // The ids have to be stored in the order of choosing, and the second choice must not replace
    // the first.
    expect(loreEntriesToLoreFields?.[0]?.content).toEqual({ reference: { entryIds: [tom!.id, ben!.id] } });
  });
});

test('a choice that is added to an entry is made at once by keys', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  await call('loreFields.create', { novelId, name: 'Guild', type: 'dropdown' });
  await openNovel();
  let letGo = () => {};
  const late = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  // The menu lists the details that the entry lacks. With this request held, the page cannot know
  // them when the menu opens.
  delayRequest(program, loreFields.getList.channel, () => late);
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[aria-label="Add custom details to this entry"]').click();
  await page.waitForSelector('[aria-label="Add custom details to this entry"][aria-expanded=true]');
  // Items that came later would push the others away from under the mouse.
  expect(await page.$$('[role=menuitem]')).toEqual([]);
  letGo();
  // Guild is the one detail of this novel, so it is the one added here, and its field should get
  // the focus.
  await choose('Add all missing details');
  await page.waitForSelector('[role=combobox][aria-label*="Guild"]:focus');
  // Enter has to open the list of choices at once, which shows that the focus is on a control that
  // works and not on the row around it.
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=listbox]');
});

test('the toolbar that the texts of an entry share is reached and left without the mouse', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  await page.keyboard.type('Her youth');
  // Alt and F10 lead from the text into the toolbar, whose first button is "Undo".
  await page.keyboard.down('Alt');
  await page.keyboard.press('F10');
  await page.keyboard.up('Alt');
  await eventually(async () => expect(await focused()).toBe('Undo'));
  await page.keyboard.press('Tab');
  expect(await focused()).toBe('Block style');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=menuitem]:focus');
  // The menu starts with its first item in focus. The arrow leads to the one that makes a heading
  // of the first level.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  // After the choice the focus has to be back in the text, with the paragraph turned into a
  // heading.
  await page.waitForSelector('[role=dialog] .ProseMirror:focus h1');
  await page.focus(field('Hide formatting'));
  await page.keyboard.press('Enter');
  await page.waitForSelector(field('Hide formatting'), { hidden: true });
  // Nothing is clicked after the toolbar was hidden. The words reach the end of the heading only
  // if focus and caret returned there.
  await page.keyboard.type(' by the weir');
  expect(await page.$eval('[role=dialog] h1', (heading) => heading.textContent)).toBe(
    'Her youth by the weir',
  );
});

test('the toolbar that the texts of an entry share is put away without leaving the place that is read', async () => {
  // Sixty paragraphs, parted by blank lines, are meant to be more than the card can show at once.
  // They are given as plain text here, not as JSON.
  const description = Array.from({ length: 60 }, (_, line) => `Line ${line}`).join('\n\n');
  const { id } = await call<LoreEntry>('loreEntries.create', {
    ...{ novelId, name: 'Mara', type: 'character' },
    description,
  });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  // The caret is set in the first paragraph, while the last one is read below. The two places have
  // to be far apart for the check to mean something.
  await page.locator('[role=dialog] .ProseMirror p').click();
  await page.keyboard.down('Alt');
  await page.keyboard.press('F10');
  await page.keyboard.up('Alt');
  const last = (await page.waitForSelector('[role=dialog] .ProseMirror p:last-of-type'))!;
  // The writer scrolls away from the caret. If the editor took the focus back in the usual way,
  // the browser would scroll to the top again.
  await last.evaluate((line) => line.scrollIntoView({ block: 'center' }));
  await page.locator(field('Hide formatting')).click();
  await page.waitForSelector('[role=dialog] .ProseMirror:focus');
  // A jump caused by the returning focus may show up only when the page is drawn. Two frames give
  // it the time to happen.
  await page.evaluate(
    () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))),
  );
  expect(await last.isIntersectingViewport()).toBe(true);
});

test('the name of a new detail, and of what can be chosen in it, gives way once and is then corrected', async () => {
  await openNovel();
  await page.locator('[aria-label="Lore settings"]').click();
  await choose('Custom Details');
  await page.locator('[aria-label="Create new custom detail"]').click();
  await choose('Dropdown');
  // The detail comes with a name that is replaced by the first typing. No wait stands before these
  // keys, so they have to be kept until the field is ready.
  await page.keyboard.type('Eye');
  await page.waitForSelector('#lore-detail-name:focus');
  await page.locator('[role=tab]::-p-text(Options)').click();
  await page.locator('button::-p-text(Add Option)').click();
  const option = '[aria-label^="Option name"]';
  // A new option behaves like a new detail: its first name gives way to what is typed.
  await page.keyboard.type('gre');
  await page.waitForSelector(`${option}:focus`);
  await page.click('#lore-detail-name');
  // On the second visit the field must not be cleared again. The letter completes "Eye" to "Eyes",
  // as the "y" below completes "gre" to "grey".
  await page.keyboard.type('s');
  await page.click(option);
  await page.keyboard.type('y');
  const stored = () => call<LoreField[]>('loreFields.getList', { filter: { novelId } });
  await eventually(async () =>
    expect(await stored()).toMatchObject([{ name: 'Eyes', selectOptions: [{ label: 'grey' }] }]),
  );
  await page.keyboard.press('Escape');
  await page.waitForSelector('#lore-settings-title', { hidden: true });
});

test('an entry that was written in before it had a name takes the first one that is typed', async () => {
  await openNovel();
  await page.locator('[aria-label="Create new lore entry"]').click();
  await choose('Character');
  await eventually(async () => expect(await focused()).toBe('Lore entry name'));
  await page.focus(field('Aliases and nicknames'));
  await page.keyboard.type('Old Tom');
  // The entry gets a name before the writer gives it one. The test waits until the field shows it,
  // so that there is something to replace.
  await page.waitForFunction(
    (name) => document.querySelector<HTMLInputElement>(name)?.value,
    {},
    field('Lore entry name'),
  );
  await page.click(field('Lore entry name'));
  // The typed name has to take the place of that first one. Added to it, the name would not be
  // just "Tom".
  await page.keyboard.type('Tom');
  await eventually(async () =>
    expect(await entries()).toMatchObject([{ name: 'Tom', aliases: ['Old Tom'] }]),
  );
});

test('after a deletion by keys the focus is on the neighbour, on the page of the codex too', async () => {
  const [born, home] = await Promise.all(
    ['Born', 'Home'].map((name) => call<LoreField>('loreFields.create', { name, type: 'line', novelId })),
  );
  // Details with a line of text keep it in this shape, the same for each value.
  const says = (contents: string) => ({ textarea: { contents } });
  for (const name of ['Mara', 'Tom']) {
    // The two values differ, and one of them looks like a boolean, so the check below also shows
    // that each is read back as the text it was.
    const fields = { [born!.id]: says('1912'), [home!.id]: says('true') };
    await call('loreEntries.create', { novelId, name, color: 'blue', fields });
  }
  await program.go(`/novels/${novelId}/lore`);
  await page.locator('#main-content [aria-label="View details for Mara"]').click();
  const lineOf = (name: string) =>
    page.$eval(`#main-content [aria-label="${name} line input"]`, (line) => (line as HTMLInputElement).value);
  const openMenu = async (label: string) => {
    await page.waitForSelector(`#main-content [aria-label="${label}"]`);
    await page.focus(`#main-content [aria-label="${label}"]`);
    // The menu is opened by key, because the place of the focus after a deletion matters to those
    // who work without a mouse.
    await page.keyboard.press('Enter');
    await page.waitForSelector('[role=menu]');
  };
  await openMenu('Options for Born');
  expect([await lineOf('Born'), await lineOf('Home')]).toEqual(['1912', 'true']);
  // The last item of the menu deletes the detail. The focus must then go to the field of Home, the
  // next one, and not get lost with the removed row.
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  await eventually(async () => expect(await focused()).toBe('Home line input'));

  await openMenu('Lore entry options');
  await choose('Clear color');
  // A cleared colour is stored as null, and the entry itself stays in the list.
  await eventually(async () =>
    expect((await entries()).find(({ name }) => name === 'Mara')?.color).toBeNull(),
  );
  await openMenu('Lore entry options');
  await choose('Archive Entry');
  // Mara has left the list, so the focus moves to the neighbour that remains.
  await eventually(async () => expect(await focused()).toBe('View details for Tom'));
});

test('a card that opens late leaves the focus to somebody who types; a press beside the text closes it', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await openNovel();
  let release = () => {};
  const late = new Promise<void>((resolve) => {
    release = resolve;
  });
  // The card opens without its fields, as the entry cannot be read yet. The name would take the
  // focus when they appear.
  delayRequest(program, loreEntries.getOne.channel, () => late);
  await page.locator(`[data-stop="${id}"]`).click();
  await page.waitForSelector('[role=dialog]');
  const search = (await page.$('aside [role=tabpanel]:not([hidden]) input[type=search]'))!;
  await search.click();
  // The word is typed in two halves, with the arrival of the entry in between. "Ma" and "ra" must
  // both end up in the search field.
  await page.keyboard.type('Ma');
  release();
  await page.waitForSelector(field('Lore entry name'));
  await page.keyboard.type('ra');
  expect(await search.evaluate((input) => (input as HTMLInputElement).value)).toBe('Mara');

  // The title in the outline lies outside the card, so pressing it has to close the card.
  await page.locator('.outline-panel .outline-title').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
});

test.each([
  ['an entry', 'Lore Book', loreEntries, 'Lore entry name'],
  ['a note', 'Note Book', notes, 'Note name'],
] as const)('%s takes what is typed while its card opens', async (_, tab, { getOne }, name) => {
  // The rows of the table carry the channels, but creating goes by the name of the member, which
  // is looked up by the tab.
  const members = { 'Lore Book': 'loreEntries.create', 'Note Book': 'notes.create' };
  const { id } = await call<{ id: string }>(members[tab], { novelId, name: 'Mara' });
  await openNovel(tab);
  let release = () => {};
  const late = new Promise<void>((resolve) => {
    release = resolve;
  });
  delayRequest(program, getOne.channel, () => late);
  await page.locator(`[data-stop="${id}"]`).click();
  // The name field does not exist yet. The keys have to be kept and then put behind the stored
  // name, which gives "Mara of the weir".
  await page.keyboard.type(' of the weir');
  release();
  await page.waitForSelector(field(name));
  await eventually(async () => expect(await typedIn(name)).toBe('Mara of the weir'));
});

test('Escape closes a card from its text too, and a menu does not stay over the next page', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  await page.keyboard.type('She rows.');
  // The first Tab may be meant to indent the line. Only the second one leaves the text.
  await page.keyboard.press('Tab');
  // The focus must still be in the text after the first Tab, or the second one would be counted
  // from the wrong place.
  await page.waitForSelector('[role=dialog] .ProseMirror:focus');
  await page.keyboard.press('Tab');
  await page.waitForSelector('[role=dialog] button:focus');
  await page.locator('[role=dialog] .ProseMirror').click();
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });

  await page.locator('[aria-label="Lore settings"]').click();
  await page.waitForSelector('[role=menu]');
  // The page changes while the menu is open and without a click that would close it.
  await program.go(`/novels/${novelId}/storyboard`);
  await page.waitForSelector('[role=menu]', { hidden: true });
});

test('Escape from a card leads back to the text, or to the list from which it was opened by keys', async () => {
  // A second entry in the list makes it visible if the focus goes back to the wrong one.
  await call<LoreEntry>('loreEntries.create', { novelId, name: 'Ann' });
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await openNovel();
  const text = `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;
  await page.locator(text).click();
  // The caret in the scene is set before the card is opened by mouse. Closing the card has to lead
  // back to exactly this place.
  await page.keyboard.press('End');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  await page.keyboard.press('Escape');
  // Nothing is clicked in between, so the sentence joins the end of the scene only if both the
  // focus and the caret came back.
  await page.keyboard.type(' She rows.');
  expect(await page.$eval(text, ({ textContent }) => textContent)).toMatch(/Old Tom rows\. She rows\.$/);

  await page.focus(`[data-stop="${id}"]`);
  await page.keyboard.press('Enter');
  await page.waitForSelector(field('Lore entry name'));
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // This time the list had the focus when the card was opened, so the list gets it back and not
  // the scene.
  expect(await focused()).toBe('View details for Mara');
});

test.each([
  ['entry', 'Lore Book', 'loreEntries', 'Lore entry options', 'Delete Entry'],
  ['note', 'Note Book', 'notes', 'Note actions', 'Delete note'],
] as const)('after a deletion the undo key and Enter bring the %s back', async (_, tab, area, menu, item) => {
  const { id } = await call<{ id: string }>(`${area}.create`, { novelId, name: 'Mara' });
  // Just the number of records is needed here, so one helper serves entries and notes alike.
  const count = async () => (await call<object[]>(`${area}.getList`, { filter: { novelId } })).length;
  await openNovel(tab);
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator(field(menu)).click();
  await choose(item);
  await page.locator('[role=dialog] button::-p-text(Delete)').click();
  // The store is asked before the undo, so the later count of one cannot be the record that was
  // not yet deleted.
  await eventually(async () => expect(await count()).toBe(0));
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // After a deletion the key does not undo at once but opens a menu, and Enter confirms the item
  // that has the focus there.
  await press('z');
  await page.waitForSelector('[role=menu]');
  await page.keyboard.press('Enter');
  await eventually(async () => expect(await count()).toBe(1));
});
