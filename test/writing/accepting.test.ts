/*
 * Drives the editor of a running program through the life of prose that a model writes: pending,
 * accepted with Apply, removed with Discard, undone and redone. A test typically opens a scene,
 * asks for prose, acts as the writer with real keys and mouse, and then compares the text on the
 * page with the text that the program has stored. Both come as one string with the blocks joined
 * by "|", in which beats do not appear. The tests share one page and the mutable `models.setting`,
 * so what a step assigns there also holds for later requests until it is assigned again.
 * Comparisons poll where drawing or saving may lag behind the last key.
 */
import { expect, onTestFinished, test } from 'vitest';
import { floaterOverlay, scenes } from '#shared/channels/index';
import type { DocumentNode, EditorDocument } from '#shared/documents/index';
import type { Prompt } from '#shared/records/prompts';
import type { SceneRevision } from '#shared/records/revisions';
import type { Scene } from '#shared/records/structure';
import { sendToWindow } from '../../src/main/app/broadcast';
import { behind, centreOf, dragFrom, handleOf, select } from '../manuscript/drag';
import { labelsOf, pressWithControl, setLabels } from '../manuscript/novel';
import { delayAnswer } from '../support/delayed-requests';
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
  openNovelId,
  page,
  paragraph,
  patience,
  pressUntil,
  program,
  putCaretAfter,
  quickly,
  redo,
  rewriteScene,
  shown,
  slowly,
  startOnce,
  stored,
  textIn,
  undo,
} from './scene';

// Runs while the module loads, before a test body does. The tests use `page` and `program`
// directly and start nothing themselves.
startOnce();

// The caret stays in the last paragraph while the answer arrives above it. Inserting the prose
// must not move the caret, or the typed words would be torn apart.
test('prose is written below a beat while the writer types elsewhere, and undo removes it when accepted', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('first'), paragraph('Morning.', 'b'));
  await generate();
  await putCaretAfter(scene, 'Morning.');
  // Twelve characters with 20 ms each take about a quarter of a second, so that the typing can
  // overlap with the writing.
  await page.keyboard.type(' Light came.', { delay: 20 });
  // The tests take the Apply button as the sign that the answer is complete, and compare whole
  // texts after it.
  await page.locator('.scene button::-p-text(Apply)').wait();
  const expected = 'It was late.|The river rose.|Nobody slept.|Morning. Light came.';
  expect(await shown(scene)).toBe(expected);
  // Pending prose is saved before anyone has decided about it. Apply therefore changes no text,
  // neither here nor on the page.
  await expect.poll(() => stored(scene), patience).toBe(expected);

  await click('Apply');
  expect(await shown(scene)).toBe(expected);
  // One undo takes the prose and leaves " Light came.", although that was typed after the request.
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late.|Morning. Light came.');
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Morning. Light came.');
});

test('undo and redo of accepted prose lead to its place, and leave the steps that were typed before', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('first'), paragraph('Morning.', 'b'));
  const shows = (text: string) => expect.poll(() => shown(scene), patience).toBe(text);
  await putCaretAfter(scene, 'late.');
  for (const sentence of [' Fog came.', ' It stayed.']) {
    await page.keyboard.type(sentence);
    // A pause ends the undo step.
    await new Promise((resolve) => setTimeout(resolve, 600));
  }
  // None of the paragraphs given to `open` has these words. They belong to the beat, so the caret
  // is not in the prose when it is accepted.
  await putCaretAfter(scene, 'take the boat.');
  await generate();
  await click('Apply');
  await undo();
  await redo();
  // The mark shows where redo has left the caret: at the end of the prose, behind "slept.".
  await page.keyboard.type('!');
  await shows('It was late. Fog came. It stayed.|The river rose.|Nobody slept.!|Morning.');
  // The first undo takes the "!", the second the prose.
  await undo();
  await undo();
  // With the prose gone, the caret is at the start of the paragraph that followed it, so these
  // words come before "Morning.".
  await page.keyboard.type('Then: ');
  await shows('It was late. Fog came. It stayed.|Then: Morning.');
  // The first undo takes "Then: ", the second " It stayed.". " Fog came." remains because the
  // pause has made it a step of its own.
  await undo();
  await undo();
  await shows('It was late. Fog came.|Morning.');
});

/** The stored text of each block, with bold text between asterisks. */
async function storedWithForm(sceneId: string) {
  const { content } = await call<{ content: DocumentNode }>('scenes.getOne', sceneId);
  // Walks down the node tree: a node with text returns that text, and one without joins the
  // results of its children. The pieces "Nobody ", bold "ever" and " slept." become "Nobody *ever*
  // slept.", and an empty paragraph becomes an empty string.
  const wordsOf = ({ text, marks, content = [] }: DocumentNode): string =>
    marks?.some(({ type }) => type === 'bold') ? `*${text}*` : (text ?? content.map(wordsOf).join(''));
  // Beats are dropped at the top level, so the result has one entry for each remaining block, in
  // the order of the scene.
  return content.content!.filter(({ type }) => type !== 'beat').map(wordsOf);
}

/**
 * Selects backwards from the caret, one ArrowLeft for each character, so the caret must be
 * directly behind the word: four presses for "ever". The last ArrowRight collapses the selection,
 * as the next key would otherwise replace the word.
 */
const makeBold = async (word: string) => {
  await page.keyboard.down('Shift');
  for (const _ of word) await page.keyboard.press('ArrowLeft');
  await page.keyboard.up('Shift');
  await page.keyboard.down('Control');
  await page.keyboard.press('b');
  await page.keyboard.up('Control');
  await page.keyboard.press('ArrowRight');
};

