/*
 * Changes novels by keys, clicks and direct calls, takes the changes back through the undo keys,
 * the history menus and the toolbar, and checks the text, the caret and the scroll position. A
 * step can come from the editor, which knows what was typed since it started, or from the history
 * that the program keeps and the menus list. Many tests sit on the border between the two, for
 * example by leaving the page so that a new editor starts. The order of the calls that prepare a
 * test is the order of its steps, so moving one changes what the next undo meets. Effects arrive
 * later than the keys, hence the polling with `eventually`.
 */
import type { KeyInput } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { scenes, scenesToLabels } from '#shared/channels/index';
import { docToPlainText } from '#shared/documents/index';
import type { Note } from '#shared/records/notes';
import type { Act, Scene } from '#shared/records/structure';
import type { UndoHistoryEntry } from '#shared/records/undo';
import { enterTextAfter } from '../support/controls';
import { delayRequest } from '../support/delayed-requests';
import { untilCalm } from '../support/inspect-page';
import { deferred, eventually } from '../support/waiting';
import {
  call,
  delayFrames,
  delayTimers,
  labelsOf,
  longNight,
  open,
  openNovel,
  page,
  paragraphs,
  pressWithControl,
  program,
  putCaretAfter,
  setLabels,
  shown,
  startOnce,
  stored,
  textIn,
  topLine,
  writeNovel,
} from './novel';

startOnce();

/** Types words as one step. On a busy machine, a pause between the letters would make them two. */
const typeWithoutPause = (words: string) =>
  Promise.all(Array.from(words, (letter) => page.keyboard.press(letter as KeyInput)));

test('undo reverts typing in the editor, and the history menu restores earlier revisions', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'));
  const [scene] = sceneIds as [string];
  await putCaretAfter(page, scene, 'tide.');
  await typeWithoutPause(' Fog.');
  await pressWithControl(page, 'z');
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide.'));

  // Used to wait until leaving the text has produced a new revision. Without that wait the words
  // of two rounds could end up in one revision, and the menu would take back both at once.
  const countRevisions = async () => {
    const { total } = (await call('sceneRevisions.getList', { filter: { sceneId: scene } })) as {
      total: number;
    };
    return total;
  };
  for (const [index, words] of [' Storm.', ' Calm.'].entries()) {
    // The caret goes to the current end of the text: after 'tide.' in the first round and after
    // 'Storm.' in the second.
    await putCaretAfter(page, scene, index ? 'Storm.' : 'tide.');
    await page.keyboard.type(words);
    const before = await countRevisions();
    await page.focus('[aria-label="Chapter title"]');
    await eventually(async () => expect(await countRevisions()).toBeGreaterThan(before));
  }
  // After an undo in the editor, the text is in no revision yet.
  await putCaretAfter(page, scene, 'Calm.');
  await page.keyboard.type(' Dawn.');
  // ProseMirror by default starts a new undo step after a pause of 500 ms. Waiting 600 ms keeps '
  // Dawn.' out of the step of ' Oops.', so the key below takes back just the latter.
  await new Promise((resolve) => setTimeout(resolve, 600));
  await typeWithoutPause(' Oops.');
  await pressWithControl(page, 'z');
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide. Storm. Calm. Dawn.'));
  const chooseNewest = async (direction: 'undo' | 'redo') => {
    await page.click(`[aria-label="Open ${direction} history"]`);
    await page.waitForSelector('[role="menuitem"]');
    await page.click('[role="menuitem"]');
    // The next call finds the menu items of the other history by the same role.
    await page.waitForSelector('[role="menuitem"]', { hidden: true });
  };
  // The menu goes back to the last revision, which ends with 'Calm.', and so removes ' Dawn.',
  // which was typed after it. The redo then also returns ' Oops.', although the key had taken that
  // away before the menu was used.
  await chooseNewest('undo');
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide. Storm. Calm.'));
  expect(await stored(program, scene)).not.toContain('Dawn');
  await chooseNewest('redo');
  const all = 'Low tide. Storm. Calm. Dawn. Oops.';
  await eventually(async () => expect(await shown(page, scene)).toBe(all));
});

/** Undoes or redoes the newest change of this kind from the history, and types on at once. */
async function chooseAndType(direction: 'undo' | 'redo', change: string, words: string) {
  await page.click(`[aria-label="Open ${direction} history"]`);
  await page.locator(`[role=menuitem] ::-p-text(${change})`).click();
  await page.keyboard.type(words);
}

test('the writer goes on where a step has changed the text, chosen in the history or by key', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs(...longNight), paragraphs('High tide.'));
  const [first, last] = sceneIds as [string, string];
  // Stores the untouched text as a revision, so that the typing below has an earlier state to
  // which the history can return.
  await call('sceneRevisions.create', { sceneId: first, content: paragraphs(...longNight) });
  const line = () => page.$eval(`${textIn(first)} > :nth-child(3)`, ({ textContent }) => textContent);
  await putCaretAfter(page, first, 'Line 2 of a long');
  await page.keyboard.type(' dark');
  await page.locator(textIn(last)).click();
  await chooseAndType('undo', 'Edited scene text', ' and cold');
  await eventually(async () => expect(await line()).toBe('Line 2 of a long and cold night.'));
  // Leaving the manuscript closes its editors. After the return, the undo and redo keys have to
  // work with editors that did not see the typing.
  await program.go(`/novels/${novelId}/storyboard`);
  await page.waitForSelector(textIn(first), { hidden: true });
  for (const scene of sceneIds) await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await page.focus(textIn(first));
  await pressWithControl(page, 'z');
  await pressWithControl(page, 'y');
  await page.keyboard.type(' winter');
  await eventually(async () => expect(await line()).toBe('Line 2 of a long and cold winter night.'));
  expect(await shown(page, last)).toBe('High tide.');
});

