/*
 * These tests follow a rewrite from the request to its end, in scenes, notes and lore entries.
 * Most open a small text, have a scene or a selection rewritten, act while the new text is pending
 * or still growing, and then compare the text on the page with the stored one, waiting because
 * storing comes later than typing. Undo, redo, Discard, leaving the page and changes by others are
 * combined with this. Paragraphs in the compared texts are separated by a bar. The setting of the
 * models is shared, so tests that slow them down or let them fail have to put it back.
 */
import { expect, onTestFinished, test } from 'vitest';
import { novelPreferences, prompts } from '#shared/channels/index';
import { docToPlainText, toEditorDocument } from '#shared/documents/index';
import type { LoreEntry } from '#shared/records/lore';
import type { Note } from '#shared/records/notes';
import type { Prompt } from '#shared/records/prompts';
import type { SceneRevision } from '#shared/records/revisions';
import type { Scene } from '#shared/records/structure';
import type { UndoHistoryEntry } from '#shared/records/undo';
import { longNight, openNovel, paragraphs, pressWithControl } from '../manuscript/novel';
import { delayAnswer } from '../support/delayed-requests';
import { deferred } from '../support/waiting';
import {
  answer,
  beat,
  call,
  click,
  discard,
  generate,
  letSummariesFollow,
  models,
  open,
  openLongScene,
  openNovelId,
  page,
  paragraph,
  patience,
  pressUntil,
  program,
  putCaretAfter,
  quickly,
  redo,
  rewriteButton,
  rewriteScene,
  rewriteSelection,
  shown,
  slowly,
  startOnce,
  stored,
  textIn,
  undo,
} from './scene';

startOnce();

/**
 * Selects the nine characters " and cold" with the keyboard and leaves the final full stop
 * outside. That is why later results end in "slept..": one full stop comes from the model, the
 * other from the old sentence.
 */
async function selectCold(scene: string) {
  await putCaretAfter(scene, 'late');
  await page.keyboard.down('Shift');
  for (const _ of ' and cold') await page.keyboard.press('ArrowRight');
  await page.keyboard.up('Shift');
}

test('the page shows the new text of a scene that is longer than the window, and Discard leads back', async () => {
  const { sceneIds } = await openNovel(...Array(2).fill(paragraphs(...longNight)));
  const text = textIn(sceneIds[0]!);
  const topOfLine = (number: number) =>
    page.$eval(`${text} > :nth-child(${number})`, (line) => line.getBoundingClientRect().top);
  await page.$eval(`${text} > :nth-child(30)`, (line) => line.scrollIntoView({ block: 'center' }));
  // The place of the line in the window, to which Discard has to lead back after the much shorter
  // text has changed the height of the page.
  const before = await topOfLine(30);
  await rewriteScene();
  await page.waitForSelector(`${text} ::-p-text(The river rose.)`);
  // The bounds mean that the first line is below the bars at the top and still inside the window.
  expect(await topOfLine(1)).toBeGreaterThan(100);
  expect(await topOfLine(1)).toBeLessThan(800);
  await rewriteButton('Discard').click();
  await page.waitForSelector(`${text} > :nth-child(30)`);
  expect(await topOfLine(30)).toBeCloseTo(before, 0);

  // Another text that is discarded elsewhere does not lead there again.
  await putCaretAfter(sceneIds[0]!, 'Line 2 of');
  await page.$eval(`${text} > :nth-child(3)`, (line) => line.scrollIntoView({ block: 'center' }));
  // Moves on by a word, and the next press with Shift held selects the word after that. This gives
  // a small rewrite at a place other than the first one.
  await pressWithControl(page, 'ArrowRight');
  await page.keyboard.down('Shift');
  await pressWithControl(page, 'ArrowRight');
  await page.keyboard.up('Shift');
  await rewriteSelection();
  await rewriteButton('Apply').wait();
  // Measured while the second rewrite is pending. If the place remembered for the first Discard
  // were used again, the page would jump and this value would change.
  const there = await topOfLine(1);
  await rewriteButton('Discard').click();
  await page.waitForSelector('[data-testid=scene-rewrite-panel]', { hidden: true });
  expect(await topOfLine(1)).toBeCloseTo(there, 0);
});

test('a writer who has gone on in the next scene stays at their line when they discard a text above it', async () => {
  const { sceneIds } = await openNovel(...Array(2).fill(paragraphs(...longNight)));
  const [above, here] = sceneIds.map(textIn);
  await page.$eval(`${above} > :nth-child(30)`, (line) => line.scrollIntoView({ block: 'center' }));
  await rewriteScene();
  await rewriteButton('Apply').wait();
  // With the caret in the second scene, the writer's place is there, so Discard must keep that
  // line still rather than lead back to the scene above.
  await putCaretAfter(sceneIds[1]!, 'Line 0');
  const topOfLine = () => page.$eval(`${here} > :first-child`, (line) => line.getBoundingClientRect().top);
  const before = await topOfLine();
  await rewriteButton('Discard').click();
  await page.waitForSelector(`${above} > :nth-child(30)`);
  // The page may need a moment to settle, so the position is polled. A precision of -1 accepts
  // less than 5 pixels of difference.
  await expect.poll(topOfLine).toBeCloseTo(before, -1);
});

test.each([
  ['the last lines', 40, []],
  ['lines before a beat', 20, [beat('lifted'), paragraph('The fog lifts.', 'fog')]],
])(
  'each version of a scene is shown from its start, and Discard leads back to %s',
  async (_, read, behind) => {
    onTestFinished(() => void Object.assign(models.setting, quickly));
    let drafts = 0;
    const play = () => {
      // Numbers the answers, so that the text after Retry can be told from the first one, although
      // both repeat the same lines.
      drafts += 1;
      return { text: longNight.map((line) => `Draft ${drafts}, ${line}`).join('\n\n') };
    };
    Object.assign(models.setting, { pace: 5, play });
    const content = [...paragraphs(...longNight).content!, ...behind];
    const { sceneIds } = await openNovel({ type: 'doc', content }, paragraphs(...longNight));
    const text = textIn(sceneIds[0]!);
    const topOfLine = (number: number) =>
      page.$eval(`${text} > :nth-child(${number})`, (line) => line.getBoundingClientRect().top);
    await page.$eval(`${text} > :nth-child(${read})`, (line) => line.scrollIntoView({ block: 'center' }));
    const before = await topOfLine(read);
    for (const [draft, ask] of [
      ['Draft 1', rewriteScene],
      ['Draft 2', () => rewriteButton('Retry').click()],
    ] as const) {
      await ask();
      // Matches early in the answer, while later lines are still coming, so the start has to be
      // visible during the writing.
      await expect.poll(() => shown(sceneIds[0]!), patience).toContain(`${draft}, Line 3`);
      expect(await topOfLine(1)).toBeGreaterThan(100);
      expect(await topOfLine(1)).toBeLessThan(800);
      await rewriteButton('Apply').wait();
      // Moves the page away from the start after each version. The second version must then be
      // brought to its start anew, and Discard has to find the first reading place despite two
      // scrolls.
      await page.evaluate(() => window.scrollBy(0, 500));
    }
    await rewriteButton('Discard').click();
    // The model goes on behind the beat, and may have written there already.
    await expect.poll(() => shown(sceneIds[0]!), patience).toContain(longNight.join('|'));
    await expect.poll(() => topOfLine(read)).toBeCloseTo(before, 0);
  },
);