test('pending prose is part of the scene, and the next beat continues from it', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('first'), beat('next'));
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  await generate();
  // Two buttons mean that the prose of both beats is pending at the same time. The second request
  // has not accepted the first prose.
  await expect.poll(() => page.$$('.scene button::-p-text(Apply)'), patience).toHaveLength(2);
  // The last chat request is the one for the second beat. It has to contain the end of the first
  // prose, though that is still pending.
  const requestBody = JSON.stringify(models.requests.findLast(({ path }) => path === '/api/chat')!.body);
  expect(requestBody).toContain('Nobody slept.');
  const expected = 'It was late.|The river rose.|Nobody slept.|The river rose.|Nobody slept.';
  await expect.poll(() => stored(scene), patience).toBe(expected);

  // Accepting each of them is one undo step, even after another undo.
  await putCaretAfter(scene, 'late.');
  await page.keyboard.type(' Ann');
  // Waits until the name is saved, so that the undo takes back a state that has already been
  // stored.
  await expect.poll(() => stored(scene), patience).toContain('Ann');
  await undo();
  await click('Apply');
  await click('Apply');
  // Removes the prose of the second beat only. If both acceptances were one step, the first prose
  // would go as well.
  await undo();
  await expect.poll(() => stored(scene), patience).toBe('It was late.|The river rose.|Nobody slept.');
  await undo();
  await expect.poll(() => stored(scene), patience).toBe('It was late.');
  // Nothing is left to take back in the text: " Ann" was undone before the prose was accepted and
  // must not return.
  await undo();
  expect(await stored(scene)).toBe('It was late.');
});

test('prose stays pending, and is not repeated, when another author changes the rest of its scene', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('kept'), paragraph('Morning.', 'b'));
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  const expected = 'It was late.|The river rose.|Nobody slept.|Morning.';
  await expect.poll(() => stored(scene), patience).toBe(expected);
  // The stored content already includes the pending prose. The other author sends the whole
  // document back with one more paragraph, so the page gets its own prose again from outside and
  // must recognise it instead of adding it a second time.
  const { content } = await call<{ content: EditorDocument }>('scenes.getOne', scene);
  const changed = { ...content, content: [...content.content!, paragraph('Ann rows.', 'c')] };
  await call('scenes.update', scene, { content: changed });
  // The update went through `call` and not through the editor. This event tells the page that
  // something has changed, and the poll below waits until it shows the new paragraph.
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  await expect.poll(() => shown(scene), patience).toBe(`${expected}|Ann rows.`);
  // Discard still finds exactly the prose, and leaves the paragraph that arrived in the meantime.
  await click('Discard');
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Morning.|Ann rows.');
});

test('words that another author changes in pending prose are kept, and accepted or discarded with it', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('changed'), paragraph('Morning.', 'b'));
  // Plays the other author by replacing words in the JSON of the stored scene. A string pattern
  // replaces the first match only, and it must lie within one text node, since JSON syntax
  // separates the nodes. If the words are not stored yet, nothing is replaced.
  const change = async (before: string, after: string) => {
    const { content } = await call<{ content: EditorDocument }>('scenes.getOne', scene);
    const changed = JSON.parse(JSON.stringify(content).replace(before, after));
    await call('scenes.update', scene, { content: changed });
    await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  };
  // Makes two outside changes: the first while the page has nothing unsaved, the second while "
  // never" may still be unsaved. A merge that simply took the incoming text would lose the word of
  // the writer.
  const writeAndChange = async () => {
    await generate();
    await page.locator('.scene button::-p-text(Apply)').wait();
    // The change below searches the stored text, so the sentence must have arrived there first.
    await expect.poll(() => stored(scene), patience).toContain('Nobody slept.');
    await change('Nobody slept', 'Ann slept');
    await expect.poll(() => shown(scene), patience).toContain('Ann slept.');
    // The writer types in the same prose, and this is not saved yet when the next change arrives.
    await putCaretAfter(scene, 'The river');
    await page.keyboard.type(' never');
    await change('slept', 'woke');
  };
  // Holds the work of both: "never" from the writer, and "Ann woke" from the two changes of the
  // other author.
  const expected = 'It was late.|The river never rose.|Ann woke.|Morning.';
  await writeAndChange();
  await expect.poll(() => shown(scene), patience).toBe(expected);
  await expect.poll(() => stored(scene), patience).toBe(expected);
  // Pending prose goes as a whole, including the words that others have changed in it.
  await click('Discard');
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Morning.');

  // The beat has survived the discarding, so the same steps run again, this time with Apply.
  await writeAndChange();
  await expect.poll(() => shown(scene), patience).toBe(expected);
  await click('Apply');
  await expect.poll(() => stored(scene), patience).toBe(expected);
  // The number of steps is not fixed, because typed letters may be grouped differently from run to
  // run. Undo is therefore pressed until the text is reached.
  await pressUntil(undo, scene, 'It was late.|Morning.');
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Morning.');
});

test('words typed inside pending prose are accepted or discarded with it, and undo restores them', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('within'), paragraph('Morning.', 'b'));
  // Edits at three kinds of places: in the middle of a paragraph, at its very start, and as a new
  // paragraph between the two that the model wrote. The start is the delicate one, as it is the
  // edge of a generated paragraph.
  const writeWithin = async () => {
    await generate();
    await page.locator('.scene button::-p-text(Apply)').wait();
    await putCaretAfter(scene, 'Nobody');
    await page.keyboard.type(' ever');
    await page.keyboard.press('Home');
    await page.keyboard.type('That night ');
    await putCaretAfter(scene, 'The river rose.');
    await page.keyboard.press('Enter');
    await page.keyboard.type('It rained.');
  };
  const expected = 'It was late.|The river rose.|It rained.|That night Nobody ever slept.|Morning.';
  await writeWithin();
  await expect.poll(() => stored(scene), patience).toBe(expected);
  await click('Discard');
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Morning.');
  // Counts the blocks themselves: two paragraphs and the beat. An emptied paragraph that was left
  // behind would make it four.
  expect(await page.$$(`${textIn(scene)} > *`)).toHaveLength(3);
  // Discarding is one step, so a single undo brings back the prose together with everything typed
  // in it.
  await undo();
  await expect.poll(() => stored(scene), patience).toBe(expected);
  await redo();
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Morning.');

  await writeWithin();
  await click('Apply');
  // The typing came before Apply, but undo must not stop at the bare prose of the model: it has to
  // get back to the scene without any of it.
  await pressUntil(undo, scene, 'It was late.|Morning.');
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Morning.');
});

