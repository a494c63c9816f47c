/*
 * Drives the manuscript page of a running program in a real browser and checks that words, caret,
 * scroll position and undo history survive what a writer does. Most tests share one program and
 * page, each with a novel of its own written through the program's channels; tests that need a
 * restart or spoil the page start their own. The usual path is to write the novel, set the
 * location hash, place the caret, type, and then compare the page's text or the stored scene. Slow
 * or failing answers are made by holding back a single channel. What a test changes for longer is
 * put on a shared list and undone after it, so the order of tests should not matter.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { acts, novelPreferences, scenes, undoHistory } from '#shared/channels/index';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { Act, Chapter, Scene } from '#shared/records/structure';
import type { UndoHistoryEntry } from '#shared/records/undo';
import { answerLate, holdBack } from './support/hold-back';
import { untilCalm } from './support/inspect-page';
import { startProgram } from './support/program';
import { eventually } from './support/waiting';

/**
 * Cleanups that a running test has asked for. Tests push to it while they go, so a test that fails
 * halfway still has undone what it had registered up to then.
 */
const endings: (() => unknown)[] = [];
// Runs after each test. `splice(0)` empties the list before the first cleanup runs, so nothing is
// carried into the next test even when one of them throws. The reversed order undoes the latest
// change first, and each is awaited before the next starts.
afterEach(async () => {
  for (const end of endings.splice(0).reverse()) await end();
});

/**
 * Derived from the helper's return value, so it follows when `startProgram` returns something
 * else.
 */
type Program = Awaited<ReturnType<typeof startProgram>>;

/**
 * Without `dataDir` the choice of a data folder is left to `startProgram`. The window size is part
 * of the contract: several tests click at fixed points such as (700, 790) or compare with a height
 * of 800. It returns only once the address is on the novels, so callers can change the hash
 * without being overtaken by the first navigation.
 */
async function start(dataDir?: string) {
  const program = await startProgram({ scripted: false, dataDir });
  await program.page.setViewport({ width: 1300, height: 800 });
  await program.page.waitForFunction(() => location.hash.startsWith('#/novels'));
  return program;
}

/** Stays until the end: programs in one process share a log, which lies with the last one that was started. */
const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-manuscript-'));
// The folders made by `restarts` lie inside this one, hence `recursive`. `force` keeps a folder
// that is already gone from failing the run.
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** For all tests that write a novel of their own and need no new start. */
let program: Program;
// The novels written by earlier tests stay in this program. Tests that look for a novel by its
// title therefore rename theirs first, because `writeNovel` gives each the same title.
beforeAll(async () => {
  program = await start();
});
// An arrow function and not `program.stop` itself, since `program` is still unassigned when the
// hook is registered.
afterAll(() => program.stop());

/** One start after the other with the same data. */
function restarts() {
  // Made once per call of `restarts`, outside the returned function, so that each start it gives
  // opens the same data. Two calls of `restarts` share nothing.
  const dataDir = mkdtempSync(join(folder, 'data-'));
  return async () => {
    const started = await start(dataDir);
    // Registered even though a test may close or stop the program itself, so `stop` is also called
    // on a program that has already ended. It is there for tests that fail before they get that
    // far.
    endings.push(started.stop);
    return started;
  };
}

/**
 * The id depends only on the first twelve characters and the place, so a paragraph that merely
 * grows at its end keeps its identity: 'The river rose' and 'The river rose in the nig' at index 1
 * both give 'The river ro-1'. The index keeps paragraphs of one document apart when they begin
 * alike.
 */
const idOf = (text: string, index: number) => `${text.slice(0, 12)}-${index}`;

/**
 * One paragraph for each text, each with a single text node. The same texts in two scenes give the
 * same ids in both, so an id is unique within a scene only. Called with nothing it gives a
 * document without paragraphs.
 */
const paragraphs = (...texts: string[]): EditorDocument => ({
  type: 'doc',
  content: texts.map((text, index) => ({
    type: 'paragraph',
    attrs: { id: idOf(text, index) },
    content: [{ type: 'text', text }],
  })),
});

/** A novel whose scenes hold these texts, all in one chapter. */
async function writeNovel({ call }: Program, ...texts: EditorDocument[]) {
  // Relies on a new novel coming with an act, a chapter and a scene, which the non-null assertions
  // below take for granted. The title is the same for all novels written here.
  const { data: novel } = (await call('novels.create', { title: 'The Weir' })) as { data: { id: string } };
  const { data: acts } = (await call('acts.getOutline', novel.id)) as { data: Act[] };
  const chapter = acts[0]!.chapters![0]!;
  // The scene that came with the novel takes the first text, and further ones are created until
  // there is one for each. With no texts the loops do nothing and the novel keeps its one
  // untouched scene, whose id is still returned.
  const ids = [chapter.scenes![0]!.id];
  while (ids.length < texts.length) {
    const { data: scene } = (await call('scenes.create', { chapterId: chapter.id })) as { data: Scene };
    ids.push(scene.id);
  }
  // One after the other, so the updates enter the history of the story in the order of the scenes.
  for (const [index, content] of texts.entries()) await call('scenes.update', ids[index], { content });
  return { novelId: novel.id, sceneIds: ids };
}

/**
 * The editor of one scene. The scene's id is part of the selector because the page shows several
 * editors at once in the view of everything.
 */
const textIn = (sceneId: string) => `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;

/**
 * Changes only the hash, so the page is not loaded again and keeps its state in memory. It returns
 * as soon as the editor is in the document, which says nothing about the caret; tests that depend
 * on the arrival wait for the focus themselves.
 */
async function open(page: Page, address: string, sceneId: string) {
  await page.evaluate((hash) => {
    location.hash = hash;
  }, address);
  await page.waitForSelector(textIn(sceneId));
}

/**
 * Focus comes first, so that the selection is set in the editor that will get the keys. The words
 * must lie within one text node, and the first node that holds them wins: 'Low' in 'Low tide.' is
 * found at 0, so the caret goes to offset 3.
 */
async function putCaretAfter(page: Page, sceneId: string, words: string) {
  await page.focus(textIn(sceneId));
  await page.evaluate(
    (selector, sought) => {
      const texts = document.createTreeWalker(document.querySelector(selector)!, NodeFilter.SHOW_TEXT);
      while (texts.nextNode()) {
        const at = texts.currentNode.textContent!.indexOf(sought);
        if (at >= 0) return getSelection()!.collapse(texts.currentNode, at + sought.length);
      }
      // Without the error the caret would stay where the focus had put it, and the letters typed
      // next would land in a wrong place and blur the cause of the failure.
      throw new Error(`"${sought}" is not there`);
    },
    textIn(sceneId),
    words,
  );
}

/**
 * Paragraphs are joined without anything between them, so 'One.' and 'Two.' read as 'One.Two.',
 * and folded text counts too. Trimming hides spaces at both ends: a trailing blank that was typed
 * does not show in the expected strings.
 */
const shown = (page: Page, sceneId: string) => page.$eval(textIn(sceneId), (text) => text.textContent.trim());

/**
 * Asks the program and not the page. The result is JSON, so an expectation with its quotation
 * marks, such as '"Low tide."', pins down a whole text node, while one without them accepts more
 * words around it.
 */
async function stored({ call }: Program, sceneId: string): Promise<string> {
  const { data } = (await call('scenes.getOne', sceneId)) as { data: Scene };
  return JSON.stringify(data.content);
}

/** Until the test is over, by so many milliseconds: the program's answers come first. */
async function delayTimers(page: Page, delay: number) {
  // The original is kept on `window` because the cleanup runs in a separate evaluation and has no
  // other way to reach it. With a delay of 300 a timer of 50 ms fires after 350. Timers that were
  // set before keep their time.
  await page.evaluate((by) => {
    const onTime = window.setTimeout;
    const late = (run: () => void, after = 0) => onTime(run, after + by);
    Object.assign(window, { onTime, setTimeout: late });
  }, delay);
  // The page is shared, so later tests would otherwise run with slow timers as well.
  endings.push(() =>
    page.evaluate(() => Object.assign(window, { setTimeout: Reflect.get(window, 'onTime') })),
  );
}

/**
 * Control goes up again after each key, so letters typed afterwards are letters and not shortcuts.
 * A caller that holds Shift around it gets both modifiers together.
 */
const press = async (page: Page, key: KeyInput) => {
  await page.keyboard.down('Control');
  await page.keyboard.press(key);
  await page.keyboard.up('Control');
};

test('a sentence that is typed while the window closes goes on after the next start', async () => {
  const startAgain = restarts();
  const first = await startAgain();
  const { novelId, sceneIds } = await writeNovel(first, paragraphs('The river rose.'));
  const address = `#/novels/${novelId}/manuscript/all`;
  await open(first.page, address, sceneIds[0]!);
  await putCaretAfter(first.page, sceneIds[0]!, 'rose.');
  // Stops in the middle of a word on purpose. The second start types the missing 'ht.', so the
  // final sentence is right only if both the unsaved letters and the caret have come through.
  await first.page.keyboard.type(' Nobody slept that nig');
  // Puppeteer skips the page's unload handlers unless it is asked to run them, and what was typed
  // last has had no time to be saved in any other way.
  await first.page.close({ runBeforeUnload: true });
  // The second start opens the same data folder, so the first program has to be through with it.
  await first.program.ended;

  const second = await startAgain();
  await open(second.page, address, sceneIds[0]!);
  // Nothing in the test has focused the text after the restart. The page must put the caret there
  // by itself, and typing before that could go nowhere.
  await second.page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  await second.page.keyboard.type('ht.');
  expect(await shown(second.page, sceneIds[0]!)).toBe('The river rose. Nobody slept that night.');
});

test('the caret is remembered while the writer types, before a power cut could ask for it', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low'));
  const [scene] = sceneIds as [string];
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  // Past the moment that remembers where the page was opened.
  await new Promise((resolve) => setTimeout(resolve, 600));
  // Sets the caret after the wait, so the entry that is read below comes from the typing and not
  // from the opening of the page.
  await putCaretAfter(page, scene, 'Low');
  await page.keyboard.type(' tide');
  const remembered = () => page.evaluate((id) => localStorage.getItem(`manuscript.caret:${id}`), novelId);
  // The entry is an array that begins with the scene and the position. An editor position counts
  // the opening of the paragraph as one step, so behind the 8 characters of 'Low tide' stands 9.
  // The expected value is a plain string, compared as a part of the entry and not as a pattern.
  await eventually(async () => expect(await remembered()).toMatch(`["${scene}",9,`));
});

test('the caret is remembered also when the writer has come and gone before a slow page has settled', async () => {
  // Has a program of its own because its page loses the ability to draw frames and never gets it
  // back.
  const slow = await restarts()();
  const { page } = slow;
  const { novelId, sceneIds } = await writeNovel(slow, paragraphs('Low'));
  const [scene] = sceneIds as [string];
  // Callbacks that are handed to `requestAnimationFrame` from here on are dropped, so whatever the
  // page puts off until the next frame does not happen.
  await page.evaluate((id) => {
    // It draws no further picture.
    window.requestAnimationFrame = () => 0;
    location.hash = `#/novels/${id}/manuscript/all`;
  }, novelId);
  // Puppeteer looks once per animation frame by default, and there are none any more. The interval
  // keeps the wait alive.
  await page.waitForFunction((text) => document.querySelector(text), { polling: 50 }, textIn(scene));
  await putCaretAfter(page, scene, 'Low');
  // Inserts the text in one go without key events, so no waiting for the page to handle each key
  // comes between the typing and the way out.
  await page.keyboard.sendCharacter(' tide');
  await slow.go(`/novels/${novelId}/storyboard`);
  const remembered = () => page.evaluate((id) => localStorage.getItem(`manuscript.caret:${id}`), novelId);
  await eventually(async () => expect(await remembered()).toMatch(`["${scene}",9,`));
});

test('the caret stands behind the last words, also when they came after it was remembered', async () => {
  const startAgain = restarts();
  const first = await startAgain();
  const { novelId, sceneIds } = await writeNovel(first, paragraphs('Fog.', 'The river rose'));
  const [scene] = sceneIds as [string];
  const address = `#/novels/${novelId}/manuscript/all`;
  await open(first.page, address, scene);
  // The caret stands at the end of the text as it is now. The words added below come behind that
  // place, and the caret is expected to follow them to the new end.
  await putCaretAfter(first.page, scene, 'rose');
  // Leaves the page so that the caret is remembered before the text is changed from outside.
  await first.go(`/novels/${novelId}/storyboard`);
  // The second paragraph keeps its id 'The river ro-1' although it has grown, because only the
  // first twelve characters count.
  const content = paragraphs('Fog.', 'The river rose in the nig');
  // Changed by hand and not through `paragraphs`, which would have given it a new id. The first
  // paragraph grows from 4 to 18 characters, so a caret remembered as a bare position would now be
  // 14 characters off.
  content.content![0]!.content![0]!.text = 'Fog, and more fog.';
  await first.call('scenes.update', scene, { content });
  await first.stop();

  const second = await startAgain();
  await open(second.page, address, scene);
  await second.page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  await second.page.keyboard.type('ht.');
  // 'nig' and 'ht.' join only if the caret went to the end of the second paragraph and not behind
  // 'rose', where it had been left.
  expect(await shown(second.page, scene)).toBe('Fog, and more fog.The river rose in the night.');
});

test('the caret stays in its scene while Tab leads through the next one', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low'), paragraphs('High'));
  const [one, two] = sceneIds as [string, string];
  await open(page, `#/novels/${novelId}/manuscript/all`, two);
  await putCaretAfter(page, one, 'Low');
  await page.keyboard.type(' tide');
  // Reads just the scene from the remembered entry. As long as nothing is stored the empty array
  // gives undefined, which lets the wait below go on.
  const scene = () =>
    page.evaluate((id) => JSON.parse(localStorage.getItem(`manuscript.caret:${id}`) ?? '[]')[0], novelId);
  await eventually(async () => expect(await scene()).toBe(one));
  await page.keyboard.press('Escape');
  // Presses Tab until the second text has the focus, however many controls lie between. There is
  // no bound but the time limit of the test.
  while (!(await page.$(`${textIn(two)}:focus`))) await page.keyboard.press('Tab');
  // Past the moment that remembers the caret.
  await new Promise((resolve) => setTimeout(resolve, 600));
  // The second text has the focus by now, yet focus alone must not move the remembered caret. Only
  // the letters typed next do.
  expect(await scene()).toBe(one);
  await page.keyboard.type('A ');
  await eventually(async () => expect(await scene()).toBe(two));
});

test('a right click in the text offers to cut and to paste', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('rose The river'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  const line = `${textIn(sceneIds[0]!)} p`;
  // Measured from the corner of the paragraph, which puts it on 'rose'. Without an offset
  // Puppeteer clicks the middle of the line.
  const firstWord = { offset: { x: 8, y: 8 } };
  // Opens the menu by a right click at the given place, or in the middle of the line when none is
  // given. For cutting, the place has to lie on the marked word; for pasting, the middle lies
  // beyond the short text, so the word goes to its end.
  const choose = async (name: string, place = {}) => {
    await page.click(line, { button: 'right', ...place });
    await page.locator(`[role=menuitem] ::-p-text(${name})`).click();
  };
  // A double click marks the word that the menu is to cut.
  await page.click(line, { count: 2, ...firstWord });
  await choose('Cut', firstWord);
  await eventually(async () => expect(await shown(page, sceneIds[0]!)).toBe('The river'));
  await choose('Paste');
  // The blank between the words is optional because it depends on which side of the cut it was
  // left.
  await eventually(async () => expect(await shown(page, sceneIds[0]!)).toMatch(/^The river ?rose$/));
});