test.each(['scene', 'novel'])(
  'an undo that is chosen in another %s shows the change, however far below the start of its scene',
  async (place) => {
    const { sceneIds } = await openNovel(paragraphs(...longNight), paragraphs('High tide.'));
    const [first, last] = sceneIds as [string, string];
    await call('sceneRevisions.create', { sceneId: first, content: paragraphs(...longNight) });
    await putCaretAfter(page, first, 'Line 30');
    await page.keyboard.down('Shift');
    for (const _ of longNight.slice(30, 35)) await page.keyboard.press('ArrowDown');
    await page.keyboard.up('Shift');
    await page.keyboard.press('Delete');
    await page.locator(textIn(last)).click();
    if (place === 'novel') await openNovel(paragraphs('Elsewhere.'));
    await chooseAndType('undo', 'Edited scene text', '');
    await page.waitForSelector(textIn(first));
    await eventually(async () => expect(await shown(page, first)).toContain('Line 33'));
    await untilCalm(page);
    // The position counts only once the page has stopped moving. Any line from 20 to 39 at the top
    // is accepted, which leaves room for where exactly the page puts the change but rules out the
    // start of the scene.
    expect((await topLine(page, first)).text).toMatch(/Line [23]\d/);
  },
);

test('after a deletion was undone and redone from the history, the page stands where the scene began', async () => {
  // All scenes are long, so the page would visibly stand somewhere else if it kept its old offset
  // or jumped to the start or the end of the chapter.
  const { sceneIds } = await openNovel(...Array(3).fill(paragraphs(...longNight)));
  const [, second, third] = sceneIds as [string, string, string];
  await call('scenes.delete', second);
  await page.waitForSelector(textIn(second), { hidden: true });
  await chooseAndType('undo', 'Deleted scene', '');
  await page.waitForSelector(`${textIn(second)}:focus`);
  await untilCalm(page);
  await chooseAndType('redo', 'Deleted scene', '');
  await page.waitForSelector(textIn(second), { hidden: true });
  await untilCalm(page);
  const { text, top } = await topLine(page, third);
  expect(text).toBe('Line 0 of a long night.');
  expect(top).toBeLessThan(200);
});

test('the next letters after a deleted scene of another novel was restored are in that scene', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'), paragraphs('High tide.'));
  await call('scenes.delete', sceneIds[1]);
  await openNovel(paragraphs('Elsewhere.'));
  // 'The ' is typed while the page of the other novel is still open. The letters have to wait for
  // the restored scene and then enter at its start, which gives 'The High tide.'
  await chooseAndType('undo', 'Deleted scene', 'The ');
  await page.waitForSelector(textIn(sceneIds[1]!));
  await eventually(async () => expect(await shown(page, sceneIds[1]!)).toBe('The High tide.'));
});

test.each(['manuscript of another novel', 'storyboard'])(
  'letters typed right after an undo that was chosen on the page of the %s are where it has changed the text',
  async (place) => {
    const { novelId, sceneIds } = await openNovel(paragraphs(...longNight), paragraphs('High tide.'));
    const [first, last] = sceneIds as [string, string];
    await call('sceneRevisions.create', { sceneId: first, content: paragraphs(...longNight) });
    await putCaretAfter(page, first, 'Line 2 of a long');
    await page.keyboard.type(' dark');
    await page.locator(textIn(last)).click();
    // The name of the place is part of the test title and, for the storyboard, also the last part
    // of the address. A further place therefore needs a name that is a route, or a branch of its
    // own.
    if (place === 'manuscript of another novel') await openNovel(paragraphs('Elsewhere.'));
    else await program.go(`/novels/${novelId}/${place}`);
    await page.waitForSelector(textIn(first), { hidden: true });
    // The page of the scene takes longer than the undo.
    await delayFrames(page, 100);
    await chooseAndType('undo', 'Edited scene text', ' and cold');
    await page.waitForSelector(textIn(first));
    const line = () => page.$eval(`${textIn(first)} > :nth-child(3)`, ({ textContent }) => textContent);
    await eventually(async () => expect(await line()).toBe('Line 2 of a long and cold night.'));
  },
);

test('letters typed right after an undo in a note of another novel are in that note', async () => {
  const { novelId } = await writeNovel(program, paragraphs('Low tide.'));
  const { data: note } = (await call('notes.create', { novelId, name: 'Plan' })) as { data: Note };
  // The note was created without text, so undoing this step leaves it empty. ' B' must then be its
  // whole content, which is why the expected document has a single paragraph with that text.
  await call('notes.update', note.id, { content: paragraphs('Fog.') });
  const { sceneIds } = await openNovel(paragraphs('Elsewhere.'));
  await putCaretAfter(page, sceneIds[0]!, 'Elsewhere.');
  await chooseAndType('undo', 'Edited note', ' B');
  await eventually(async () =>
    expect(await call('notes.getOne', note.id)).toMatchObject({
      data: { name: 'Plan', content: { content: [{ content: [{ text: ' B' }] }] } },
    }),
  );
  // The caret stood in this scene when the menu was opened, so letters sent to the wrong place
  // would show up here.
  expect(await stored(program, sceneIds[0]!)).toContain('"Elsewhere."');
});