test('a paragraph of pending prose that the writer has emptied is discarded with it, and comes back by undo', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('emptied'), paragraph('Morning.', 'b'));
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  await putCaretAfter(scene, 'slept.');
  // One Backspace for each of the 13 characters empties the paragraph but does not remove it. It
  // shows as nothing between two bars: "||".
  for (const _ of 'Nobody slept.') await page.keyboard.press('Backspace');
  expect(await shown(scene)).toBe('It was late.|The river rose.||Morning.');
  await discard();
  await expect.poll(() => shown(scene), patience).toBe('It was late.|Morning.');
  await undo();
  // The empty paragraph returns too. Without it the text would read "The river rose.|Morning.".
  await expect.poll(() => shown(scene), patience).toBe('It was late.|The river rose.||Morning.');
});

test('words that were undone in pending prose come back by redo, also after an undo of earlier prose', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('earlier'));
  await generate();
  await click('Apply');
  await expect.poll(() => stored(scene), patience).toBe('It was late.|The river rose.|Nobody slept.');
  // A different answer for the second request makes the two pieces of prose distinguishable in the
  // texts below.
  models.setting.play = () => ({ text: 'Tom waits.' });
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  // The answer is complete at this point, so the usual setting can return without affecting it.
  Object.assign(models.setting, quickly);
  await putCaretAfter(scene, 'Tom');
  await page.keyboard.type(' still');
  // Goes back through the typed word, the pending prose and the prose accepted earlier, down to
  // the scene as it was opened.
  await pressUntil(undo, scene, 'It was late.');
  // New prose goes directly below the beat and thus above the prose accepted before. " still" must
  // come back inside it.
  const expected = 'It was late.|Tom still waits.|The river rose.|Nobody slept.';
  await pressUntil(redo, scene, expected);
  await expect.poll(() => stored(scene), patience).toBe(expected);
});

// The first entry of each row completes the test title, the second does the leaving. For the
// reload, waiting for the navigation starts together with the call that triggers it, as a wait
// that began later could miss it.
test.each([
  ['leaves the page', () => program.go('/settings').then(() => page.goBack())],
  ['reloads it', () => Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())])],
])(
  'pending prose is accepted with its formatting when the writer %s, and can still be undone',
  async (_, leave) => {
    const scene = await open(paragraph('It was late.', 'a'), beat('left'));
    await generate();
    await page.locator('.scene button::-p-text(Apply)').wait();
    await putCaretAfter(scene, 'Nobody');
    await page.keyboard.type(' ever', { delay: 20 });
    await makeBold('ever');
    await leave();
    await page.waitForSelector(textIn(scene));
    // Waits for the controls of the beat as well as for the text, because the next comparison
    // reads the page just once.
    await page.locator('.scene button::-p-text(General Prose Generation)').wait();
    const expected = ['It was late.', 'The river rose.', 'Nobody *ever* slept.'];
    expect(await shown(scene)).toBe('It was late.|The river rose.|Nobody ever slept.');
    // `shown` gives plain text, so the bold word can only be checked in the stored document.
    await expect.poll(() => storedWithForm(scene), patience).toEqual(expected);
    // The page has been drawn anew and the editor must have the focus again before it can receive
    // the undo key.
    await page.focus(textIn(scene));
    await pressUntil(undo, scene, 'It was late.');
    await expect.poll(() => stored(scene), patience).toBe('It was late.');
  },
);

// With the empty string no key is pressed and the prose stays as the model wrote it. With "big "
// the writer has changed it, which decides how much is saved on closing.
test.each(['', 'big '])(
  'a reload keeps the prose so far, also after the writer has typed "%s" in it',
  async (typed) => {
    const scene = await open(paragraph('It was late.', 'a'), beat(`cut short ${typed}`));
    // Numbered sentences show how far the text has come. The full stop behind the number matters
    // in the checks: "rose 1." does not match "rose 16.".
    const text = Array.from({ length: 500 }, (_, index) => `The river rose ${index}.`).join(' ');
    Object.assign(models.setting, { pace: 50, play: () => ({ text }) });
    await generate();
    await expect.poll(() => shown(scene), patience).toContain('The river rose 1.');
    await putCaretAfter(scene, 'The ');
    await page.keyboard.type(typed);
    // Growing prose is saved once a second, which is about four sentences here, and all of it on closing if the writer has changed it.
    await expect.poll(() => shown(scene), patience).toContain('The river rose 16.');
    // Words that are in no sentence yet may come while the page closes.
    await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
    Object.assign(models.setting, quickly);
    await page.waitForSelector(textIn(scene));
    expect(await shown(scene)).toContain(`It was late.|The ${typed}river rose 0. The river rose 1.`);
    // Sentence 16 was on the page before the reload. Changed prose must still have it. Unchanged
    // prose may lack the last second, about four sentences: 16 - 4 = 12, and asking for 11 leaves
    // one to spare.
    expect(await shown(scene)).toContain(`The river rose ${typed ? 16 : 11}.`);
  },
);