test('who clicks a button of the bars goes on writing where they were', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const [scene] = sceneIds as [string];
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'tide.');
  // The click would normally take the focus to the button. The next line types without going back
  // to the text, so letters are lost if the focus does not stay or return.
  await page.click('[data-testid="outline-toggle"]');
  await page.keyboard.type(' Fog.');
  // The tools of the text are still there for them too.
  await page.keyboard.down('Shift');
  // Marks one character, which is what brings up the toolbar.
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.up('Shift');
  await page.waitForSelector('[data-editor-tools] [role=toolbar]');
  // Gives up the marking to its right end. Otherwise the next words would replace the full stop.
  await page.keyboard.press('ArrowRight');
  await page.click('[aria-label="Format"]');
  await page.waitForSelector('[role="dialog"]');
  // Closes the dialog, and the typing follows without a wait. The caret has to be back by the
  // first key.
  await page.keyboard.press('Escape');
  await page.keyboard.type(' Storm.');
  expect(await shown(page, scene)).toBe('Low tide. Fog. Storm.');
  // Sets the outline back to how the test found it, since the later tests use the same program.
  await page.click('[data-testid="outline-toggle"]');
});

test('an entry that is pinned before the floaters of the novel were read is pinned with them', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await call('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  const manuscript = `#/novels/${novelId}/manuscript/all`;
  // The manuscript is opened once and left again, so that the second visit below starts anew in a
  // page that already knows the novel.
  await open(page, manuscript, sceneIds[0]!);
  await page.evaluate((hash) => {
    location.hash = hash;
  }, `#/novels/${novelId}/settings/writing`);
  await page.waitForSelector(textIn(sceneIds[0]!), { hidden: true });

  // A placeholder until the promise is made. The function given to a promise runs at once, so by
  // the time it is called below the variable holds the real resolver.
  let tellOfClick = () => {};
  const clicked = new Promise<void>((resolve) => {
    tellOfClick = resolve;
  });
  // The novel's preferences are not answered until the button has been clicked, which forces the
  // order in question: first the pin, then the list of what was pinned before.
  holdBack(program, novelPreferences.get.channel, () => clicked);
  await open(page, manuscript, sceneIds[0]!);
  await page.locator('[aria-label="Spawn floater for Mara"]').click();
  tellOfClick();
  // The button that removes is there only for an entry that counts as pinned. That it can be
  // clicked after the late answer shows that the answer did not wipe out the pin.
  await page.locator('[aria-label="Remove floater for Mara"]').click();
  await page.waitForSelector('[aria-label="Spawn floater for Mara"]');
});

test('who presses something beside the text goes on writing where they were', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const [scene] = sceneIds as [string];
  await call('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'tide.');
  // Uses a locator, which waits for the control to be ready. No step between the clicks sets the
  // caret again.
  const click = (name: string) => page.locator(`[aria-label="${name}"]`).click();
  await click('Spawn floater for Mara');
  await page.keyboard.type(' Fog.');
  await click('Remove floater for Mara');
  await click('Collapse sidebar');
  await page.keyboard.type(' Storm.');
  await click('Expand sidebar');
  await page.locator('aside [role=tab][aria-label="Note Book"]').click();
  await page.keyboard.type(' Snow.');
  // Both menus are opened and dismissed with Escape, and each time the words follow at once. The
  // text grows by one ' Calm.' per menu, so a lost caret shows as a missing word.
  for (const menu of ['Assign labels', 'Assign lore entries']) {
    await click(menu);
    await page.waitForSelector('[role=menu]');
    await page.keyboard.press('Escape');
    await page.keyboard.type(' Calm.');
  }
  // Each word stands for one control that was used before it, so the first one missing names the
  // control that took the focus away.
  expect(await shown(page, scene)).toBe('Low tide. Fog. Storm. Snow. Calm. Calm.');
});

test('F6 leads from the text through the bars around it, and back to the caret', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await putCaretAfter(page, sceneIds[0]!, 'Low');
  // The order in which F6 is expected to visit the bars. It is walked once forward and once
  // backward, and the press after the last bar must return to the text.
  const bars = ['[data-tamberlyn-context-bar]', 'header', 'aside.MuiDrawer-root'];
  // Asks whether the focused element lies inside the bar, not which control it is, so the bars are
  // free to choose where the focus goes.
  const isIn = (bar: string) => page.evaluate((bar) => document.activeElement!.closest(bar) !== null, bar);
  for (const bar of bars) {
    await page.keyboard.press('F6');
    expect(await isIn(bar)).toBe(true);
  }
  await page.keyboard.press('F6');
  // Typed without setting the caret again: 'Low' becomes 'Lower' only if F6 came back to the exact
  // place.
  await page.keyboard.type('er');
  expect(await shown(page, sceneIds[0]!)).toBe('Lower tide.');
  await page.keyboard.down('Shift');
  // With Shift held the same bars come in the opposite order. `toReversed` gives a copy and leaves
  // `bars` as it is.
  for (const bar of bars.toReversed()) {
    await page.keyboard.press('F6');
    expect(await isIn(bar)).toBe(true);
  }
  await page.keyboard.press('F6');
  // Released only after the last F6, as each press of the round needs it.
  await page.keyboard.up('Shift');
  await page.keyboard.type('ed');
  expect(await shown(page, sceneIds[0]!)).toBe('Lowered tide.');
});

test('in the narrowest window no control of the bars covers another', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.setViewport({ width: 638, height: 720 });
  try {
    // Lists the labels of the controls that cannot be reached at their middle. An empty list is
    // the goal, and any label in it tells which control is at fault.
    const covered = () =>
      page.$$eval(
        'header button:enabled, header [role=link], [data-tamberlyn-context-bar] button',
        (controls) =>
          controls
            .map((control) => ({ control, box: control.getBoundingClientRect() }))
            // What has no room in the row of modes waits below it, out of sight.
            .filter(({ control, box }) => {
              // A control without width is not drawn and cannot be covered. One inside a `nav`
              // counts only while it begins above the lower edge of that row.
              const row = control.closest('nav')?.getBoundingClientRect();
              return box.width && (!row || box.top < row.bottom);
            })
            .filter(({ control, box }) => {
              // The topmost element at the middle of the control has to be the control or
              // something inside it. Outside the window there is none, and `contains` says false
              // to null, so a control that has been pushed out counts as covered too.
              const top = document.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2);
              return !control.contains(top);
            })
            .map(({ control }) => control.ariaLabel),
      );
    await eventually(async () => expect(await covered()).toEqual([]));
  } finally {
    // Also when the expectation fails: the other tests rely on the wide window of the shared page.
    await page.setViewport({ width: 1300, height: 800 });
  }
});

test('who comes over from another novel finds the caret where it was', async () => {
  const { page } = program;
  // Written one after the other, since the second call starts only when the first is done. The
  // other novel has no text of its own, only the empty scene that it came with.
  const [one, other] = [await writeNovel(program, paragraphs('Low')), await writeNovel(program)];
  // Both would otherwise have the same title, and the menu below is searched by title.
  await program.call('novels.update', one.novelId, { title: 'The Ferry' });
  await open(page, `#/novels/${one.novelId}/manuscript/all`, one.sceneIds[0]!);
  // Past the moment that remembers where the page was opened.
  await new Promise((resolve) => setTimeout(resolve, 600));
  // This place, and not the one from the opening, is what has to be found again. 'Low' and '
  // tide.' make a sentence only there.
  await putCaretAfter(page, one.sceneIds[0]!, 'Low');
  await open(page, `#/novels/${other.novelId}/manuscript/all`, other.sceneIds[0]!);
  await page.locator('aside button[aria-haspopup=menu]').click();
  await page.waitForSelector('[role=menu] input');
  await page.keyboard.type('ferry');
  // The list is filtered while the word is typed. Enter before the entry is there could choose
  // something else or nothing.
  await page.locator('[role=menuitem] ::-p-text(The Ferry)').wait();
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  await page.keyboard.type(' tide.');
  expect(await shown(page, one.sceneIds[0]!)).toBe('Low tide.');
});

test('the name of a mode goes with the mouse, although its button has shrunk under it', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  // Measured before the click, because afterwards the button is narrower and the box would no
  // longer match the pointer.
  const { x, y, width } = (await (await page.$('nav ::-p-text(Storyboard)'))!.boundingBox())!;
  // Four pixels inside the right edge, the spot that lies outside the button as soon as it
  // shrinks. Moving in steps lets the page see the pointer arrive.
  await page.mouse.move(x + width - 4, y + 4, { steps: 4 });
  await page.waitForSelector('[role=tooltip]');
  await page.mouse.click(x + width - 4, y + 4);
  await page.waitForFunction(() => location.hash.endsWith('/storyboard'));
  // The pointer moves to the empty page. The name must vanish although the button had already
  // withdrawn from under it.
  await page.mouse.move(600, 600, { steps: 4 });
  await page.waitForSelector('[role=tooltip]', { hidden: true });
});

/** Below something folded, in which no caret can be seen. */
const belowPlan = ({ content = [] }: EditorDocument): EditorDocument => {
  // A folded block in front of the given paragraphs. Its text 'She drowns.' is in the document and
  // in `textContent`, although the reader sees nothing of it.
  const plan = { type: 'beat', attrs: { collapsed: true }, content: paragraphs('She drowns.').content };
  return { type: 'doc', content: [plan, ...content] };
};

test('who chooses a scene on the storyboard writes in it, not in what is folded there', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(
    program,
    paragraphs('Low tide.'),
    belowPlan(paragraphs('High tide.')),
  );
  // The address names the scene, as when it is chosen elsewhere, and the test sets no caret
  // itself.
  await open(page, `#/novels/${novelId}/manuscript/all/${sceneIds[1]}`, sceneIds[1]!);
  await page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  await page.keyboard.type('A ');
  // The folded words come first in the scene's text, so only a part is compared. 'A ' directly
  // before 'High tide.' shows that the caret passed over the folded block to the first visible
  // paragraph.
  expect(await shown(page, sceneIds[1]!)).toContain('A High tide.');
});

test('who enters a text and goes to its start at once writes there', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const scene = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'tide.');
  await page.keyboard.type(' Fog.');
  // Everything runs in one piece inside the page, so no browser event, such as the report of a
  // changed selection, can get in between the focus and the keys.
  await page.$eval(textIn(scene), (text) => {
    const press = (key: string, keyCode: number) =>
      text.dispatchEvent(new KeyboardEvent('keydown', { key, keyCode, bubbles: true, cancelable: true }));
    (text as HTMLElement).blur();
    (text as HTMLElement).focus();
    // A made-up key event moves no caret by itself, so the selection is set by hand in the next
    // line, as the browser would have done for Home.
    press('Home', 36);
    getSelection()!.collapse(text.querySelector('p')!.firstChild, 0);
    press('Enter', 13);
  });
  // Enter at the very start leaves an empty paragraph above the text. Had the editor still
  // believed in the old caret, the empty one would stand below.
  expect(await page.$$eval(`${textIn(scene)} p`, (all) => all.map((line) => line.textContent))).toEqual([
    '',
    'Low tide. Fog.',
  ]);
});

test('the arrow keys lead from scene to scene, down and up in the same column', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(
    program,
    paragraphs('One.', 'Low tide.'),
    belowPlan(paragraphs('High tide.', 'Two.')),
  );
  // The upper scene ends with 'Low tide.', and the lower one begins with a folded block, which the
  // arrow keys have to skip in both directions.
  const [low, high] = sceneIds as [string, string];
  await open(page, `#/novels/${novelId}/manuscript/all`, high);
  await putCaretAfter(page, low, 'Low');
  await page.keyboard.press('ArrowDown');
  // For a moment after it got the focus, the editor puts back a selection that it has not seen change.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 60)));
  await page.keyboard.type('er');
  // Which letter the caret comes down to depends on the widths of the letters, so the pattern
  // accepts 'er' anywhere in the word after 'Hi', for example in 'Higher tide.'.
  expect(await shown(page, high)).toMatch(/Hi\w*er\w* tide\.Two\.$/);
  // Looks only behind the folded words and finds where the letters really went. In 'Higher
  // tide.Two.' that is 4.
  const typedAt = (await shown(page, high)).split('drowns.')[1]!.indexOf('er');
  // Goes back over the typed letters to the start of the line and one step further. With 'er' at 4
  // the count runs from 6 down to 0, which makes seven presses: six to the start, the seventh into
  // the scene above.
  for (let left = typedAt + 'er'.length; left >= 0; left -= 1)
    await page.keyboard.press('ArrowLeft', { delay: 30 });
  await page.keyboard.type(' Rain.');
  // Coming from below by ArrowLeft, the caret must stand behind the last character of the upper
  // scene.
  expect(await shown(page, low)).toBe('One.Low tide. Rain.');
  await page.keyboard.press('ArrowUp');
  await page.keyboard.type(' Fog.');
  expect(await shown(page, low)).toBe('One. Fog.Low tide. Rain.');
});

test('a new chapter is named and begun without the mouse', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.locator('button ::-p-text(New Chapter)').click();
  const titles = () => page.$$eval('.chapter textarea', (fields) => fields.map(({ value }) => value));
  // The new chapter follows the first one, and its title must have the focus without a click.
  await page.waitForFunction(() => document.activeElement?.matches('.chapter + .chapter textarea'));
  await page.keyboard.type('The Weir');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.activeElement?.matches('.chapter + .chapter .ProseMirror'));
  await page.keyboard.type('High tide.');
  expect(await titles()).toEqual(['Untitled Chapter', 'The Weir']);
  expect(await page.$eval('.chapter + .chapter .ProseMirror', (text) => text.textContent)).toBe('High tide.');
  // Also the first one, which has been there longer.
  await page.focus('.chapter textarea');
  // Shift goes down for the first Tab and up before the second, so the focus leaves the title
  // backwards and returns forwards. Entering a field by Tab marks its content in the browser, so
  // the typing replaces the old title.
  for (const way of ['down', 'up'] as const) {
    await page.keyboard[way]('Shift');
    await page.keyboard.press('Tab');
  }
  await page.keyboard.type('The Ferry');
  expect(await titles()).toEqual(['The Ferry', 'The Weir']);
});

test('who names a new chapter and writes on has all of it in its first scene', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.locator('button ::-p-text(New Chapter)').click();
  // No wait after the click: the keys come while the chapter may still be in the making.
  await page.keyboard.type('The Weir');
  await page.keyboard.press('Enter');
  await page.keyboard.type('It lay in the ditch.', { delay: 10 });
  // The list has to hold exactly one text. Letters that arrive early and letters that arrive late
  // must meet in the same scene, and a second scene in the chapter would fail as well.
  await eventually(async () =>
    expect(
      await page.$$eval('.chapter + .chapter .ProseMirror', (all) => all.map((text) => text.textContent)),
    ).toEqual(['It lay in the ditch.']),
  );
});