test('leaving the page discards a pending rewrite, unless the writer has edited it', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  const { content } = await call<Scene>('scenes.getOne', scene);
  await call('sceneRevisions.create', { sceneId: scene, content });
  const leave = async () => {
    await program.go('/settings');
    await page.goBack();
    await page.waitForSelector(textIn(scene));
  };
  // Within this test the name hides the imported helper and stands for the button itself, which is
  // clicked further down.
  const discard = rewriteButton('Discard');
  await rewriteScene();
  await rewriteButton('Apply').wait();
  await leave();
  // A rewrite that was not edited leaves nothing behind when the page is left, so the old passage
  // is shown again.
  expect(await shown(scene)).toBe('It was late.');

  const changed = 'The river rose.|Nobody ever slept.';
  // The order matters: the round with Discard ends in the old text, which the second round needs
  // as its start. The second round leaves the page and keeps the edited rewrite.
  for (const end of [() => discard.click(), leave]) {
    await rewriteScene();
    await rewriteButton('Apply').wait();
    await putCaretAfter(scene, 'Nobody');
    await page.keyboard.type(' ever');
    await expect.poll(() => stored(scene), patience).toBe(changed);
    // Called before the rewrite ends, so that the typed word is recorded apart from what follows.
    await call('sceneRevisions.storeTyped');
    await end();
    await expect.poll(() => stored(scene), patience).toBe(end === leave ? changed : 'It was late.');
  }
  expect(await shown(scene)).toBe(changed);
  // Each rewrite is a step, and so are the words typed in it, and the old passage that came back.
  const steps = await call<UndoHistoryEntry[]>('undoHistory.list', { novelId: await openNovelId() });
  // Two rounds give a rewrite and a typed word each, which makes four, and the Discard of the
  // first round adds the fifth. The rewrite that was left unedited at the start adds none.
  expect(steps.filter(({ actionType }) => actionType === 'scene.content.revision')).toHaveLength(5);
  await page.focus(textIn(scene));
  // The first undo takes out the typed word, the second the rewrite itself.
  for (const state of ['The river rose.|Nobody slept.', 'It was late.']) {
    await undo();
    await expect.poll(() => stored(scene), patience).toBe(state);
  }
});

const visitAgain = () => program.go('/settings').then(() => page.goBack());
/**
 * The wait is started together with the reload. If it began afterwards, the navigation could be
 * over already and the wait would run into its time limit.
 */
const reload = () => Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
/** Waits for the beginning of the next version. */
const nextBegins = (scene: string) => expect.poll(() => shown(scene), patience).toContain('rose. The');

const rewritten = 'The river rose.|Nobody slept.';
const edited = 'The river rose.|Nobody ever slept.';
// The two states are what undo leads to and what is there on arrival, in this order. After a
// complete Retry the fresh version is shown and undo leads to the edited one; after leaving too
// early the edited one is shown, and undo only removes the typed word.
test.each<[when: string, name: string, go: (scene: string) => Promise<unknown>, states: string[]]>([
  // The new rewrite is a step too, or it would be lost when the writer only wants to compare.
  ['Retry', 'Retry', () => rewriteButton('Apply').wait(), [edited, rewritten]],
  [
    'Retry and leaving too early',
    'Retry',
    (scene) => nextBegins(scene).then(visitAgain),
    [rewritten, edited],
  ],
  ['Retry and a reload too early', 'Retry', (scene) => nextBegins(scene).then(reload), [rewritten, edited]],
  ['Discard, on another visit', 'Discard', visitAgain, [edited, 'It was late.']],
])('an edited rewrite stays or comes back by undo after %s', async (when, name, go, states) => {
  const scene = await open(paragraph('It was late.', 'a'));
  await rewriteScene();
  await rewriteButton('Apply').wait();
  await putCaretAfter(scene, 'Nobody');
  await page.keyboard.type(' ever');
  // Set after the first rewrite is complete, so that only the second version is slow enough to be
  // left in the middle.
  if (when.endsWith('early')) Object.assign(models.setting, slowly);
  onTestFinished(() => void Object.assign(models.setting, quickly));
  await rewriteButton(name).click();
  await go(scene);
  await page.waitForSelector(textIn(scene));
  await page.focus(textIn(scene));
  const [before, after] = states;
  // The first entry has no key: it checks the state on arrival. Undo and redo then have to lead
  // away from it and back, on the page and in the store.
  for (const [press, expected] of [
    [undefined, after],
    [undo, before],
    [redo, after],
  ] as const) {
    await press?.();
    await expect.poll(() => shown(scene), patience).toBe(expected);
    await expect.poll(() => stored(scene), patience).toBe(expected);
  }
});

test('words typed in a rewrite are saved while it is being written, and the old passage is in a revision', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  await putCaretAfter(scene, 'late');
  await page.keyboard.type(' again');
  // Waits for the typed word to be stored before the rewrite begins, because the revision is
  // expected to hold exactly this text.
  await expect.poll(() => stored(scene), patience).toBe('It was late again.');
  Object.assign(models.setting, slowly);
  onTestFinished(() => void Object.assign(models.setting, quickly));
  await rewriteScene();
  await expect.poll(() => shown(scene), patience).toContain('The river rose');
  await putCaretAfter(scene, 'The river');
  await page.keyboard.type(' Oder');
  // The model is still writing here, so typed words must not wait for the end of the answer to be
  // saved.
  await expect.poll(() => stored(scene), patience).toContain('The river Oder rose');
  const filter = { sceneId: scene };
  const revisions = await call<SceneRevision[]>('sceneRevisions.getList', { filter, perPage: 50 });
  expect(revisions.map(({ contentText }) => contentText)).toContain('It was late again.');
  await rewriteButton('Stop').click();
  await rewriteButton('Discard').click();
  // Discard returns to the passage with the word typed before the rewrite, not to the text with
  // which the scene was opened.
  await expect.poll(() => stored(scene), patience).toBe('It was late again.');
});

/** Has a selection rewritten, types in the new text while the model writes, and waits until that goes on. */
async function changeWhileItGrows(scene: string) {
  await selectCold(scene);
  await rewriteSelection();
  await expect.poll(() => shown(scene), patience).toContain('The river');
  await putCaretAfter(scene, 'The');
  await page.keyboard.type('!');
  const { length } = await shown(scene);
  // A longer text than right after the typing proves that the change has not stopped the model.
  await expect.poll(async () => (await shown(scene)).length, patience).toBeGreaterThan(length);
}

