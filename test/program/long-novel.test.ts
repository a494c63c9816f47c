/*
 * Starts the program on a stored novel of 300,000 words and checks the start, the export and the
 * place in the manuscript at that size. All tests share one data folder and one program in
 * `running`, so their order matters. The first two start with a search index that fails once, and
 * the second leaves its program to the tests after it. The position tests start one themselves if
 * there is none. The last test deletes a scene and so changes the word count that `isRead` waits
 * for, which is why it must stay last.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { loreEntries, scenes } from '#shared/channels/index';
import type { NovelSearchResult } from '#shared/records/search';
import { longestHold } from '../../bench/times';
import { Program } from '../../src/main/app/program';
import { NovelSearchIndexService } from '../../src/main/story/search/novel-index';
import { readEntry } from '../support/archive';
import { inspect } from '../support/inspect';
import { longNovel, storeLongNovel } from '../support/long-novel';
import { startProgram } from '../support/program';
import { eventually } from '../support/waiting';

const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-long-'));
/**
 * Stays undefined until the Retry test has passed, which is why later code uses `?.` and `??=` on
 * it.
 */
let running: Awaited<ReturnType<typeof startProgram>> | undefined;
beforeAll(() => storeLongNovel(dataDir));
// The spies sit on prototypes and on the router of the shared program, so without this they would
// reach into the following tests.
afterEach(() => vi.restoreAllMocks());
afterAll(async () => {
  // The program has to end before its folder is removed.
  await running?.stop();
  rmSync(dataDir, { recursive: true });
});

/** Starts the program with a search index that cannot be built. Returns the page with the error. */
async function startInVain() {
  // Fails one call. After that the spy calls the real method again, and this lets Retry succeed.
  vi.spyOn(NovelSearchIndexService.prototype, 'rebuildAllDocuments').mockRejectedValueOnce(
    new Error('The disk is full.'),
  );
  // This spy changes nothing. It tells when the window is open and which instance opened it, since
  // `startProgram` has returned no program at that time.
  const opening = vi.spyOn(Program.prototype, 'openMainWindowOnce');
  // Not awaited, because the start is still pending while the page shows the error. It is returned
  // inside an object, as an async function that returned the promise itself would wait for it.
  const starting = startProgram({ scripted: false, dataDir });
  await eventually(() => expect(opening).toHaveResolved());
  const program = opening.mock.contexts[0] as Program;
  const browser = await inspect(program.desktop);
  const window = await browser.waitForTarget((target) => target.type() === 'page');
  const page = (await window.page())!;
  await see(page, 'The disk is full.');
  return { starting, program, page };
}

/**
 * Looks again whenever the DOM changes, so a text that is shown for a short time is noticed too.
 */
const see = (page: Page, text: string) =>
  page.waitForFunction(
    (searched) => document.body.textContent.includes(searched),
    { polling: 'mutation' },
    text,
  );

const click = (page: Page, button: string) =>
  page.locator(`::-p-aria([name="${button}"][role="button"])`).click();

test('the program can be quit from the page that reports a failed search index', async () => {
  const { starting, program, page } = await startInVain();
  // The expectation is attached before the click. Otherwise the start could be rejected during
  // `program.ended` with nobody listening, which counts as an unhandled rejection.
  const hasQuit = expect(starting).rejects.toThrow('The program has quit.');
  await click(page, 'Quit');
  await program.ended;
  await hasQuit;
});

test('Retry builds the search index with a progress display, and the program starts', async () => {
  const { starting, page } = await startInVain();
  // The watch begins before the click, because the progress may be over by the time the click
  // returns.
  const progress = see(page, `Indexing ${longNovel.title}`);
  await click(page, 'Retry');
  await progress;
  // This is the same start that first ran into the error. It is kept for the tests below.
  running = await starting;
  const search = { novelId: longNovel.id, query: 'said nothing' };
  const { data } = (await running.call('novelSearch.search', search)) as { data: NovelSearchResult };
  expect(data.documents).toHaveLength(150);
});

test('the test functions of the bridge exist only in scripted runs', async () => {
  expect(await running!.page.evaluate(() => ['novels', 'e2e'].filter((name) => name in window))).toEqual([
    'novels',
  ]);
});

/** How long the program has waited for a processor since its start, in milliseconds. Only Linux tells it. */
function timeInQueue(): number {
  const statistics = '/proc/self/schedstat';
  // The second number in the file is the waiting time in nanoseconds, so `7000000 2000000 40`
  // gives 2. Without the file the result is 0, and `workTime` is then the plain clock.
  return existsSync(statistics) ? Number(readFileSync(statistics, 'utf8').split(' ')[1]) / 1e6 : 0;
}