test('undo and redo skip steps without a visible change', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const scene = sceneIds[0]!;
  // Each round sets the text, stores a revision, and then sets the summary to 'Rain' and back to
  // nothing. The two summary steps lie above the text step and cancel each other, so a single key
  // has to pass them. From 'Three.', one undo must show 'Two.' and not stop at a summary. The
  // first round sets the text that is already there, which is a step without a visible change as
  // well.
  for (const text of ['One.', 'Two.', 'Three.']) {
    await call('scenes.update', scene, { content: paragraphs(text) });
    await call('sceneRevisions.create', { sceneId: scene, content: paragraphs(text) });
    for (const summary of ['Rain', null]) await call('scenes.update', scene, { summary });
  }
  // The page opens after the changes, so its editor has no steps of its own and the keys depend on
  // the stored history.
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await page.focus(textIn(scene));
  const shows = (text: string) => eventually(async () => expect(await shown(page, scene)).toBe(text));
  await pressWithControl(page, 'z');
  await shows('Two.');
  await pressWithControl(page, 'z');
  await shows('One.');
  await pressWithControl(page, 'y');
  await shows('Two.');
  await pressWithControl(page, 'y');
  await shows('Three.');
});

test('a click into the text works right after closing the history menu with Escape', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  const scene = sceneIds[0]!;
  await putCaretAfter(page, scene, 'One.');
  await page.click('[aria-label="Open undo history"]');
  await page.waitForSelector('[role="menuitem"]');
  // Measured while the menu is still open, so that nothing has to be awaited between Escape and
  // the click. A wait there would give the closing menu time to disappear.
  const place = (await (await page.$(`${textIn(scene)} p`))!.boundingBox())!;
  await page.keyboard.press('Escape');
  // One pixel inside the left edge puts the caret before the first letter. If the closing menu
  // swallowed the click, the caret would stay at the end and the result would be 'One.xyz'.
  await page.mouse.click(place.x + 1, place.y + place.height / 2);
  await page.keyboard.type('xyz');
  expect(await shown(page, scene)).toBe('xyzOne.');
});

test('letters typed while the history menu is open go into the text', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const [scene] = sceneIds as [string];
  await call('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'tide.');
  await page.locator('[aria-label="Open undo history"]').click();
  await page.waitForSelector('[role=menuitem]');
  // These keys would mean something to an open menu: a space activates the focused item, and
  // letters can jump to an entry such as 'Created lore entry'. They must be plain text here. Were
  // the entry chosen by mistake, the list of lore entries below would be empty.
  await page.keyboard.type(' Created. C c ');
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide. Created. C c'));
  const { data: entries } = (await call('loreEntries.getList', { filter: { novelId } })) as {
    data: object[];
  };
  expect(entries).toHaveLength(1);
});

test('a second click on the closing history menu undoes nothing more', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const outline = async () => ((await call('acts.getOutline', novelId)) as { data: Act[] }).data;
  const [act] = await outline();
  for (const title of ['Salt', 'Iron']) await call('chapters.create', { actId: act!.id, title });
  // The first chapter came with the novel and is left out, so the list starts as 'Salt', 'Iron'.
  const chapters = async () => (await outline())[0]!.chapters!.map(({ title }) => title).slice(1);
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  // Chooses the step of 'Iron' and returns a function that clicks the same point again. The point
  // is kept as numbers because the menu item may be gone by then, and a click through a selector
  // would wait for it or hit another item.
  const choose = async (direction: string) => {
    await page.locator(`[aria-label="Open ${direction} history"]`).click();
    const entry = await page.waitForSelector('[role=menuitem] ::-p-text(Iron)');
    const { x, y } = (await entry!.boundingBox())!;
    await page.mouse.click(x + 5, y + 5);
    return () => page.mouse.click(x + 5, y + 5);
  };
  // Slows the timers of the page so that the second click can still meet the menu while it closes.
  await delayTimers(page, 1000);
  const clickAgain = await choose('undo');
  // Redo becomes available when the first undo has taken effect. Clicking earlier would not test
  // whether a second undo starts from the menu that is closing.
  await page.waitForSelector('[aria-label="Redo"]:enabled');
  await clickAgain();
  await page.waitForSelector('[role=menu]', { hidden: true });
  await choose('redo');
  // 'Salt' is the step below 'Iron', so a second undo would have removed it. One redo then could
  // not bring both chapters back.
  await eventually(async () => expect(await chapters()).toEqual(['Salt', 'Iron']));
});

test('after one undo too many, redo restores the text and the caret', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  // Gives the history an older step. The second undo key below has no typing left to revert and
  // meets this one, so the menu opens instead of the act being removed unseen.
  await call('acts.create', { novelId, title: 'Another' });
  const scene = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'tide.');
  await page.keyboard.type(' Fog.');
  await eventually(async () => expect(await stored(program, scene)).toContain('Fog'));
  await pressWithControl(page, 'z');
  await eventually(async () => expect(await stored(program, scene)).not.toContain('Fog'));
  await pressWithControl(page, 'z');
  await page.waitForSelector('[role=menu]');
  await pressWithControl(page, 'y');
  // ' Rain.' shows where the redo has left the caret: behind the restored ' Fog.', although the
  // menu had been open in between.
  await page.keyboard.type(' Rain.');
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide. Fog. Rain.'));
});

test('redo restores the text also after the outline was hidden', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'));
  const scene = sceneIds[0]!;
  await putCaretAfter(page, scene, 'tide.');
  await page.keyboard.type(' Fog. Rain.');
  await pressWithControl(page, 'z');
  // Depending on the pauses between the letters, one undo takes ' Rain.' alone or more. Either way
  // the one redo below has to return exactly that much.
  await eventually(async () => expect(await shown(page, scene)).not.toContain('Rain'));
  // The click takes the focus out of the text and changes the layout. The redo key must still find
  // the step of the editor.
  await page.locator('[aria-label="Hide outline"]').click();
  await page.waitForSelector('[aria-label="Hide outline"]', { hidden: true });
  await pressWithControl(page, 'y');
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide. Fog. Rain.'));
});