test('what a model adds to changed prose for minutes is saved meanwhile, as an undo step', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('long'));
  const text = Array.from({ length: 500 }, (_, index) => `The river rose ${index}.`).join(' ');
  Object.assign(models.setting, { pace: 50, play: () => ({ text }) });
  // The model is still writing when the test ends, and the setting is shared. This puts it back
  // even if an expectation fails.
  onTestFinished(() => void Object.assign(models.setting, quickly));
  await generate();
  await expect.poll(() => shown(scene), patience).toContain('The river rose 1.');
  await putCaretAfter(scene, 'The ');
  await page.keyboard.type('big ');
  // Moves the clock of the page forward by a minute instead of waiting for one. The original
  // function is bound first, because it needs `performance` as its receiver and the replacement
  // has to call it rather than itself.
  await page.evaluate(() => {
    const now = performance.now.bind(performance);
    performance.now = () => now() + 60_000;
  });
  await expect.poll(() => stored(scene), patience).toContain('The big river rose 0. The river rose 1.');
  // A snapshot of what was stored in the middle of the writing. The next line proves that the
  // model had not finished, as sentence 499 is the last one.
  const kept = await stored(scene);
  expect(await shown(scene)).not.toContain('The river rose 499.');
  await undo();
  await undo();
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late.');
  // Words that the model has added since the last save come back too.
  await expect.poll(() => redo().then(() => shown(scene)), patience).toContain(kept);
  await expect.poll(() => stored(scene), patience).toContain(kept);
});

test('an undo has its effect at once while a model writes and saving is slow', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('slow'));
  // The label must exist before it can be set on the scene.
  await call('labels.create', { label: 'Fog', color: 'blue' });
  Object.assign(models.setting, slowly);
  await generate();
  await expect.poll(() => stored(scene), patience).toContain('The river rose.');
  // Holds each answer to a scene update back for two seconds. With the model writing all the
  // while, a save is nearly always under way when the undo comes.
  delayAnswer(program, scenes.update.channel, () => new Promise((resolve) => setTimeout(resolve, 2000)));
  await putCaretAfter(scene, 'It was late.');
  await setLabels(page, scene, 'Fog');
  await undo();
  // Without a pause of the model, nothing is ever saved completely.
  await expect.poll(() => labelsOf(page, scene), { timeout: 10_000 }).toEqual([]);
  // The caret must still be behind "late." after the labels were set and undone.
  await page.keyboard.type(' Rain.');
  Object.assign(models.setting, quickly);
  // Compares the beginning only, since the prose below may still be growing.
  expect(await shown(scene)).toMatch(/^It was late\. Rain\./);
});

test('deleting a beat keeps its prose, and undo restores the beat', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('gone'), paragraph('Morning.', 'b'));
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  await page.locator('.scene [aria-label="Delete Beat"]').click();
  const expected = 'It was late.|The river rose.|Nobody slept.|Morning.';
  // Text alone cannot show that the beat is gone, as `shown` leaves beats out. Its element is
  // checked instead, here and after the undo.
  await page.waitForSelector('[data-id=gone]', { hidden: true });
  await expect.poll(() => stored(scene), patience).toBe(expected);
  await undo();
  await page.waitForSelector('[data-id=gone]');
  expect(await shown(scene)).toBe(expected);
});

test('a beat that is dragged into another scene is in one of them after an undo and a redo', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('dragged'));
  // The second scene is created in the same chapter, so that both are on the page and the beat can
  // be dragged between them.
  const { chapterId } = await call<Scene>('scenes.getOne', scene);
  const { id: other } = await call<Scene>('scenes.create', { chapterId });
  await page.waitForSelector(textIn(other));
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  await dragFrom(
    await centreOf('[data-id=dragged] [data-drag-handle]'),
    await centreOf(`${textIn(other)} > p`),
  );
  // Collects the scenes that contain the beat, once from the page and once from storage, where its
  // quoted id is searched in the JSON. Expecting a list with exactly one id rules out a loss,
  // which gives an empty list, and a copy, which gives two entries.
  const isIn = (sceneId: string) =>
    expect
      .poll(async () => {
        // Within this function the local name hides the imported `scenes`.
        const scenes = await Promise.all([scene, other].map((id) => call<Scene>('scenes.getOne', id)));
        return [
          await page.$$eval('[data-id=dragged]', (beats) =>
            beats.map((each) => each.closest('[data-scene-id]')!.getAttribute('data-scene-id')),
          ),
          scenes.filter((each) => JSON.stringify(each.content).includes('"dragged"')).map(({ id }) => id),
        ];
      }, patience)
      .toEqual([[sceneId], [sceneId]]);
  await isIn(other);
  await undo();
  await isIn(scene);
  await redo();
  await isIn(other);
  // Only the beat has moved. Its prose stays in the scene where it was written.
  expect(await shown(scene)).toBe('It was late.|The river rose.|Nobody slept.');
});

test.each(['Apply', 'Discard'])(
  'a paragraph that was dragged into prose is there once after %s and each undo',
  async (decision) => {
    const scene = await open(paragraph('It was late.', 'a'), paragraph('Fog came.', 'b'), beat('entered'));
    await generate();
    await page.locator('.scene button::-p-text(Apply)').wait();
    // The paragraph of the writer lands between the two paragraphs of the model, and so within the
    // range that Apply or Discard deals with.
    await dragFrom(await handleOf('Fog'), await behind('Nob'));
    await expect.poll(() => shown(scene)).toBe('It was late.|The river rose.|Fog came.|Nobody slept.');
    await click(decision);
    // The strings only name the three undos for the reader. The texts in between depend on the
    // decision, so each round checks what both cases share.
    for (const _ of ['the decision', 'the drag', 'what is left']) {
      await undo();
      await expect.poll(async () => (await stored(scene)) === (await shown(scene)), patience).toBe(true);
      // Splitting at a sentence gives one part more than it occurs, so two parts mean exactly
      // once: neither lost nor doubled.
      expect((await shown(scene)).split('Fog came.')).toHaveLength(2);
    }
    await expect.poll(() => shown(scene), patience).toBe('It was late.|Fog came.');
  },
);