test('whoever types at once in a new novel and a new scene loses no letter', async () => {
  const { page } = program;
  await page.evaluate(() => {
    location.hash = '#/novels';
  });
  await page.locator('[role=link] ::-p-text(Create Novel)').click();
  await page.keyboard.type('Salt');
  await page.keyboard.press('Enter');
  // Typed straight after Enter, before there is any text to see. The leading hyphen and blank have
  // to stay as they were typed.
  await page.keyboard.type('- One.');
  await page.waitForSelector('.scene-text .ProseMirror:focus');
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await page.keyboard.type('Two ');
  await page.keyboard.press('Enter');
  await page.keyboard.type('three');
  // Reads the paragraphs untrimmed, so the blank at the end of 'Two ' counts as a letter that must
  // not be lost.
  const lines = () =>
    page.$$eval('.scene-text .ProseMirror p', (all) => all.map(({ textContent }) => textContent));
  await eventually(async () => expect(await lines()).toEqual(['- One.', 'Two ', 'three']));
  // The title typed at the start must be whole as well. The button bears it only if none of its
  // letters went astray.
  await page.locator('button ::-p-text(Salt)').wait();
});

test('a letter that follows the title of a new novel is the first of its text, however seldom the page is drawn', async () => {
  const { page } = program;
  await page.evaluate(() => {
    location.hash = '#/novels';
  });
  await page.locator('[role=link] ::-p-text(Create Novel)').wait();
  await page.evaluate(() => {
    const { requestAnimationFrame } = window;
    // Keeps the real function where the cleanup, which runs in another evaluation, can find it.
    Object.assign(window, { drawSoon: requestAnimationFrame });
    // Each request for a frame waits a second before it is even made, as on a page that is hardly
    // drawn. Work that the page puts off until the next frame is late by that much.
    window.requestAnimationFrame = (draw) => window.setTimeout(() => requestAnimationFrame(draw), 1000);
  });
  endings.push(() =>
    page.evaluate(() => Object.assign(window, { requestAnimationFrame: Reflect.get(window, 'drawSoon') })),
  );
  // The click and the keys happen in one piece, so the page has no chance to show the title field
  // before the keys arrive. The events are made by hand and enter no text of themselves, so the
  // page has to take the letters from them.
  await page.evaluate(() => {
    const button = [...document.querySelectorAll<HTMLElement>('[role=link]')];
    button.find(({ textContent }) => textContent === 'Create Novel')!.click();
    for (const key of [...'Salt', 'Enter'])
      document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  });
  await page.waitForSelector('#title:focus');
  // The title field has the focus at this moment, but Enter was already pressed behind 'Salt'. The
  // words therefore belong to the text, although they are typed while the field is still there.
  await page.keyboard.type('One.');
  await eventually(async () =>
    expect(await page.$$eval('.scene-text .ProseMirror', ([text]) => text?.textContent)).toBe('One.'),
  );
});

test('who names a new act and writes on names its first chapter, and then writes its first scene', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.locator('button ::-p-text(New Act)').click();
  // Enter leads from the act's title to the chapter's and from there to the text, with no wait
  // between. Each line shows by its place whether the step before it was finished in time.
  for (const line of ['The Weir', 'Dry summer']) {
    await page.keyboard.type(line, { delay: 10 });
    await page.keyboard.press('Enter');
  }
  await page.keyboard.type('It lay in the ditch.', { delay: 10 });
  // The places come in the order of the document: title of the act, title of the chapter, text. A
  // text area keeps what was typed in `value`, an editor in its content, so they are read
  // differently.
  const written = () =>
    page.$$eval('.act + .act :is(textarea, .scene-text .ProseMirror)', (all) =>
      all.map((place) => (place instanceof HTMLTextAreaElement ? place.value : place.textContent)),
    );
  await eventually(async () =>
    expect(await written()).toEqual(['The Weir', 'Dry summer', 'It lay in the ditch.']),
  );
});

test('whoever opens a novel, or comes back to it from the storyboard, and types at once loses no letter', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  // Gives the novel a name of its own, because the shelf holds many novels from other tests and it
  // is found by its title there.
  await program.call('novels.update', novelId, { title: 'The Sluice' });
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.click(textIn(sceneIds[0]!));
  await page.keyboard.press('End');
  await page.keyboard.type(' One');
  await page.locator('[aria-label="Back to Novels"]').click();
  // The bar of the novel has a button of the same name.
  await page.waitForFunction(() => location.hash === '#/novels');
  await page.locator('button ::-p-text(The Sluice)').click();
  // Starts right after the click on the novel, while its text may not be on the page yet. The
  // pause of 20 ms spreads the letters over the whole opening, so some fall before it and some
  // after.
  await page.keyboard.type(' two', { delay: 20 });
  await eventually(async () => expect(await shown(page, sceneIds[0]!)).toBe('Low tide. One two'));
  await page.locator('[aria-label="Switch to Storyboard mode"]').click();
  await page.waitForSelector('.scene-card');
  // A second way back into the text, and 'Edit Scene' and 'Back to the novel' below are two more.
  // Each adds a word of its own, so the final sentence tells which way lost its letters.
  await page.locator('[aria-label="Switch to Write mode"]').click();
  await page.keyboard.type(' three', { delay: 20 });
  await eventually(async () => expect(await shown(page, sceneIds[0]!)).toBe('Low tide. One two three'));

  await page.locator('[aria-label="Switch to Storyboard mode"]').click();
  await page.locator('.scene-card [title="Edit Scene"]').click();
  await page.keyboard.type(' four', { delay: 20 });
  await eventually(async () => expect(await shown(page, sceneIds[0]!)).toBe('Low tide. One two three four'));
  await program.go('/prompts');
  await page.locator('[aria-label="Back to the novel"]').click();
  await page.keyboard.type(' five', { delay: 20 });
  await eventually(async () =>
    expect(await shown(page, sceneIds[0]!)).toBe('Low tide. One two three four five'),
  );
});

test('who leaves and comes back by the keyboard is taken to their caret, out of sight as it may be', async () => {
  const { page } = program;
  // `longNight` is declared further down in the module. That works because the test's body runs
  // only after the whole module has been evaluated.
  const { novelId, sceneIds } = await writeNovel(program, paragraphs(...longNight));
  await program.call('novels.update', novelId, { title: 'The Lock' });
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await putCaretAfter(page, sceneIds[0]!, longNight[0]!);
  // The keys are no longer kept for a text that is still to come.
  await page.keyboard.press('End');
  // Focuses the button and presses Enter where other tests click, so no pointer takes part in the
  // leaving and returning.
  const enter = async (button: string) => {
    await (await page.waitForSelector(button))!.focus();
    await page.keyboard.press('Enter');
  };
  // The buttons below the last scene lie far under the caret, and focusing one makes the browser
  // scroll there. The wait that follows makes sure that the caret is really out of sight.
  await page.focus('.add-buttons button');
  await page.waitForFunction(() => scrollY > 1000);
  await enter('[aria-label="Back to Novels"]');
  await page.waitForFunction(() => location.hash === '#/novels');
  // Looks for the card again at each try, because the shelf may be drawn anew. While there is
  // none, `card` is undefined and never equals the focused element, so the wait goes on.
  await page.waitForFunction(() => {
    const card = [...document.querySelectorAll<HTMLElement>('main button')].find((button) =>
      button.textContent.includes('The Lock'),
    );
    card?.focus();
    return document.activeElement === card;
  });
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  await page.keyboard.type(' Fog.');
  expect(await shown(page, sceneIds[0]!)).toContain(`${longNight[0]} Fog.`);
  // The page stood below 1000 when it was left. Being above it now means that it was scrolled to
  // the caret, and not back to where it had been.
  expect(await page.evaluate(() => scrollY)).toBeLessThan(1000);
});

test('who comes back to read far from their caret, by a button or by the history, and types at once goes on writing there', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs(...longNight));
  const [scene] = sceneIds as [string];
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, longNight[0]!);
  // Scrolls to the end before leaving, so that the place that was read and the place of the caret
  // are as far apart as the scene allows.
  const leave = async () => {
    await page.evaluate(() => scrollTo(0, document.body.scrollHeight));
    await page.locator('[aria-label="Switch to Storyboard mode"]').click();
    await page.waitForSelector('.scene-card');
  };
  await leave();
  await page.locator('[aria-label="Switch to Write mode"]').click();
  await page.keyboard.type(' Fog.', { delay: 20 });
  await eventually(async () => expect(await shown(page, scene)).toContain(`${longNight[0]} Fog.`));
  // The second round returns by the back button of the mouse. The button and the letters are sent
  // together without waiting for each other, which makes the keys as early as they can be.
  await leave();
  // The letters are there before the page hears from the browser that it goes back.
  await Promise.all([
    page.mouse.down({ button: 'back' }),
    page.mouse.up({ button: 'back' }),
    ...[...' Rain.'].map((letter) => page.keyboard.press(letter as KeyInput)),
  ]);
  await eventually(async () => expect(await shown(page, scene)).toContain(`${longNight[0]} Fog. Rain.`));
});

test('who has put a label on a scene by the mouse and types on writes in their text, and chooses no other label', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const [scene] = sceneIds as [string];
  // Two labels are needed: one to choose, and one that a letter typed into a menu that is still
  // open could pick by mistake.
  for (const label of ['Draft of the weir', 'Weir again'])
    await call('labels.create', { label, color: 'blue' });
  await call('novelPreferences.save', { novelId, outlineSidebarOpen: true });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'tide.');
  await page.locator('[aria-label="Assign labels"]').click();
  await page.locator('[aria-label="Assign label: Draft of the weir"]').click();
  await page.waitForSelector('.MuiChip-root ::-p-text(Draft of the weir)');
  // No click into the text first. The letters must find the caret where it stood before the menu
  // was opened.
  await page.keyboard.type(' Fog.', { delay: 10 });
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide. Fog.'));
  // The chosen label is the only chip. A second one would mean that some letter went to the menu.
  expect(await page.$$('.MuiChip-root')).toHaveLength(1);
});

test('who leaves the text while they type is taken away at once, and writes nothing more in it', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.click(textIn(sceneIds[0]!));
  await page.keyboard.press('End');
  await page.keyboard.type(' Fog.');
  // Long enough for the next letter.
  holdBack(program, scenes.update.channel, () => new Promise((resolve) => setTimeout(resolve, 100)));
  await page.click('nav ::-p-text(Storyboard)');
  // Types on until the storyboard is there, with a limit of 150 letters in case it never comes.
  // The saving of the scene is held for 100 ms, so there is time for some letters during the way
  // out.
  for (let letter = 0; letter < 150 && !(await page.$('.scene-card')); letter += 1)
    await page.keyboard.type('x', { delay: 10 });
  // Tells the two ends of the loop apart: the page was reached, the letters did not just run out.
  expect(await page.$('.scene-card')).not.toBeNull();
  // The closing quotation mark matters. A single 'x' that got into the scene on the way out would
  // stand before it.
  expect(await stored(program, sceneIds[0]!)).toContain('"Low tide. Fog."');
});

test('what is typed on the way out stands in the text when it turns out that nobody can leave', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.click(textIn(sceneIds[0]!));
  await page.keyboard.press('End');
  await page.keyboard.type(' Fog');
  // Filled in when the promise is made. It lets the test choose the moment at which the saving
  // fails, after the letters have been typed.
  let fail = () => {};
  const full = new Promise<void>((_, reject) => {
    fail = () => reject(new Error('The disk is full'));
  });
  const line = holdBack(program, scenes.update.channel, () => full);
  await page.click('nav ::-p-text(Storyboard)');
  await page.keyboard.type(' came.');
  // The letters typed on the way out are not in the text yet. They have to be kept somewhere, or
  // the failure below could not bring them back.
  expect(await shown(page, sceneIds[0]!)).toBe('Low tide. Fog');
  // The save is refused, so the writer stays. Now the kept letters have to follow ' Fog' in their
  // order.
  fail();
  await eventually(async () => expect(await shown(page, sceneIds[0]!)).toBe('Low tide. Fog came.'));
  // From here on the saves go through again, and the kept words have to reach the store as well as
  // the page.
  line.mockRestore();
  await eventually(async () => expect(await stored(program, sceneIds[0]!)).toContain('Fog came.'));
});

test('what cannot be saved can be taken back, and keeps no other step from it', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const [scene] = sceneIds as [string];
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await call('notes.create', { novelId, name: 'Boats' });
  // Makes a new rejection for each call, so that repeated tries to save fail as the first one did.
  const line = holdBack(program, scenes.update.channel, () => Promise.reject(new Error('The disk is full')));
  await putCaretAfter(page, scene, 'tide.');
  await page.keyboard.type(' Fog');
  await page.click('[aria-label="Open undo history"]');
  // The note has nothing to do with the scene that cannot be saved. Its creation must be undoable
  // all the same, and the unsaved words must not be touched by it.
  await page.locator('[role="menuitem"] ::-p-text(Boats)').click();
  await eventually(async () =>
    expect(await call('notes.getList', { filter: { novelId } })).toMatchObject({ total: 0 }),
  );
  expect(await shown(page, scene)).toBe('Low tide. Fog');
  await page.click(textIn(scene));
  // The focus is in the text now, so the shortcut takes back the typing, which never reached the
  // store.
  await press(page, 'z');
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide.'));
  line.mockRestore();
});

test('who clicks back into the text while their way out takes its time writes there until they are taken away', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await putCaretAfter(page, sceneIds[0]!, 'tide.');
  await page.keyboard.type(' Fog');
  // Lets the test decide when the save is finished. Until then the writer is on the way out but
  // has not left.
  let letGo = () => {};
  const isFree = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  holdBack(program, scenes.update.channel, () => isFree);
  await page.click('nav ::-p-text(Storyboard)');
  // Between the click on the other mode and its arrival the writer returns to the text. The words
  // typed here belong to the scene, unlike the letters of somebody who only types on while
  // leaving.
  await page.click(textIn(sceneIds[0]!));
  await page.keyboard.press('End');
  await page.keyboard.type(' came.');
  letGo();
  await page.waitForSelector('.scene-card');
  // The storyboard is there, so the writer has been taken away after all, but the later words have
  // been stored too and not only those of the first save.
  await eventually(async () =>
    expect(await stored(program, sceneIds[0]!)).toContain('"Low tide. Fog came."'),
  );
});

test('what is typed at once in a new novel stands in its order, also on a slow processor', async () => {
  const { page } = program;
  await page.evaluate(() => {
    location.hash = '#/novels/create';
  });
  await page.waitForFunction(() => document.activeElement?.matches('#title'));
  await page.keyboard.type('Salt');
  await page.emulateCPUThrottling(5);
  // The slowness belongs to the shared page and would otherwise reach all tests that follow.
  endings.push(() => page.emulateCPUThrottling(1));
  await page.keyboard.press('Enter');
  // The text '0 1 2' and so on up to '39 ' with a blank at the end. As the numbers rise, any piece
  // that is lost, doubled or put in the wrong place changes the string. It is compared untrimmed.
  const words = Array.from({ length: 40 }, (_, number) => `${number} `).join('');
  await page.keyboard.type(words, { delay: 15 });
  await eventually(async () =>
    expect(await page.$$eval('.scene-text .ProseMirror', ([text]) => text?.textContent)).toBe(words),
  );
});