test('the text shows an undo that reverts more steps than the history menu lists', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('As it was.'));
  const [sceneId] = sceneIds as [string];
  // Steps with the same group id are undone together. The group consists of the revision of the
  // scene and the renaming of 45 notes.
  const sweep = { __undoGroupId: 'sweep' };
  await call('sceneRevisions.create', { sceneId, content: paragraphs('As it was.') });
  await call('scenes.update', sceneId, { content: paragraphs('Swept.') });
  await call('sceneRevisions.create', { sceneId, content: paragraphs('Swept.'), ...sweep });
  // The revision is the oldest step of the group, and each round adds newer ones above it. The
  // entry 'Swept' in the menu thus stands for a group that reaches back further than the listed
  // steps, and the open text still has to follow.
  for (let count = 0; count < 45; count += 1) {
    const { data: note } = (await call('notes.create', { novelId })) as { data: { id: string } };
    await call('notes.update', note.id, { name: 'Swept', ...sweep });
  }
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneId);
  await page.focus(textIn(sceneId));
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await page.click('[aria-label="Open undo history"]');
  await page.locator('[role="menuitem"] ::-p-text(Swept)').click();
  await eventually(async () => expect(await shown(page, sceneId)).toBe('As it was.'));
});

test('the redo key says that it cannot overwrite what another window has changed since the undo', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'), paragraphs('High tide.'));
  const [scene, other] = sceneIds as [string, string];
  await call('labels.create', { label: 'Fog', color: 'blue' });
  await page.focus(textIn(scene));
  await setLabels(page, scene, 'Fog');
  await pressWithControl(page, 'z');
  await eventually(async () => expect(await labelsOf(page, scene)).toEqual([]));
  // Changes another scene after the undo and through `call` instead of the page. The redo key must
  // then refuse with a message, and the label stays away, so no change from elsewhere is
  // overwritten.
  await call('scenes.update', other, { summary: 'The water rises.' });
  await pressWithControl(page, 'y');
  await page.waitForSelector('.MuiSnackbar-root ::-p-text(Unable to redo that change.)');
  expect(await labelsOf(page, scene)).toEqual([]);
});

test('undo and redo of a change of structure mode do not scroll the text', async () => {
  const texts = [paragraphs(...longNight), paragraphs(...longNight), paragraphs(...longNight)];
  const { novelId, sceneIds } = await writeNovel(program, ...texts);
  const last = sceneIds[2]!;
  // Hides the headings. The undo later brings back two of them, one for the act and one for the
  // chapter, above the text that the writer is looking at.
  await call('novels.update', novelId, { structureMode: 'scenes_only' });
  for (const sceneId of sceneIds) await open(page, `#/novels/${novelId}/manuscript/all`, sceneId);
  await putCaretAfter(page, last, 'Line 25');
  await page.keyboard.press('Shift');
  // The scenes above still change their height while their editors start.
  await eventually(async () => {
    await page.$eval(textIn(last), (text) => text.children[20]!.scrollIntoView({ block: 'start' }));
    expect(await topLine(page, last)).toEqual({ text: longNight[20], top: 0 });
  });
  const heightOfLine = () =>
    page.$eval(textIn(last), (text) => text.children[20]!.getBoundingClientRect().top);
  const before = await heightOfLine();
  for (const [step, headings] of [
    ['undo', 2],
    ['redo', 0],
  ] as const) {
    await page.click(`[aria-label="Open ${step} history"]`);
    await page.locator('[role=menuitem] ::-p-text(Changed structure mode)').click();
    await page.waitForFunction(
      (count) => document.querySelectorAll('.heading').length === count,
      {},
      headings,
    );
    // The browser scrolls to whole pixels, and a line that is less than a pixel away is in its place.
    await eventually(async () => expect(Math.abs((await heightOfLine()) - before)).toBeLessThan(2));
    await page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
    await page.keyboard.type('!');
  }
  // The last letter appears after the redo.
  await eventually(async () => expect(await shown(page, last)).toContain('Line 25!!'));
});

test('scrolling the history menu loads older steps', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  // The oldest of the steps made here, with 60 labels above it. Its entry comes into the list only
  // when the menu has loaded further back.
  await call('novels.update', novelId, { structureMode: 'scenes_only' });
  for (let number = 1; number <= 60; number += 1)
    await call('labels.create', { label: `Tide ${number}`, color: 'blue' });
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.click('[aria-label="Open undo history"]');
  // The wheel acts on what is under the pointer, so the pointer has to be over the menu before the
  // scrolling starts.
  await (await page.waitForSelector('[role=menuitem]'))!.hover();
  const isThere = () => page.$('[role=menuitem] ::-p-text(to "Scenes only")');
  // Scrolls again in each attempt, because a loaded portion makes the list longer and its end
  // moves away once more.
  await eventually(async () => {
    await page.mouse.wheel({ deltaY: 1000 });
    expect(await isThere()).not.toBeNull();
  });
  await (await isThere())!.click();
  await page.waitForSelector('.act-heading');
});

test('text that was typed and undone leaves no step in the history', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low tide.'), paragraphs('Fog.'));
  const [first, last] = sceneIds as [string, string];
  await putCaretAfter(page, first, 'tide.');
  // Single letters, since a slow machine would make several steps of a word.
  for (const letter of ['.', '!']) {
    await page.keyboard.type(letter);
    await pressWithControl(page, 'z');
  }
  // Leaving the scene would normally turn its changes into a revision. Since both letters were
  // undone, the text is as before and the history must not list one.
  await page.click(textIn(last));
  await eventually(async () => expect(await stored(program, first)).toContain('"Low tide."'));
  const { data } = (await call('undoHistory.list', { novelId })) as { data: UndoHistoryEntry[] };
  expect(data.map(({ actionType }) => actionType)).not.toContain('scene.content.revision');
});

