/*
 * Drives the running program through a Puppeteer page and compares what the writer sees with what
 * the program has stored. One program and one page serve the tests up to the last one, so novels,
 * languages and the current address carry over, and the first test needs to run while there are
 * still no novels. A test usually prepares its data with `call`, opens a page with `go`, acts with
 * mouse and keyboard, and then polls with `eventually`, because saving and drawing finish some
 * time after the input. The tests in the describe block also share one novel and build on the
 * order of scenes that the test before them left.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ElementHandle, Page } from 'puppeteer-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { novels, novelViewPositions, sampleNovel, scenes, undoHistory } from '#shared/channels/index';
import type { Novel } from '#shared/records/novels';
import type { Act, Chapter } from '#shared/records/structure';
import { delayAnswer, delayRequest } from './support/delayed-requests';
import { startForTest, startProgram } from './support/program';
import { deferred, eventually } from './support/waiting';

let program: Awaited<ReturnType<typeof startProgram>>;
let page: Page;

beforeAll(async () => {
  program = await startProgram({
    scripted: false,
    pageFolder: process.env.PAGE_FOLDER,
    env: { NODE_ENV: 'production' },
  });
  page = program.page;
  // Tests that shrink the window set this size again at their end, because the tests after them
  // use the same page and place the mouse by coordinates.
  await page.setViewport({ width: 1400, height: 900 });
});
// If the start failed, `program` is still undefined. The optional call keeps the clean-up from
// adding an error of its own to the real one.
afterAll(() => program?.stop());

/**
 * Sends a request straight to the program, past the page, and unwraps the `data` of the answer.
 * `Answer` is only asserted: nothing checks at run time that the data has this type.
 */
const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;
/**
 * A locator waits until its element is visible, enabled and no longer moving, so callers can click
 * right after an action that makes the button appear. The text may be just a part of the label.
 */
const click = (text: string) => page.locator(`:is(a, button)::-p-text(${text})`).click();
const see = (text: string) => page.locator(`::-p-text(${text})`).wait();
/**
 * Reads the list once, without waiting. A test that expects a change therefore has to call this
 * inside `eventually`.
 */
const titles = () =>
  page.$$eval('.MuiCardActionArea-root p:first-child', (all) => all.map((p) => p.textContent));

const go = (path: string) => program.go(path);

/**
 * Control stays down while the other key is pressed, and is released afterwards. Otherwise the
 * letters that a test types next would arrive as shortcuts.
 */
async function pressWithControl(key: 'y' | 'z') {
  await page.keyboard.down('Control');
  await page.keyboard.press(key);
  await page.keyboard.up('Control');
}

async function replaceText(selector: string, text: string) {
  // Three clicks select the whole line, so the first typed letter replaces the old text.
  await page.locator(selector).click({ count: 3 });
  await page.keyboard.type(text);
}

test('the first start offers to create a novel', async () => {
  await see('No Novels yet.');
  await click('Create Novel');
  await see('Create a new Novel');
});

// Each row names the screen, the structure of the novel, the hidden level to delete and the button
// that has to appear. Even a novel that shows only scenes keeps them in a chapter of an act, so a
// new scene or chapter has no place until the click has made the missing levels again.
test.each([
  ['manuscript/all', 'scenes_only', 'chapters', 'New Scene'],
  ['storyboard', 'scenes_only', 'chapters', 'New Scene'],
  ['manuscript/all', 'scenes_only', 'acts', 'New Scene'],
  ['manuscript/all', 'chapters_scenes', 'acts', 'New Chapter'],
  ['storyboard', 'chapters_scenes', 'acts', 'New Chapter'],
])(
  '%s, %s: a novel that has lost its hidden %s offers a "%s"',
  async (screen, structureMode, lost, button) => {
    const { id } = await call<Novel>('novels.create', { title: 'Scenes', structureMode });
    // A new novel already has one act with one chapter, and the lookups here rely on it.
    const [act] = await call<Act[]>('acts.getOutline', id);
    await call(`${lost}.delete`, lost === 'acts' ? act!.id : act!.chapters![0]!.id);
    await go(`/novels/${id}/${screen}`);
    await click(button);
    // `toMatchObject` also compares the lengths of arrays. "New Scene" must therefore lead to
    // exactly one act with one chapter with one scene, while "New Chapter" must leave the new
    // chapter with an empty list of scenes.
    const scenes = button === 'New Scene' ? [{}] : [];
    const outline = () => call<Act[]>('acts.getOutline', id);
    await eventually(async () => expect(await outline()).toMatchObject([{ chapters: [{ scenes }] }]));
  },
);

test('a novel needs a title that is not blank', async () => {
  await go('/novels/create');
  // Two blanks are not an empty field, so a mere check for any content would let this title pass.
  await page.locator('#title').fill('  ');
  await click('Create Novel');
  await page.waitForSelector('#title[aria-invalid=true]');
});

test.each([
  ['acts_chapters_scenes', '.act-card .chapter-card .scene-card', 'H1 H2 H3 H4'],
  ['chapters_scenes', '.flat-cards > .chapter-card .scene-card', 'H1 H2 H3'],
  ['scenes_only', '.flat-cards > .scene-card', 'H1 H2'],
])(
  'a new novel in the mode %s opens in the manuscript, and its storyboard shows the right levels',
  async (mode, card, levels) => {
    await go('/novels/create');
    // The form resets its fields once after it has appeared, and then chooses a language.
    await see('English (United States)');
    await page.locator('#title').fill(`The Weir, ${mode}`);
    await page.locator(`[data-structure-mode=${mode}]`).click();
    await click('Create Novel');
    // The focus in the text editor shows that the novel has been created and opened. Before that,
    // the address would still be that of the form and hold no id.
    await page.waitForSelector('.scene-text .ProseMirror:focus');
    // For "#/novels/abc/manuscript" the split gives "#", "novels", "abc" and "manuscript", so the
    // id is at index 2.
    const id = await page.evaluate(() => location.hash.split('/')[2]!);
    expect(await call('novels.getOne', id)).toMatchObject({
      title: `The Weir, ${mode}`,
      structureMode: mode,
    });

    await go(`/novels/${id}/storyboard`);
    await page.waitForSelector(card);
    expect(await page.$$('.scene-card')).toHaveLength(1);
    // The headings come in document order. "H1 H2 H3 H4" thus means one heading for each level,
    // with no level skipped and none used twice. A mode with fewer levels moves its cards up: with
    // scenes only, the scene is an H2.
    const headings = await page.$$eval('h1, h2, h3, h4', (all) => all.map(({ tagName }) => tagName));
    expect(headings.join(' ')).toBe(levels);
  },
);