test('a text goes on growing behind the words that the writer has changed, and undo and redo lead through it', async () => {
  const scene = await open(paragraph('It was late and cold.', 'a'));
  Object.assign(models.setting, {
    pace: 300,
    // The answer has no full stop at its end, so the single one in the expected text is that of
    // the old sentence. The asterisks mark emphasis and do not appear in the text that is shown.
    play: () => ({ text: 'The river rose. Nobody slept. Ann came. Tom *stayed*' }),
  });
  onTestFinished(() => void Object.assign(models.setting, quickly));
  await changeWhileItGrows(scene);
  // The writer's change lies inside the new text, and yet there must still be one running rewrite
  // with one button.
  expect(await page.$$('.scene button::-p-text(Stop)')).toHaveLength(1);
  await rewriteButton('Apply').wait();
  const whole = 'It was late The! river rose. Nobody slept. Ann came. Tom stayed.';
  expect(await shown(scene)).toBe(whole);
  const states = [whole];
  // Collects the states from the newest to the oldest, putting each in front, until the old text
  // is reached. Waiting for a change after each undo keeps one state from being collected twice.
  while (states[0] !== 'It was late and cold.') {
    await undo();
    await expect.poll(() => shown(scene), patience).not.toBe(states[0]);
    states.unshift(await shown(scene));
  }
  // The four states are the old text, the new text before the typing, the same text with the typed
  // mark, and the complete answer.
  expect(states).toHaveLength(4);
  expect(states[2]).toBe(states[1]!.replace('The', 'The!'));
  for (const state of states.slice(1)) {
    await redo();
    await expect.poll(() => shown(scene), patience).toBe(state);
  }
  await expect.poll(() => stored(scene), patience).toBe(whole);
});

test('a model stops when the writer undoes what it has written so far, and redo brings that back', async () => {
  const scene = await open(paragraph('It was late and cold.', 'a'));
  Object.assign(models.setting, slowly);
  onTestFinished(() => void Object.assign(models.setting, quickly));
  await changeWhileItGrows(scene);
  // Drops the full stop of the old sentence, which stands behind the growing text. Without it,
  // what was read remains a beginning of what comes later.
  const read = (await shown(scene)).slice(0, -1);
  // Two steps lead back: one for the typed mark and one for what the model has written.
  await undo();
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late and cold.');
  await page.waitForSelector('[data-testid=scene-rewrite-panel]', { hidden: true });
  // The undo has to end the request as well, or the model would go on writing into a text that is
  // gone.
  await expect.poll(() => models.answering.size, patience).toBe(0);
  await redo();
  // The first redo brings back the words of the model without the typed mark, the second adds the
  // mark.
  await expect.poll(() => shown(scene), patience).toContain(read.replace('!', ''));
  await redo();
  await expect.poll(() => shown(scene), patience).toContain(read);
  await expect.poll(() => stored(scene), patience).toBe(await shown(scene));
});

test('undo takes back the version that is being written, and redo brings back what the writer has read of it', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  await rewriteScene();
  await rewriteButton('Apply').wait();
  await putCaretAfter(scene, 'Nobody');
  await page.keyboard.type('!');
  // The answer repeats a sentence five hundred times, so it is certain to be unfinished when undo
  // is pressed.
  Object.assign(models.setting, { ...slowly, play: () => ({ text: 'Fog came. '.repeat(500) }) });
  onTestFinished(() => void Object.assign(models.setting, quickly));
  await rewriteButton('Retry').click();
  await expect.poll(() => shown(scene), patience).toContain('came. Fog');
  await undo();
  // One undo leads to the version before Retry together with the mark typed in it, not back to the
  // passage before both versions.
  await expect.poll(() => shown(scene), patience).toBe('The river rose.|Nobody! slept.');
  await expect.poll(() => models.answering.size, patience).toBe(0);
  await redo();
  await expect.poll(() => shown(scene), patience).toMatch(/^Fog came\. Fog/);
  await expect.poll(() => stored(scene), patience).toBe(await shown(scene));
});

test('a writer in the title of a section goes on in the text when the section is discarded with its rewrite', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  await rewriteScene();
  await rewriteButton('Apply').wait();
  await putCaretAfter(scene, 'Nobody slept.');
  // Selects the last paragraph from its end, so that the section holds a part of the pending
  // rewrite.
  await page.keyboard.down('Shift');
  await page.keyboard.press('Home');
  await page.keyboard.up('Shift');
  await page.locator('[aria-label="Wrap in a section"]').click();
  // The title of the new section has the focus now. Discard removes this field, and the focus
  // would be lost if it did not pass to the text.
  await page.waitForSelector('.scene-text input:focus');
  await rewriteButton('Discard').click();
  await page.keyboard.type(' Now.');
  // The words typed right after Discard must land at the end of the restored passage, without a
  // click in between.
  await expect.poll(() => stored(scene), patience).toBe('It was late. Now.');
});

test('undo brings back the old passage of an edited rewrite after the page was lost', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  const { content } = await call<Scene>('scenes.getOne', scene);
  await call('sceneRevisions.create', { sceneId: scene, content });
  await rewriteScene();
  await rewriteButton('Apply').wait();
  await putCaretAfter(scene, 'Nobody');
  await page.keyboard.type(' ever');
  const edited = 'The river rose.|Nobody ever slept.';
  await expect.poll(() => stored(scene), patience).toBe(edited);
  // The reload empties the memory of the page, so the steps that follow can come only from what
  // was stored.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
  await page.waitForSelector(textIn(scene));
  const unedited = 'The river rose.|Nobody slept.';
  for (const [press, expected] of [
    [undo, unedited],
    [undo, 'It was late.'],
    [redo, unedited],
    [redo, edited],
  ] as const) {
    // Focused again for each key, because the text may have been replaced by the state that came
    // back.
    await page.focus(textIn(scene));
    await press();
    await expect.poll(() => stored(scene), patience).toBe(expected);
  }
});

test('a selected passage is rewritten in place, and restored by Discard or undo', async () => {
  const scene = await open(paragraph('It was late and cold.', 'a'));
  const rewrite = async () => {
    await selectCold(scene);
    await rewriteSelection();
    await rewriteButton('Apply').wait();
  };
  await rewrite();
  // The selection began with a space, but a space still separates the new text from "late".
  expect(await shown(scene)).toBe('It was late The river rose.|Nobody slept..');
  await click('Discard');
  expect(await shown(scene)).toBe('It was late and cold.');
  await rewrite();
  await click('Apply');
  await expect.poll(() => stored(scene), patience).toBe('It was late The river rose.|Nobody slept..');
  // After Apply, the whole replacement is one step, so a single undo restores the words that were
  // selected.
  await undo();
  await expect.poll(() => stored(scene), patience).toBe('It was late and cold.');
  await expect.poll(() => shown(scene), patience).toBe('It was late and cold.');

  // Deleting a pending rewrite must not prevent the next one.
  await rewrite();
  await page.focus(textIn(scene));
  await pressWithControl(page, 'a');
  await page.keyboard.press('Delete');
  // The new sentence contains "late and cold" again, so the helper can select the same words in a
  // text that no longer holds the first rewrite.
  await page.keyboard.type('So late and cold.');
  await rewrite();
  expect(await shown(scene)).toBe('So late The river rose.|Nobody slept..');
});