test('the first words of a summary or a note leave no step in the history when they are undone', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low tide.'));
  const history = async () => {
    const { data } = (await call('undoHistory.list', { novelId })) as { data: UndoHistoryEntry[] };
    return data.map(({ actionType }) => actionType);
  };
  const before = await history();
  // Waits until the step is in the history before undoing it. Otherwise its absence afterwards
  // could just mean that the letter had not been saved yet.
  const typeAndUndo = async (action: string) => {
    await page.keyboard.type('F');
    await eventually(async () => expect(await history()).toContain(action));
    await pressWithControl(page, 'z');
    await eventually(async () => expect(await history()).not.toContain(action));
  };
  await page.click(`#scene-${sceneIds[0]} .scene-summary`);
  await typeAndUndo('scene.summary');
  await page.locator('[role=tab]::-p-text(Note Book)').click();
  await page.locator('[aria-label="Create new note"]').click();
  await page.waitForSelector('[aria-label="Note name"]:focus');
  // Enter leads from the name of the new note into its text, where the next letter has to go.
  await page.keyboard.press('Enter');
  await typeAndUndo('note.content');
  // The newest step comes first. Creating the note remains, because it was not undone, and the
  // steps from before follow unchanged.
  expect(await history()).toEqual(['note.create', ...before]);
});

test('one undo key goes past a summary that was typed and deleted again', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low tide.'));
  const summary = async () => ((await call('scenes.getOne', sceneIds[0])) as { data: Scene }).data.summary;
  const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  // The step that the single undo key has to reach. The typed and deleted summary lies above it
  // and adds up to no change.
  await call('acts.update', acts[0]!.id, { title: 'Fog' });
  await page.click(`#scene-${sceneIds[0]} .scene-summary`);
  await page.keyboard.type('x');
  await eventually(async () => expect(await summary()).toBe('x'));
  await page.keyboard.press('Backspace');
  // Accepts an empty string as well as no value, since both mean that the summary is gone.
  await eventually(async () => expect(await summary()).toBeFalsy());
  await program.go(`/novels/${novelId}/storyboard`);
  const title = '.act-card .card-title';
  await (await page.waitForSelector(title))!.click();
  await pressWithControl(page, 'z');
  await eventually(async () =>
    expect(await page.$eval(title, (field) => (field as HTMLInputElement).value)).toBe('Untitled Act'),
  );
});

test('the undo key and Enter bring back a deleted label, not what was changed before', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low tide.'));
  const { data: label } = (await call('labels.create', { label: 'Ebb' })) as { data: { id: string } };
  await call('scenes.update', sceneIds[0], { summary: 'They wait.' });
  // The deletion is the newest step but nothing on the storyboard shows it. The key therefore
  // opens the menu with that entry focused and does not quietly revert the summary below it. Enter
  // then confirms the entry, and the label must return with the same id and values.
  await call('labels.delete', label.id);
  await program.go(`/novels/${novelId}/storyboard`);
  await page.waitForSelector('.scene-card');
  await pressWithControl(page, 'z');
  await page.waitForSelector('[role=menuitem]:focus');
  await page.keyboard.press('Enter');
  await eventually(async () => expect(await call('labels.getOne', label.id)).toMatchObject({ data: label }));
});

test('the writer stays on the storyboard when the history menu undoes a new scene', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'), paragraphs('Fog.'));
  await program.go(`/novels/${novelId}/storyboard`);
  const card = `.scene-card[data-scene-id="${sceneIds[1]}"]`;
  await page.waitForSelector(card);
  await page.click('[aria-label="Open undo history"]');
  await page.locator('[role=menuitem] ::-p-text(Created scene)').click();
  await page.waitForSelector(card, { hidden: true });
  // The card of the undone scene would also be gone if the page had changed. A remaining card,
  // that of the first scene, proves that the storyboard is still open.
  await page.waitForSelector('.scene-card');
});

test('after a step from the history the writer goes on in their text, or in the scene that the step shows', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const scene = sceneIds[0]!;
  // Summary, subtitle and lore entry are set in this order, so the lore entry is the newest step
  // and the subtitle comes next.
  await call('scenes.update', scene, { summary: 'They wait.' });
  await call('scenes.update', scene, { subtitle: 'Ferry' });
  await call('loreEntries.create', { novelId, name: 'Zoe' });
  await program.go(`/novels/${novelId}/storyboard`);
  await enterTextAfter(page, 'They wait');
  // The card of the entry opens, and closes when the entry has gone.
  await chooseAndType('undo', 'Created lore entry', ' for her');
  await eventually(async () =>
    expect(await call('scenes.getOne', scene)).toMatchObject({ data: { summary: 'They wait for her.' } }),
  );
  // This step belongs to a scene, so the manuscript opens and 'A ' goes to the start of its text.
  // The same helper thus checks both places where the writer can end up.
  await chooseAndType('undo', 'Added scene subtitle', 'A ');
  await page.waitForSelector(textIn(scene));
  await eventually(async () => expect(await shown(page, scene)).toBe('A Low tide.'));
});

test('an undo in the text reverts the last label on the screen, although another scene was labelled since', async () => {
  // The first scene is long enough to push the second one off the screen, where a change to it is
  // not visible.
  const { sceneIds } = await openNovel(paragraphs(...longNight), paragraphs('Far away.'));
  const [near, far] = sceneIds as [string, string];
  const { data: label } = (await call('labels.create', { label: 'Fog', color: 'blue' })) as {
    data: { id: string };
  };
  await putCaretAfter(page, near, 'Line 0');
  await page.keyboard.type('!');
  await setLabels(page, near, 'Fog');
  const { router } = program.program;
  // In another window.
  await router.handleRequest(scenesToLabels.create.channel, { sceneId: far, labelId: label.id }, {} as never);
  const state = async () => [(await shown(page, near)).slice(0, 7), ...(await labelsOf(page, near))];
  for (const left of [['Line 0!'], ['Line 0 ']]) {
    await pressWithControl(page, 'z');
    await eventually(async () => expect(await state()).toEqual(left));
  }
});