test('paragraphs that were moved in prose, and words typed there, go and come back with it', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('moved'), paragraph('Morning.', 'b'));
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  // The first move happens while the prose is pending, the second one below after it was accepted.
  // Undo has to pass through both.
  await dragFrom(await handleOf('Nobody'), await behind('The riv'));
  await expect.poll(() => shown(scene)).toBe('It was late.|Nobody slept.|The river rose.|Morning.');
  await click('Apply');
  await putCaretAfter(scene, 'Nobody');
  await page.keyboard.type('!');
  await dragFrom(await handleOf('The river'), await behind('late.'));
  await putCaretAfter(scene, 'Morning.');
  await page.keyboard.type('!');
  // The second move restores the order in which the model wrote, now with a "!" behind "Nobody"
  // and another behind "Morning.".
  const atLast = 'It was late.|The river rose.|Nobody! slept.|Morning.!';
  await expect.poll(() => stored(scene), patience).toBe(atLast);
  const before = 'It was late.|Morning.';
  // Five steps in reverse order, one undo for each. The letters are typed singly so that each is
  // certain to be one step.
  for (const _ of ['the last letter', 'the second move', 'the first letter', 'the first move', 'the prose'])
    await undo();
  await expect.poll(() => shown(scene), patience).toBe(before);
  await expect.poll(() => stored(scene), patience).toBe(before);
  await pressUntil(redo, scene, atLast);
  await expect.poll(() => stored(scene), patience).toBe(atLast);
});

test('words that the writer has dragged out of prose stay when they discard the rest', async () => {
  const scene = await open(paragraph('It was late.', 'a'), paragraph('Fog came.', 'b'), beat('left'));
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  // Takes a whole paragraph out of the prose by its handle. The next drag takes a single selected
  // word, which ends up inside "Fog came.". Both now belong to the writer.
  await dragFrom(await handleOf('Nobody'), await behind('late.'));
  await dragFrom(await select('river'), await behind('Fog'));
  await click('Discard');
  // Discard removes what has stayed in place, the rest of "The river rose.", and touches neither
  // of the dragged pieces.
  const expected = 'It was late.|Nobody slept.|Fogriver came.';
  expect(await shown(scene)).toBe(expected);
  await expect.poll(() => stored(scene), patience).toBe(expected);
});

// Three ways to change two scenes in one action: words leave the prose, words enter it, or one
// correction applies to both. None of them presses Apply, as the change itself is what accepts the
// pending prose.
test.each<[when: string, change: () => Promise<unknown>]>([
  ['of its words goes', async () => dragFrom(await select('The river'), await behind('Morning'))],
  ['comes into it', async () => dragFrom(await select('Morning came'), await behind('The river'))],
  [
    'and a mistake in another scene are corrected together',
    async () => {
      // Both scenes must have their finding before one is opened. Otherwise the correction could
      // cover a single scene.
      await expect.poll(() => page.$$('.grammar-check-finding'), patience).toHaveLength(2);
      await page.locator('.grammar-check-finding').click();
      await page.locator('[data-testid=writing-check-contextual-action]').click();
    },
  ],
])(
  'undo takes back first the change of two scenes, then the prose that it has accepted: one %s',
  async (_, change) => {
    const scene = await open(paragraph('It was late.', 'a'), beat('accepted'));
    const novelId = await openNovelId();
    await call('novelPreferences.save', { novelId, spellcheckSettings: { grammarCheckEnabled: true } });
    const { chapterId } = await call<Scene>('scenes.getOne', scene);
    const { id: other } = await call<Scene>('scenes.create', { chapterId });
    // "could of" is here on purpose, and again in the answer of the model below, so that each
    // scene has one mistake for the third case.
    const content = { type: 'doc', content: [paragraph('Morning came. He could of gone.', 'b')] };
    await call('scenes.update', other, { content });
    // The page reads the settings and both texts.
    await program.go('/settings');
    await page.goBack();
    await page.waitForSelector(`${textIn(other)} ::-p-text(Morning)`);
    models.setting.play = () => ({ text: 'The river rose. They could of stayed.' });
    await generate();
    await page.locator('.scene button::-p-text(Apply)').wait();
    models.setting.play = quickly.play;
    const texts = () => Promise.all([scene, other].map(shown));
    const before = await texts();
    await change();
    // The effect of a drag or correction may come late. The state afterwards is recorded once the
    // texts differ from those before.
    await expect.poll(texts, patience).not.toEqual(before);
    const after = await texts();
    // The first undo restores both scenes but keeps the prose. The second removes the prose and
    // leaves the other scene alone. Two redos lead forward again in the same order.
    for (const [press, expected] of [
      [undo, before],
      [undo, ['It was late.', before[1]]],
      [redo, before],
      [redo, after],
    ] as const) {
      await press();
      await expect.poll(texts, patience).toEqual(expected);
    }
  },
);

test('after accepting the prose of a beat the caret is below it', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('entered'), paragraph('Morning.', 'b'));
  // The caret is in the beat when the prose is requested. Apply has to move it to the end of the
  // new prose, where the next words are typed.
  await putCaretAfter(scene, 'take the boat.');
  await generate();
  await click('Apply');
  await page.keyboard.type(' The boat did not come.');
  expect(await shown(scene)).toBe(
    'It was late.|The river rose.|Nobody slept. The boat did not come.|Morning.',
  );
});

test('a writer who has gone on elsewhere stays there when they accept prose by keyboard', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('left'), paragraph('Morning.', 'b'));
  await generate();
  await putCaretAfter(scene, 'Morning.');
  const apply = await page.waitForSelector('.scene button::-p-text(Apply)');
  // Pressing a key on the button gives it the focus, so the editor loses it. Afterwards the caret
  // must return to "Morning." and not jump behind the prose.
  await apply!.press('Enter');
  await page.keyboard.type(' Light came.');
  expect(await shown(scene)).toBe('It was late.|The river rose.|Nobody slept.|Morning. Light came.');
});

