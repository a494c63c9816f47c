/*
 * Most tests here note where a line stands in the window, let a model write near it, and fail if
 * the line has moved. The usual course is to slow the models down with thinkFirst, bring the
 * writer to some line, read its position with topOf, call the returned goOn, and compare when the
 * new text has come. The position has to be read before goOn, because afterwards the text is
 * already growing. The setting of the models is one shared object, so changes to it are put back
 * when a test ends. The last test watches the steps from finding to finding instead of positions.
 */
import type { KeyInput } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { longNight, openNovel, paragraphs, pressWithControl } from '../manuscript/novel';
import {
  beat,
  call,
  generate,
  models,
  openNovelId,
  page,
  patience,
  putCaretAfter,
  quickly,
  rewriteButton,
  rewriteScene,
  rewriteSelection,
  shown,
  slowly,
  startOnce,
  textIn,
} from './scene';

startOnce();

/**
 * The result counts from the top edge of the window, not of the page. It stays equal only if
 * scrolling makes up exactly for text that was added or removed above.
 */
const topOf = (selector: string) => page.$eval(selector, (line) => line.getBoundingClientRect().top);
/**
 * Scrolls by the difference between where the line is and where it should be: a line at 900 with a
 * wanted top of 300 scrolls the page by 600. Near the ends of the page the browser may stop
 * earlier.
 */
const scrollTo = (selector: string, top: number) =>
  page.$eval(selector, (line, height) => scrollBy(0, line.getBoundingClientRect().top - height), top);

/** Lets the models think until `goOn` is called, and then write more lines than the window shows. */
function thinkFirst() {
  const text = longNight.map((line) => `New: ${line}`).join('\n\n');
  Object.assign(models.setting, { pace: 500, play: () => ({ reasoning: 'Hm. '.repeat(200), text }) });
  // Registered before the test goes on, so the shared setting is put back even when an expectation
  // fails.
  onTestFinished(() => void Object.assign(models.setting, quickly));
  return function goOn() {
    models.setting.pace = 2;
  };
}

/** Waits until a button shows that. It moves the text below. */
const hasBegunToThink = () => page.locator('.scene button::-p-text(Thinking)').wait();

/** Presses a key after every second change of a text, before the page shows that, as a writer does who types on. */
const pressDuringChanges = (text: string) =>
  page.$eval(text, (element) => {
    let changes = 0;
    const press = () => element.dispatchEvent(new KeyboardEvent('keydown', { key: 'Shift', bubbles: true }));
    // The callback runs as a microtask after a batch of changes, so the key arrives before the
    // browser paints them. What is counted are batches, not single changed nodes. Shift adds no
    // text of its own.
    const observer = new MutationObserver(() => {
      changes += 1;
      if (changes % 2 === 0) press();
    });
    observer.observe(element, { childList: true, characterData: true, subtree: true });
  });

test.each([
  ['below a beat that is written', 'beat', 3],
  ['below a paragraph that is rewritten', 'rewriting', 8],
  ['above a paragraph that is rewritten', 'rewriting', -3],
])('the line in which the writer goes on stays in its place %s', async (_, kind, distance) => {
  const lines = paragraphs(...longNight).content!;
  // Index 14 is the fifteenth child, as nth-child counts from one. The method with returns a copy,
  // so the ids in lines stay valid for the neighbours of the beat.
  const content = kind === 'beat' ? lines.with(14, beat('middle')) : lines;
  const { sceneIds } = await openNovel({ type: 'doc', content });
  const line = (number: number) => `${textIn(sceneIds[0]!)} > :nth-child(${number})`;
  const goOn = thinkFirst();
  await scrollTo(line(15), 300);
  if (kind === 'beat') await generate();
  else {
    await page.click(line(15), { count: 3 });
    await rewriteSelection();
  }
  await hasBegunToThink();
  // The line is found by its id, because its number changes as soon as paragraphs are inserted
  // above it. A distance of 3 means index 17, and -3 means index 11.
  const here = `[data-id="${lines[14 + distance]!.attrs!.id}"]`;
  await page.click(here);
  await page.keyboard.type('Here. ');
  const before = await topOf(here);
  // The observer has to be in place before goOn, or the first changes would pass without a key.
  await pressDuringChanges(textIn(sceneIds[0]!));
  goOn();
  await page.locator('.scene button::-p-text(Apply)').wait();
  // Shows that a late line of the new text has arrived, so the comparison below covers real growth
  // and not a page that has hardly changed.
  expect(await shown(sceneIds[0]!)).toContain('New: Line 39');
  // The page scrolls by whole pixels.
  await expect.poll(async () => Math.abs((await topOf(here)) - before)).toBeLessThan(1.5);
});