test('an undo pressed right after deleting a scene concerns that deletion, not an earlier change', async () => {
  await openNovel(paragraphs('Low tide.'), paragraphs('High tide.'));
  await page.locator('.scene:last-of-type .scene-menus button').click();
  await page.locator('[role=menuitem] ::-p-text(Delete)').click();
  await page.waitForSelector('[role=dialog] button ::-p-text(Delete)');
  // Both events are sent from one function in the page, because separate Puppeteer calls would let
  // timers run between the click and the key.
  await page.evaluate(() => {
    const buttons = [...document.querySelectorAll<HTMLElement>('[role=dialog] button')];
    buttons.find(({ textContent }) => textContent.startsWith('Delete'))!.click();
    // In the same task, as on a busy machine, where a key comes before all timers.
    const undo = { key: 'z', code: 'KeyZ', ctrlKey: true, bubbles: true, cancelable: true };
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', undo));
  });
  // The focused entry must be the deletion. An undo that looked at the history too early would
  // offer a step from before it.
  await page.locator('[role=menuitem]:focus ::-p-text(Deleted scene)').click();
  await eventually(async () => expect(await page.$$('.scene')).toHaveLength(2));
});

test('letters typed right after a deleted scene was restored go on where the writer was in it', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low tide.'), paragraphs('High tide.'));
  const [low, high] = sceneIds as [string, string];
  // The place that the restored scene has to remember, in the middle of its text.
  await putCaretAfter(page, high, 'High');
  // The page saves the place of the caret sooner than a writer can delete the scene.
  await page.waitForFunction(
    (novel, scene) =>
      JSON.parse(localStorage.getItem(`manuscript.place:${novel}`)!)?.caret?.sceneId === scene,
    {},
    novelId,
    high,
  );
  await page.locator(`#scene-${high} [aria-label$=Actions]`).click();
  await page.locator('[role=menuitem] ::-p-text(Delete)').click();
  await page.locator('[role=dialog] button ::-p-text(Delete)').click();
  await page.waitForSelector(textIn(high), { hidden: true });
  const [typed, goOn] = deferred();
  // Holds back the text of the restored scene, so its frame is on the page while its editor has
  // nothing to type into yet. 'er' is typed in this gap and must enter after 'High' when the text
  // arrives, giving 'Higher tide.' The other scene must not receive the letters.
  delayRequest(program, scenes.getTexts.channel, () => typed);
  await page.locator('[aria-label="Open undo history"]').click();
  await page.locator('[role=menuitem] ::-p-text(Deleted scene)').click();
  await page.waitForSelector(`#scene-${high}`);
  await page.keyboard.type('er');
  goOn();
  await eventually(async () => expect(await shown(page, high)).toBe('Higher tide.'));
  expect(await shown(page, low)).toBe('Low tide.');
});

test('undo takes back the last change first, in whichever scene on the screen it was made', async () => {
  const beat = { type: 'beat', content: paragraphs('She drowns.').content };
  const prose = paragraphs('She swam.');
  // A beat followed by the prose that belongs to it. The button 'Clear Beat' removes this prose,
  // which gives a change of the text by a click, without a caret in that scene.
  const night = { ...prose, content: [beat, ...prose.content!] };
  // Both scenes are in sight, so that the history does not open.
  await page.setViewport({ width: 1300, height: 1600 });
  const { novelId, sceneIds } = await openNovel(night, paragraphs('High tide.'));
  const [first, last] = sceneIds as [string, string];
  // The text of the first scene includes its beat and the label of the button. Taking the part
  // after the last 'Clear Beat' leaves the prose to compare.
  const texts = async () => [(await shown(page, first)).split('Clear Beat').at(-1), await shown(page, last)];
  const before = await texts();
  // The first round undoes with the editors that made the changes. The second leaves the page and
  // returns, so that the order has to come from the stored history.
  for (const isLeft of [false, true]) {
    await putCaretAfter(page, last, 'tide.');
    await page.keyboard.type('!');
    const typed = await texts();
    await page.locator(`#scene-${first} button ::-p-text(Clear Beat)`).click();
    await eventually(async () => expect((await texts())[0]).not.toContain('She swam.'));
    if (isLeft) {
      await program.go(`/novels/${novelId}/storyboard`);
      await page.waitForSelector(textIn(first), { hidden: true });
      for (const scene of sceneIds) await open(page, `#/novels/${novelId}/manuscript/all`, scene);
      await page.focus(textIn(last));
    }
    // The prose was cleared last and returns first, although it is in the other scene than the one
    // typed in. The second undo then removes the exclamation mark.
    for (const left of [typed, before]) {
      await pressWithControl(page, 'z');
      await eventually(async () => expect(await texts()).toEqual(left));
    }
  }

  await putCaretAfter(page, first, 'swam.');
  await page.keyboard.down('Shift');
  await page.keyboard.press('Home');
  await page.keyboard.up('Shift');
  await pressWithControl(page, 'x');
  // The state between the two halves of the move: the words have left the first scene and are not
  // yet in the second. The first undo must stop here, and the second one returns the words to
  // their old place.
  const cut = await texts();
  await putCaretAfter(page, last, 'tide.');
  await pressWithControl(page, 'v');
  await eventually(async () => expect((await texts())[1]).toContain('She swam.'));
  for (const left of [cut, before]) {
    await pressWithControl(page, 'z');
    await eventually(async () => expect(await texts()).toEqual(left));
  }
});