test('one undo too many takes neither a new scene or subtitle away nor the letters that follow', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await page.keyboard.type('Two');
  const texts = () =>
    page.$$eval('.scene-text .ProseMirror', (all) => all.map(({ textContent }) => textContent));
  await eventually(async () => expect(await texts()).toEqual(['One.', 'Two']));
  // Control stays down for both presses. The first undo takes back 'Two', the second finds no more
  // typing in the new scene and must not go on to remove the scene itself.
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await page.keyboard.type('Three');
  // The new scene is still there and has taken the letters typed right after the surplus undo.
  await eventually(async () => expect(await texts()).toEqual(['One.', 'Three']));

  await page.locator(`#scene-${sceneIds[0]} [aria-label$=Actions]`).click();
  await page.locator('[role=menuitem] ::-p-text(Add Subtitle)').click();
  const subtitle = await page.waitForSelector('[aria-label="Scene subtitle"]:focus');
  await page.keyboard.type('Flood');
  // The same for a field: the first undo empties the subtitle, the second could take back the
  // adding of it.
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await page.keyboard.type('Rain');
  await eventually(async () =>
    expect(await subtitle!.evaluate((field) => (field as HTMLInputElement).value)).toBe('Rain'),
  );
  // The very same element still has the focus. A field that was removed and drawn again would fail
  // here even with the right words in it.
  expect(await subtitle!.evaluate((field) => field === document.activeElement)).toBe(true);
});

test("an undone subtitle stays so, although the page's timers come long after the program's answers", async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  await program.call('scenes.update', sceneIds[0], { subtitle: 'Rain' });
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  // From now on timers in the page fire 300 ms late, so what the page does after a pause comes
  // well behind the program's answers.
  await delayTimers(page, 300);
  const subtitle = await page.waitForSelector('[aria-label="Scene subtitle"]');
  const typed = () => subtitle!.evaluate((field) => (field as HTMLInputElement).value);
  await subtitle!.focus();
  await page.keyboard.press('End');
  await page.keyboard.type('storm');
  await press(page, 'z');
  // 'storm' is taken back as a whole. An answer that arrives late with 'Rainstorm' must not bring
  // it back, and the 'bow' typed next shows it: the result has to be 'Rainbow'.
  await eventually(async () => expect(await typed()).toBe('Rain'));
  await page.keyboard.type('bow');
  await eventually(async () => expect(await typed()).toBe('Rainbow'));
});

test.each(['all', 'scene'])(
  'the manuscript stays in sight when the scene is deleted at which it was opened (%s)',
  async (view) => {
    const { page } = program;
    const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
    const [one, two] = sceneIds as [string, string];
    await open(page, `#/novels/${novelId}/manuscript/${view}/${one}`, one);
    await page.locator(`#scene-${one} [aria-label$=Actions]`).click();
    await page.locator('[role=menuitem] ::-p-text(Delete)').click();
    await page.locator('[role=dialog] button ::-p-text(Delete)').click();
    await page.waitForSelector(textIn(one), { hidden: true });
    await page.locator('.add-buttons button ::-p-text(New Act)').wait();
    // Runs inside the page. With `opacityProperty` an element of zero opacity counts as not
    // visible, so a text that is in the document but fully transparent does not pass.
    const isSeen = (selector: string) =>
      document.querySelector(selector)!.checkVisibility({ opacityProperty: true });
    expect(await page.evaluate(isSeen, textIn(two))).toBe(true);
  },
);

test('a chapter that has lost its scenes takes new ones, and keeps who emptied it', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const { data: scene } = (await program.call('scenes.getOne', sceneIds[0])) as { data: Scene };
  const { data: chapter } = (await program.call('chapters.getOne', scene.chapterId)) as { data: Chapter };
  // Adds a second chapter to the same act, so there is another place to which the page could
  // wrongly move the writer.
  await program.call('chapters.create', { actId: chapter.actId, title: 'The Ferry' });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene.id);
  await page.locator(`#scene-${scene.id} [aria-label$=Actions]`).click();
  await page.locator('[role=menuitem] ::-p-text(Delete)').click();
  await page.locator('[role=dialog] button ::-p-text(Delete)').click();
  // The scene that had the writer is gone, so the focus is expected on a button of the chapter
  // that was emptied and not in the other one.
  await page.waitForSelector(`#chapter-${chapter.id} button:focus`);
  await page.locator(`#chapter-${chapter.id} .add-buttons button`).click();
  await page.keyboard.type('Anew.');
  // Looks inside the emptied chapter only. The words must go to the scene made there.
  const text = await page.waitForSelector(`#chapter-${chapter.id} .scene-text .ProseMirror`);
  await eventually(async () => expect(await text!.evaluate((own) => own.textContent)).toBe('Anew.'));
});

test('a new scene takes nobody away who already writes in another, and gets what was typed for it', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const one = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, one);
  // The creation of the scene is held until the writer has gone back to the first one, so it
  // certainly arrives after they began to write elsewhere.
  const line = holdBack(program, scenes.create.channel, () => page.waitForSelector(`${textIn(one)}:focus`));
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  // Waits until the page has asked for the scene. The keys that follow are then meant for
  // something that does not exist yet.
  await eventually(() =>
    expect(line).toHaveBeenCalledWith(scenes.create.channel, expect.anything(), expect.anything()),
  );
  await page.keyboard.type('Two.');
  // This click gives the first text the focus and thereby lets the new scene come.
  await page.click(textIn(one));
  await putCaretAfter(page, one, 'One.');
  const texts = () =>
    page.$$eval('.scene-text .ProseMirror', (all) => all.map(({ textContent }) => textContent));
  await eventually(async () => expect(await texts()).toEqual(['One.', 'Two.']));
  await page.keyboard.type(' More.');
  // ' More.' went to the scene where the writer is, although 'Two.' was delivered to the new one
  // in the meantime.
  expect(await texts()).toEqual(['One. More.', 'Two.']);
});

test('what is typed for a new scene arrives there, also when a menu has opened over it meanwhile', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  // The creation goes on only when a menu is open, so the new scene appears at a moment when the
  // focus belongs to the menu.
  const line = holdBack(program, scenes.create.channel, () => page.waitForSelector('[role=menu]'));
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await eventually(() =>
    expect(line).toHaveBeenCalledWith(scenes.create.channel, expect.anything(), expect.anything()),
  );
  await page.keyboard.type('Two.');
  await page.locator(`#scene-${sceneIds[0]} .scene-menus button`).click();
  // The scene that is not the first one has to be the new one, as the novel began with a single
  // scene.
  const added = await page.waitForSelector(`.scene:not(#scene-${sceneIds[0]}) .scene-text .ProseMirror`);
  // Closes the menu. Only then is the text compared, so the words may be delivered before or after
  // the closing.
  await page.keyboard.press('Escape');
  await eventually(async () => expect(await added!.evaluate((text) => text.textContent)).toBe('Two.'));
});

test('what is typed for a new scene is in it also when the writer leaves before it comes', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  let letGo = () => {};
  const isLetGo = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  // Delays the answer about the new scene until the writer has clicked to leave. The letters are
  // typed before the page has been told that the scene exists.
  answerLate(program, scenes.create.channel, () => isLetGo);
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await page.keyboard.type('Two.');
  await page.click('nav ::-p-text(Storyboard)');
  letGo();
  // A second card beside the first: the storyboard knows the new scene.
  await page.waitForSelector('.scene-card ~ .scene-card');
  const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  // The outline gives the scenes in their order. The first came with the novel, the second is the
  // one that was added.
  const [, added] = acts[0]!.chapters![0]!.scenes!;
  await eventually(async () => expect(await stored(program, added!.id)).toContain('"Two."'));
});

test('a new scene that cannot be stored stays with its words, and is stored with them as soon as it can be', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  let isFull = true;
  // Looks at the flag at each call. While it is set the creation is refused with a new error, and
  // afterwards the function gives false, which holds nothing up.
  holdBack(program, scenes.create.channel, () => isFull && Promise.reject(new Error('disk full')));
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await page.keyboard.type('Two.');
  await page.waitForSelector('::-p-text(Failed to add scene.)');
  await page.click(textIn(sceneIds[0]!));
  // The page does not let the writer leave it, and the scene waits for more words.
  await page.click('nav ::-p-text(Storyboard)');
  // The message shows that the way out was tried and given up, so the scene with its words is
  // still on the page.
  await page.waitForSelector('::-p-text(Failed to save changes)');
  const added = (await page.waitForSelector(`.scene:not(#scene-${sceneIds[0]}) .scene-text .ProseMirror`))!;
  await added.focus();
  await page.keyboard.press('End');
  await page.keyboard.type(' Three.');
  // The refusal ends only after ' Three.' has been typed. The later words and the earlier ones
  // have to be stored together.
  isFull = false;
  // Read from the page while the scene may still be unknown to the program. The scene must be
  // stored under the id that the page already uses for it.
  const id = await added.evaluate((text) => text.closest<HTMLElement>('.scene')!.dataset.sceneId!);
  await eventually(async () => expect(await stored(program, id)).toContain('"Two. Three."'));
  await page.click('nav ::-p-text(Storyboard)');
  await page.waitForSelector('.scene-card ~ .scene-card');
});

test('a click arrives although a new subtitle moves the button away before it is let go', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Dawn.'));
  await call('scenes.update', sceneIds[0], { subtitle: 'Rain' });
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  const button = await page.waitForSelector('.scene .outline-panel [aria-haspopup=menu]');
  const place = async () => (await button!.boundingBox())!;
  // The place before anything moves. The pointer goes to the middle of the button and stays there
  // for the rest of the test.
  const { x, y, width, height } = await place();
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  // Long enough to take more lines than 'Rain', which pushes everything below it down.
  const subtitle = 'Rain on the fields, on the river and on the roofs of the valley, all day and all night';
  await call('scenes.update', sceneIds[0], { subtitle });
  // The button now begins below its old lower edge, so the pointer is no longer over any part of
  // it when the mouse is let go.
  await eventually(async () => expect((await place()).y).toBeGreaterThan(y + height));
  await page.mouse.up();
  // The browser itself sends no click to a button when press and release fall on different
  // elements. The menu opens only if the page sees to it.
  await page.waitForSelector('[role=menu]');
  await page.keyboard.press('Escape');
});

test('what is typed for a new subtitle arrives there, however late that comes', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  let goOn = () => {};
  const typed = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // The saving of the new subtitle waits until all letters have been typed, so none of them can
  // find a finished answer.
  holdBack(program, scenes.update.channel, () => typed);
  await page.locator(`#scene-${sceneIds[0]} .scene-menus button`).click();
  await page.locator('[role=menuitem] ::-p-text(Add Subtitle)').click();
  await page.keyboard.type('Low water');
  goOn();
  const subtitle = () => page.$eval('.scene-subtitle', (field) => (field as HTMLInputElement).value);
  await eventually(async () => expect(await subtitle()).toBe('Low water'));
});

test('settings that cannot be saved are tried once, not for ever', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const { router } = program.program;
  const answer = router.ask.bind(router);
  const tries: string[] = [];
  // Refuses only the saving of the novel's preferences and notes what each try wanted to save.
  // Other channels get their usual answers, so the text can still be stored.
  const line = vi.spyOn(router, 'ask').mockImplementation(async (channel, ...rest) => {
    if (channel !== novelPreferences.save.channel) return answer(channel, ...rest);
    tries.push(JSON.stringify(rest[0]));
    throw new Error('The disk is full');
  });
  endings.push(() => line.mockRestore());
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  // The first try comes from opening the page, before the writer has done anything.
  await eventually(() => expect(tries.join()).toContain('formatSettings'));
  await putCaretAfter(page, sceneIds[0]!, 'One.');
  await page.keyboard.type(' Two.');
  // The typing and the saving of the text give the page time and reason to try again, which makes
  // the count below meaningful.
  await eventually(async () => expect(await stored(program, sceneIds[0]!)).toContain('Two.'));
  expect(tries.filter((change) => change.includes('formatSettings'))).toHaveLength(1);
});

test('a writer who never pauses has no more than the last two seconds unsaved', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('The river rose.'));
  await open(program.page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await putCaretAfter(program.page, sceneIds[0]!, 'rose.');
  // 44 characters at 80 ms each take about three and a half seconds without a pause, so a save
  // that waits for the writer to stop would not have happened by the end.
  const written = 'and rose and rose and rose and rose and rose';
  await program.page.keyboard.type(written, { delay: 80 });
  // Asked once, with no retrying. The first ten letters, 'and rose a', were typed in the first 0.8
  // seconds and are more than two seconds old by now, so they have to be stored.
  expect(await stored(program, sceneIds[0]!)).toContain(written.slice(0, 10));
});

test('a text that cannot be saved stays on the page, the writer is told, and the next try saves it', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];
  await open(page, `#/novels/${novelId}/manuscript/all`, one);

  // Each save fails until the mock is taken away, so the words exist on the page only.
  const line = holdBack(program, scenes.update.channel, () => {
    throw new Error('The disk is full');
  });
  await putCaretAfter(page, one, 'One.');
  await page.keyboard.type(' More.');
  await page.waitForFunction(() => document.body.textContent.includes('The disk is full'));
  expect(await shown(page, one)).toBe('One. More.');

  line.mockRestore();
  // The writer merely goes to another scene. That has to be enough for the first scene to be saved
  // again, without a further change to it.
  await page.focus(textIn(two));
  await eventually(async () => expect(await stored(program, one)).toContain('One. More.'));
});

test('no letter is lost on the way into a summary, by a slip in it, or of a subtitle that was removed', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const scene = `#scene-${sceneIds[0]}`;
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.locator(`${scene} .scene-summary [role="textbox"]`).click();
  await page.keyboard.type('The river rises.');
  const summary = () => page.$eval(`${scene} .scene-summary`, (field) => field.textContent);
  // Read at once, without waiting. Letters typed straight after the click that opened the field
  // must already be there.
  expect(await summary()).toBe('The river rises.');
  // The slip: everything is marked and one letter overwrites it. The undo has to bring back the
  // whole sentence and not just remove the letter.
  await press(page, 'a');
  await page.keyboard.type('x');
  expect(await summary()).toBe('x');
  await press(page, 'z');
  await eventually(async () => expect(await summary()).toBe('The river rises.'));

  const choose = async (name: string) => {
    await page.locator(`${scene} .scene-menus button`).click();
    await page.locator(`[role="menuitem"] ::-p-text(${name})`).click();
  };
  const subtitle = `${scene} .scene-subtitle`;
  await choose('Add Subtitle');
  await page.waitForSelector(`${subtitle}:focus`);
  await page.keyboard.type('Low water');
  // Enter leaves the subtitle for the start of the scene's text, which is why 'Now ' comes before
  // 'One.'.
  await page.keyboard.press('Enter');
  await page.keyboard.type('Now ');
  const lines = () =>
    page.$$eval(`${textIn(sceneIds[0]!)} > p`, (all) => all.map((line) => line.textContent));
  expect(await lines()).toEqual(['Now One.']);
  // The same menu now has an entry that takes the subtitle away. Its name is contained in 'Add
  // Subtitle' too, but that is no longer offered once there is one.
  await choose('Subtitle');
  await page.waitForSelector(subtitle, { hidden: true });
  await page.click('[aria-label="Open undo history"]');
  await page.locator('[role="menuitem"] ::-p-text(Removed scene subtitle)').click();
  await page.waitForSelector(subtitle);
  // The value and not just the field has to return, since the words had been typed only moments
  // before the removal.
  expect(await page.$eval(subtitle, (field) => (field as HTMLInputElement).value)).toBe('Low water');
});