// The chapter has no title here, so its placeholder is used. The name of the act is added only in
// the mode that shows acts.
test.each([
  ['acts_chapters_scenes', 'Novel view: Untitled Chapter — Untitled Act'],
  ['chapters_scenes', 'Novel view: Untitled Chapter'],
])('in the mode %s the view of a chapter is called "%s"', async (structureMode, name) => {
  const { id } = await call<Novel>('novels.create', { title: 'Tide', structureMode });
  const [act] = await call<Act[]>('acts.getOutline', id);
  await go(`/novels/${id}/manuscript/chapter/${act!.chapters![0]!.id}`);
  await page.waitForSelector(`[aria-label="${name}"]`);
});

// The scenes start as "one two" in the first chapter and "three four" in the second. Until the
// test that moves a scene by keyboard and cancels with Escape, the tests put this order back
// before they end. The later ones depend on the changed order, and the last one removes the novel,
// so they can't be rearranged freely.
describe('a novel with two chapters', () => {
  let id: string;
  let act: string;
  let chapters: string[];

  /** The stored summaries of the scenes, by chapter. */
  const stored = async () => {
    // Only the first act is read. The result has one string for each chapter, such as "one two"
    // and "three four", and an empty string for a chapter without scenes.
    const [first] = await call<Act[]>('acts.getOutline', id);
    return first!.chapters!.map(({ scenes }) => scenes!.map(({ summary }) => summary).join(' '));
  };
  // Gives the cards on the page in the same form as `stored`, so that one expected array serves
  // for both.
  const shown = () =>
    page.$$eval('.chapter-card', (cards) =>
      cards.map((card) =>
        [...card.querySelectorAll('.scene-summary')].map(({ textContent }) => textContent).join(' '),
      ),
    );
  // Checks the stored order first and then the cards. Both are polled, since neither the saving
  // nor the drawing is finished when the key or mouse event returns.
  const isEverywhere = async (order: string[]) => {
    await eventually(async () => expect(await stored()).toEqual(order));
    await eventually(async () => expect(await shown()).toEqual(order));
  };
  // Finds the drag handle of a card by the exact summary of its scene. The function in the page
  // gives undefined until such a card exists, and `waitForFunction` repeats it until then, so this
  // can be called while the board is still being drawn.
  const handleOf = async (summary: string) => {
    const handle = await page.waitForFunction(
      (words) =>
        [...document.querySelectorAll('.scene-card')]
          .find((card) => card.querySelector('.scene-summary')?.textContent === words)
          ?.querySelector<HTMLElement>('.scene-drag-handle'),
      {},
      summary,
    );
    return handle as ElementHandle<HTMLElement>;
  };

  beforeAll(async () => {
    id = (await call<Novel>('novels.create', { title: 'Salt' })).id;
    const [first] = await call<Act[]>('acts.getOutline', id);
    act = first!.id;
    const second = await call<{ id: string }>('chapters.create', { actId: act, title: 'Iron' });
    chapters = [first!.chapters![0]!.id, second.id];
    // The first chapter already has a scene, so this one only gets its summary. The loop below
    // adds the other three, and each new scene goes to the end of its chapter, which makes the
    // order of the rows matter.
    await call('scenes.update', first!.chapters![0]!.scenes![0]!.id, { summary: 'one' });
    for (const [chapterId, summary] of [
      [chapters[0], 'two'],
      [chapters[1], 'three'],
      [chapters[1], 'four'],
    ]) {
      const scene = await call<{ id: string }>('scenes.create', { chapterId });
      await call('scenes.update', scene.id, { summary });
    }
    await go(`/novels/${id}/storyboard`);
    await page.waitForSelector('.scene-card');
  });

  test('a scene can be dragged into another chapter, and undo moves it back', async () => {
    const from = await (await handleOf('one')).boundingBox();
    const to = await (await page.waitForSelector(
      `[data-chapter-id="${chapters[1]}"] .scene-card`,
    ))!.boundingBox();
    // The offset of 10 pixels puts the pointer inside the handle rather than on its corner.
    await page.mouse.move(from!.x + 10, from!.y + 10);
    await page.mouse.down();
    // The steps produce a series of mouse moves instead of a single jump. The target is 10 pixels
    // above the lower edge of the card "three", so the scene lands behind it: "three one four".
    await page.mouse.move(to!.x + 40, to!.y + to!.height - 10, { steps: 20 });
    // The mouse button may be released only after the page has marked the place in the other
    // chapter. An earlier release could drop the scene where it came from.
    await page.waitForSelector(`[data-chapter-id="${chapters[1]}"] .place-of-carried-item`);
    await page.mouse.up();
    await isEverywhere(['two', 'three one four']);

    await pressWithControl('z');
    await isEverywhere(['one two', 'three four']);
    await pressWithControl('y');
    await isEverywhere(['two', 'three one four']);
    // This last undo restores the order that the next test starts from.
    await pressWithControl('z');
    await isEverywhere(['one two', 'three four']);
  });

  test('a redo right after an undo works before the moved card has the focus again', async () => {
    await (await handleOf('one')).focus();
    // Space picks the card up, ArrowRight takes it to the next chapter and the second Space drops
    // it. "one" was the first in its chapter and becomes the first in the other.
    for (const key of ['Space', 'ArrowRight', 'Space'] as const) await page.keyboard.press(key);
    await isEverywhere(['two', 'one three four']);
    await pressWithControl('z');
    await isEverywhere(['one two', 'three four']);
    // All of this runs in one call inside the page, so the redo key is sure to arrive while no
    // card has the focus. With separate commands from the test, the focus could be back before the
    // key is sent.
    await (await handleOf('one')).evaluate((handle) => {
      handle.blur();
      // The event has to bubble, since it is sent to the body and a listener on the document or
      // window would not get it otherwise.
      const key = { key: 'y', code: 'KeyY', ctrlKey: true, bubbles: true, cancelable: true };
      document.body.dispatchEvent(new KeyboardEvent('keydown', key));
      requestAnimationFrame(() => handle.focus());
    });
    await isEverywhere(['two', 'one three four']);
    await pressWithControl('z');
    await isEverywhere(['one two', 'three four']);
  });

  test('keys pressed during an undo act on the element that had the focus then', async () => {
    const [isPressed, letGo] = deferred();
    // Holds back the redo until `letGo` is called. The undo key, the change of focus and Enter
    // therefore all come while the redo is still under way. There is something to redo only
    // because the test before ended with an undo.
    delayRequest(program, undoHistory.redo.channel, () => isPressed);
    await (await handleOf('one')).focus();
    await pressWithControl('y');
    await pressWithControl('z');
    // Enter now belongs to this button. If it waited for the redo and the undo and then went to
    // the card that gets the focus back, no menu would open.
    await page.focus('header button[aria-haspopup]');
    await page.keyboard.press('Enter');
    letGo();
    await page.waitForSelector('[role=menu], [role=dialog]');
    await page.keyboard.press('Escape');
    await page.waitForSelector('[role=menu], [role=dialog]', { hidden: true });
    // The redo and the undo cancel each other out, so the order is the same as before.
    await isEverywhere(['one two', 'three four']);
  });

  test('a click on Redo during an undo is not lost', async () => {
    await (await handleOf('one')).focus();
    await pressWithControl('y');
    await isEverywhere(['two', 'one three four']);
    const [isClicked, letGo] = deferred();
    delayRequest(program, undoHistory.undo.channel, () => isClicked);
    await pressWithControl('z');
    // The button is marked as busy while the undo is held back. Only with this wait is it certain
    // that the click on Redo comes during the undo and not before it.
    await page.waitForSelector('[aria-label=Undo][aria-busy=true]');
    await page.click('[aria-label=Redo]');
    letGo();
    await isEverywhere(['two', 'one three four']);
    await page.click('[aria-label=Undo]');
    await isEverywhere(['one two', 'three four']);
  });

  // The text of each row is part of the test's name and also selects the branch below.
  test.each(['before the history has loaded', 'in the open history'])(
    'after a deletion the undo key and Enter restore the scene: %s',
    async (when) => {
      const actions = (await handleOf('two')).evaluateHandle(
        (handle) => handle.closest('.scene-card')!.querySelector<HTMLElement>('[aria-label$="Actions"]')!,
      );
      await (await actions).focus();
      await page.keyboard.press('Enter');
      await page.locator('[role=menuitem]::-p-text(Delete)').click();
      await page.locator('[role=dialog] button::-p-text(Delete)').click();
      await isEverywhere(['one', 'three four']);
      // The dialog must be gone before the undo key, which is meant for the storyboard and not for
      // the dialog.
      await page.waitForSelector('[role=dialog]', { hidden: true });
      const [isPressed, letGo] = deferred();
      // In this case the list of steps is held back until Enter has been pressed, so the page must
      // remember the key until it has something to confirm. In the other case the test waits for
      // the open menu first, and `letGo` releases nothing.
      if (when === 'before the history has loaded')
        delayRequest(program, undoHistory.list.channel, () => isPressed);
      // After a deletion this key doesn't undo at once: it opens the history as a menu, and Enter
      // then confirms the step.
      await pressWithControl('z');
      if (when !== 'before the history has loaded') await page.waitForSelector('[role=menu]');
      await page.keyboard.press('Enter');
      letGo();
      await eventually(async () => expect(await stored()).toEqual(['one two', 'three four']));
      await page.waitForSelector('[role=menu]', { hidden: true });
      await go(`/novels/${id}/storyboard`);
      await isEverywhere(['one two', 'three four']);
    },
  );

  test('the next click works after a scene was dropped at its old place', async () => {
    const place = await (await handleOf('one')).boundingBox();
    const [x, y] = [place!.x + 10, place!.y + 10];
    await page.mouse.move(x, y);
    await page.mouse.down();
    // Moves 30 pixels to the right and 5 down to begin a drag, and then back to the starting
    // point, so the drop changes no order.
    await page.mouse.move(x + 30, y + 5, { steps: 5 });
    await page.waitForSelector('.carried-item');
    await page.mouse.move(x, y, { steps: 5 });
    await page.mouse.up();
    await page.waitForSelector('.carried-item', { hidden: true });
    // A drag commonly ends with a click that the page has to ignore. If the page were still
    // waiting to ignore one after this drop, it would swallow this click and no menu would open.
    await page.click('header button[aria-haspopup]');
    await page.waitForSelector('[role=menu], [role=dialog]');
    await page.keyboard.press('Escape');
    await page.waitForSelector('[role=menu], [role=dialog]', { hidden: true });
  });

  test('text typed after the name of a new chapter becomes the summary of its first scene', async () => {
    await page.locator('button::-p-text(New Chapter)').click();
    // Nothing waits for the title field between the click and the typing, so the focus has to be
    // there at once. The same holds for the summary after Enter.
    await page.keyboard.type('Lead');
    await page.keyboard.press('Enter');
    await page.keyboard.type('five', { delay: 10 });
    await isEverywhere(['one two', 'three four', 'five']);
    const [first] = await call<Act[]>('acts.getOutline', id);
    // The new chapter is added behind the other two, so it has index 2.
    const { id: added, title } = first!.chapters![2]!;
    expect(title).toBe('Lead');
    // Removes the chapter again, because the tests that follow expect only two.
    await call('chapters.delete', added);
    await isEverywhere(['one two', 'three four']);
  });

  test('a scene dropped on the button below a chapter becomes its last one', async () => {
    const from = await (await handleOf('one')).boundingBox();
    // Takes the button itself as the target, not a card. The place behind the last scene must be
    // reachable there: "one" ends behind "four".
    const to = await (await page.$(
      `.chapter-card[data-chapter-id="${chapters[1]}"] .add-scene`,
    ))!.boundingBox();
    await page.mouse.move(from!.x + 10, from!.y + 10);
    await page.mouse.down();
    await page.mouse.move(to!.x + 50, to!.y + 20, { steps: 20 });
    await page.waitForSelector(`[data-chapter-id="${chapters[1]}"] .place-of-carried-item`);
    await page.mouse.up();
    await isEverywhere(['two', 'three four one']);
    await pressWithControl('z');
    await isEverywhere(['one two', 'three four']);
  });

  test('Escape cancels dragging a scene', async () => {
    const from = await (await handleOf('one')).boundingBox();
    const to = await (await handleOf('four')).boundingBox();
    await page.mouse.move(from!.x + 10, from!.y + 10);
    await page.mouse.down();
    await page.mouse.move(to!.x + 20, to!.y + 30, { steps: 20 });
    await page.waitForSelector(`[data-chapter-id="${chapters[1]}"] .place-of-carried-item`);
    await page.keyboard.press('Escape');
    // The carried card has to vanish on Escape, while the mouse button is still down. The release
    // that follows must then no longer count as a drop.
    await page.waitForSelector('.carried-item', { hidden: true });
    await page.mouse.up();
    await isEverywhere(['one two', 'three four']);
  });

  test('a scene can be moved by keyboard, and Escape cancels the move', async () => {
    await (await handleOf('two')).focus();
    for (const key of ['Space', 'ArrowRight', 'Escape'] as const) await page.keyboard.press(key);
    expect(await shown()).toEqual(['one two', 'three four']);
    // The live region tells a screen reader where the card is after the cancelled move: "two" is
    // again the second of two scenes in its chapter.
    await page.waitForSelector('[aria-live=assertive]::-p-text(2 of 2)');
    for (const key of ['Space', 'ArrowRight', 'ArrowDown', 'Space'] as const) await page.keyboard.press(key);
    // This move is not undone. The tests below start from "one" and "three four two".
    await isEverywhere(['one', 'three four two']);
  });

  test('keeps the scroll position of its storyboard', async () => {
    // The low window makes the storyboard taller than the view, as it could not be scrolled by 130
    // pixels otherwise.
    await page.setViewport({ width: 1400, height: 300 });
    await page.evaluate(() => window.scrollTo(0, 130));
    await go(`/novels/${id}/manuscript/all`);
    await page.waitForSelector('.scene .ProseMirror');
    await go(`/novels/${id}/storyboard`);
    await page.waitForSelector('.scene-card');
    // This is read once, without polling, so the position must already be restored when the first
    // card is there.
    expect(await page.evaluate(() => window.scrollY)).toBe(130);
    await page.evaluate(() => window.scrollTo(0, 0));
    await go(`/novels/${id}/settings`);
    await page.waitForSelector('#title');
    // The second half checks the opposite direction: the 100 pixels scrolled in the settings must
    // not carry over to the storyboard, which was left at 0.
    await page.evaluate(() => window.scrollTo(0, 100));
    await go(`/novels/${id}/storyboard`);
    await page.waitForSelector('.scene-card');
    expect(await page.evaluate(() => window.scrollY)).toBe(0);
    await page.setViewport({ width: 1400, height: 900 });
  });

  test('shows the titles of acts even in the narrowest window', async () => {
    await page.setViewport({ width: 638, height: 720 });
    const widthOfTitle = () => page.$eval('.act-card .card-title', (title) => title.clientWidth);
    // The layout follows the new width with some delay, hence the polling. The width is in pixels.
    await eventually(async () => expect(await widthOfTitle()).toBeGreaterThan(80));
    await page.setViewport({ width: 1400, height: 900 });
  });

  test('can be renamed, even if the settings are left at once', async () => {
    await go(`/novels/${id}/settings`);
    await page.waitForSelector('#title');
    await replaceText('#title', 'Salt and Iron');
    // Leaves the page directly after the last letter, so a change that is still waiting to be
    // saved must not be lost. The tests below look for the new title.
    await go('/novels');
    await eventually(async () => expect(await titles()).toContain('Salt and Iron'));
  });

  test('keeps its title when the field is emptied', async () => {
    await go(`/novels/${id}/settings`);
    await page.locator('#title').click({ count: 3 });
    await page.keyboard.press('Backspace');
    // Tab leaves the field, which must then show the old title again. Below, the page itself is
    // left while the field is still empty, and the stored title must survive that as well.
    await page.keyboard.press('Tab');
    expect(await page.$eval('#title', (field) => (field as HTMLInputElement).value)).toBe('Salt and Iron');
    await page.locator('#title').click({ count: 3 });
    await page.keyboard.press('Backspace');
    await go('/novels');
    await eventually(async () => expect(await titles()).toContain('Salt and Iron'));
  });

  test('asks before its structure changes, with a warning only if levels are lost', async () => {
    await go(`/novels/${id}/settings`);
    const choose = (mode: string) => page.locator(`[data-structure-mode=${mode}]`).click();
    const question = () => page.$eval('[role=dialog]', (dialog) => dialog.textContent);
    // The first choice is cancelled and then made again. The question has to come a second time,
    // which shows that Cancel did not apply the mode.
    await choose('scenes_only');
    await click('Cancel');
    await page.waitForSelector('[role=dialog]', { hidden: true });
    await choose('scenes_only');
    expect(await question()).toContain('This change will flatten the outline');
    await click('Apply the change');
    // All scenes are now in one chapter, in reading order: "one" and "three four two" become "one
    // three four two".
    await eventually(async () => expect(await stored()).toEqual(['one three four two']));
    // The old dialog must be gone before the next choice, because `question` reads the first
    // dialog it finds and could return the old text.
    await page.waitForSelector('[role=dialog]', { hidden: true });
    // From scenes only, both of these modes add levels and lose none, so the question must come
    // without the warning.
    for (const mode of ['acts_chapters_scenes', 'chapters_scenes']) {
      await choose(mode);
      expect(await question()).not.toContain('flatten');
      await click('Cancel');
      await page.waitForSelector('[role=dialog]', { hidden: true });
    }
  });

  test('is removed only after a question, even if its form is invalid', async () => {
    await go(`/novels/${id}/settings`);
    await page.waitForSelector('#title');
    // The empty title makes the form invalid. Removing the novel must not depend on that, and
    // neither of the two clicks may be blocked by it.
    await page.locator('#title').click({ count: 3 });
    await page.keyboard.press('Backspace');
    await click('Remove novel');
    await page.locator('[role=dialog] ::-p-text(Cancel)').click();
    expect(await call('novels.getOne', id)).toMatchObject({ title: 'Salt and Iron' });
    await click('Remove novel');
    await page.locator('[role=dialog] button:last-child').click();
    await page.waitForFunction(() => location.hash === '#/novels');
    // Asking for a novel that is gone gives null and not an error.
    expect(await call('novels.getOne', id)).toBeNull();
    await eventually(async () => expect(await titles()).not.toContain('Salt and Iron'));
  });
});