test.each(['markdown', 'html', 'docx'])(
  'exporting 300,000 words as %s blocks the program for less than 50 ms at a time',
  async (format) => {
    const filePath = join(dataDir, `novel.${format}`);
    // Answers in place of the save dialog, which nobody could operate here.
    vi.spyOn(running!.program.desktop, 'askWhereToSave').mockResolvedValue(filePath);
    // Checks the reply as well, so that an export that fails quickly does not pass as a fast one.
    const exportNovel = async () => {
      const reply = await running!.call('novelExport.exportNovel', { novelId: longNovel.id, format });
      expect(reply).toEqual({ success: true, filePath });
    };
    // A clock that stands still while the program waits for a processor: if 80 ms pass and 45 of
    // them were spent in the queue, it moves on by 35.
    const workTime = () => performance.now() - timeInQueue();
    // A busy machine may need a few attempts.
    await eventually(async () => expect(await longestHold(exportNovel, workTime)).toBeLessThan(50));
    const file = readFileSync(filePath);
    const text = format === 'docx' ? readEntry(file, 'word/document.xml') : String(file);
    // The count is rough, since attributes in the markup add pieces and words that touch across
    // tags count as one. The limit therefore lies a little below 300,000.
    expect(text.split(/\s+/).length).toBeGreaterThan(299_000);
  },
);

describe('the position in a long manuscript', () => {
  beforeAll(async () => {
    running ??= await startProgram({ scripted: false, dataDir });
  });
  // A new hash changes the route without loading the page again.
  const go = (address: string) =>
    running!.page.evaluate((hash) => {
      location.hash = hash;
    }, address);
  const open = async (place: string) => {
    await go(`#/novels/${longNovel.id}/manuscript/${place}`);
    // Waits for the first editor, not for the whole text. `isRead` does that.
    await running!.page.waitForSelector('.ProseMirror');
    return running!.page;
  };
  const isRead = (page: Page) => see(page, '300,000 words');
  // The distance in pixels in either direction: a bar that ends at 96 and a chapter that begins at
  // 97 give 1.
  const distanceFromBars = (page: Page, part: string) =>
    page.$eval(part, (element) => {
      const bar = document.querySelector('[data-tamberlyn-context-bar]')!;
      return Math.abs(element.getBoundingClientRect().top - bar.getBoundingClientRect().bottom);
    });
  // The page closes only after it has saved. The next test must not find it.
  afterEach(async () => {
    await go('#/novels');
    await running!.page.waitForSelector('.ProseMirror', { hidden: true });
  });

  test('stays at the opened chapter while the rest loads', async () => {
    const page = await open('chapter/chapter-20');
    await isRead(page);
    expect(await distanceFromBars(page, '#chapter-chapter-20')).toBeLessThanOrEqual(1);
  });

  test('is the opened chapter even if its text loads late', async () => {
    const { router } = running!.program;
    // Taken before the spy replaces the method. Otherwise `ask` would be the spy and would call
    // itself without end.
    const ask = router.handleRequest.bind(router);
    vi.spyOn(router, 'handleRequest').mockImplementation(async (channel, ...rest) => {
      if (channel === scenes.getTexts.channel) await wait(1000);
      return ask(channel, ...rest);
    });
    const page = await open('chapter/chapter-20');
    await isRead(page);
    await eventually(async () =>
      expect(await distanceFromBars(page, '#chapter-chapter-20')).toBeLessThanOrEqual(1),
    );
  });

  test('stays at the scrolled place while the rest loads', async () => {
    const page = await open('all');
    // Runs in the page and so uses no variable from outside. It gives undefined while no scene
    // lies at that point, and `waitForFunction` goes on waiting.
    const sceneInView = () => document.elementFromPoint(800, 400)?.closest('.scene')?.id;
    await page.keyboard.press('Shift');
    await page.evaluate(() => window.scrollTo(0, 200_000));
    // Remembers the scene that was in view before the rest had loaded, for the comparison below.
    const scene = await page.waitForFunction(sceneInView);
    await isRead(page);
    expect(await page.evaluate(sceneInView)).toBe(await scene.jsonValue());
  });

  const hasWholeLore = (page: Page) =>
    page.waitForFunction(
      (count) => document.querySelectorAll('.lore-card').length === count,
      {},
      longNovel.loreEntries,
    );

  test('has the whole lore beside it although the page opens with the first cards', async () => {
    await hasWholeLore(await open('all'));
  });

  test('can change without loading the lore again', async () => {
    const page = await open('all');
    // Both loads must be over before the spy is set, or the first loading of the lore would be
    // counted.
    await Promise.all([isRead(page), hasWholeLore(page)]);
    const line = vi.spyOn(running!.program.router, 'handleRequest');
    for (const top of [50_000, 100_000, 150_000]) {
      await page.evaluate((place) => window.scrollTo(0, place), top);
      await page.waitForFunction(() =>
        document.elementFromPoint(800, 400)?.closest('.scene')?.querySelector('.outline-panel'),
      );
    }
    const channels = line.mock.calls.map(([channel]) => channel);
    expect(channels).not.toContain(loreEntries.getOutline.channel);
  });

  test('stays the same when a scene above is deleted', async () => {
    const page = await open('chapter/chapter-25');
    await isRead(page);
    await running!.call('scenes.delete', 'scene-105');
    // The scene was deleted without the controls of the page, so this event announces the change.
    // The page then has to count 2,000 words less and keep its place.
    await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
    await see(page, '298,000 words');
    expect(await distanceFromBars(page, '#chapter-chapter-25')).toBeLessThanOrEqual(1);
  });
});