test('a reading of the novel that arrives late takes no subtitle from under the hands of its writer', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const scene = `#scene-${sceneIds[0]}`;
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  const { router } = program.program;
  // The bound original, needed because the spy takes its place on the router.
  const answer = router.ask.bind(router);
  let release = () => {};
  const late = new Promise<void>((resolve) => {
    release = resolve;
  });
  let isHeld = false;
  // Gets the answer first and holds it afterwards, so it shows the novel as it was before the
  // subtitle. Only the first reading is held; `isHeld` lets the later ones pass.
  const line = vi.spyOn(router, 'ask').mockImplementation(async (channel, ...rest) => {
    const given = await answer(channel, ...rest);
    if (channel !== acts.getOutline.channel || isHeld) return given;
    isHeld = true;
    await late;
    return given;
  });
  endings.push(() => line.mockRestore());
  // A change from outside that makes the page read the novel again. The subtitle is added while
  // that reading is under way.
  await program.call('scenes.update', sceneIds[0], { summary: 'The river rises.' });
  await eventually(() => expect(isHeld).toBe(true));
  await page.locator(`${scene} .scene-menus button`).click();
  await page.locator('[role="menuitem"] ::-p-text(Add Subtitle)').click();
  const subtitle = await page.waitForSelector(`${scene} .scene-subtitle:focus`);
  // The old reading, which knows nothing of a subtitle, arrives while the field has the focus.
  release();
  await page.waitForSelector(`${scene} .scene-summary ::-p-text(The river rises.)`);
  await page.keyboard.type('Low water');
  // The element found before the reading must still be part of the page and hold the letters. A
  // new field with the same content would not do, as the caret would have been lost in between.
  expect(await subtitle!.evaluate((field) => [field.isConnected, (field as HTMLInputElement).value])).toEqual(
    [true, 'Low water'],
  );
});

test('the scene at which the manuscript was opened is called by its name before it goes, and the rest stays', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];
  // In this mode the scene is offered for deletion as 'Scene 2', which the test below expects as
  // the title of the dialog.
  await program.call('novels.update', novelId, { structureMode: 'scenes_only' });
  await open(page, `#/novels/${novelId}/manuscript/all/${two}`, two);
  await page.locator(`#scene-${two} .scene-menus button`).click();
  await page.locator('[role="menuitem"] ::-p-text(Delete)').click();
  expect(
    await page
      .locator('[role="dialog"] h2')
      .map((title) => title.textContent)
      .wait(),
  ).toBe('Scene 2');
  await page.locator('[role="dialog"] button ::-p-text(Delete)').click();
  await page.waitForSelector(textIn(two), { hidden: true });
  // Visible and not just present: the page was opened at the deleted scene, and what remains has
  // to be shown.
  await page.waitForSelector(textIn(one), { visible: true });
});

test('a scene goes as soon as it is deleted, and comes back with what was typed just before', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
  const two = sceneIds[1]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, two);
  let deleteNow = () => {};
  // Stores the resolver at the moment the deletion is asked for. Until it is called, the program
  // still has the scene while the page must no longer show it.
  holdBack(program, scenes.delete.channel, () => new Promise<void>((resolve) => (deleteNow = resolve)));
  await putCaretAfter(page, two, 'Two.');
  await page.keyboard.type(' More.');
  await page.locator(`#scene-${two} .scene-menus button`).click();
  await page.locator('[role="menuitem"] ::-p-text(Delete)').click();
  await page.locator('[role="dialog"] button ::-p-text(Delete)').click();
  await page.waitForSelector(textIn(two), { hidden: true });
  // The page has read the novel again meanwhile.
  await eventually(async () => expect(await stored(program, two)).toContain('More.'));
  // The words were saved and the scene still exists in the program, yet a new reading of the novel
  // must not bring it back onto the page.
  expect(await page.$(textIn(two))).toBeNull();
  deleteNow();
  await page.click('[aria-label="Open undo history"]');
  await page.locator('[role="menuitem"] ::-p-text(Delete)').click();
  await page.waitForSelector(textIn(two));
  // The undo brings back the scene with ' More.', typed just before the deletion and not saved by
  // any step of the test.
  await eventually(async () => expect(await shown(page, two)).toBe('Two. More.'));
});

test('a sentence that was typed stands there after a look at another page, and nobody is said to have changed it', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('The river rose.'));
  const scene = sceneIds[0]!;
  const address = `#/novels/${novelId}/manuscript/all`;
  await open(page, address, scene);
  // One visit without typing comes first, so the page has seen this scene before the rounds begin.
  await program.go(`/novels/${novelId}/storyboard`);
  await page.waitForSelector(textIn(scene), { hidden: true });
  await open(page, address, scene);
  // Grows with each round and serves twice: as the words behind which the caret is set, and as the
  // text expected after the return.
  let text = 'The river rose.';
  for (const elsewhere of ['/settings', '/novels', `/novels/${novelId}/storyboard`]) {
    await putCaretAfter(page, scene, text);
    await page.keyboard.type(' Nobody slept.');
    text += ' Nobody slept.';
    // Leaves right after the last letter, so the saving has to happen on the way out.
    await program.go(elsewhere);
    await page.waitForSelector(textIn(scene), { hidden: true });
    await open(page, address, scene);
    expect(await shown(page, scene)).toBe(text);
  }
  await putCaretAfter(page, scene, text);
  await page.keyboard.type('!');
  await eventually(async () => expect(await stored(program, scene)).toContain(`${text}!`));
  // No message of any kind is on the page. The writer's own earlier saves must not be taken for
  // somebody else's change.
  expect(await page.$$('.MuiSnackbar-root')).toEqual([]);
});

test('a far chapter that is chosen in the view menu comes with its outline and the marks of the codex', async () => {
  const { page, call } = program;
  // Eight scenes of forty lines each lie before the chapter in question, so it is far outside the
  // window. `fill` puts the same document into each place, which does no harm as it is only read.
  const { novelId } = await writeNovel(program, ...Array(8).fill(paragraphs(...longNight)));
  const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  const { data: chapter } = (await call('chapters.create', { actId: acts[0]!.id, title: 'Low water' })) as {
    data: Chapter;
  };
  const { data: scene } = (await call('scenes.create', { chapterId: chapter.id })) as { data: Scene };
  await call('scenes.update', scene.id, { content: paragraphs('Ann went down to the weir.') });
  await call('loreEntries.create', { novelId, name: 'Ann', type: 'character' });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene.id);
  await page.locator('button ::-p-text(Everything)').click();
  // Without a blank between the two parts of the selector, so the text is sought in the menu entry
  // itself.
  await page.locator('[role=menuitem]::-p-text(Low water)').click();
  // 'Ann' is an entry of the codex and a word of the scene. Its mark shows that the far scene has
  // been fully prepared and not only drawn as plain text.
  await page.waitForSelector(`${textIn(scene.id)} .lore-match`);
  await page.waitForSelector(`#scene-${scene.id} .outline-panel`);
});

test('what changes elsewhere shows up, but never in place of what the writer is typing', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Mine.'), paragraphs('Old.'));
  const [mine, other] = sceneIds as [string, string];
  await open(page, `#/novels/${novelId}/manuscript/all`, other);
  await putCaretAfter(page, mine, 'Mine.');
  await page.keyboard.type(' All');
  // Before the writer's own words are saved.
  await Promise.all([
    call('scenes.update', mine, { content: paragraphs('Theirs.') }),
    call('scenes.update', other, { content: paragraphs('New.') }),
  ]);
  // Tells the page that something in the novel has changed, so it reads the scenes again while '
  // All' may still be unsaved.
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  // The other scene shows its new text. From here on it is certain that the page has read again,
  // so the writer's scene was spared and not just late.
  await page.waitForFunction(
    (selector) => document.querySelector(selector)!.textContent === 'New.',
    {},
    textIn(other),
  );
  await page.keyboard.type(' mine.');
  expect(await shown(page, mine)).toBe('Mine. All mine.');
  // The writer's words also win in the store, where 'Theirs.' had been written meanwhile.
  await eventually(async () => expect(await stored(program, mine)).toContain('Mine. All mine.'));
});

test('a scene that is moved while the writer is in it keeps their words and their caret', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];
  const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  const from = acts[0]!.chapters![0]!.id;
  const { data: to } = (await call('chapters.create', { actId: acts[0]!.id })) as { data: Act };
  await open(page, `#/novels/${novelId}/manuscript/all`, two);
  await putCaretAfter(page, two, 'Two');
  await page.keyboard.type(' more');
  // The orders describe both chapters after the move: the first keeps only the first scene, the
  // new one holds the moved scene alone.
  const move = { fromChapterId: from, toChapterId: to.id, fromOrder: [one], toOrder: [two] };
  await call('scenes.move', { sceneId: two, ...move });
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  // The text has to be found with the focus inside its new chapter, without a click.
  await page.waitForSelector(`#chapter-${to.id} .ProseMirror:focus`);
  await page.keyboard.type(' words');
  // ' more' and ' words' are typed before and after the move, and both stand before the full stop.
  // So neither the text nor the caret was reset.
  expect(await shown(page, two)).toBe('Two more words.');
  await eventually(async () => expect(await stored(program, two)).toContain('Two more words.'));
});

test('what another author adds to a scene while a save is on its way stands beside the writer’s words', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Mine.'));
  const scene = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'Mine.');
  // The page hears of it only after its own words have arrived.
  holdBack(program, scenes.getTexts.channel, () =>
    eventually(async () => expect(await stored(program, scene)).toContain('All')),
  );
  await page.keyboard.type(' All');
  // The other author starts from the text as it was before ' All' and adds a paragraph. The two
  // changes touch different places, so both can be kept.
  await call('scenes.update', scene, { content: paragraphs('Mine.', 'Theirs.') });
  // Paragraphs are read without a separator, which is why the two sentences touch. The caret has
  // to stay in the first one for the typing that follows.
  await eventually(async () => expect(await shown(page, scene)).toBe('Mine. AllTheirs.'));
  await page.keyboard.type(' mine.');
  // As plain text the paragraphs are parted by an empty line, so this form also shows that
  // 'Theirs.' is still a paragraph of its own.
  const both = 'Mine. All mine.\n\nTheirs.';
  const text = async () =>
    docToPlainText(((await call('scenes.getOne', scene)) as { data: Scene }).data.content);
  await eventually(async () => expect(await text()).toBe(both));
  expect(await shown(page, scene)).toBe('Mine. All mine.Theirs.');
  // The changes did not collide, so the writer must not be warned.
  expect(await page.$('::-p-text(This scene was changed elsewhere while you wrote.)')).toBeNull();
});

test('what another author adds to a scene stays also when the page goes away with unsaved words', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Mine.'));
  const scene = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'Mine.');
  // The reading of the other author's text is held until the page has been loaded anew, so the old
  // page leaves without having seen it.
  holdBack(program, scenes.getTexts.channel, () => page.waitForNavigation());
  await page.keyboard.type(' All mine.');
  await call('scenes.update', scene, { content: paragraphs('Mine.', 'Theirs.') });
  // The wait for the navigation is set up together with the reload, since a wait that begins later
  // could miss it.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
  const { data } = (await call('scenes.getOne', scene)) as { data: Scene };
  // Both changes are in the store right after the reload, with no further typing or retrying.
  expect(docToPlainText(data.content)).toBe('Mine. All mine.\n\nTheirs.');
});

test('undo takes back typing in the text, and an earlier version of it from the story', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const [scene] = sceneIds as [string];
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'tide.');
  await page.keyboard.type(' Fog.');
  await press(page, 'z');
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide.'));

  // The number of stored versions of the scene. A rising number tells that leaving the text has
  // made a new one.
  const versions = async () => {
    const { total } = (await call('sceneRevisions.getList', { filter: { sceneId: scene } })) as {
      total: number;
    };
    return total;
  };
  for (const [index, words] of [' Storm.', ' Calm.'].entries()) {
    // The first round sets the caret behind the original text, the second behind the words of the
    // first, so the scene grows to 'Low tide. Storm. Calm.'.
    await putCaretAfter(page, scene, index ? 'Storm.' : 'tide.');
    await page.keyboard.type(words);
    const before = await versions();
    // Leaving the text for another field is what makes a version. The count was taken before, so
    // the wait cannot be satisfied by an older one.
    await page.focus('[aria-label="Chapter title"]');
    await eventually(async () => expect(await versions()).toBeGreaterThan(before));
  }
  // What an undo in the text leaves is in no version yet.
  await putCaretAfter(page, scene, 'Calm.');
  await page.keyboard.type(' Dawn.');
  // The pause parts ' Dawn.' from ' Oops.', so that the undo below takes back only the later
  // words.
  await new Promise((resolve) => setTimeout(resolve, 600));
  await page.keyboard.type(' Oops.');
  await press(page, 'z');
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide. Storm. Calm. Dawn.'));
  // Clicks the first entry of the list and then waits until the menu is gone, for the entries of
  // both histories match the same selector.
  const chooseNewest = async (direction: 'undo' | 'redo') => {
    await page.click(`[aria-label="Open ${direction} history"]`);
    await page.waitForSelector('[role="menuitem"]');
    await page.click('[role="menuitem"]');
    // The other history is found by the same role.
    await page.waitForSelector('[role="menuitem"]', { hidden: true });
  };
  await chooseNewest('undo');
  // A step in the story goes back to the last version, so ' Dawn.' disappears although it had
  // never been put into one.
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide. Storm. Calm.'));
  expect(await stored(program, scene)).not.toContain('Dawn');
  await chooseNewest('redo');
  // The redo restores the text with ' Oops.', which had been taken back inside the editor before
  // the story was asked.
  const all = 'Low tide. Storm. Calm. Dawn. Oops.';
  await eventually(async () => expect(await shown(page, scene)).toBe(all));
});