test('a writer who waits below a beat goes on behind its prose, and below the beat when that is discarded', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('last'));
  // The last block is the beat. `toJSON` turns the rectangle into a plain object, which can be
  // passed out of the page.
  const { left, bottom } = await page.$eval(`${textIn(scene)} > :last-child`, (block) =>
    block.getBoundingClientRect().toJSON(),
  );
  // Clicks 8 pixels below the beat, where no paragraph exists yet.
  await page.mouse.click(left + 60, bottom + 8);
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  // The caret waits where the prose ends, so the words join its last paragraph while it is still
  // pending.
  await page.keyboard.type('Light came.');
  expect(await shown(scene)).toBe('It was late.|The river rose.|Nobody slept.Light came.');
  await click('Discard');
  // Words typed behind the end of the prose are not part of it. They stay below the beat, unlike
  // words typed inside.
  expect(await shown(scene)).toBe('It was late.|Light came.');
});

test('two quick undos remove the last typed letter, then the accepted prose', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('quick'), paragraph('Morning.', 'b'));
  await call('loreEntries.create', { novelId: await openNovelId(), name: 'Ann', type: 'character' });
  await putCaretAfter(scene, 'late.');
  await generate();
  await click('Apply');
  // A whole word could become several undo steps on a slow machine.
  await page.keyboard.type('!');
  expect(await shown(scene)).toBe('It was late.|The river rose.|Nobody slept.!|Morning.');
  // There is deliberately no wait between the two undos: the second must not be lost or repeated
  // while the first is still being carried out.
  await undo();
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late.|Morning.');
  await expect.poll(() => stored(scene), patience).toBe('It was late.|Morning.');

  // One undo too many opens the history menu. It must not block the next click.
  await undo();
  await page.waitForSelector('[role=menu]');
  await generate();
  await putCaretAfter(scene, 'late.');
  await discard();
  // Discarding leaves the caret behind "late.", where it was put before.
  await page.keyboard.type(' No.');
  expect(await shown(scene)).toBe('It was late. No.|Morning.');
});

test('a word typed right after prose was accepted is one undo step', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('quick'));
  await putCaretAfter(scene, 'late.');
  await page.keyboard.type(' Cold.');
  await generate();
  await click('Apply');
  // The first letters after Apply must begin a step of their own. If they joined the acceptance,
  // this undo would take the prose too.
  await page.keyboard.type(' I');
  await undo();
  expect(await shown(scene)).toBe('It was late. Cold.|The river rose.|Nobody slept.');
});

test('undo removes the accepted prose even if the writer has typed in another scene before', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('next'));
  const chapter = (await call<Scene>('scenes.getOne', scene)).chapterId;
  const other = await call<Scene>('scenes.create', { chapterId: chapter });
  await page.waitForSelector(textIn(other.id));
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  // This typing is older than the acceptance but newer than the request. Undo has to follow the
  // order of acceptance, so "Morning." must survive.
  await page.focus(textIn(other.id));
  await page.keyboard.type('Morning.');
  await click('Apply');
  await page.keyboard.type('!');
  expect(await shown(scene)).toBe('It was late.|The river rose.|Nobody slept.!');
  await undo();
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late.');
  expect(await shown(other.id)).toBe('Morning.');
});

test('the prose of a failed request stays pending, with the reason for the failure', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('cut'));
  // The connection breaks off during the answer. How much has arrived by then is not fixed, so the
  // checks ask only for the first word.
  Object.assign(models.setting, { fault: 'cut', play: () => ({ text: 'Once the river rose.' }) });
  await generate();
  await page.locator('.scene [role=alert]::-p-text(connection)').wait();
  Object.assign(models.setting, { fault: null, play: () => ({ text: answer }) });
  expect(await shown(scene)).toMatch(/^It was late\.\|Once/);
  await click('Apply');
  await expect.poll(() => stored(scene), patience).toMatch(/^It was late\.\|Once/);
});

test('leaving the page stops the model and keeps the prose so far', async () => {
  const scene = await open(paragraph('It was late and cold.', 'a'), beat('left'));
  // 80,000 characters, far more than can arrive during the test, so an answer that ends has been
  // stopped.
  const longAnswer = 'The river rose. '.repeat(5000);
  Object.assign(models.setting, { pace: 1, play: () => ({ text: longAnswer }) });
  const errors: unknown[] = [];
  page.on('pageerror', (error) => errors.push(error));
  // Matches a pending call that is neither queued nor processing, which is the state in which
  // words are arriving. Leaving earlier would test something else.
  const isWriting =
    '.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing], [data-is-queued])';
  // Leaves in the middle of an answer, waits until no model is answering any more, and returns.
  // Without that wait the text could still be growing when it is compared.
  const leave = async () => {
    await page.waitForSelector(isWriting);
    await program.go('/settings');
    await page.waitForSelector(textIn(scene), { hidden: true });
    await expect.poll(() => [...models.answering.values()], patience).toEqual([]);
    await page.goBack();
    await page.waitForSelector(textIn(scene));
  };
  await generate();
  await leave();
  expect(await shown(scene)).toMatch(/^It was late and cold\.\|The river rose\. The/);

  await page.focus(textIn(scene));
  await undo();
  await expect.poll(() => shown(scene), patience).toBe('It was late and cold.');
  await rewriteScene();
  await leave();
  // An interrupted rewrite leaves the old text in place, whereas prose below a beat is kept as far
  // as it came.
  expect(await shown(scene)).toBe('It was late and cold.');
  Object.assign(models.setting, quickly);
  // A new rewrite must be possible after the interrupted one.
  await rewriteScene();
  await discard();

  const novelId = await openNovelId();
  const { id } = await call<{ id: string }>('loreEntries.create', {
    novelId,
    name: 'Ann',
    type: 'character',
  });
  const askForLine = async () => {
    await putCaretAfter(scene, 'cold.');
    sendToWindow(program.program.windows.main, floaterOverlay.onDialogueRequest, { sourceId: id });
  };
  models.setting.pace = 150;
  await askForLine();
  await leave();
  // A line of dialogue that was cut off leaves nothing behind either, and the next request works
  // as usual.
  expect(await shown(scene)).toBe('It was late and cold.');
  models.setting.pace = 20;
  await askForLine();
  await page.locator('.MuiPopper-root button::-p-text(Apply)').click();
  expect(await shown(scene)).toBe('It was late and cold.|The river rose.');
  expect(errors).toEqual([]);
});