test('a writer who types on after a rewritten end of a paragraph stays in this paragraph', async () => {
  const scene = await open(paragraph('It was late and cold', 'a'), paragraph('Morning came.', 'b'));
  await selectCold(scene);
  await rewriteSelection();
  await rewriteButton('Apply').wait();
  // A whole word could become several undo steps on a slow machine.
  await page.keyboard.type('!');
  // The mark belongs to the last paragraph of the new text and must not slip to the start of the
  // next one.
  expect(await shown(scene)).toBe('It was late The river rose.|Nobody slept.!|Morning came.');
  await discard();
  // Discard takes out the words of the model but keeps the typed mark, now directly behind the
  // restored passage.
  expect(await shown(scene)).toBe('It was late and cold!|Morning came.');
  // Here undo takes back the typed mark and does not bring back the discarded rewrite.
  await undo();
  expect(await shown(scene)).toBe('It was late and cold|Morning came.');
});

test('the arrow keys choose in the menu for rewriting, whether a key or the mouse has opened it', async () => {
  const scene = await open(paragraph('It was late and cold.', 'a'));
  const menuButton = '[aria-label="Rewrite selected text"]';
  const openByKey = async () => {
    await page.waitForSelector(menuButton);
    await page.keyboard.down('Alt');
    await page.keyboard.press('F10');
    await page.keyboard.up('Alt');
    // Tabs through the toolbar until the button has the focus, so the test does not depend on the
    // number of buttons before it.
    while (!(await page.$(`${menuButton}:focus`))) await page.keyboard.press('Tab');
    await page.keyboard.press('Enter');
  };
  // Both rounds end with Discard, so the second one finds the same words to select.
  for (const openMenu of [openByKey, () => page.locator(menuButton).click()]) {
    await selectCold(scene);
    await openMenu();
    await page.waitForSelector('[role=menuitem]');
    // The arrow key works only if the focus has moved into the menu, which is what differs between
    // opening by key and by mouse.
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
    await rewriteButton('Apply').wait();
    expect(await shown(scene)).toBe('It was late The river rose.|Nobody slept..');
    await click('Discard');
  }
});

test('the selected passage is rewritten even if the writer clicks elsewhere while the program is busy', async () => {
  const scene = await open(paragraph('It was late and cold.', 'a'), paragraph('Morning came.', 'b'));
  await selectCold(scene);
  await rewriteSelection();
  await discard();
  await selectCold(scene);
  const [isCalm, calmDown] = deferred();
  // Holds back the answer about the preferences until calmDown is called. The request has begun by
  // then, but the rewrite cannot start.
  delayAnswer(program, novelPreferences.get.channel, () => isCalm);
  await rewriteSelection();
  // Moves the selection while the request waits. The passage must be the one selected at the time
  // of the request, not at the time when the answer comes.
  await putCaretAfter(scene, 'Morning');
  calmDown();
  await rewriteButton('Apply').wait();
  expect(await shown(scene)).toBe('It was late The river rose.|Nobody slept..|Morning came.');
});

test('a letter typed right after the request does not replace the passage, even if the page is drawn late', async () => {
  const scene = await open(paragraph('It was late and cold.', 'a'));
  await selectCold(scene);
  await page.locator('[aria-label="Rewrite selected text"]').click();
  await page.waitForSelector('[role=menuitem]');
  await page.evaluate(() => {
    const draw = window.requestAnimationFrame;
    // For the first 300 milliseconds, requests for a frame are put off by another 300, as on a
    // busy machine. After that the original function is back.
    window.requestAnimationFrame = (run) => window.setTimeout(() => draw(run), 300);
    setTimeout(() => Object.assign(window, { requestAnimationFrame: draw }), 300);
    // The click happens in the same call that slows the frames, so no frame can be drawn between
    // the two.
    document.querySelector<HTMLElement>('[role=menuitem]')!.click();
  });
  await page.keyboard.type('!');
  await rewriteButton('Apply').wait();
  // The letter stands behind the new text and before the old full stop. Had it replaced the
  // selection, there would have been no passage left to rewrite.
  expect(await shown(scene)).toBe('It was late The river rose.|Nobody slept.!.');
});

test('a writer who leaves before a rewrite has begun can ask for it again', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  const [isCalm, calmDown] = deferred();
  // The list of prompts is held back, so the rewrite stays at its preparation while the writer
  // leaves the page.
  delayAnswer(program, prompts.getList.channel, () => isCalm);
  // The page has to read the list again.
  await call('prompts.create', { name: 'Spare', type: 'chat' });
  await rewriteScene();
  await program.go('/settings');
  // The answer comes when the scene is no longer open. The abandoned request must neither begin a
  // rewrite nor block the next one.
  calmDown();
  await page.goBack();
  await page.waitForSelector(textIn(scene));
  await rewriteScene();
  await rewriteButton('Apply').click();
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
});

test('undo and redo of words in and beside a rewrite lead back and forth, also past the rewrite', async () => {
  const scene = await open(paragraph('It was late.', 'a'), paragraph('Morning.', 'b'));
  const { content } = await call<Scene>('scenes.getOne', scene);
  await call('sceneRevisions.create', { sceneId: scene, content });
  await putCaretAfter(scene, 'late.');
  // Extends the selection backward to the start of the paragraph, so that only the first of the
  // two paragraphs is rewritten.
  await page.evaluate(() => getSelection()!.modify('extend', 'backward', 'paragraphboundary'));
  await rewriteSelection();
  await page.locator('.scene button::-p-text(Apply)').wait();
  const states = [await shown(scene)];
  // The marks go into the rewrite, beside it, and into it again, so undo has to cross its border
  // in both directions.
  for (const place of ['river', 'Morning.', 'slept']) {
    await putCaretAfter(scene, place);
    await page.keyboard.type('!');
    states.push(await shown(scene));
    // Waiting until each mark is stored keeps the three changes apart as steps of their own.
    await expect.poll(() => stored(scene), patience).toBe(states.at(-1));
  }
  const shows = (state: string) => expect.poll(() => shown(scene), patience).toBe(state);
  // The newest state is on the page already, so the way back starts with the one before it: from
  // four states, the third, second and first.
  for (const state of states.slice(0, -1).reverse()) {
    await undo();
    await shows(state);
  }
  for (const state of states.slice(1)) {
    await redo();
    await shows(state);
  }
  // Goes on past the list, through the rewrite itself to the old passage, and then forward again
  // to the newest state.
  await pressUntil(undo, scene, 'It was late.|Morning.');
  await pressUntil(redo, scene, states.at(-1)!);
});