test('a step that has left nothing to take back costs no key', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const scene = sceneIds[0]!;
  // Each round leaves a version of the text and then sets a summary and empties it again. These
  // last two steps cancel out, so undoing them changes nothing that can be seen.
  for (const text of ['One.', 'Two.', 'Three.']) {
    await call('scenes.update', scene, { content: paragraphs(text) });
    await call('sceneRevisions.create', { sceneId: scene, content: paragraphs(text) });
    for (const summary of ['Rain', null]) await call('scenes.update', scene, { summary });
  }
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await page.focus(textIn(scene));
  const shows = (text: string) => eventually(async () => expect(await shown(page, scene)).toBe(text));
  // A single press has to reach the next text that differs: 'Three.' to 'Two.' and then 'One.'. If
  // the cancelled steps counted, the first presses would show no change.
  await press(page, 'z');
  await shows('Two.');
  await press(page, 'z');
  await shows('One.');
  // The same holds on the way forward, one press for each text.
  await press(page, 'y');
  await shows('Two.');
  await press(page, 'y');
  await shows('Three.');
});

test('who closes the history with Escape and clicks into the text at once writes there', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const scene = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'One.');
  await page.click('[aria-label="Open undo history"]');
  await page.waitForSelector('[role="menuitem"]');
  // Measured while the menu is still open, so that nothing comes between Escape and the click.
  const place = (await (await page.$(`${textIn(scene)} p`))!.boundingBox())!;
  await page.keyboard.press('Escape');
  // One pixel inside the left edge puts the caret before the first letter. 'xyzOne.' shows that
  // the click counted; otherwise the letters would follow the old caret behind 'One.'.
  await page.mouse.click(place.x + 1, place.y + place.height / 2);
  await page.keyboard.type('xyz');
  expect(await shown(page, scene)).toBe('xyzOne.');
});

test('who looks into the history and writes on chooses nothing there', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const [scene] = sceneIds as [string];
  await call('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'tide.');
  await page.locator('[aria-label="Open undo history"]').click();
  await page.waitForSelector('[role=menuitem]');
  // Letters and blanks on purpose, as in a menu a letter can move to an entry and a blank can
  // choose it.
  await page.keyboard.type(' Created. C c ');
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide. Created. C c'));
  const { data: entries } = (await call('loreEntries.getList', { filter: { novelId } })) as {
    data: object[];
  };
  // The creation of the entry is among the steps that could be undone. It is still there, so no
  // key has chosen it.
  expect(entries).toHaveLength(1);
});

test('a click on the menu of the history that fades takes no second step back', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const outline = async () => ((await call('acts.getOutline', novelId)) as { data: Act[] }).data;
  const [act] = await outline();
  for (const title of ['Salt', 'Iron']) await call('chapters.create', { actId: act!.id, title });
  // Leaves out the first chapter, which came with the novel.
  const chapters = async () => (await outline())[0]!.chapters!.map(({ title }) => title).slice(1);
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  // Clicks the entry and hands back a second click at exactly the same point, whatever lies there
  // by then.
  const choose = async (direction: string) => {
    await page.locator(`[aria-label="Open ${direction} history"]`).click();
    const entry = await page.waitForSelector('[role=menuitem] ::-p-text(Iron)');
    const { x, y } = (await entry!.boundingBox())!;
    await page.mouse.click(x + 5, y + 5);
    return () => page.mouse.click(x + 5, y + 5);
  };
  // With timers a second late the menu takes longer to disappear, long enough to be clicked again.
  await delayTimers(page, 1000);
  const clickAgain = await choose('undo');
  // Redo is possible, so the first undo is done. The click that follows therefore meets only the
  // remains of the menu.
  await page.waitForSelector('[aria-label="Redo"]:enabled');
  await clickAgain();
  await page.waitForSelector('[role=menu]', { hidden: true });
  await choose('redo');
  // One undo and one redo cancel each other out. Had the second click taken back 'Salt' as well, a
  // single redo would not bring back both.
  await eventually(async () => expect(await chapters()).toEqual(['Salt', 'Iron']));
});

test('after one undo too many a redo brings the words back, and the caret', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  // Gives the story a step before the typing, so the surplus undo has something it could take
  // back.
  await call('acts.create', { novelId, title: 'Another' });
  const scene = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'tide.');
  await page.keyboard.type(' Fog.');
  await eventually(async () => expect(await stored(program, scene)).toContain('Fog'));
  await press(page, 'z');
  await eventually(async () => expect(await stored(program, scene)).not.toContain('Fog'));
  await press(page, 'z');
  // The second undo shows the history instead of taking the act away without asking.
  await page.waitForSelector('[role=menu]');
  await press(page, 'y');
  // Typed right after the redo. It must come behind ' Fog.', which means that the caret was
  // restored together with the words.
  await page.keyboard.type(' Rain.');
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide. Fog. Rain.'));
});

test('who goes on in another scene while an undo takes its time finds each letter where it was typed', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];
  await call('sceneRevisions.create', { sceneId: two, content: paragraphs('Two.') });
  await open(page, `#/novels/${novelId}/manuscript/all`, one);
  await page.click(textIn(one));
  await page.keyboard.press('End');
  // The undo cannot learn what there is to take back until the second scene has the focus. The
  // letters for the first scene are typed before that.
  holdBack(program, undoHistory.list.channel, () => page.waitForSelector(`${textIn(two)}:focus`));
  await press(page, 'z');
  await page.keyboard.type(' More.');
  await page.click(textIn(two));
  await page.keyboard.press('End');
  await page.keyboard.type(' Less.');
  // ' More.' belongs to the scene in which it was typed, although it could be delivered only when
  // the writer was already in the other one.
  await eventually(async () =>
    expect([await shown(page, one), await shown(page, two)]).toEqual(['One. More.', 'Two. Less.']),
  );
});

test('the keys that move the caret and mark words wait for an undo too', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  const scene = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'Low');
  let release = () => {};
  const late = new Promise<void>((resolve) => {
    release = resolve;
  });
  holdBack(program, undoHistory.list.channel, () => late);
  // Begins an undo that waits for the history. All keys up to the release are pressed while it is
  // open, and they must take effect afterwards in their order.
  await press(page, 'z');
  await page.keyboard.press('End');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.down('Shift');
  // One press for each letter of the word. End and ArrowLeft put the caret before the full stop,
  // and four steps to the left mark 'tide', which 'fog' then replaces.
  for (const _ of 'tide') await page.keyboard.press('ArrowLeft');
  await page.keyboard.up('Shift');
  await page.keyboard.type('fog');
  release();
  await eventually(async () => expect(await shown(page, scene)).toBe('Low fog.'));
});

test('the page keys, Tab and the undo of a field wait for an undo of the story', async () => {
  const { page } = program;
  const lines = Array.from({ length: 80 }, (_, index) => `Line ${index}.`);
  const { novelId, sceneIds } = await writeNovel(program, paragraphs(...lines));
  const scene = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  // Runs the given keys while an undo of the story is open. The mock is taken away before the
  // release, so only the listing that is already waiting is held and later ones go through.
  const whileUndoing = async (pressKeys: () => Promise<unknown>) => {
    let release = () => {};
    const late = new Promise<void>((resolve) => {
      release = resolve;
    });
    const line = holdBack(program, undoHistory.list.channel, () => late);
    await press(page, 'z');
    await pressKeys();
    line.mockRestore();
    release();
  };
  await putCaretAfter(page, scene, 'Line 0.');
  await whileUndoing(async () => {
    await page.keyboard.press('PageDown');
    await page.keyboard.press('End');
    await page.keyboard.type(' Fog.');
    await page.keyboard.press('PageUp');
    await page.keyboard.press('End');
    await page.keyboard.type(' Rain.');
  });
  // ' Fog.' was typed after PageDown and has to stand on a later line, ' Rain.' after PageUp and
  // has to be back on the first. Keys carried out too early or out of order would mix up the two.
  await eventually(async () =>
    expect(await shown(page, scene)).toMatch(/^Line 0\. Rain\..*Line \d+\. Fog\./),
  );

  const title = await page.waitForSelector('[aria-label="Chapter title"]');
  const hasFocus = () => title!.evaluate((field) => field === document.activeElement);
  await title!.focus();
  // Tab is pressed in the title while the undo is open. It has to move the focus in the end and
  // not be swallowed.
  await whileUndoing(() => page.keyboard.press('Tab'));
  await eventually(async () => expect(await hasFocus()).toBe(false));

  await page.locator('aside [role=tab][aria-label="Search"]').click();
  const search = await page.waitForSelector('aside input[type=search]:focus');
  await page.keyboard.type('f');
  await page.focus(textIn(scene));
  // The first Control+Z belongs to the story, the second is pressed in the search field. It must
  // take back the 'f' there once the first is through.
  await whileUndoing(async () => {
    await search!.focus();
    await press(page, 'z');
  });
  await eventually(async () => expect(await search!.evaluate(({ value }) => value)).toBe(''));
});

test('words are passed, erased, cut and pasted in their order while an undo takes its time', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Fog. The old weir stood', 'Two.'));
  const scene = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, 'weir');
  let release = () => {};
  const late = new Promise<void>((resolve) => {
    release = resolve;
  });
  holdBack(program, undoHistory.list.channel, () => late);
  await press(page, 'z');
  // Erases 'weir', the word before the caret, and the next press moves before 'old'. 'very ' is
  // typed there, so the line reads 'Fog. The very old  stood' with two blanks left where the word
  // was.
  await press(page, 'Backspace');
  await press(page, 'ArrowLeft');
  await page.keyboard.type('very ');
  await page.keyboard.down('Shift');
  // Marks 'old' while both Shift and Control are down. It is then cut, which leaves three blanks,
  // and pasted at the end of the last paragraph between ' So ' and '!'.
  await press(page, 'ArrowRight');
  await page.keyboard.up('Shift');
  await press(page, 'x');
  await press(page, 'End');
  await page.keyboard.type(' So ');
  await press(page, 'v');
  await page.keyboard.type('!');
  release();
  await eventually(async () => expect(await shown(page, scene)).toBe('Fog. The very   stoodTwo. So old!'));
});

test('what is typed while an undo takes its time is there also when the writer leaves at once', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const one = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, one);
  await page.click(textIn(one));
  await page.keyboard.press('End');
  let release = () => {};
  const late = new Promise<void>((resolve) => {
    release = resolve;
  });
  holdBack(program, undoHistory.list.channel, () => late);
  // The letters typed after this wait for the undo, so they are not in the text yet when the
  // writer leaves.
  await press(page, 'z');
  await page.keyboard.type(' More.');
  await page.click('nav ::-p-text(Storyboard)');
  // The page would be gone by then.
  await page.waitForSelector(textIn(one), { hidden: true, timeout: 1500 }).catch(() => undefined);
  // The undo gets its history only now. The page must have waited for it, since the letters could
  // otherwise no longer be put into the text.
  release();
  await page.waitForSelector('.scene-card');
  // Asked once, as soon as the storyboard is there: the words have to be stored before the writer
  // arrives.
  expect(await stored(program, one)).toContain('One. More.');
});

test('a scene that two keys and a letter have overwritten comes back, also after the writer has left it', async () => {
  const { page } = program;
  // 30 sentences in a single paragraph, 779 characters, so losing it to a single letter is a big
  // loss and the caret can be set by the whole text.
  const evening = 'The river rose all night. '.repeat(30).trim();
  const { novelId, sceneIds } = await writeNovel(program, paragraphs(evening));
  const scene = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(page, scene, evening);
  await page.keyboard.type(' It fell.');
  // Marks everything and overwrites it with one letter. It is done twice, once undone in place and
  // once after the page has been left.
  const slip = async () => {
    await press(page, 'a');
    await page.keyboard.type('x');
    expect(await shown(page, scene)).toBe('x');
  };
  await slip();
  await press(page, 'z');
  await eventually(async () => expect(await shown(page, scene)).toBe(`${evening} It fell.`));
  await slip();
  await page.click('nav ::-p-text(Storyboard)');
  await page.waitForSelector(textIn(scene), { hidden: true });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await page.focus(textIn(scene));
  // The editor was taken down in between, so the old text has to come from what was stored.
  await press(page, 'z');
  await eventually(async () => expect(await shown(page, scene)).toBe(`${evening} It fell.`));
});

test('an undo whose text comes after the writer has left the page is no fault', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const scene = sceneIds[0]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await program.call('scenes.update', scene, { content: paragraphs('Two.') });
  const faults: unknown[] = [];
  const note = (fault: unknown) => faults.push(fault);
  page.on('pageerror', note);
  endings.push(() => page.off('pageerror', note));
  // The text is not delivered until the editors are gone, so the answer surely comes too late for
  // the page that asked.
  const line = holdBack(program, scenes.getTexts.channel, () =>
    page.waitForSelector('.scene-text', { hidden: true }),
  );
  // The notice of the undo and the leaving happen in one piece. The page begins to read the scene
  // and loses it right after.
  await page.evaluate((entityId) => {
    const detail = { entries: [{ entityType: 'scene', entityId }], waitFor: () => {} };
    window.dispatchEvent(new CustomEvent('tamberlyn:storyRestored', { detail }));
    location.hash = '#/novels';
  }, scene);
  // Makes sure that the text was asked for at all, as the test would prove nothing otherwise.
  await eventually(() =>
    expect(line).toHaveBeenCalledWith(scenes.getTexts.channel, [scene], expect.anything()),
  );
  // Waits until the held answers are out. The short pause after it gives the page time to stumble
  // over them.
  await Promise.all(line.mock.results.map(({ value }) => value));
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(faults).toEqual([]);
});

test('no key takes away a scene that has been written in', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'), paragraphs('High tide.'));
  const scene = sceneIds[1]!;
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await page.focus(textIn(scene));
  // With no typing to take back, the shortcut opens the history and leaves it to the writer to
  // choose.
  await press(page, 'z');
  await page.waitForSelector('[role="menuitem"]');
  await page.keyboard.press('Escape');
  expect(await shown(page, scene)).toBe('High tide.');
});

test('an undo shows in the text also when it takes back more than the history lists', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('As it was.'));
  const [sceneId] = sceneIds as [string];
  // Changes with the same group id are taken back together as one step.
  const sweep = { __undoGroupId: 'sweep' };
  await call('sceneRevisions.create', { sceneId, content: paragraphs('As it was.') });
  await call('scenes.update', sceneId, { content: paragraphs('Swept.') });
  await call('sceneRevisions.create', { sceneId, content: paragraphs('Swept.'), ...sweep });
  // 45 notes are created outside the group and renamed inside it, so the group holds far more
  // changes than the one that concerns the text, and that one is the oldest of them.
  for (let count = 0; count < 45; count += 1) {
    const { data: note } = (await call('notes.create', { novelId })) as { data: { id: string } };
    await call('notes.update', note.id, { name: 'Swept', ...sweep });
  }
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneId);
  await page.focus(textIn(sceneId));
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await page.click('[aria-label="Open undo history"]');
  await page.locator('[role="menuitem"] ::-p-text(Swept)').click();
  // The scene on the page has to follow, although its part in the step lies behind all the notes.
  await eventually(async () => expect(await shown(page, sceneId)).toBe('As it was.'));
});

const longNight = Array.from({ length: 40 }, (_, index) => `Line ${index} of a long night.`);