test.each([
  ['chapters_scenes', 'chapter'],
  ['scenes_only', 'scene'],
])('a card can be moved by keyboard in the mode %s, and undo moves it back', async (structureMode, kind) => {
  const { id } = await call<Novel>('novels.create', { title: 'Tide', structureMode });
  const [act] = await call<Act[]>('acts.getOutline', id);
  const chapterId = act!.chapters![0]!.id;
  // A new novel has just one chapter and one scene. A second card of the tested kind is needed so
  // that the order can change at all.
  if (kind === 'chapter') await call('chapters.create', { actId: act!.id });
  else await call('scenes.create', { chapterId });
  // Compares ids instead of titles, since the two cards have no titles or summaries that would
  // tell them apart.
  const stored = async () => {
    const [{ chapters }] = (await call<Act[]>('acts.getOutline', id)) as [Required<Act>];
    return (kind === 'chapter' ? chapters : chapters[0]!.scenes!).map((part) => part.id);
  };
  const [one, two] = await stored();
  await go(`/novels/${id}/storyboard`);
  await (await page.waitForSelector(`[data-${kind}-id="${one}"] .${kind}-drag-handle`))!.focus();
  for (const key of ['Space', 'ArrowRight', 'Space'] as const) await page.keyboard.press(key);
  await eventually(async () => expect(await stored()).toEqual([two, one]));
  // The store can have the new order before the page knows that saving is done. The undo key waits
  // for the page's own message.
  await see('order saved.');
  await pressWithControl('z');
  await eventually(async () => expect(await stored()).toEqual([one, two]));
});