test('the buttons beside selected words undo and redo the steps of their text, whatever was done elsewhere', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low tide.'));
  const scene = sceneIds[0]!;
  await call('notes.create', { novelId, name: 'Elsewhere' });
  // The toolbar stands beside selected words, so each press first selects 'Low' again: the caret
  // goes behind it and the selection is extended back by a word. Waiting for `:enabled` makes sure
  // that the step in question is available before the click.
  const press = async (name: string) => {
    await putCaretAfter(page, scene, 'Low');
    await page.evaluate(() => getSelection()!.modify('extend', 'backward', 'word'));
    await page.locator(`[role=toolbar] [aria-label=${name}]:enabled`).click();
  };
  await putCaretAfter(page, scene, 'tide.');
  await page.keyboard.type('!');
  await pressWithControl(page, 'z');
  // The history opens for what was done elsewhere, and Enter undoes it.
  await pressWithControl(page, 'z');
  await (await page.waitForSelector('[role=menuitem]:focus'))!.press('Enter');
  await page.waitForSelector('[role=menu]', { hidden: true });
  // The newest undone step is the one of the note. The toolbar nevertheless has to redo the
  // exclamation mark, which belongs to the selected text, and do so without opening the history
  // menu.
  for (const [name, text] of [
    ['Redo', 'Low tide.!'],
    ['Undo', 'Low tide.'],
    ['Redo', 'Low tide.!'],
  ] as const) {
    await press(name);
    await eventually(async () => expect(await shown(page, scene)).toBe(text));
    expect(await page.$('[role=menu]')).toBeNull();
  }
});

test('the history has a title that was typed after a click above the change by that click', async () => {
  const beat = { type: 'beat', content: paragraphs('She drowns.').content };
  const prose = paragraphs('She swam.');
  const night = { ...prose, content: [beat, ...prose.content!] };
  const { novelId, sceneIds } = await openNovel(night, paragraphs('High tide.'));
  await call('sceneRevisions.create', { sceneId: sceneIds[0], content: night });
  await putCaretAfter(page, sceneIds[1]!, 'tide.');
  // The caret is in the second scene, so this click changes the text of a scene that did not have
  // the focus. Its revision may be recorded later than the title typed next.
  await page.locator(`#scene-${sceneIds[0]} button ::-p-text(Clear Beat)`).click();
  await page.click('[aria-label="Chapter title"]');
  await page.keyboard.type('Night');
  const newest = async () => {
    const { data } = (await call('undoHistory.list', { novelId, limit: 2 })) as { data: UndoHistoryEntry[] };
    return data.map(({ actionType }) => actionType);
  };
  await eventually(async () => expect(await newest()).toContain('chapter.rename'));
  await page.click(textIn(sceneIds[1]!));
  // The newest step comes first, so the rename has to stand above the revision. The order follows
  // the time of the changes and not the time at which each was saved.
  await eventually(async () => expect(await newest()).toEqual(['chapter.rename', 'scene.content.revision']));
});

test('a paragraph that was dragged into another scene goes back and forth in one step', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.', 'Two.'), paragraphs('Elsewhere.'));
  const [first, last] = sceneIds as [string, string];
  const texts = async () => [await shown(page, first), await shown(page, last)];
  // Collects the states in order: 0 before the drag, 1 after it, and 2 with the exclamation mark.
  // The keys at the end refer to these indexes.
  const states = [await texts()];
  const block = `${textIn(first)} > p`;
  await page.hover(block);
  const handle = await page.waitForSelector(`#scene-${first} [aria-label="Drag block or open options"]`);
  await eventually(async () => {
    // The handle follows the pointer a moment later.
    await page.mouse.move(500, 2);
    await page.hover(block);
    const [top, blockTop] = [
      (await handle!.boundingBox())!.y,
      (await (await page.$(block))!.boundingBox())!.y,
    ];
    expect(Math.abs(top - blockTop)).toBeLessThan(10);
  });
  await handle!.hover();
  await page.mouse.down();
  const target = (await (await page.$(`${textIn(last)} > p`))!.boundingBox())!;
  // Two pixels above the lower edge of the target, so the paragraph is dropped behind 'Elsewhere.'
  // and not before it. The steps in between give the page the pointer moves that a drag consists
  // of.
  await page.mouse.move(target.x + 60, target.y + target.height - 2, { steps: 5 });
  await page.mouse.up();
  await eventually(async () => expect(await texts()).toEqual(['Two.', 'Elsewhere.One.']));
  states.push(await texts());
  await putCaretAfter(page, first, 'Two.');
  await page.keyboard.type('!');
  states.push(await texts());
  // Walks back from state 2 through 1 to 0 and forward again. Going from 1 to 0 with one key
  // proves that removal from one scene and insertion into the other are a single step.
  for (const [key, state] of [
    ['z', 1],
    ['z', 0],
    ['y', 1],
    ['y', 2],
  ] as const) {
    await pressWithControl(page, key);
    await eventually(async () => expect(await texts()).toEqual(states[state]));
  }
});