/** The line of a scene that comes out from under the bars, and how far below them it begins. */
const topLine = (page: Page, sceneId: string) =>
  page.evaluate((selector) => {
    // The first line whose lower edge is below the bars is the one being read. `top` is negative
    // when its beginning is hidden: a line that starts 10 pixels under the bars gives -10.
    const bar = document.querySelector('[data-tamberlyn-context-bar]')!.getBoundingClientRect();
    const visible = [...document.querySelector(selector)!.children].find(
      (line) => line.getBoundingClientRect().bottom > bar.bottom,
    )!;
    return { text: visible.textContent, top: Math.round(visible.getBoundingClientRect().top - bar.bottom) };
  }, textIn(sceneId));

test('the next start shows the line that stood at the top', async () => {
  const startAgain = restarts();
  const first = await startAgain();
  const { novelId, sceneIds } = await writeNovel(first, paragraphs(...longNight), paragraphs(...longNight));
  const last = sceneIds[1]!;
  await open(first.page, `#/novels/${novelId}/manuscript/all`, last);
  // The writer's first move ends the arrival.
  await first.page.keyboard.press('Shift');
  await first.page.evaluate((selector) => {
    document.querySelector(selector)!.children[20]!.scrollIntoView({ block: 'start' });
    window.scrollBy(0, 10);
  }, textIn(last));
  const before = await topLine(first.page, last);
  expect(before).toEqual({ text: longNight[20], top: -10 });
  await first.page.close({ runBeforeUnload: true });
  await first.program.ended;

  const second = await startAgain();
  // The address names neither a view nor a scene, so the place must come from what was remembered.
  await open(second.page, `#/novels/${novelId}/manuscript`, last);
  await eventually(async () => {
    const after = await topLine(second.page, last);
    expect(after.text).toBe(before.text);
    // The browser scrolls to whole pixels.
    expect(Math.abs(after.top - before.top)).toBeLessThanOrEqual(1);
  });
});

test('a window that comes back to the front leaves the page where the writer reads', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs(...longNight), paragraphs(...longNight));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.waitForFunction((text) => document.activeElement?.matches(text), {}, textIn(sceneIds[0]!));
  // As the browser does it when the window comes to the front again.
  const place = await page.evaluate(() => {
    // Blurs and focuses in one piece with the scrolling. The browser's own method is called from
    // the prototype, so a different `focus` on the element itself would not be used, and
    // `preventScroll` keeps the browser from moving the page.
    const text = document.activeElement as HTMLElement;
    window.scrollTo(0, 2000);
    text.blur();
    HTMLElement.prototype.focus.call(text, { preventScroll: true });
    document.dispatchEvent(new Event('selectionchange'));
    return scrollY;
  });
  expect(place).toBe(2000);
});

/**
 * Paragraphs of 5 to 16 repetitions: index 0 gives 5, index 1 gives 12, index 2 gives 7. As they
 * wrap into different numbers of lines, a change of width shifts each place by another amount.
 */
const longParagraphs = paragraphs(
  ...longNight.map((line, index) => `${line} `.repeat(5 + ((index * 7) % 12))),
);

test('the line at the top stays there when the window becomes narrow, and wide again', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, longParagraphs, longParagraphs);
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[1]!);
  // The writer's first move ends the arrival.
  await page.keyboard.press('Shift');
  await page.evaluate(() => {
    // Listens before it scrolls, so the end of the scrolling cannot be missed. The line at the top
    // is measured only after that.
    const hasScrolled = new Promise((resolve) =>
      document.addEventListener('scrollend', resolve, { once: true }),
    );
    window.scrollTo(0, 2600);
    return hasScrolled;
  });
  const before = await topLine(page, sceneIds[0]!);
  const showAt = async (width: number) => {
    await page.setViewport({ width, height: 800 });
    // The new size takes a moment to reach the page, and the two frames after it let the layout
    // settle before the line is measured.
    await page.waitForFunction((wished) => innerWidth === wished, {}, width);
    // The page is drawn anew.
    await page.evaluate(
      () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))),
    );
    return topLine(page, sceneIds[0]!);
  };
  // Only the line is compared at other widths, since it wraps differently there and its offset may
  // change. Back at 1300 the offset has to be the same again.
  expect((await showAt(760)).text).toBe(before.text);
  expect((await showAt(1600)).text).toBe(before.text);
  await showAt(1300);
  await eventually(async () => expect(await topLine(page, sceneIds[0]!)).toEqual(before));
});

test('a press of the mouse at the edge of the text marks the word under it and moves nothing', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, longParagraphs, longParagraphs);
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[1]!);
  await page.evaluate(() => window.scrollTo(0, 2600));
  // Reports the word at a point, what is marked, and the scroll position, so that two looks around
  // a click can be compared. A height of 0 stands for a point 8 pixels below the bars.
  const look = (y: number) =>
    page.evaluate((height) => {
      const text = document.querySelector('.scene-text .ProseMirror')!.getBoundingClientRect();
      const bar = document.querySelector('[data-tamberlyn-context-bar]')!.getBoundingClientRect();
      const x = text.left + 200;
      const { offsetNode, offset } = document.caretPositionFromPoint(x, height || bar.bottom + 8)!;
      const words = offsetNode.textContent!;
      // Joins the letters on both sides of the caret position: between 'lo' and 'ng' it gives
      // 'long'.
      const word = words.slice(0, offset).match(/\w*$/)![0] + words.slice(offset).match(/^\w*/)![0];
      return {
        ...{ x, y: height || bar.bottom + 8, scrollY },
        word,
        marked: getSelection()!.toString().trim(),
      };
    }, y);
  // 785 lies near the lower edge of the window of 800, and 0 near the upper one. At both edges a
  // page that scrolls on the press would mark another word.
  for (const height of [785, 0]) {
    const { x, y, word, scrollY } = await look(height);
    await page.mouse.click(x, y, { count: 2 });
    expect(await look(height)).toMatchObject({ scrollY, marked: word });
  }
  // Who draws the mouse out of the window marks what is below.
  await page.mouse.move(700, 700);
  await page.mouse.down();
  // The last two points are outside the window. Drawing on with the button held has to scroll the
  // page, unlike the plain click before.
  for (const y of [780, 820, 840]) await page.mouse.move(700, y);
  await page.mouse.up();
  expect(await page.evaluate(() => scrollY)).toBeGreaterThan(2600);
});

test('from the shelf to the text of a novel no picture is blank', async () => {
  const { page } = program;
  // Forty scenes of one line each, so opening the novel means preparing many editors and not just
  // one.
  const { novelId } = await writeNovel(program, ...longNight.map((line) => paragraphs(line)));
  await program.call('novels.update', novelId, { title: 'The Lighthouse' });
  // The shelf is read when it opens.
  await program.go('/settings');
  await program.go('/novels');
  const card = page.locator('main button ::-p-text(The Lighthouse)');
  await card.wait();
  // Not awaited here. The watch has to run in the page while the click happens, and its result is
  // fetched at the end.
  const pictures = page.evaluate(async () => {
    const seen: string[] = [];
    const isSeen = (part: string) =>
      [...document.querySelectorAll(part)].some(
        (element) => element.textContent !== '' && element.checkVisibility({ opacityProperty: true }),
      );
    // Looks at each frame until the text is seen. A frame with neither shelf nor text is noted as
    // 'nothing'.
    while (seen.at(-1) !== 'text') {
      await new Promise(requestAnimationFrame);
      const shown = isSeen('.scene-text .ProseMirror')
        ? 'text'
        : isSeen('.MuiCardActionArea-root') && 'shelf';
      seen.push(shown || 'nothing');
    }
    // The set keeps the order of first appearance, so the result tells which pictures there were
    // and in what order. A single blank frame would add 'nothing' to it.
    return [...new Set(seen)];
  });
  await card.click();
  expect(await pictures).toEqual(['shelf', 'text']);
});

/** Two novels on the shelf, and what is drawn of any novel that is not open yet. */
async function lookAtShelf() {
  const { page } = program;
  // The title is spread in beside the ids because `writeNovel` does not return one, and the novels
  // get their names only in the loop below.
  const mill = { title: 'The Mill', ...(await writeNovel(program, paragraphs('The old mill.'))) };
  const ferry = { title: 'The Ferry', ...(await writeNovel(program, paragraphs('The old ferry.'))) };
  for (const { novelId, title } of [mill, ferry]) await program.call('novels.update', novelId, { title });
  // Leaves the shelf and returns, so that it is read again with both titles on it.
  await program.go('/settings');
  await program.go('/novels');
  // Each scene in the document with its id and whether it can be seen. On the shelf a scene that
  // is listed and not visible has been drawn in advance.
  const drawn = () =>
    page.$$eval('.scene', (scenes) =>
      scenes.map((scene) => [(scene as HTMLElement).dataset.sceneId, scene.checkVisibility()]),
    );
  const pointUntilDrawn = (novel: typeof mill) =>
    // Its card moves when the shelf has been read again.
    eventually(async () => {
      await page.locator(`main button ::-p-text(${novel.title})`).hover();
      // Exactly one scene, and hidden. So the novel under the pointer is prepared and the one
      // pointed at before is no longer there.
      expect(await drawn()).toEqual([[novel.sceneIds[0], false]]);
    });
  return { mill, ferry, pointUntilDrawn, drawn };
}

test('a novel under the pointer is drawn before the click, and opens with what has changed since', async () => {
  const { page } = program;
  const { mill, ferry, pointUntilDrawn, drawn } = await lookAtShelf();
  await pointUntilDrawn(mill);
  await pointUntilDrawn(ferry);
  const { title, sceneIds } = ferry;
  // Comes after the novel has been drawn in advance, so what is drawn is out of date at the time
  // of the click.
  await program.call('scenes.update', sceneIds[0], { content: paragraphs('The new ferry.') });
  // Started before the click and looking at each frame, it catches the very first text that
  // becomes visible. The old words must not flash up even for one frame.
  const firstText = page.evaluate(async (text) => {
    while (!document.querySelector(text)?.checkVisibility()) await new Promise(requestAnimationFrame);
    return document.querySelector(text)!.textContent;
  }, textIn(sceneIds[0]!));
  await page.locator(`main button ::-p-text(${title})`).click();
  expect(await firstText).toBe('The new ferry.');
  await program.go('/novels');
  // Back on the shelf no scene is left in the document, neither the one that was read nor one
  // drawn in advance.
  await eventually(async () => expect(await drawn()).toEqual([]));
});

test('a novel under the pointer stays drawn when one that the pointer has passed is read at last', async () => {
  const { page } = program;
  const { mill, ferry, pointUntilDrawn, drawn } = await lookAtShelf();
  let letGo = () => {};
  const isPassed = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  // Uses `line` before its declaration, which is fine because it runs only when a request comes
  // in. The second argument is the list of scene ids, and a list with one entry turns into just
  // that id.
  const isOfFerry = () => String(line.mock.lastCall![1]) === ferry.sceneIds[0];
  // Only the texts of the ferry are held. For others the function gives false and they are
  // answered as usual.
  const line = holdBack(program, scenes.getTexts.channel, () => isOfFerry() && isPassed);
  await eventually(async () => {
    await page.locator(`main button ::-p-text(${ferry.title})`).hover();
    // The pointer moves on only after the ferry's texts have been asked for, so that a late answer
    // is certain to come.
    expect(line).toHaveBeenCalledWith(scenes.getTexts.channel, ferry.sceneIds, expect.anything());
  });
  await pointUntilDrawn(mill);
  letGo();
  await untilCalm(page);
  // After the late answer has been dealt with, the mill is still what is drawn. The ferry must not
  // push it out, as the pointer has left it.
  expect(await drawn()).toEqual([[mill.sceneIds[0], false]]);
});

test('each novel opens where it was left, its first page with the titles above the text', async () => {
  const { page } = program;
  const untouched = await writeNovel(program, paragraphs(...longNight));
  const read = await writeNovel(program, paragraphs(...longNight));
  const go = async ({ novelId, sceneIds }: typeof read) => {
    await open(page, `#/novels/${novelId}/manuscript`, sceneIds[0]!);
    // Whoever moves has arrived, and the place is theirs.
    await page.keyboard.press('Shift');
  };
  // The remembered place is the id of a paragraph, which `idOf` builds again from the line and its
  // index in the list.
  const isLeftAt = ({ novelId }: typeof read, line: string) =>
    eventually(async () => {
      const answer = await program.call('novelViewPositions.get', novelId);
      expect(answer).toMatchObject({ data: { entryId: idOf(line, longNight.indexOf(line)) } });
    });
  await go(untouched);
  // The first novel is opened but not scrolled, so its first line is what must be remembered for
  // it.
  await isLeftAt(untouched, longNight[0]!);
  await go(read);
  await page.evaluate(() => {
    // Scrolls and waits for one frame, so the line is measured on a page that has taken note of
    // the scrolling.
    window.scrollBy(0, 700);
    return new Promise(requestAnimationFrame);
  });
  const before = await topLine(page, read.sceneIds[0]!);
  await go(untouched);
  // The first line alone would also be at the top with the titles scrolled away. The position 0
  // means that the titles are in sight too.
  await eventually(async () => expect(await page.evaluate(() => scrollY)).toBe(0));
  await go(read);
  await eventually(async () => expect(await topLine(page, read.sceneIds[0]!)).toEqual(before));
});

test('the way back from the prompts leads to where the writer was, not to where they came in', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs(...longNight));
  const [scene] = sceneIds as [string];
  // The address points to the first line. After the return this must not count, because the writer
  // has scrolled away from it since.
  const firstLine = new URLSearchParams({ nodeId: idOf(longNight[0]!, 0), sceneId: scene });
  await open(page, `#/novels/${novelId}/manuscript/all/${scene}?${firstLine}`, scene);
  // A key without effect on the text, enough to count as the writer's own move.
  await page.keyboard.press('Shift');
  await page.evaluate(() => {
    window.scrollBy(0, 700);
    return new Promise(requestAnimationFrame);
  });
  const before = await topLine(page, scene);
  await program.go('/prompts');
  await page.locator('[aria-label="Back to the novel"]').click();
  await page.waitForSelector(textIn(scene));
  await eventually(async () => expect(await topLine(page, scene)).toEqual(before));
});

test('a novel that nobody has written in opens with its titles again', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program);
  const address = `#/novels/${novelId}/manuscript`;
  await open(page, address, sceneIds[0]!);
  // As fast as this goes, a plain click may meet a page that has not been drawn yet.
  await page.locator(textIn(sceneIds[0]!)).click();
  await page.evaluate(() => {
    location.hash = '#/novels';
  });
  await page.waitForSelector('.scene-text', { hidden: true });
  await open(page, address, sceneIds[0]!);
  await page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  // The text has the focus, but bringing the caret into view must not scroll the titles away.
  expect(await page.evaluate(() => scrollY)).toBe(0);
});

test('the caret returns also to a text that takes its time', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('The river'));
  const scene = sceneIds[0]!;
  const address = `#/novels/${novelId}/manuscript/all`;
  await open(page, address, scene);
  await putCaretAfter(page, scene, 'The');
  await page.evaluate(() => {
    location.hash = '#/novels';
  });
  await page.waitForSelector('.scene-text', { hidden: true });

  // The text comes three seconds late. The caret has to be set when it arrives and not be given up
  // before; the wait below allows five seconds.
  holdBack(program, scenes.getTexts.channel, () => new Promise((resolve) => setTimeout(resolve, 3000)));
  await open(page, address, scene);
  await page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'), { timeout: 5000 });
  await page.keyboard.type(' old');
  expect(await shown(page, scene)).toBe('The old river');
});