test('undo restores a deleted pending rewrite with its buttons, even after another request', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  await rewriteScene();
  await rewriteButton('Apply').wait();
  await page.focus(textIn(scene));
  await pressWithControl(page, 'a');
  await page.keyboard.press('Delete');
  // The scene is empty now, so this request has no text to work on and ends in a message.
  await rewriteScene();
  await page.waitForSelector('.MuiSnackbar-root');
  await page.focus(textIn(scene));
  await undo();
  // The button must be there again with the restored text, and must still know the old passage.
  await rewriteButton('Discard').click();
  expect(await shown(scene)).toBe('It was late.');
});

test('a rewrite changes the selected words even if a model has inserted text above them meanwhile', async () => {
  const scene = await open(beat('above'), paragraph('It was late and cold.', 'a'));
  await selectCold(scene);
  await page.locator('[aria-label="Rewrite selected text"]').click();
  await page.locator('[role=menuitem]::-p-text(Custom instruction)').click();
  await page.waitForFunction(() => document.activeElement?.matches('[role=dialog] textarea'));
  await page.keyboard.type('As a river.');
  // The dialog covers the button, so that a mouse could not click it.
  await page.$eval('.scene button::-p-text(General Prose Generation)', (button) =>
    (button as HTMLElement).click(),
  );
  await page.waitForSelector('.scene button::-p-text(Apply)');
  await page.locator('[role=dialog] button::-p-text(Start the rewrite)').click();
  // Accepts the rewrite of the selection. The prose of the beat is still pending and is discarded
  // in the next step, so only the rewritten words remain in the store.
  await rewriteButton('Apply').click();
  await click('Discard');
  await expect.poll(() => stored(scene), patience).toBe('It was late The river rose.|Nobody slept..');
});

test('Discard keeps what another author has changed in the passage while its rewrite was pending', async () => {
  const scene = await open(paragraph('It was late and cold.', 'a'), paragraph('Morning.', 'b'));
  await rewriteScene();
  await rewriteButton('Apply').wait();
  const { content } = await call<Scene>('scenes.getOne', scene);
  // The stored scene still holds the old passage while an unedited rewrite is pending, so another
  // author can change a word in it. With a string as its first argument, replace changes the first
  // occurrence only.
  const changed = JSON.parse(JSON.stringify(content).replace('late', 'early'));
  await call('scenes.update', scene, {
    content: { ...changed, content: [...changed.content, paragraph('Ann rows.', 'c')] },
  });
  // Tells the page that the novel has changed elsewhere, so that it reads the scene again.
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  await expect.poll(() => shown(scene), patience).toContain('Ann rows.');
  // The new paragraph appears, while the passage goes on showing the rewrite. The corrected word
  // comes to light only after Discard.
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.|Ann rows.');
  await rewriteButton('Discard').click();
  await page.waitForSelector('[data-testid=scene-rewrite-panel]', { hidden: true });
  const expected = 'It was early and cold.|Morning.|Ann rows.';
  await expect.poll(() => shown(scene), patience).toBe(expected);
  await expect.poll(() => stored(scene), patience).toBe(expected);
});

test('what another author corrects in a passage stays when its rewrite is discarded, and the writer has typed below it', async () => {
  const scene = await open(paragraph('It was late and cold.', 'a'), paragraph('Morning', 'b'));
  await selectCold(scene);
  await rewriteSelection();
  await rewriteButton('Apply').wait();
  // Read before the writer types, so the version sent below lacks the typed mark. The page has to
  // join both changes instead of taking one side.
  const { content } = await call<Scene>('scenes.getOne', scene);
  await putCaretAfter(scene, 'Morning');
  await page.keyboard.type('!');
  await call('scenes.update', scene, {
    content: JSON.parse(JSON.stringify(content).replace('cold', 'dark')),
  });
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  const expected = 'It was late and dark.|Morning!';
  // The store holds the correction and the typed mark although the rewrite is still shown.
  await expect.poll(() => stored(scene), patience).toBe(expected);
  await rewriteButton('Discard').click();
  await expect.poll(() => shown(scene), patience).toBe(expected);
  // One more mark shows that typing is still saved after the two versions were joined and the
  // rewrite is gone.
  await page.keyboard.type('!');
  await expect.poll(() => stored(scene), patience).toBe(`${expected}!`);
});

// "quickly by the" makes "the the" at the end of the passage, and "walked by" makes "walked
// walked" at its start. One of the two words comes from the writer and the other from the model.
test.each([
  ['behind', 'quickly by the'],
  ['before', 'walked by'],
])(
  "a correction of a word that stands twice keeps the writer's %s a rewrite when that is discarded",
  async (_, text) => {
    const before = 'He walked slowly along the river.';
    const scene = await open(paragraph(before, 'a'));
    const spellcheckSettings = { grammarCheckEnabled: true };
    await call('novelPreferences.save', { novelId: await openNovelId(), spellcheckSettings });
    models.setting.play = () => ({ text });
    onTestFinished(() => void Object.assign(models.setting, quickly));
    await putCaretAfter(scene, 'He walked ');
    await page.keyboard.down('Shift');
    // Twelve presses select "slowly along", and the spaces on both sides stay outside.
    for (const _ of 'slowly along') await page.keyboard.press('ArrowRight');
    await page.keyboard.up('Shift');
    await rewriteSelection();
    await rewriteButton('Apply').wait();
    await page.locator('.grammar-check-finding').click();
    await page.locator('[data-testid=writing-check-suggestion]').click();
    // For the first case this gives "He walked quickly by the river.", for the second "He walked
    // by the river.".
    const corrected = `He walked ${text.replace(/walked | the/, '')} the river.`;
    await expect.poll(() => shown(scene), patience).toBe(corrected);
    await rewriteButton('Discard').click();
    // Whichever of the twin words the correction has removed, the writer's own must be there after
    // Discard.
    await expect.poll(() => shown(scene), patience).toBe(before);
  },
);

test('a rewrite at the bottom of the window is not covered by its buttons', async () => {
  const scene = await openLongScene();
  // Puts the line at the lower edge of the window, where the panel with the buttons would lie over
  // it if the page did not make room.
  await page.$eval(`${textIn(scene)} > :nth-child(20)`, (line) => line.scrollIntoView({ block: 'end' }));
  await putCaretAfter(scene, 'rose 19');
  await page.keyboard.down('Shift');
  await page.keyboard.press('Home');
  await page.keyboard.up('Shift');
  await rewriteSelection();
  await rewriteButton('Apply').wait();
  const spaceBelow = () =>
    page.evaluate(() => {
      // Takes the last marked element, as the new text may consist of several. The result is the
      // gap between its lower edge and the panel; a negative number would mean that words are
      // covered.
      const words = [...document.querySelectorAll('[data-ai-call]')].at(-1)!.getBoundingClientRect();
      const panel = document.querySelector('[data-testid=scene-rewrite-panel]')!.getBoundingClientRect();
      return panel.top - words.bottom;
    });
  await expect.poll(spaceBelow, patience).toBeGreaterThan(0);
  await rewriteButton('Discard').click();
});