test('an undo right after a change of the structure is for that change', async () => {
  const { id } = await call<Novel>('novels.create', { title: 'The Flat Weir' });
  await go(`/novels/${id}/settings`);
  await page.locator('[data-structure-mode=scenes_only]').click();
  await click('Apply the change');
  // Comes directly after the click, without waiting for the new structure. The entry that gets the
  // focus in the history must still be this change and not an older step.
  await pressWithControl('z');
  const step = await page.waitForSelector('[role=menuitem]:focus');
  expect(await step!.evaluate(({ textContent }) => textContent)).toContain('Changed structure mode');
  await page.keyboard.press('Enter');
  // The novel was created without a mode, and this is the mode it had by default.
  await eventually(async () =>
    expect(await call('novels.getOne', id)).toMatchObject({ structureMode: 'acts_chapters_scenes' }),
  );
});

test('letters typed in a title are kept while its card moves to another act', async () => {
  const { id: novelId } = await call<Novel>('novels.create', { title: 'Tide' });
  const [from] = await call<Act[]>('acts.getOutline', novelId);
  const chapterId = from!.chapters![0]!.id;
  const { id: toActId } = await call<Act>('acts.create', { novelId });
  await go(`/novels/${novelId}/storyboard`);
  const title = `[data-chapter-id="${chapterId}"] .card-title`;
  await page.locator(title).click({ count: 3 });
  await page.keyboard.type('The ferry');
  // The only chapter of the first act leaves it, so the remaining order there is empty and the new
  // act holds just this chapter.
  const orders = { fromOrder: [], toOrder: [chapterId] };
  // Moves the chapter by a direct request while the caret is in its title. The card is then drawn
  // in another act, and the focus has to follow it.
  await call('chapters.move', { chapterId, fromActId: from!.id, toActId, ...orders });
  await page.waitForSelector(`[data-act-id="${toActId}"] ${title}:focus`);
  // Typed without a new click. The letters must go behind "The ferry", so the caret has to keep
  // its place along with the focus.
  await page.keyboard.type(' sinks');
  await eventually(async () =>
    expect(await call('chapters.getOne', chapterId)).toMatchObject({ title: 'The ferry sinks' }),
  );
});