test('the caret returns also to a text that has become shorter meanwhile', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('The river rose in the night'));
  const scene = sceneIds[0]!;
  const address = `#/novels/${novelId}/manuscript/all`;
  await open(page, address, scene);
  await putCaretAfter(page, scene, 'The river rose in the');
  await program.go(`/novels/${novelId}/revisions`);
  await page.waitForSelector('.scene-text', { hidden: true });
  // The remembered caret stood behind 21 characters, and only 9 are left. It has to go to the end
  // of what there is.
  await program.call('scenes.update', scene, { content: paragraphs('The river') });
  // Loading the page anew makes sure that nothing held in its memory can help, only what was
  // stored.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
  await open(page, address, scene);
  await page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  await page.keyboard.type(' rose');
  expect(await shown(page, scene)).toBe('The river rose');
});

test('every format setting changes the text, keeps the line at the top, and is there after a restart', async () => {
  const startAgain = restarts();
  const first = await startAgain();
  const { novelId, sceneIds } = await writeNovel(first, paragraphs(...longNight));
  const scene = sceneIds[0]!;
  // Looks at the last paragraph, so that the margin belongs to a paragraph that has another above
  // it.
  const look = (page: Page) =>
    page.$eval(`${textIn(scene)} p:last-child`, (line) => {
      const { fontFamily, fontSize, lineHeight, marginTop, textIndent, textAlign } = getComputedStyle(line);
      return { fontFamily, fontSize, lineHeight, marginTop, textIndent, textAlign };
    });
  await open(first.page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(first.page, scene, 'Line 0');
  await first.page.keyboard.press('Shift');
  await first.page.evaluate(() => window.scrollBy(0, 700));
  const before = await look(first.page);
  // Each setting changes the height of the lines above. The same line must stay at the same
  // offset, while the dialog is open and after it has closed.
  const top = await topLine(first.page, scene);
  await first.page.click('[aria-label="Format"]');
  const choices = {
    'Text size': 'L',
    'Line height': 'Loose',
    'Text indent': 'Level 3',
    'Paragraph spacing': 'Wide',
    'Text align': 'Justify',
  };
  for (const [field, choice] of Object.entries(choices))
    await first.page.locator(`[aria-label="${field}"] [aria-label="${choice}"]`).click();
  await first.page.click('[role="dialog"] [type="checkbox"]');
  await first.page.click('[role="dialog"] [role="combobox"]');
  await first.page.locator('[role="option"] ::-p-text(Garamond)').click();
  // The sizes hang together: at 18.24 px of type a line height of 1.9 gives 34.656, a spacing of
  // 1.8 gives 32.832 and an indent of 2.25 gives 41.04.
  const chosen = {
    fontFamily: expect.stringMatching(/^Garamond/),
    fontSize: '18.24px',
    lineHeight: '34.656px',
    marginTop: '32.832px',
    textIndent: '41.04px',
    textAlign: 'justify',
  };
  // Makes sure that the text did not have these values from the start.
  expect(before).not.toMatchObject(chosen);
  await eventually(async () => expect(await look(first.page)).toEqual(chosen));
  expect(await topLine(first.page, scene)).toEqual(top);
  await first.page.keyboard.press('Escape');
  await first.page.waitForSelector('[role="dialog"]', { hidden: true });
  expect(await topLine(first.page, scene)).toEqual(top);
  await first.page.close({ runBeforeUnload: true });
  await first.program.ended;

  const second = await startAgain();
  await open(second.page, `#/novels/${novelId}/manuscript`, scene);
  expect(await look(second.page)).toEqual(chosen);
  // The address was opened without a view, and the page has completed it with the view that was
  // used last.
  expect(await second.page.evaluate(() => location.hash)).toMatch(/manuscript\/all$/);
});

test('find goes through the novel as it stands, and back to where the writer was', async () => {
  const { page } = program;
  const filler = Array.from({ length: 60 }, () => 'Rain on the roof.');
  const { novelId, sceneIds } = await writeNovel(
    program,
    paragraphs('The keeper waits.', ...filler),
    paragraphs(...filler, 'Another keeper.'),
  );
  const [first, second] = sceneIds as [string, string];
  await open(page, `#/novels/${novelId}/manuscript/all`, second);
  await putCaretAfter(page, first, 'The');
  // Adds a match that is typed just before the search, so the line reads 'The other keeper and the
  // keeper waits.'. With the one in the second scene that makes three.
  await page.keyboard.type(' other keeper and the');
  await press(page, 'f');
  // In capitals, while the text has small letters, so the search must not depend on them.
  await page.keyboard.type('KEEPER');
  const results = () => page.$eval('[data-testid="novel-search-results"]', (text) => text.textContent);
  await eventually(async () => expect(await results()).toBe('1 of 3 matches'));
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  expect(await results()).toBe('3 of 3 matches');
  // Gives the scene of the current match only if the match is really in view, below the bars and
  // inside the window, and false otherwise.
  const active = () =>
    page.$eval('.search-match-active', (match) => {
      const { top } = match.getBoundingClientRect();
      return (
        top > 100 && top < innerHeight && match.closest('[data-scene-id]')!.getAttribute('data-scene-id')
      );
    });
  await eventually(async () => expect(await active()).toBe(second));
  await page.keyboard.press('Escape');
  // Escape ends the search and returns to the first scene, where the next letter is typed without
  // a click.
  await eventually(async () => expect(await page.evaluate(() => scrollY)).toBeLessThan(200));
  await page.keyboard.type('!');
  expect(await shown(page, first)).toContain('The other keeper and the!');

  await press(page, 'f');
  await page.keyboard.type('another keeper');
  await eventually(async () => expect(await active()).toBe(second));
  await page.keyboard.down('Control');
  // With Control held, Enter moves from the search into the text, right behind the match. ' sings'
  // has to follow 'Another keeper' there.
  await page.keyboard.press('Enter');
  await page.keyboard.up('Control');
  await page.keyboard.type(' sings');
  expect(await shown(page, second)).toMatch(/Another keeper sings\.$/);
  await page.keyboard.press('Escape');
  await page.waitForSelector('[data-testid="novel-search-input"]', { hidden: true });
  // Having gone into the text, the writer stays there when the search is closed, and is not taken
  // back to the first scene.
  await page.keyboard.type(' on');
  expect(await shown(page, second)).toMatch(/Another keeper sings on\.$/);
});

test('find leads to a match in a folded section and in the summary of a far scene, and back to the page that was read', async () => {
  const { page, call } = program;
  const section = { type: 'collapsible', attrs: { id: 'section', collapsed: true } };
  const folded = { ...section, content: paragraphs('The keeper sleeps.').content };
  const texts = [paragraphs(...longNight), paragraphs(...longNight), paragraphs(...longNight)];
  // Puts the folded section in the middle of the second scene. Each document was built by its own
  // call, so the others do not get it.
  texts[1]!.content!.splice(20, 0, folded);
  const { novelId, sceneIds } = await writeNovel(program, ...texts);
  const [first, , far] = sceneIds as [string, string, string];
  await call('scenes.update', far, { summary: 'The keeper leaves.' });
  await open(page, `#/novels/${novelId}/manuscript/all`, first);
  await page.keyboard.press('Shift');
  await page.evaluate(() => window.scrollBy(0, 1000));
  await putCaretAfter(page, first, 'Line 22');
  // Measured after the caret has been set, so it is the state that the search has to restore.
  const before = await topLine(page, first);

  // In sight means having a height and lying below the bars and inside the window. An element that
  // is not there gets a height of 0 and keeps the wait going.
  const isInSight = (selector: string) =>
    page.waitForFunction(
      (sought) => {
        const { top = 0, height = 0 } = document.querySelector(sought)?.getBoundingClientRect() ?? {};
        return height > 0 && top > 100 && top < innerHeight;
      },
      {},
      selector,
    );
  await page.click('[data-testid="novel-search-toggle"]');
  await page.keyboard.type('keeper');
  // The match itself is inside something folded, so it is the section that has to come into view.
  await isInSight('.ProseMirror [data-collapsed]');
  await page.click('[data-testid="novel-search-summary-toggle"]');
  // Summaries are searched only after the switch, which raises the number of matches to two.
  await page.waitForFunction(() => document.body.textContent.includes('1 of 2 matches'));
  await page.keyboard.press('Enter');
  await isInSight('.scene-summary .search-match-active');
  await page.keyboard.press('Escape');
  await eventually(async () => expect(await topLine(page, first)).toEqual(before));
  await page.keyboard.type('!');
  expect(await shown(page, first)).toContain('Line 22!');
});

test('who writes in a scene while it is moved from chapter to chapter loses no letter', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.', 'End.'));
  const [, sceneId] = sceneIds as [string, string];
  const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  const { data: other } = (await call('chapters.create', { actId: acts[0]!.id, title: 'Low water' })) as {
    data: Chapter;
  };
  const chapters = [acts[0]!.chapters![0]!.id, other.id];
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneId);
  await putCaretAfter(page, sceneId, 'Two.');
  let typed = '';
  for (let move = 0; move < 12; move += 1) {
    const [fromChapterId, toChapterId] = move % 2 ? chapters.toReversed() : chapters;
    // Both orders state the chapters after the move. The first scene stays in the first chapter,
    // so the list left there is that scene alone, and the other chapter is left empty.
    const fromOrder = fromChapterId === chapters[0] ? [sceneIds[0]!] : [];
    const toOrder = toChapterId === chapters[0] ? sceneIds : [sceneId];
    await call('scenes.move', { sceneId, fromChapterId, toChapterId, fromOrder, toOrder });
    // The number of the move goes before the letters, so a gap in the result tells during which
    // move it arose. The typing does not wait for the page to have followed the move.
    for (const letter of ` ${move}abcdefgh`) {
      typed += letter;
      await page.keyboard.type(letter, { delay: 20 });
    }
  }
  // 'End.' is a second paragraph, so the typed letters must all stand before it, in order and in
  // the same line as 'Two.'.
  await eventually(async () => expect(await shown(page, sceneId)).toBe(`Two.${typed}End.`));
  expect(await shown(page, sceneIds[0]!)).toBe('One.');
});

test('a click on the empty page below the last scene goes to its end, also while the caret is in sight', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'), paragraphs('Fog.'));
  const [first, last] = sceneIds as [string, string];
  await open(page, `#/novels/${novelId}/manuscript/all`, last);
  await putCaretAfter(page, first, 'Low');
  // Ten pixels above the lower edge of the window, far below two short scenes. The caret in the
  // first scene is visible at that time and must not keep the click from counting.
  await page.mouse.click(700, 790);
  await page.keyboard.type(' Rain.');
  expect(await shown(page, last)).toBe('Fog. Rain.');
});

test('a novel that gets its acts back by an undo, or loses them by a redo, stays at the line where the writer is', async () => {
  const { page, call } = program;
  const texts = [paragraphs(...longNight), paragraphs(...longNight), paragraphs(...longNight)];
  const { novelId, sceneIds } = await writeNovel(program, ...texts);
  const last = sceneIds[2]!;
  await call('novels.update', novelId, { structureMode: 'scenes_only' });
  // Opened without acts and chapters. The undo below brings their headings back above the line
  // being read and pushes everything down.
  await open(page, `#/novels/${novelId}/manuscript/all`, last);
  await putCaretAfter(page, last, 'Line 25');
  await page.keyboard.press('Shift');
  // What comes to life above takes another height.
  await eventually(async () => {
    // Scrolls again at each try until the line sits exactly below the bars, since the height above
    // it may still change.
    await page.$eval(textIn(last), (text) => text.children[20]!.scrollIntoView({ block: 'start' }));
    expect(await topLine(page, last)).toEqual({ text: longNight[20], top: 0 });
  });
  const before = await topLine(page, last);
  // The undo has to bring two headings and the redo to take them away. Each time the same line
  // must be at the same offset and the caret still in the text.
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
    await eventually(async () => expect(await topLine(page, last)).toEqual(before));
    await page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
    await page.keyboard.type('!');
  }
  // One '!' for each step, both at the old caret.
  expect(await shown(page, last)).toContain('Line 25!!');
});

test('older steps follow while the menu of the history is scrolled', async () => {
  const { page, call } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  // The oldest step of interest. Sixty labels created after it push it far down in the list.
  await call('novels.update', novelId, { structureMode: 'scenes_only' });
  for (let number = 1; number <= 60; number += 1)
    await call('labels.create', { label: `Tide ${number}`, color: 'blue' });
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.click('[aria-label="Open undo history"]');
  await (await page.waitForSelector('[role=menuitem]'))!.hover();
  const isThere = () => page.$('[role=menuitem] ::-p-text(to "Scenes only")');
  // Turns the wheel again at each try, as each batch of older steps makes the list longer and
  // gives more to scroll.
  await eventually(async () => {
    await page.mouse.wheel({ deltaY: 1000 });
    expect(await isThere()).not.toBeNull();
  });
  await (await isThere())!.click();
  // The headings of the acts are back, so the step that was loaded late can be chosen like the
  // others.
  await page.waitForSelector('.act-heading');
});

test('words that are undone leave no step in the story when the writer types on at once, and undoes that too', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'), paragraphs('Fog.'));
  const [first, last] = sceneIds as [string, string];
  await open(page, `#/novels/${novelId}/manuscript/all`, last);
  await putCaretAfter(page, first, 'tide.');
  // Types and undoes twice without a pause, so nothing of it should remain when the writer goes to
  // the other scene.
  for (const words of [' One.', ' Two.']) {
    await page.keyboard.type(words);
    await press(page, 'z');
  }
  await page.click(textIn(last));
  // Waits until the text is stored as it was, with no trace of the words in between.
  await eventually(async () => expect(await stored(program, first)).toContain('"Low tide."'));
  const { data } = (await program.call('undoHistory.list', { novelId })) as { data: UndoHistoryEntry[] };
  // The text is the same as before, so a step in the story would only be one that changes nothing
  // when it is undone.
  expect(data.map(({ actionType }) => actionType)).not.toContain('scene.content.revision');
});

test('the toolbar of a long scene that is marked from end to end stays in the window', async () => {
  const { page } = program;
  const { novelId, sceneIds } = await writeNovel(program, paragraphs(...longNight));
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.keyboard.press('Shift');
  await page.evaluate(() => window.scrollBy(0, 700));
  await putCaretAfter(page, sceneIds[0]!, 'Line 15');
  // Marks the whole scene, whose beginning and end both lie outside the window. A toolbar placed
  // at either end would not be seen.
  await press(page, 'a');
  const toolbar = await page.waitForSelector('[data-editor-tools] [role=toolbar]');
  await eventually(async () => {
    const { y, height } = (await toolbar!.boundingBox())!;
    // Below the bars at the top and above the lower edge of the window, which is 800 high.
    expect(y).toBeGreaterThan(100);
    expect(y + height).toBeLessThan(800);
  });
});