test.each([10, 60])(
  'a writer who has read on until the last line is %i pixels above the toolbar stays there when the scene is rewritten',
  async (distance) => {
    const { sceneIds } = await openNovel(paragraphs(...longNight, ...longNight), paragraphs(...longNight));
    const [above, next] = sceneIds.map(textIn);
    const goOn = thinkFirst();
    await rewriteScene();
    await hasBegunToThink();
    const bars = await page.$eval(
      '[data-tamberlyn-context-bar]',
      (bar) => bar.getBoundingClientRect().bottom,
    );
    const height = await page.$eval(`${above} > :last-child`, (line) => line.getBoundingClientRect().height);
    // Puts the lower edge of the last line the given distance above the lower edge of the bar.
    // With a bar ending at 120, a height of 30 and a distance of 10, the top goes to 80 and the
    // bottom to 110.
    await scrollTo(`${above} > :last-child`, bars - height - distance);
    // The last line of the rewritten scene will be replaced, so the first line of the next scene
    // serves as the mark.
    const before = await topOf(`${next} > :first-child`);
    goOn();
    await expect.poll(() => shown(sceneIds[0]!), patience).toMatch(/^New: .*New: Line 9/);
    // A precision of -1 allows a difference of less than 5 pixels.
    await expect.poll(() => topOf(`${next} > :first-child`)).toBeCloseTo(before, -1);
  },
);

test('a text that ends with a space is rewritten as a whole, and the page shows the new one from its start', async () => {
  const texts = [paragraphs(...longNight, 'The end. '), paragraphs(...longNight)];
  const { sceneIds } = await openNovel(...texts);
  const text = textIn(sceneIds[0]!);
  const goOn = thinkFirst();
  await scrollTo(`${text} > :last-child`, 500);
  await page.click(`${text} > :last-child`);
  await pressWithControl(page, 'a');
  await rewriteSelection();
  goOn();
  // The start is checked early and again late in the answer, since the growing end could still
  // pull the page down.
  for (const line of ['New: Line 1', 'New: Line 30']) {
    await expect.poll(() => shown(sceneIds[0]!), patience).toContain(line);
    expect(await topOf(`${text} > :first-child`)).toBeGreaterThan(100);
    expect(await topOf(`${text} > :first-child`)).toBeLessThan(800);
  }
});

test('a finding to which the writer has stepped stays in its place while a model writes above it', async () => {
  // The misspelled line has index 20 and so stands below the fifteenth paragraph, which is
  // rewritten further down.
  const { sceneIds } = await openNovel(paragraphs(...longNight.with(20, 'A wierd rain fell.')));
  const spellcheckSettings = { grammarCheckEnabled: true };
  await call('novelPreferences.save', { novelId: await openNovelId(), spellcheckSettings });
  const text = textIn(sceneIds[0]!);
  const goOn = thinkFirst();
  await scrollTo(`${text} > :nth-child(15)`, 300);
  await page.waitForSelector('.spellcheck-misspelled');
  await page.click(`${text} > :nth-child(15)`, { count: 3 });
  await rewriteSelection();
  await page.locator('[data-testid=spellcheck-quick-access]').click();
  await page.locator('[role=dialog] button::-p-text(Next)').click();
  await page.waitForSelector('[data-testid="writing-check-text"]');
  const line = `${text} [data-id^="A wierd"]`;
  // Read after the step to the finding, because that step may itself scroll the page.
  const before = await topOf(line);
  goOn();
  await rewriteButton('Apply').wait();
  await expect.poll(() => topOf(line)).toBeCloseTo(before, -1);
});

test('F7 goes from finding to finding while a model writes above them, and Enter corrects the open one', async () => {
  const lines = paragraphs('A wierd rain fell.', 'Nobody beleived it.', 'They definately left.').content!;
  const { sceneIds } = await openNovel({ type: 'doc', content: [beat('first'), ...lines] });
  const [sceneId] = sceneIds as [string];
  Object.assign(models.setting, slowly);
  onTestFinished(() => void Object.assign(models.setting, quickly));
  await page.waitForFunction(() => document.querySelectorAll('.spellcheck-misspelled').length === 3);
  await generate();
  await expect.poll(() => shown(sceneId)).toContain('The river');
  await putCaretAfter(sceneId, 'A ');
  // The length is taken after the key, and the wait ends when the text is longer. This proves that
  // the model was still writing after the key, so the finding had to survive a change above it.
  const pressAndLetGrow = async (key: KeyInput) => {
    await page.keyboard.press(key);
    const before = await shown(sceneId);
    await expect.poll(async () => (await shown(sceneId)).length).toBeGreaterThan(before.length);
  };
  const openFinding = () =>
    page.$eval('[data-testid="writing-check-text"]', ({ textContent }) => textContent);
  await pressAndLetGrow('F7');
  expect(await openFinding()).toBe('wierd');
  // The next finding follows also when the card was closed before.
  await pressAndLetGrow('Escape');
  await pressAndLetGrow('F7');
  expect(await openFinding()).toBe('beleived');
  await pressAndLetGrow('F7');
  expect(await openFinding()).toBe('definately');
  // The toolbar for selected text would cover the buttons of the card.
  expect(await page.$('[role="toolbar"][aria-keyshortcuts]')).toBeNull();
  // The third finding is open here, so only the last line is corrected, and the two findings that
  // were passed keep their spelling.
  await page.keyboard.press('Enter');
  expect(await shown(sceneId)).toContain('A wierd rain fell.|Nobody beleived it.|They definitely left.');
});