test('accepted prose updates the summary; Undo reverts both, but keeps prose that was edited since', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('third'));
  await letSummariesFollow();
  await generate();
  await click('Apply');
  const summary = async () => (await call<Scene>('scenes.getOne', scene)).summary;
  // The model gives the same answer to each request, so the summary equals the prose that it has
  // written.
  await expect.poll(summary, patience).toBe(answer);
  // The summary must not include the instructions of beats.
  const requestBody = JSON.stringify(models.requests.findLast(({ path }) => path === '/api/chat')!.body);
  expect(requestBody).toContain('The river rose.');
  expect(requestBody).not.toContain('Ann wakes her brother');
  await page.locator('.MuiSnackbar-root button::-p-text(Undo)').click();
  await expect.poll(() => stored(scene), patience).toBe('It was late.');
  // Accepts an empty summary as well as a missing one.
  expect(await summary()).toBeFalsy();

  await generate();
  await click('Apply');
  // Deletes the full stop of "slept." so that the sentence can go on. From here on the prose
  // contains words of the writer, and Undo may revert only the summary.
  await page.keyboard.press('Backspace');
  await page.keyboard.type(', and the boat did not come.');
  await page.locator('.MuiSnackbar-root button::-p-text(Undo)').click();
  await expect.poll(summary, patience).toBeFalsy();
  const expected = 'It was late.|The river rose.|Nobody slept, and the boat did not come.';
  await expect.poll(() => stored(scene), patience).toBe(expected);
});

test('a summary waits until the writer has closed the prose, also if they have changed it before', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('changed'));
  await letSummariesFollow();
  // Requests made up to here do not count below.
  const requestCount = models.requests.length;
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  await putCaretAfter(scene, 'Nobody');
  await page.keyboard.type(' ever');
  await expect.poll(() => stored(scene), patience).toContain('Nobody ever slept.');
  await call('scenes.update', scene, { summary: 'Ann waits.' });
  await click('Apply');
  const summary = async () => (await call<Scene>('scenes.getOne', scene)).summary;
  await expect.poll(summary, patience).toBe(answer);
  const requests = models.requests.slice(requestCount).filter(({ path }) => path === '/api/chat');
  // One request for the prose and one for the summary. A summary that was begun while the prose
  // was pending, for instance on saving, would be a third.
  expect(requests).toHaveLength(2);
  expect(JSON.stringify(requests[1]!.body)).toContain('Nobody ever slept.');
});

/** Opens a scene with prose that the writer has changed while it grew, and with a summary. */
async function openWithChangedProse() {
  const scene = await open(beat('grown'));
  await letSummariesFollow();
  Object.assign(models.setting, {
    pace: 300,
    // The summary request gets this text too, so "Ann came." in the summary shows that it has been
    // written.
    play: () => ({ text: 'The river rose. Nobody slept. Ann came.' }),
  });
  onTestFinished(() => void Object.assign(models.setting, quickly));
  await generate();
  // Typing starts as soon as the first words are there. The slow pace leaves the rest of the
  // answer still to come.
  await page.locator('.scene p::-p-text(The river)').wait();
  await putCaretAfter(scene, 'The');
  await page.keyboard.type('!');
  await click('Apply');
  const summary = async () => (await call<Scene>('scenes.getOne', scene)).summary;
  await expect.poll(summary, patience).toContain('Ann came.');
  return { scene, summary };
}

test('undo takes back a summary with the end of its prose, if the writer has changed the beginning before', async () => {
  const { scene, summary } = await openWithChangedProse();
  await undo();
  await expect.poll(summary, patience).toBeFalsy();
  // The typed "!" divides the prose into two steps. One undo takes the later part, and the
  // lookahead rejects a text that still has "came" in it.
  expect(await shown(scene)).toMatch(/^The! river(?!.*came)/);
});

test('Undo after an automatic summary keeps all prose if the writer has changed it while it grew', async () => {
  const { scene, summary } = await openWithChangedProse();
  await page.locator('.MuiSnackbar-root button::-p-text(Undo)').click();
  await expect.poll(summary, patience).toBeFalsy();
  // The prose contains the "!" of the writer, so Undo takes back the summary and none of the text.
  const expected = 'The! river rose. Nobody slept. Ann came.';
  expect(await shown(scene)).toBe(expected);
  expect(await stored(scene)).toBe(expected);
});

test('Undo after an automatic summary keeps the old one if the model has returned it unchanged', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('same'));
  // The old summary is the very text that the model will return, so replacing it makes no
  // difference.
  await call('scenes.update', scene, { summary: answer });
  await letSummariesFollow();
  await generate();
  await click('Apply');
  // Now the prose has been edited and the summary has not changed. Undo has nothing to revert and
  // must say so instead of clearing the summary.
  await page.keyboard.type(' The boat did not come.');
  await page.locator('.MuiSnackbar-root button::-p-text(Undo)').click();
  await page.locator('::-p-text(Undo target is no longer available.)').wait();
  expect((await call<Scene>('scenes.getOne', scene)).summary).toBe(answer);
});

test('the undo key brings back the old summary after Undo has kept the words that were typed in the new one', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('old'));
  await call('scenes.update', scene, { summary: 'Ann waits.' });
  await letSummariesFollow();
  await generate();
  await click('Apply');
  // A locator looks up its element anew at each use, so it can first wait for the button and later
  // click it.
  const undoButton = page.locator('.MuiSnackbar-root button::-p-text(Undo)');
  await undoButton.wait();
  await page.locator('.scene-summary [role=textbox]').click();
  // Keys sent before the summary has the focus would go elsewhere.
  await page.waitForSelector('.scene-summary .ProseMirror:focus');
  await pressWithControl(page, 'End');
  await page.keyboard.type(' Ann left.');
  await undoButton.click();
  await expect.poll(() => stored(scene), patience).toBe('It was late.');
  const summary = async () => (await call<Scene>('scenes.getOne', scene)).summary;
  // The prose was not edited and goes. The summary now has words of the writer and stays whole.
  expect(await summary()).toBe(`${answer} Ann left.`);
  await undo();
  await expect.poll(summary, patience).toBe('Ann waits.');
});

