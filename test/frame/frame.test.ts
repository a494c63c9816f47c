/*
 * Runs the frame of the app in a browser, against a small replacement of the program that lives in
 * the same page, and checks navigation, saving, undo, refreshes, the window bar and the sidebar.
 * Tests steer the replacement through the global program object: they set fields to make it fail,
 * call functions to send events, and read its counters and lists to see what the page has asked
 * for. All tests share one page. Those that call openTitle start from a fresh load, but the first
 * two do not, so the second needs the first to have brought up the pages.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { openPage } from '../support/browser';
import type { program as Program } from './small-program';

declare global {
  // Only var makes the name a property of globalThis, which is how the waits below read it while
  // the script may not have run yet.
  var program: typeof Program;
}

let bench: Awaited<ReturnType<typeof openPage>>;
let page: Page;
const pageAddress = '#/novels/mist/settings/title';

beforeAll(async () => {
  bench = await openPage(join(import.meta.dirname));
  page = bench.page;
});
// This runs even if openPage has failed, and bench is then undefined.
afterAll(() => bench?.stop());

/** Opens the title screen. The list of novels opens first, so that the history has a page to go back to. */
async function openTitle() {
  // Addresses that differ only after the # do not load the document again. The blank page in
  // between forces a real load, which also resets program to the title 'Fog', no failure and an
  // empty history.
  await page.goto('about:blank');
  await page.goto(`${bench.address}#/novels`);
  // Until the page has asked, answerStatus is an empty function, and a status given to it would be
  // lost.
  await page.waitForFunction(() => globalThis.program?.isAsked);
  await page.evaluate(() =>
    program.answerStatus({
      phase: 'ready',
      progress: null,
      error: null,
      updatedAt: new Date().toISOString(),
    }),
  );
  await page.waitForSelector('h1');
  await page.evaluate((address) => {
    const link = document.createElement('a');
    link.href = address;
    document.body.append(link);
    link.click();
    link.remove();
  }, pageAddress);
  await page.waitForFunction(() => program.isTitleOpen);
}

const address = () => page.evaluate(() => location.hash);
const titleShown = () => page.$eval('#title', (field) => (field as HTMLInputElement).value);
const pressUndo = async () => {
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
};

test('the pages appear when the program is ready, and a late status does not hide them again', async () => {
  await page.waitForFunction(() => globalThis.program?.isAsked);
  const pageText = () => page.evaluate(() => document.body.textContent);
  const updatedAt = new Date().toISOString();
  const progress = {
    totalNovels: 1,
    processedNovels: 0,
    totalScenes: 7,
    processedScenes: 3,
    currentNovelTitle: 'Mist',
  };
  await page.evaluate((status) => program.publishStatus(status), {
    phase: 'reindexing' as const,
    progress,
    error: null,
    updatedAt,
  });
  await page.waitForFunction(() => document.body.textContent.includes('Indexing Mist'));
  // The bar counts scenes, not novels: 3 of 7 is 42.86 percent, rounded to 43, while 0 of 1 novels
  // would give 0.
  expect(await page.$eval('[role=progressbar][aria-valuenow]', (bar) => bar.ariaValueNow)).toBe('43');
  await page.evaluate((status) => program.publishStatus(status), {
    phase: 'ready' as const,
    progress: null,
    error: null,
    updatedAt,
  });
  await page.waitForSelector('nav');
  // Only now does the page's first request get its answer. The answer has the same updatedAt as
  // the published 'ready', so the time alone cannot show that it is outdated.
  await page.evaluate((status) => program.answerStatus(status), {
    phase: 'booting' as const,
    progress: null,
    error: null,
    updatedAt,
  });
  // Nothing should happen here, so there is no event to wait for; the pause gives a wrong reaction
  // time to show.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(await pageText()).not.toContain('Rebuilding');
  expect(await address()).toBe('#/novels');
});

test('a screen that fails to render shows the error, and can be reloaded or left', async () => {
  await page.evaluate(() => {
    location.hash = '#/broken';
  });
  await page.waitForSelector('#main-content [role=alert]');
  expect(await page.$eval('#main-content', (screen) => screen.textContent)).toContain('this screen is lost');
  // The button must reload only the screen. A reload of the whole document would set hasMap back
  // to false, and the map would fail again.
  await page.evaluate(() => {
    program.hasMap = true;
  });
  await page.click('[role=alert] button');
  await page.waitForFunction(() => document.querySelector('#main-content')?.textContent === 'The map');
  await page.click('nav [role=link]');
  await page.waitForFunction(() => document.querySelector('h1')?.textContent === 'Your Novels');
});

test('a screen reader speaks of saving only when it fails', async () => {
  await openTitle();
  const isSpoken = () =>
    page.$eval('[role=status][data-saving-status]', ({ ariaLive }) => ariaLive !== 'off');
  await page.type('#title', 'gy');
  await page.waitForSelector('[data-saving-status=saved]');
  expect(await isSpoken()).toBe(false);
  // The first save has already succeeded, so only the save of the second typing fails.
  await page.evaluate(() => {
    program.failure = 'The disk is full';
  });
  await page.type('#title', ' morning');
  await page.waitForSelector('[data-saving-status=error]');
  expect(await isSpoken()).toBe(true);
});