test('after the undo of a move, letters for the summary on the moved card go into it', async () => {
  const { id: novelId } = await call<Novel>('novels.create', { title: 'Tide' });
  const [act] = await call<Act[]>('acts.getOutline', novelId);
  const { id: fromChapterId, scenes } = act!.chapters![0]!;
  const sceneId = scenes![0]!.id;
  const { id: toChapterId } = await call<Chapter>('chapters.create', { actId: act!.id });
  // Prepares the move that the undo key will take back: the only scene of the first chapter goes
  // to the second.
  await call('scenes.move', { sceneId, fromChapterId, toChapterId, fromOrder: [], toOrder: [sceneId] });
  await go(`/novels/${novelId}/storyboard`);
  await page.locator(`[data-chapter-id="${toChapterId}"] .summary-text`).click();
  await pressWithControl('z');
  // The typing starts without waiting for the undo, so the first letters may come while the card
  // is changing chapters. The check below asks for both the old chapter and the complete text.
  await page.keyboard.type('The ferry sinks.');
  await eventually(async () =>
    expect(await call('scenes.getOne', sceneId)).toMatchObject({
      chapterId: fromChapterId,
      summary: 'The ferry sinks.',
    }),
  );
});

test('letters go into the title of a new chapter that was undone and redone, and into no other title', async () => {
  const { id: novelId } = await call<Novel>('novels.create', { title: 'Tide' });
  // Gives the title of the act first and then those of its chapters, so a letter that went astray
  // into any of them shows up in the comparison.
  const titles = async () => {
    const [act] = await call<Act[]>('acts.getOutline', novelId);
    return [act!.title, ...act!.chapters!.map(({ title }) => title)];
  };
  const [act, first] = (await titles()) as [string, string];
  await go(`/novels/${novelId}/storyboard`);
  await page.locator('main button::-p-text(New Chapter)').click();
  await page.keyboard.type('Fog');
  // Two undos and two redos in a row cancel out, and no step waits for the one before. The new
  // chapter must be back with "Fog", and the focus must be in its title again, for "gy" to
  // complete the word.
  for (const key of ['z', 'z', 'y', 'y'] as const) await pressWithControl(key);
  await page.keyboard.type('gy');
  await eventually(async () => expect(await titles()).toEqual([act, first, 'Foggy']));

  await page.locator('.act-card .card-title').click();
  await page.keyboard.type('Low water');
  await eventually(async () => expect(await titles()).toEqual(['Low water', first, 'Foggy']));
  // The new mode takes away the title that has the focus. The letters typed next must go into no
  // other title, so the final comparison contains "!" but not " again".
  await call('novels.update', novelId, { structureMode: 'chapters_scenes' });
  await page.waitForSelector('.act-card', { hidden: true });
  await page.keyboard.type(' again');
  await page.locator('.chapter-card .card-title').click();
  // The click may put the caret anywhere in the text. End makes sure that the mark is added behind
  // it.
  await page.keyboard.press('End');
  await page.keyboard.type('!');
  await eventually(async () => expect(await titles()).toEqual(['Low water', `${first}!`, 'Foggy']));
});