test('a discarded line of dialogue leaves the paragraph at the caret as it was', async () => {
  const scene = await open(paragraph('She looked up. He was gone.', 'a'));
  const novelId = await openNovelId();
  const { id: sourceId } = await call<{ id: string }>('loreEntries.create', {
    novelId,
    name: 'Ann',
    type: 'character',
  });
  const ask = async () => {
    // The caret is in the middle of a paragraph, so the new line splits it in two. The second half
    // keeps its leading space, which makes it possible to join both again without a change.
    await putCaretAfter(scene, 'up.');
    // Only the page of the floaters may send this request, so it is sent here from the program.
    sendToWindow(program.program.windows.main, floaterOverlay.onDialogueRequest, { sourceId });
    await page.locator('.MuiPopper-root button::-p-text(Apply)').wait();
  };
  await ask();
  expect(await shown(scene)).toBe('She looked up.|The river rose.| He was gone.');
  await expect.poll(() => stored(scene), patience).toBe('She looked up.|The river rose.| He was gone.');
  // A revision that is stored now contains the undivided paragraph.
  const { content } = await call<Scene>('scenes.getOne', scene);
  const version = await call<SceneRevision>('sceneRevisions.create', { sceneId: scene, content });
  expect(version.contentText).toBe('She looked up. He was gone.');
  await page.locator('.MuiPopper-root button::-p-text(Discard)').click();
  expect(await shown(scene)).toBe('She looked up. He was gone.');
  await ask();
  await page.locator('.MuiPopper-root button::-p-text(Apply)').click();
  await expect.poll(() => stored(scene), patience).toBe('She looked up.|The river rose.| He was gone.');
  // Accepting includes the split, so one undo removes the line and joins the halves.
  await undo();
  await expect.poll(() => stored(scene), patience).toBe('She looked up. He was gone.');
});

test('after accepting a line of dialogue the writer goes on behind it, unless they are typing elsewhere', async () => {
  const scene = await open(paragraph('She looked up.', 'a'), paragraph('He was gone.', 'b'));
  const entry = { novelId: await openNovelId(), name: 'Ann', type: 'character' };
  const { id: sourceId } = await call<{ id: string }>('loreEntries.create', entry);
  const ask = async () => {
    sendToWindow(program.program.windows.main, floaterOverlay.onDialogueRequest, { sourceId });
    await page.locator('.MuiPopper-root button::-p-text(Apply)').wait();
  };
  // Hides the imported `click` within this test, because the buttons for dialogue are in a popper
  // and not in the scene.
  const click = (name: string) => page.locator(`.MuiPopper-root button::-p-text(${name})`).click();
  await putCaretAfter(scene, 'up.');
  await ask();
  // Retry replaces the line instead of adding one: the text below has "The river rose." only once.
  await click('Retry');
  await click('Apply');
  await page.keyboard.type(' Again.');
  expect(await shown(scene)).toBe('She looked up.|The river rose. Again.|He was gone.');
  await ask();
  // The writer types while the second line is waiting. Apply must leave the caret there, so that
  // "er." completes "Soon" to "Sooner.".
  await page.keyboard.type(' Soon');
  await click('Apply');
  await page.keyboard.type('er.');
  expect(await shown(scene)).toBe(
    'She looked up.|The river rose. Again. Sooner.|The river rose.|He was gone.',
  );
});

test('a line of dialogue is shown if the writer has scrolled away from the caret', async () => {
  // Sixty paragraphs make the page long enough to scroll the caret out of view.
  const night = Array.from({ length: 60 }, (_, index) => paragraph('It was late.', `night ${index}`));
  const scene = await open(paragraph('She looked up.', 'a'), ...night);
  const entry = { novelId: await openNovelId(), name: 'Ann', type: 'character' };
  const { id: sourceId } = await call<{ id: string }>('loreEntries.create', entry);
  await putCaretAfter(scene, 'up.');
  await page.evaluate(() => scrollTo({ top: 3000, behavior: 'instant' }));
  await page.waitForFunction(() => scrollY > 1000);
  sendToWindow(program.program.windows.main, floaterOverlay.onDialogueRequest, { sourceId });
  // Both edges of the button must be within the window. As long as the button is missing, the box
  // is undefined and the wait goes on.
  await page.waitForFunction(() => {
    const apply = [...document.querySelectorAll('.MuiPopper-root button')].find(
      ({ textContent }) => textContent === 'Apply',
    );
    const box = apply?.getBoundingClientRect();
    return box && box.top > 0 && box.bottom < innerHeight;
  });
});

test('a line of dialogue stays if no prompt is left to write another one', async () => {
  const scene = await open(paragraph('She looked up.', 'a'));
  const entry = { novelId: await openNovelId(), name: 'Ann', type: 'character' };
  const { id: sourceId } = await call<{ id: string }>('loreEntries.create', entry);
  await putCaretAfter(scene, 'up.');
  sendToWindow(program.program.windows.main, floaterOverlay.onDialogueRequest, { sourceId });
  await page.locator('.MuiPopper-root button::-p-text(Apply)').wait();
  // The deletion must cover each dialogue prompt, so the list is read with a large page size.
  const prompts = await call<Prompt[]>('prompts.getList', { page: 1, perPage: 200 });
  for (const { id } of prompts.filter(({ type }) => type === 'dialogue_line'))
    await call('prompts.delete', id);
  await page.locator('.MuiPopper-root button::-p-text(Retry)').click();
  await page.locator('::-p-text(No dialogue line prompts available.)').wait();
  // The failed retry must not have removed the old line before a new one could be written.
  expect(await shown(scene)).toBe('She looked up.|The river rose.');
});