describe('with a save that fails', () => {
  beforeEach(async () => {
    await openTitle();
    // Set after openTitle, because its fresh load would reset the failure to null.
    await page.evaluate(() => {
      program.failure = 'The disk is full';
    });
    await page.type('#title', 'gy morning');
  });

  test.each([
    ['a link', () => page.click('#link')],
    ['a plain link', () => page.click('#plain-link')],
    ['the back button', () => page.evaluate(() => history.back())],
    ['closing the window', () => page.evaluate(() => program.askToClose())],
  ])('%s shows one warning and stays on the page until the save succeeds', async (_, leave) => {
    await leave();
    await page.waitForSelector('.MuiSnackbar-root');
    expect(
      await page.$eval('[role=status][data-saving-status=error]', (status) => status.textContent),
    ).toContain('The disk is full');
    // Leaves time for a late change of page or a second warning, which the checks below would then
    // find.
    await new Promise((resolve) => setTimeout(resolve, 300));
    expect(await address()).toBe(pageAddress);
    expect(await titleShown()).toBe('Foggy morning');
    expect(await page.$$('.MuiSnackbar-root')).toHaveLength(1);

    await page.evaluate(() => {
      program.failure = null;
    });
    await leave();
    // Links and the back button change the hash, but closing the window does not. That case ends
    // when the refused first attempt and the accepted second one have left exactly 'no,yes'.
    await page.waitForFunction(
      (stay) => location.hash !== stay || program.closeAnswers.join() === 'no,yes',
      {},
      pageAddress,
    );
    expect(await page.evaluate(() => program.title)).toBe('Foggy morning');
  });
});

test('the last link wins when several are followed while the page is saved', async () => {
  await openTitle();
  const errors: unknown[] = [];
  const addError = (error: unknown) => errors.push(error);
  // Collects uncaught errors of the page, such as one from the navigation that the second link
  // replaces.
  page.on('pageerror', addError);
  await page.focus('#title');
  await page.evaluate(() => {
    const save = program.saveTitle;
    program.saveTitle = async (title) => {
      // Restores the original first, so that the second link is followed just once, after the
      // title is saved but before the navigation that waits for this save can go on.
      program.saveTitle = save;
      await save(title);
      const link = document.querySelector<HTMLAnchorElement>('#plain-link')!;
      link.href = '#/elsewhere';
      link.click();
    };
  });
  // Typing and clicking happen in one call, so that no save can start between them and the first
  // link finds unsaved text.
  await page.evaluate(() => {
    document.execCommand('insertText', false, 'gy');
    document.querySelector<HTMLElement>('#link')!.click();
  });
  await page.waitForFunction(() => location.hash === '#/elsewhere');
  page.off('pageerror', addError);
  expect(errors).toEqual([]);
});

describe('undo', () => {
  beforeEach(openTitle);

  test('in the title of a chapter reverts the last typing, saved or not', async () => {
    await page.type('#title', 'gy');
    await pressUndo();
    // The history starts empty, so an undone entry means that 'Foggy' was saved before it was
    // reverted.
    await page.waitForFunction(() => program.undone.length === 1);
    await page.waitForFunction(() => document.querySelector<HTMLInputElement>('#title')?.value === 'Fog');
    // A save of 'Foggy' that was still pending would overwrite the title within this time.
    await new Promise((resolve) => setTimeout(resolve, 300));
    expect(await page.evaluate(() => program.title)).toBe('Fog');
  });

  test('in any other text field reverts the typing there', async () => {
    await page.type('#plain', 'abc');
    await pressUndo();
    // Accepts any change, since the browser decides how many letters one undo step takes back.
    await page.waitForFunction(() => document.querySelector<HTMLInputElement>('#plain')?.value !== 'abc');
    expect(await page.$('[role=menu]')).toBeNull();
  });

  test('without a focused field opens the history menu', async () => {
    await page.focus('#title');
    // Enters both letters as one input, so that 'Fogg' is never saved and the history holds a
    // single rename.
    await page.keyboard.sendCharacter('gy');
    // With the focus still in the title, the shortcut would revert the typing instead of opening
    // the menu.
    await page.evaluate(() => (document.activeElement as HTMLElement).blur());
    await pressUndo();
    const item = await page.waitForSelector('[role=menuitem]');
    expect(await item?.evaluate((entry) => entry.textContent)).toContain('Renamed chapter "Fog" to "Foggy"');
    expect(await page.evaluate(() => program.undone)).toEqual([]);
  });
});