test.each(['a scene that is no longer on the screen', 'a note', 'a note that was closed since'])(
  'words that were dragged out of %s return there with one undo',
  async (source) => {
    await page.setViewport({ width: 1900, height: 800 });
    // The tests share the page, so the wider window must not remain for the next one, also when
    // this test fails.
    onTestFinished(() => page.setViewport({ width: 1300, height: 800 }));
    const { novelId, sceneIds } = await openNovel(paragraphs('Low tide.'), paragraphs(...longNight));
    const [first, last] = sceneIds as [string, string];
    let from = textIn(first);
    let sourceText = () => page.$eval(from, (text) => text.textContent.trim());
    if (source.startsWith('a note')) {
      const note = { novelId, name: 'Plan', content: paragraphs('Low tide.') };
      const { data } = (await call('notes.create', note)) as { data: Note };
      // Reads the note from the program, because in one of the cases its dialog is closed before
      // the undo and there is no text on the page to read. For a scene the page itself is read.
      sourceText = async () =>
        docToPlainText(((await call('notes.getOne', data.id)) as { data: Note }).data.content);
      await page.locator('aside [role=tab][aria-label="Note Book"]').click();
      await page.locator('aside ::-p-text(Plan)').click();
      from = '[role=dialog] .ProseMirror';
    }
    const words = await (await page.waitForSelector(`${from} > p`))!.boundingBox();
    const target = await (await page.$(`${textIn(last)} > p`))!.boundingBox();
    const texts = async () => [await sourceText(), await shown(page, last)];
    const before = await texts();
    // A double click selects the word under the pointer, here 'Low'. The next line confirms that
    // before the drag, since pressing the button outside a selection would begin a new one.
    await page.mouse.click(words!.x + 8, words!.y + 12, { count: 2 });
    await page.waitForFunction(() => getSelection()!.toString() === 'Low');
    await page.mouse.down();
    // The browser begins to drag only when the pointer moves within the selected words.
    await page.mouse.move(words!.x + 14, words!.y + 14, { steps: 3 });
    await page.mouse.move(target!.x + target!.width - 10, target!.y + 12, { steps: 5 });
    await page.mouse.up();
    await eventually(async () => expect(await texts()).toEqual(['tide.', expect.stringContaining('Low')]));
    // Clicks into the text beside the dialog, which closes it. The undo then has to restore a note
    // that no editor holds any more.
    if (source === 'a note that was closed since') {
      await page.mouse.click(target!.x + target!.width - 10, target!.y + 12);
      await page.waitForSelector('[role=dialog]', { hidden: true });
    }
    // Moves the first scene completely above the window. For the scene case the source of the
    // words is now out of sight, and one key must still restore both ends of the drag.
    await page.mouse.wheel({ deltaY: 1000 });
    await page.waitForFunction(
      (scene) => document.querySelector(scene)!.getBoundingClientRect().bottom < 0,
      {},
      textIn(first),
    );
    await pressWithControl(page, 'z');
    await eventually(async () => expect(await texts()).toEqual(before));
  },
);

test('words and a label set right after them are undone in their order, also after a visit to another page', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('One.'));
  const [scene] = sceneIds as [string];
  await call('sceneRevisions.create', { sceneId: scene, content: paragraphs('One.') });
  await call('labels.create', { label: 'Fog', color: 'blue' });
  await putCaretAfter(page, scene, 'One.');
  await page.keyboard.type(' Two.');
  await setLabels(page, scene, 'Fog');
  // The typing was done in an editor that closes here. After the return, both steps come from the
  // stored history and must keep their order: the label, set last, goes first, and then ' Two.'
  await program.go(`/novels/${novelId}/storyboard`);
  await page.waitForSelector(textIn(scene), { hidden: true });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await page.focus(textIn(scene));
  const state = async () => [await shown(page, scene), ...(await labelsOf(page, scene))];
  for (const left of [['One. Two.'], ['One.']]) {
    await pressWithControl(page, 'z');
    await eventually(async () => expect(await state()).toEqual(left));
  }
});

test('words typed in turn in a text and in its summary are undone and redone in their order', async () => {
  const [scene] = (await openNovel(paragraphs('Low tide.'))).sceneIds as [string];
  const summary = () => page.$eval(`#scene-${scene} .scene-summary`, (field) => field.textContent.trim());
  const enterSummary = async () => {
    await page.click(`#scene-${scene} .scene-summary`);
    await page.waitForSelector(`#scene-${scene} .scene-summary .ProseMirror:focus`);
  };
  const states: string[] = [];
  const state = async () => `${await shown(page, scene)} / ${await summary()}`;
  // Single letters, since a slow machine would make several steps of a word.
  for (const word of ['1', '2']) {
    await enterSummary();
    await page.keyboard.type(word);
    states.push(await state());
    await putCaretAfter(page, scene, 'tide.');
    await page.keyboard.type(word);
    states.push(await state());
  }
  // Four letters give four states. The undo visits the third, second and first of them and stops
  // there, so the first letter in the summary stays. The redo then walks from the second state to
  // the fourth. The keys are pressed wherever the last step left the focus, so they must cross
  // between text and summary.
  for (const expected of states.slice(0, -1).toReversed()) {
    await pressWithControl(page, 'z');
    await eventually(async () => expect(await state()).toBe(expected));
  }
  for (const expected of states.slice(1)) {
    await pressWithControl(page, 'y');
    await eventually(async () => expect(await state()).toBe(expected));
  }
});

test('a subtitle that was just undone comes back with the redo key', async () => {
  const [scene] = (await openNovel(paragraphs('One.'))).sceneIds as [string];
  const subtitles = () => page.$$(`#scene-${scene} .scene-subtitle`);
  await page.locator(`#scene-${scene} .scene-menus button`).click();
  await page.locator('[role="menuitem"] ::-p-text(Add Subtitle)').click();
  await page.waitForSelector(`#scene-${scene} .scene-subtitle:focus`);
  // The undo removes the very field that has the focus. The redo key follows without a click, so
  // it has to work even though that field is gone.
  for (const [key, count] of [
    ['z', 0],
    ['y', 1],
  ] as const) {
    await pressWithControl(page, key);
    await eventually(async () => expect(await subtitles()).toHaveLength(count));
  }
});