test('the page does not move under the pointer when a rewrite is complete', async () => {
  const scene = await openLongScene();
  // At the top of the scene, its buttons would move with the text.
  const lowest = await page.$eval(textIn(scene), (text) => {
    window.scrollTo(0, 0);
    const isSeen = (line: Element) => line.getBoundingClientRect().bottom < innerHeight;
    // Finds the last line that is wholly inside the window. The lines are numbered from zero, like
    // the children, so the index can be used in the words to look for.
    return [...text.children].findLastIndex(isSeen);
  });
  await putCaretAfter(scene, `rose ${lowest}`);
  await page.keyboard.down('Shift');
  await page.keyboard.press('Home');
  await page.keyboard.up('Shift');
  // Slow enough to bring the pointer over the button before the text is complete.
  models.setting.pace = 300;
  await rewriteSelection();
  await page.waitForSelector('[data-ai-call]');
  const actions = '[aria-label="Act 1 Chapter 1 Scene 1 Actions"]';
  await page.locator(actions).hover();
  const top = () => page.$eval(actions, (button) => button.getBoundingClientRect().top);
  const before = await top();
  await rewriteButton('Apply').wait();
  // Waits for two frames, so that a movement caused by the last change would have been drawn
  // before the position is compared.
  await page.evaluate(
    () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
  );
  // Compared exactly, as even a small shift could put another button under the pointer.
  expect(await top()).toBe(before);
  Object.assign(models.setting, quickly);
  await rewriteButton('Discard').click();
});

test('after Retry by keyboard the focus is on Stop', async () => {
  await open(paragraph('It was late.', 'a'));
  await rewriteScene();
  const panel = '[data-testid=scene-rewrite-panel]';
  await page.locator(`${panel} button::-p-text(Apply)`).wait();
  // Set after the first version is complete, so that only Retry meets a model that does not answer
  // and Stop stays on the page.
  models.setting.fault = 'silent';
  const again = await page.waitForSelector(`${panel} button::-p-text(Retry)`);
  await again!.focus();
  await page.keyboard.press('Enter');
  await page.waitForSelector(`${panel} button::-p-text(Stop)`);
  // No element is focused by the test here. The key reaches Stop only if the focus has moved there
  // from Retry.
  await page.keyboard.press('Enter');
  // The text before is there again, and the same button accepts it.
  await page.waitForSelector(`${panel} button::-p-text(Apply)`);
  await page.keyboard.press('Enter');
  await page.waitForSelector(panel, { hidden: true });
  // The fault is part of the shared setting, so it has to be cleared for the tests that follow.
  models.setting.fault = null;
});

test('a scene is rewritten in the parts between its beats, and a job links to its beat', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('between'), paragraph('Morning.', 'b'));
  await rewriteScene();
  const panel = (text: string) => page.locator(`[data-testid=scene-rewrite-panel] ::-p-text(${text})`);
  await panel('Segment 1 / 2').wait();
  await panel('Apply').wait();
  // Discarding the first part must not end the whole rewrite: the second part is offered next, and
  // the first keeps its old text.
  await panel('Discard').click();
  await panel('Segment 2 / 2').wait();
  await panel('Apply').click();
  await expect.poll(() => stored(scene), patience).toBe('It was late.|The river rose.|Nobody slept.');

  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  await page.locator('[data-testid=app-state-indicator]').click();
  // Returns the original function as a handle, because it lives in the page and has to be put back
  // there later.
  const drawFrames = await page.evaluateHandle(() => {
    // On a busy machine, frames come late. The closing drawer returns the focus before the caret moves.
    const draw = requestAnimationFrame;
    window.requestAnimationFrame = (callback) => Number(setTimeout(draw, 200, callback));
    return draw;
  });
  await page.focus('[data-ai-job-type=scene_beat_generation] ::-p-text(Jump to source)');
  await page.keyboard.press('Enter');
  // The letters come 20 milliseconds apart while frames are delayed by 200, so several are typed
  // before the next frame.
  await page.keyboard.type('At dawn, ', { delay: 20 });
  await page.locator('[data-id=between] p::-p-text(At dawn, Ann wakes)').wait();
  await drawFrames.evaluate((draw) => {
    window.requestAnimationFrame = draw;
  });
});

/**
 * Two beats divide the scene into three parts, which are rewritten one after the other.
 */
const openThreeParts = () =>
  open(
    ...[paragraph('It was late.', 'a'), beat('one'), paragraph('Nobody came.', 'b')],
    ...[beat('two'), paragraph('Morning.', 'c')],
  );

test('the rewritten parts of a scene are one undo step, revision and summary, even with typing in between', async () => {
  const scene = await openThreeParts();
  await letSummariesFollow();
  // Remembers how many requests there were, so that the count below is not affected by earlier
  // tests that use the same models.
  const requestCount = models.requests.length;
  await rewriteScene();
  const panel = (text: string) => page.locator(`[data-testid=scene-rewrite-panel] ::-p-text(${text})`);
  await panel('Apply').click();
  await panel('Segment 2 / 3').wait();
  // Types into the third part while the second one is being rewritten.
  await putCaretAfter(scene, 'Morning.');
  await page.keyboard.type(' Light came.');
  await panel('Apply').wait();
  // Set when the second part is complete, so it strikes the third one, which then keeps the
  // writer's text.
  models.setting.fault = 'nonsense';
  await panel('Apply').click();
  await panel('Rewrite failed').wait();
  models.setting.fault = null;
  await panel('Discard').click();

  const summary = async () => (await call<Scene>('scenes.getOne', scene)).summary;
  await expect.poll(summary, patience).toBe(answer);
  // Three parts and one summary make four requests. A summary after each accepted part would make
  // more.
  expect(models.requests.slice(requestCount).filter(({ path }) => path === '/api/chat')).toHaveLength(4);
  const rewritten = 'The river rose.|Nobody slept.|The river rose.|Nobody slept.|Morning. Light came.';
  expect(await stored(scene)).toBe(rewritten);
  const filter = { sceneId: scene };
  const revisions = await call<SceneRevision[]>('sceneRevisions.getList', { filter, perPage: 50 });
  expect(revisions.filter(({ source }) => source === 'ai')).toHaveLength(1);

  await page.focus(textIn(scene));
  // One undo takes back both accepted parts, although there was typing between them, and leaves
  // the typed words in place. The summary that followed from the rewrite goes too.
  await undo();
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Nobody came.|Morning. Light came.');
  expect(await summary()).toBeFalsy();
});