describe('undo in a scene', () => {
  const sceneText = () => page.$eval('#scene', (scene) => scene.textContent);
  beforeEach(async () => {
    await openTitle();
    await page.focus('#scene .ProseMirror');
    await page.keyboard.sendCharacter('Fog.');
  });

  test('reverts typing in the text', async () => {
    await pressUndo();
    expect(await sceneText()).toBe('');
    // The editor reverts its own typing, so the program gets no request to undo.
    expect(await page.evaluate(() => program.undone)).toEqual([]);
  });

  test('removes an accepted text of the AI as a whole', async () => {
    await page.evaluate(() => program.applyAiText());
    await pressUndo();
    // The AI text is an entry in the program's history, so this undo goes there, and the text
    // typed before it stays.
    await page.waitForFunction(() => program.undone.join() === 'ai text');
    expect(await sceneText()).toBe('Fog.');
  });

  test('first reverts what was typed after an accepted text of the AI', async () => {
    await page.evaluate(() => program.applyAiText());
    // The editor joins letters into one undo step if they follow each other faster than this.
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 600)));
    await page.keyboard.sendCharacter(' Mist.');
    await pressUndo();
    expect(await sceneText()).toBe('Fog.');
    // The AI text is still the newest entry of the program, but the later typing is reverted
    // first, by the editor.
    expect(await page.evaluate(() => program.undone)).toEqual([]);
  });
});

test('several changes at once cause one refresh, and changes of other novels none', async () => {
  await openTitle();
  const reads = () => page.evaluate(() => program.listsRead);
  // Opening the title has already read the list, so the counts are relative to this number.
  const before = await reads();
  const untilReadAgain = async (times: number) => {
    // Waits for at least the expected count and then demands exactly that count, so a surplus read
    // fails too.
    await page.waitForFunction((count) => program.listsRead >= count, {}, before + times);
    expect(await reads()).toBe(before + times);
  };
  const burst = () => {
    for (let change = 0; change < 3; change += 1) program.announceStructure({ novelId: 'mist' });
  };
  await page.evaluate(burst);
  await untilReadAgain(1);
  // The two events for 'other' must cause nothing. The one with null names no novel and counts as
  // a change to this one, which makes the second read.
  await page.evaluate(() => {
    program.announceStructure({ novelId: 'other' });
    program.announceLore({ novelId: 'other' });
    program.announceLore({ novelId: null });
  });
  await untilReadAgain(2);
  // A refresh for the other novel would come before the one for this event.
  await page.evaluate(burst);
  await untilReadAgain(3);
});

test('a double click on the bar maximizes the window, but not one on its buttons and menus', async () => {
  await openTitle();
  const togglesAfter = async (selector: string, offset?: { x: number; y: number }) => {
    await page.locator(selector).click({ count: 2, offset });
    // This is the total since the page was loaded, not the number for this click, so the last
    // check expects 1 only because the earlier ones left it at 0.
    return page.evaluate(() => program.maximizeToggles);
  };
  const closeMenu = async () => {
    await page.keyboard.press('Escape');
    await page.waitForFunction(() => !document.querySelector('[role=menu]'));
  };
  expect(await togglesAfter('[aria-label="Open undo history"]')).toBe(0);
  // The second click may have closed the menu that the first one has opened.
  await closeMenu();
  await page.locator('[aria-label="Open undo history"]').click();
  expect(await togglesAfter('[role=menuitem]')).toBe(0);
  await closeMenu();
  // The offset aims at the corner of the bar, where no button lies.
  expect(await togglesAfter('header', { x: 4, y: 4 })).toBe(1);
});

test('the sidebar can be resized within its limits, and keeps its width after a reload', async () => {
  await openTitle();
  const width = () =>
    page.$eval('aside .MuiDrawer-paper', (sidebar) => sidebar.getBoundingClientRect().width);
  const drag = async (to: number) => {
    // The sidebar starts at the left edge of the window, so its width is also the position of its
    // right edge, and 4 pixels less hits the handle.
    await page.mouse.move((await width()) - 4, 30);
    await page.mouse.down();
    await page.mouse.move(to, 60, { steps: 4 });
    await page.mouse.up();
    // The width is animated after the release, and measuring earlier would give a value in
    // between.
    await page.waitForFunction(
      () => document.querySelector('aside')?.getAnimations({ subtree: true }).length === 0,
    );
    return width();
  };
  expect(await page.evaluate(() => document.getAnimations().length)).toBe(0);
  const labels = () =>
    page.$$eval('[role=tab]', (tabs) => tabs.map((tab) => tab.textContent).filter(Boolean));
  // 900 is cut to the upper limit of 600, and 100 below is raised to the lower limit of 340, where
  // the tabs use shorter labels and those without text are filtered out.
  expect(await drag(900)).toBe(600);
  expect(await labels()).toEqual(['Lore Book', 'Note Book', 'Chat']);
  expect(await drag(100)).toBe(340);
  expect(await labels()).toEqual(['Lore', 'Notes']);
  await page.reload();
  // The session storage of a tab outlives a reload, and it holds the width as text.
  expect(await page.evaluate(() => sessionStorage.getItem('sidebar.width'))).toBe('340');
});