test('Enter moves from the title of a card to the first one inside it', async () => {
  const { id: novelId } = await call<Novel>('novels.create', { title: 'Tide' });
  await go(`/novels/${novelId}/storyboard`);
  await page.locator('.act-card .card-title').click();
  // "\r" is typed as the Enter key. The first one goes from the act to its first chapter, the
  // second from there to the summary of its first scene.
  await page.keyboard.type('Low water\rThe ferry\rMara counts the boats.');
  await eventually(async () => {
    const [act] = (await call<Act[]>('acts.getOutline', novelId)) as [Act];
    const [chapter] = act.chapters!;
    expect([act.title, chapter!.title, chapter!.scenes![0]!.summary]).toEqual([
      'Low water',
      'The ferry',
      'Mara counts the boats.',
    ]);
  });
});

test('letters typed right after adding a card go into it', async () => {
  const { id: novelId } = await call<Novel>('novels.create', { title: 'Tide' });
  await go(`/novels/${novelId}/storyboard`);
  for (const [button, words] of [
    ['New Scene', 'Mara counts the boats.'],
    ['New Chapter', 'The ferry'],
    ['New Act', 'Low water'],
  ] as const) {
    await page.locator(`main button ::-p-text(${button})`).click();
    await page.keyboard.type(words);
  }
  // Adds a scene and then clicks a title at once. The new card must not take the focus back from
  // the title, or "Mara waits" would end up in the wrong place.
  await page.locator('main button ::-p-text(New Scene)').click();
  await page.keyboard.type('Fog.');
  await page.locator('.chapter-card .card-title').click();
  await page.keyboard.type('Mara waits');
  await eventually(async () => {
    const acts = await call<Act[]>('acts.getOutline', novelId);
    const chapters = acts.flatMap((act) => act.chapters!);
    const summaries = chapters.flatMap((chapter) => chapter.scenes!.map(({ summary }) => summary));
    expect(summaries).toContain('Mara counts the boats.');
    // The list spans all acts and has just two entries, so the act added above must come without a
    // chapter.
    expect(chapters.map(({ title }) => title)).toEqual(['Mara waits', 'The ferry']);
    expect(acts.map(({ title }) => title)).toContain('Low water');
  });
});

test.each(['manuscript', 'manuscript/all', 'storyboard', 'settings'])(
  'the page of a missing novel says so: %s',
  async (screen) => {
    await go(`/novels/nothing/${screen}`);
    await see('Novel not found.');
    // Leaves the page of the missing novel, so that the next row finds the text on a page it has
    // opened itself.
    await go('/novels');
  },
);

test('the navigation buttons have the same places on all pages of a novel', async () => {
  const { id } = await call<Novel>('novels.create', { title: 'Still Water' });
  const positions: string[] = [];
  // The screens are listed in the order of their buttons, since the index also says which button
  // must be marked as the current page.
  for (const [index, screen] of ['manuscript/all', 'storyboard', 'settings', 'chats'].entries()) {
    await go(`/novels/${id}/${screen}`);
    const isOpen = (at: number) =>
      document.querySelectorAll('nav .main-nav-button')[at]?.ariaCurrent === 'page';
    // The function runs in the page and can't see the variables of this test, so the index is
    // passed as an argument. Without this wait, the positions could be measured on the page
    // before.
    await page.waitForFunction(isOpen, {}, index);
    const lefts = await page.$$eval('nav .main-nav-button', (all) =>
      all.map((button) => button.getBoundingClientRect().left),
    );
    // Joined to a string, because a Set compares arrays by identity. Four equal strings leave a
    // set of size 1.
    positions.push(lefts.join());
  }
  expect(new Set(positions).size).toBe(1);
});