test('words typed in a part are an undo step between the parts before and after it', async () => {
  const scene = await openThreeParts();
  const panel = (text: string) => page.locator(`[data-testid=scene-rewrite-panel] ::-p-text(${text})`);
  await rewriteScene();
  await panel('Apply').click();
  await panel('Segment 2 / 3').wait();
  await panel('Apply').wait();
  // These words occur first in the part that was accepted already, so the mark goes into the first
  // part while the second is pending.
  await putCaretAfter(scene, 'The river');
  await page.keyboard.type('!');
  // After the last part no further one is announced; the empty string stands for that.
  for (const next of ['Segment 3 / 3', '']) {
    await panel('Apply').click();
    if (next) await panel(next).wait();
  }
  await page.waitForSelector('[data-testid=scene-rewrite-panel]', { hidden: true });
  const part = 'The river rose.|Nobody slept.';
  const changed = part.replace('river', 'river!');
  await page.focus(textIn(scene));
  // The first undo takes back the second and third parts, which came after the mark. The second
  // undo removes the mark, and the one below the loop takes back the first part.
  for (const state of [`${changed}|Nobody came.|Morning.`, `${part}|Nobody came.|Morning.`]) {
    await undo();
    await expect.poll(() => shown(scene), patience).toBe(state);
  }
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late.|Nobody came.|Morning.');
  await pressUntil(redo, scene, `${changed}|${part}|${part}`);
});

test('Undo after an automatic summary keeps all parts of a rewrite if the writer has typed in one of them', async () => {
  const scene = await openThreeParts();
  await letSummariesFollow();
  const panel = (text: string) => page.locator(`[data-testid=scene-rewrite-panel] ::-p-text(${text})`);
  await rewriteScene();
  await panel('Apply').wait();
  // This mark goes into the first part while it is still pending, before anything is accepted.
  await putCaretAfter(scene, 'The river');
  await page.keyboard.type('!');
  for (const next of ['Segment 2 / 3', 'Segment 3 / 3', '']) {
    await panel('Apply').click();
    if (next) await panel(next).wait();
  }
  const summary = async () => (await call<Scene>('scenes.getOne', scene)).summary;
  await expect.poll(summary, patience).toBe(answer);
  const rewritten = await shown(scene);
  expect(rewritten).toMatch(/^The river! rose/);
  // The button in the message belongs to the summary. It must remove the summary alone and leave
  // the three parts and the typed mark.
  await page.locator('.MuiSnackbar-root button::-p-text(Undo)').click();
  await expect.poll(summary, patience).toBeFalsy();
  expect(await shown(scene)).toBe(rewritten);
});

test('a beat that is deleted during the rewrite of a scene does not end it', async () => {
  const scene = await openThreeParts();
  await rewriteScene();
  const panel = (text: string) => page.locator(`[data-testid=scene-rewrite-panel] ::-p-text(${text})`);
  await panel('Segment 1 / 3').wait();
  await panel('Apply').wait();
  // Removes a beat between the parts while the first one is pending, so the border by which the
  // parts were divided is gone.
  await page.locator('.scene [aria-label="Delete Beat"]').click();
  // The count stays at three, and each part is still found and replaced, although two of them are
  // no longer separated by a beat.
  for (const part of ['1', '2', '3']) {
    await panel(`Segment ${part} / 3`).wait();
    await panel('Apply').click();
  }
  await expect
    .poll(() => stored(scene), patience)
    .toBe(Array(3).fill('The river rose.|Nobody slept.').join('|'));
});

test('the accepted parts of an unfinished rewrite can be undone without the words typed since', async () => {
  const scene = await openThreeParts();
  await letSummariesFollow();
  await rewriteScene();
  const panel = (text: string) => page.locator(`[data-testid=scene-rewrite-panel] ::-p-text(${text})`);
  await panel('Apply').click();
  await panel('Segment 2 / 3').wait();
  // Typed while the second part is unfinished, and so later than the accepted part but not a piece
  // of the rewrite.
  await putCaretAfter(scene, 'Morning.');
  await page.keyboard.type(' Light came.');
  await program.go('/novels');
  await page.waitForSelector(textIn(scene), { hidden: true });
  // The summary follows although the rewrite was not brought to its end, because one part of it
  // was accepted.
  await expect.poll(async () => (await call<Scene>('scenes.getOne', scene)).summary, patience).toBe(answer);
  await page.goBack();
  await page.waitForSelector(textIn(scene));
  // The second part was pending when the page was left, so its old text is back, while the
  // accepted first part and the typed words remain.
  const accepted = 'The river rose.|Nobody slept.|Nobody came.|Morning. Light came.';
  await expect.poll(() => shown(scene), patience).toBe(accepted);
  await page.focus(textIn(scene));
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late.|Nobody came.|Morning. Light came.');
});

// The two cases differ in what is pending at the time of deletion. An unaccepted part of a rewrite
// comes back as the old text, but the prose of a beat comes back as it was shown.
test.each<[when: string, begin: () => Promise<unknown>, whole: string]>([
  [
    'during its rewrite',
    async () => {
      await rewriteScene();
      const panel = (text: string) => page.locator(`[data-testid=scene-rewrite-panel] ::-p-text(${text})`);
      await panel('Apply').click();
      await panel('Segment 2 / 3').wait();
      // The page has scrolled to the end of the new text by then.
      await panel('Apply').wait();
    },
    'The river rose.|Nobody slept.|Nobody came.|Morning.',
  ],
  [
    'with pending prose',
    async () => {
      await generate();
      await page.locator('.scene button::-p-text(Apply)').wait();
    },
    'It was late.|The river rose.|Nobody slept.|Nobody came.|Morning.',
  ],
])('undo restores a scene that was deleted %s', async (_, begin, expected) => {
  const scene = await openThreeParts();
  await begin();
  await page.locator('[aria-label="Act 1 Chapter 1 Scene 1 Actions"]').click();
  await page.locator('[role=menuitem] ::-p-text(Delete)').click();
  await page.locator('[role=dialog] button::-p-text(Delete)').click();
  // The scene has to be gone from the page first, or the wait for its return would succeed without
  // any undo.
  await page.waitForSelector(textIn(scene), { hidden: true });
  await page.locator('[aria-label="Open undo history"]').click();
  await page.locator('[role=menu] [role=menuitem]').click();
  await page.waitForSelector(textIn(scene));
  await expect.poll(() => shown(scene), patience).toBe(expected);
});

const noteText = '[data-steady-rich-text-editor-root] .ProseMirror';

/**
 * Types in a new note or lore entry and rewrites all of its text, until a button appears. Returns a function that reads the
 * stored text.
 */
async function rewriteNote(lastButton = 'Apply', records: 'notes' | 'loreEntries' = 'notes') {
  await open(paragraph('It was late.', 'a'));
  const novelId = await openNovelId();
  const content = { type: 'doc', content: [paragraph('Ask the miller.', 'n')] };
  // A note stores its text as a document, a lore entry as a string in its description. The rest of
  // the function treats both alike.
  const [tab, text] =
    records === 'notes'
      ? ['Note Book', { content }]
      : ['Lore Book', { type: 'character', description: JSON.stringify(content) }];
  const { id } = await call<{ id: string }>(`${records}.create`, { novelId, name: 'Ideas', ...text });
  await page.locator(`[role=tab]::-p-text(${tab})`).click();
  await page.locator('::-p-text(Ideas)').click();
  const note = async () => {
    const { content, description } = await call<Partial<Note & LoreEntry>>(`${records}.getOne`, id);
    // Entries are read from their description and notes from their content, and both are turned
    // into plain text. Paragraphs are separated by an empty line here, not by a bar.
    return docToPlainText(toEditorDocument(description ?? content));
  };
  await page.locator(noteText).click();
  await page.keyboard.press('End');
  await page.keyboard.type(' Soon.');
  // The typed word must be stored before the rewrite, so that it counts as an earlier step of its
  // own.
  await expect.poll(note, patience).toBe('Ask the miller. Soon.');
  await pressWithControl(page, 'a');
  // In the lore, this opens the toolbar.
  await page.keyboard.down('Alt');
  await page.keyboard.press('F10');
  await page.keyboard.up('Alt');
  await page.locator('[aria-label="Rewrite selected text"]:not(:disabled)').click();
  await page.locator('[role=menuitem]::-p-text(Make longer)').click();
  // Waiting for Apply returns when the text is complete, waiting for Stop while the model is still
  // writing. For the second, the caller has to slow the models down first.
  await rewriteButton(lastButton).wait();
  return note;
}

test('the list of jobs names the connection of a rewriting and of the summary that follows it', async () => {
  const { id: connectionId } = await call<{ id: string }>('llmProviders.create', models.connection('openai'));
  const model = { connectionId, modelId: 'model-c' };
  const prompts = await call<Prompt[]>('prompts.getList', { page: 1, perPage: 200 });
  const { id: promptId } = prompts.find(({ name }) => name === 'Rewrite')!;
  // Ties the prompt to the new connection, so the rewrite uses it. The summary gets the same model
  // through the helper further down.
  await call('promptModels.create', { promptId, ...model });
  const scene = await open(paragraph('It was late and cold.', 'a'));
  await letSummariesFollow('regenerate', model);
  await rewriteScene();
  await rewriteButton('Apply').click();
  await page.locator('[data-testid=app-state-indicator]').click();
  // Both jobs have to name the connection and the model, although they were started in different
  // ways.
  for (const type of ['scene_rewrite_generation', 'scene_summary_generation'])
    await page.waitForSelector(`[data-ai-job-type=${type}][data-ai-job-provider-model="OpenAI / model-c"]`);
  await page.keyboard.press('Escape');
  // A summary that is still being written would fail without its connection.
  await expect.poll(async () => (await call<Scene>('scenes.getOne', scene)).summary, patience).toBe(answer);
  await call('llmProviders.remove', connectionId);
});

test.each(['notes', 'loreEntries'] as const)(
  'redo brings back what a model has added to changed words in %s before the writer undid that',
  async (records) => {
    Object.assign(models.setting, slowly);
    onTestFinished(() => void Object.assign(models.setting, quickly));
    const storedText = await rewriteNote('Stop', records);
    const text = async () => (await page.$eval(noteText, ({ textContent }) => textContent!)).trim();
    await expect.poll(text, patience).toContain('river rose');
    await page.focus(noteText);
    // Goes to the start of the text and one letter further, so the mark lands inside the first
    // word, as in "T!he river".
    await pressWithControl(page, 'Home');
    await page.keyboard.press('ArrowRight');
    await page.keyboard.type('!');
    const { length } = await text();
    // Lets the model add more than forty characters after the mark, so that there is something to
    // lose which came later than the writer's change.
    await expect.poll(async () => (await text()).length, patience).toBeGreaterThan(length + 40);
    const read = (await text()).replace('!', '');
    await undo();
    // The first undo removes the mark, the second the text of the model.
    await undo();
    await expect.poll(text, patience).toBe('Ask the miller. Soon.');
    await expect.poll(() => models.answering.size, patience).toBe(0);
    await redo();
    // After a single redo, the words that came after the mark must be there too, not just those
    // from before it.
    await expect.poll(text, patience).toContain(read);
    await expect.poll(storedText, patience).toBe(await text());
  },
);

test('the rewrite of a note is one undo step', async () => {
  const note = await rewriteNote();
  await rewriteButton('Apply').click();
  await expect.poll(note, patience).toBe(answer);
  await page.focus(noteText);
  await undo();
  await expect.poll(note, patience).toBe('Ask the miller. Soon.');
  // The second undo reaches the word typed before the rewrite, which shows that the rewrite has
  // not added further steps in between.
  await undo();
  await expect.poll(note, patience).toBe('Ask the miller.');
});

test.each(['notes', 'loreEntries'] as const)(
  'a rewrite that the writer changes while the model goes on is one undo step, and their words are the next: %s',
  async (records) => {
    Object.assign(models.setting, slowly);
    onTestFinished(() => void Object.assign(models.setting, quickly));
    const note = await rewriteNote('Stop', records);
    const growing = () => page.$eval(noteText, (text) => text.textContent);
    await expect.poll(growing, patience).toContain('The river rose.');
    await page.focus(noteText);
    await pressWithControl(page, 'Home');
    await page.keyboard.press('ArrowRight');
    await page.keyboard.type('ever');
    // The letters stand behind the first letter of "The". The wait makes sure that they are stored
    // before undo is pressed.
    await expect.poll(note, patience).toContain('Teverhe river');
    await undo();
    // One undo removes the writer's letters but keeps the new text, although the model was still
    // adding to it. The next undo takes that back as a whole.
    await expect.poll(note, patience).toMatch(/^The river rose\./);
    await undo();
    await expect.poll(note, patience).toBe('Ask the miller. Soon.');
  },
);

test('undo restores a discarded rewrite of a note if the writer has typed in it', async () => {
  const note = await rewriteNote();
  await page.focus(noteText);
  // The caret is in the last paragraph after the rewrite, so Home leads to the start of that line
  // and the letters give "Neverobody".
  await page.keyboard.press('Home');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.type('ever');
  await expect.poll(note, patience).toContain('ever');
  await rewriteButton('Discard').click();
  await expect.poll(note, patience).toBe('Ask the miller. Soon.');
  await page.focus(noteText);
  await undo();
  // The discarded version comes back with the letters typed in it. Redo then discards it once
  // more.
  await expect.poll(note, patience).toBe('The river rose.\n\nNeverobody slept.');
  await redo();
  await expect.poll(note, patience).toBe('Ask the miller. Soon.');
});

test('without a prompt for rewriting, the menu asks for one even if nothing is selected', async () => {
  await rewriteNote();
  await rewriteButton('Discard').click();
  await page.focus(noteText);
  // Sets the caret without a selection, since the request for a prompt has to appear in this case
  // too.
  await page.keyboard.press('End');
  for (const { id, type } of await call<Prompt[]>('prompts.getList', { page: 1, perPage: 200 }))
    if (type === 'text_enhancement') await call('prompts.delete', id);
  // The label is matched by its beginning, so the rest of the sentence may change.
  await page.waitForSelector('[aria-label^="Create at least one Text Enhancement prompt"]');
});