test('a menu has its final height in its first frame', async () => {
  await go('/novels');
  const gear = await page.waitForSelector('[aria-label="AI & Support"]');
  // Clicking and measuring happen in one call inside the page. Separate commands would take longer
  // than a frame and miss the first height.
  const heights = await gear!.evaluate(async (button) => {
    (button as HTMLElement).click();
    await new Promise(requestAnimationFrame);
    const menu = document.querySelector('.MuiMenu-paper')!;
    const heightNow = () => menu.getBoundingClientRect().height;
    const first = heightNow();
    // This covers running CSS transitions too. When they have finished, the second height is the
    // final one, and a menu that grows into its size would give two different values.
    await Promise.all(menu.getAnimations().map(({ finished }) => finished));
    return [first, heightNow()];
  });
  expect(heights[0]).toBe(heights[1]);
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=menu]', { hidden: true });
});

test('a link followed while the manuscript opens leads to its own page', async () => {
  const { id } = await call<Novel>('novels.create', { title: 'The Weir' });
  await go('/novels');
  await page.evaluate(async (novel) => {
    // Follows an address as a click on a link does, without needing such a link on the page.
    const follow = (address: string) => {
      const link = Object.assign(document.createElement('a'), { href: `#${address}` });
      document.body.append(link);
      link.click();
      link.remove();
    };
    follow(`${novel}/manuscript`);
    // The second link is followed as soon as the address has changed, while the manuscript is
    // still opening. Its opening must not pull the address back afterwards.
    while (!location.hash.includes('/manuscript')) await new Promise(requestAnimationFrame);
    follow(`${novel}/settings/labels`);
  }, `/novels/${id}`);
  await page.waitForFunction(() => location.hash.endsWith('/settings/labels'));
  await see('Add Label');
});

test('a novel that opens slowly does not replace a page that was opened since', async () => {
  await call<Novel>('novels.create', { title: 'The Slow Weir' });
  await go('/novels');
  // The saved view position is held back until the prompts page is open, so the novel can't finish
  // opening before the writer has gone elsewhere.
  const line = delayRequest(program, novelViewPositions.get.channel, () =>
    page.waitForFunction(() => location.hash.startsWith('#/prompts')),
  );
  await page.locator('.MuiCardActionArea-root::-p-text(The Slow Weir)').click();
  // Polls the recorded requests for a channel. The spy also sees requests that it doesn't delay,
  // which is why it can serve for the texts as well.
  const untilAsked = ({ channel }: { channel: string }) =>
    eventually(() => expect(line.mock.calls.map(([name]) => name)).toContain(channel));
  await untilAsked(novelViewPositions.get);
  await go('/prompts');
  // The texts are the last request before a novel opens.
  await untilAsked(scenes.getTexts);
  // One round for each of the five letters. Each round waits for a timer in the page, which gives
  // a late change of the address time to happen before the check.
  for (const _ of 'quiet') await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)));
  expect(await page.evaluate(() => location.hash)).toBe('#/prompts');
});

test.each([
  ['the sample novel', sampleNovel.importOrOpen, '/novels', 'See Sample Novel', 'Sample novel imported.'],
  ['a new novel', novels.create, '/novels/create', 'Create Novel', 'Novel created'],
])(
  '%s does not replace a page that was opened while it was made',
  async (_, { channel }, path, button, notice) => {
    await go(path);
    if (path.endsWith('create')) await replaceText('#title', 'The Late Weir');
    // Here the answer is delayed and not the request: the novel is made, but the page learns of it
    // only when the prompts are open.
    const made = delayAnswer(program, channel, () =>
      page.waitForFunction(() => location.hash.startsWith('#/prompts')),
    );
    await click(button);
    await eventually(() => expect(made.mock.calls.map(([name]) => name)).toContain(channel));
    await go('/prompts');
    // The notice shows that the page has dealt with the late answer. Without this wait, the
    // address would be checked too early to prove anything.
    await see(notice);
    expect(await page.evaluate(() => location.hash)).toBe('#/prompts');
  },
);

test('a new language can be chosen for a new novel', async () => {
  await go('/novels/create');
  await page.locator('[aria-label="Manage languages"]').click();
  await click('Add Language');
  // The new field must have the focus and its provisional name first. The typed name then replaces
  // that text.
  await page.waitForFunction(
    () => (document.activeElement as HTMLInputElement).value === 'Untitled language',
  );
  await page.keyboard.type('Old Norse');
  await page.locator('[role=dialog] [aria-label=Close]').click();
  await page.locator('[role=combobox][aria-label=Language]').click();
  await page.locator('[role=option]::-p-text(Old Norse)').click();
  await page.locator('#title').fill('Saga');
  await click('Create Novel');
  await page.waitForSelector('.scene-text .ProseMirror:focus');
  // Inside this test the local name hides the imported `novels` with its channels.
  const novels = await call<Novel[]>('novels.getList', { filter: { q: 'Saga' } });
  const languages = await call<{ id: string; name: string }[]>('languages.getList');
  expect(languages.find(({ name }) => name === 'Old Norse')?.id).toBe(novels[0]!.language);
});

test('the names of languages are unique, and Escape removes a new one', async () => {
  await go('/settings');
  await see('Add Language');
  const names = () =>
    page.$$eval('[data-language-id] input', (fields) =>
      (fields as HTMLInputElement[]).map(({ value }) => value),
    );
  // Other tests may have added languages, so each expectation below is relative to this list.
  const before = await names();
  const add = async () => {
    // A mouse could miss the button, which may be moving or covered by suggestions.
    const button = await page.waitForSelector('button::-p-text(Add Language)');
    await button!.evaluate((own) => (own as HTMLElement).click());
    await page.waitForFunction(() =>
      (document.activeElement as HTMLInputElement).value?.startsWith('Untitled language'),
    );
  };
  await add();
  await page.keyboard.type('Klin');
  // The first Escape only closes the suggestions and keeps the name. The second one, below,
  // removes the new language.
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=listbox]', { hidden: true });
  expect(await names()).toEqual([...before, 'Klin']);
  await page.keyboard.press('Escape');
  await eventually(async () => expect(await names()).toEqual(before));
  await add();
  // A blank and a capital letter don't make a name different. This one counts as taken, so the
  // field falls back to "Untitled language", and the language added next gets "Untitled language
  // 2".
  await page.keyboard.type(` ${before[0]!.toUpperCase()}`);
  await add();
  await eventually(async () =>
    expect(await names()).toEqual([...before, 'Untitled language', 'Untitled language 2']),
  );
  // Enter confirms the name. Escape no longer removes it.
  await page.keyboard.type('Klingon');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => !document.querySelector('[role=listbox]'));
  await page.keyboard.press('Escape');
  await eventually(async () => expect(await names()).toEqual([...before, 'Untitled language', 'Klingon']));

  // Letters typed before the writer chose a name that is taken may be saved already.
  const isSaved = async (name: string) =>
    expect((await call<{ name: string }[]>('languages.getList')).map((one) => one.name)).toContain(name);
  const chooseDutch = async () => {
    await page.keyboard.type('Dutc');
    await eventually(() => isSaved('Dutc'));
    await page.locator('[role=option]::-p-text(Dutch)').click();
  };
  await add();
  await chooseDutch();
  // A new language for which a taken name was chosen disappears again, although "Dutc" had already
  // been saved for it.
  await eventually(async () => expect(await names()).toEqual([...before, 'Untitled language', 'Klingon']));
  await page.locator('input[value=Klingon]').click({ count: 3 });
  await chooseDutch();
  // An older language gets back the name it had before the typing, not the saved fragment "Dutc".
  await eventually(() => isSaved('Klingon'));
  expect(await names()).toEqual([...before, 'Untitled language', 'Klingon']);
  await page.locator('input[value=Klingon]').click({ count: 3 });
  await page.keyboard.type('Latv');
  // ArrowDown highlights the first suggestion, and Enter then takes it. The wait between them
  // makes sure that "Latvian" has to replace a name that is already stored.
  await page.keyboard.press('ArrowDown');
  await eventually(() => isSaved('Latv'));
  await page.keyboard.press('Enter');
  await eventually(async () => expect(await names()).toEqual([...before, 'Untitled language', 'Latvian']));
  // The present name is a suggestion too.
  await page.keyboard.press('ArrowDown');
  await page.locator('[role=option]::-p-text(Latvian)').click();
  await page.waitForSelector('[role=listbox]', { hidden: true });
});

test('the list shows the ten newest novels, and a search finds the others', async () => {
  await call('novels.create', { title: 'The Oldest' });
  // Ten newer novels push "The Oldest" out of the list, along with the novels of earlier tests.
  for (let number = 1; number <= 10; number += 1) await call('novels.create', { title: `Volume ${number}` });
  // Goes to another page first, so that the list is opened anew and includes the novels created
  // past the page.
  await go('/novels/create');
  await go('/novels');
  await eventually(async () => expect(await titles()).toHaveLength(10));
  expect(await titles()).not.toContain('The Oldest');
  await page.type('#q', 'oldest');
  await eventually(async () => expect(await titles()).toEqual(['The Oldest']));
});

test('the menu of novels finds a title with either apostrophe', async () => {
  await call<Novel>('novels.create', { title: 'Кам’яний міст' });
  await go('/prompts');
  await page.locator('header button[aria-haspopup=menu]::-p-text(select a novel)').click();
  await page.waitForSelector('[role=menu] input:focus');
  // The title has a curved apostrophe and the search a straight one. The capitals and the blank at
  // the end must not matter either.
  await page.keyboard.type("КАМ'ЯНИЙ ");
  const found = () =>
    page.$$eval('[role=menu] [role=menuitem] .MuiListItemText-primary', (all) =>
      all.map((item) => item.textContent),
    );
  await eventually(async () => expect(await found()).toEqual(['Кам’яний міст']));
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=menu]', { hidden: true });
});

test('a page that is opened right after typing into the search stays open', async () => {
  await call('novels.create', { title: 'The Weir' });
  await go('/novels/create');
  await go('/novels');
  await page.locator('#q').click();
  await page.keyboard.type('w');
  await click('Create Novel');
  await see('Create a new Novel');
  // The search would have started by then.
  await new Promise((resolve) => setTimeout(resolve, 700));
  expect(await page.evaluate(() => location.hash)).toBe('#/novels/create');
});

test('the search in the list of novels is cleared by a restart', async () => {
  // This test needs a restart, so it uses programs of its own. Both runs get the same folder: what
  // was stored in the first must be there in the second.
  const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-shelf-'));
  const start = async () => {
    const started = await startForTest({ scripted: false, dataDir });
    await started.page.waitForFunction(() => location.hash.startsWith('#/novels'));
    return started;
  };
  const firstRun = await start();
  await firstRun.call('novels.create', { title: 'The Weir' });
  // The wait has to begin before the reload, or the navigation could be over by the time the test
  // listens for it. The reload makes the list show the novel that was created past the page.
  await Promise.all([firstRun.page.waitForNavigation(), firstRun.page.evaluate(() => location.reload())]);
  await firstRun.page.locator('#q').fill('ferry');
  // The search must have taken effect before the program stops, or there would be nothing for the
  // restart to clear.
  await firstRun.page.locator('::-p-text(No novels found.)').wait();
  await firstRun.stop();
  const today = await start();
  // The title appears only if the novel was kept and the search was not, as "ferry" doesn't match
  // it.
  await today.page.locator('::-p-text(The Weir)').wait();
  await today.stop();
  rmSync(dataDir, { recursive: true, force: true });
});
