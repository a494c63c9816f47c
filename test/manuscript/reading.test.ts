/*
 * Runs a real browser against the program and checks what a reader sees in the manuscript view and
 * on the list of novels, mostly that the page keeps its place. A test stores its texts, opens them
 * and measures lines or scenes in the page; many measure again after a resize, an edit, a search
 * or a move. Apart from the two tests that restart the program, all share one program and one
 * page, so a window size or a switched panel carries over unless the test puts it back. Changes
 * made with `call` go straight to the program, as if they came from outside the page.
 */
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { novelViewPositions, scenes } from '#shared/channels/index';
import type { Act, Chapter, Scene } from '#shared/records/structure';
import { delayRequest } from '../support/delayed-requests';
import { untilCalm } from '../support/inspect-page';
import { deferred, eventually } from '../support/waiting';
import {
  call,
  idOf,
  longNight,
  open,
  openNovel,
  page,
  paragraphs,
  pressWithControl,
  program,
  putCaretAfter,
  restarts,
  shown,
  startOnce,
  textIn,
  topLine,
  writeNovel,
} from './novel';

startOnce();

/**
 * Each line is repeated 5 to 16 times. Since 7 and 12 have no common factor, twelve paragraphs in
 * a row all differ in length: the first four get 5, 12, 7 and 14 repeats. They wrap differently at
 * each width, so the height of a scene depends on the width of the window.
 */
const longParagraphs = paragraphs(
  ...longNight.map((line, index) => `${line} `.repeat(5 + ((index * 7) % 12))),
);

/** Opens the list with two novels. `drawn` returns the scenes that the page has rendered in advance. */
async function lookAtShelf() {
  const { page } = program;
  const mill = { title: 'The Mill', ...(await writeNovel(program, paragraphs('The old mill.'))) };
  const ferry = { title: 'The Ferry', ...(await writeNovel(program, paragraphs('The old ferry.'))) };
  for (const { novelId, title } of [mill, ferry]) await program.call('novels.update', novelId, { title });
  // A novel under the pointer would be loaded at once.
  await page.mouse.move(0, 0);
  // Leaving for another page first makes the list open afresh, after both titles have been stored.
  await program.go('/settings');
  await program.go('/novels');
  // Pairs each scene in the document with whether it can be seen. `[[id, false]]` means rendered
  // but still hidden, and `[]` means that no scene is rendered at all.
  const drawn = () =>
    page.$$eval('.scene', (scenes) =>
      scenes.map((scene) => [(scene as HTMLElement).dataset.sceneId, scene.checkVisibility()]),
    );
  const pointUntilDrawn = (novel: typeof mill) =>
    // The card moves when the list is loaded again.
    eventually(async () => {
      // The pointer is placed again in each attempt, so a card that has moved away is found at its
      // new position.
      await page.locator(`main button ::-p-text(${novel.title})`).hover();
      // The comparison is exact, so it also shows that scenes of a novel pointed at earlier are
      // gone.
      expect(await drawn()).toEqual([[novel.sceneIds[0], false]]);
    });
  return { mill, ferry, pointUntilDrawn, drawn };
}

test('a distant chapter chosen in the view menu is rendered with its outline and marked names', async () => {
  // Eight long scenes lie before the new chapter, so the view has to jump far to reach it.
  const { novelId } = await writeNovel(program, ...Array(8).fill(paragraphs(...longNight)));
  const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  const { data: chapter } = (await call('chapters.create', { actId: acts[0]!.id, title: 'Low water' })) as {
    data: Chapter;
  };
  const { data: scene } = (await call('scenes.create', { chapterId: chapter.id })) as { data: Scene };
  await call('scenes.update', scene.id, { content: paragraphs('Ann went down to the weir.') });
  // The name occurs at the start of the scene's text, which is what `.lore-match` is waited for
  // below.
  await call('loreEntries.create', { novelId, name: 'Ann', type: 'character' });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene.id);
  await page.locator('button ::-p-text(Everything)').click();
  await page.locator('[role=menuitem]::-p-text(Low water)').click();
  await page.waitForSelector(`${textIn(scene.id)} .lore-match`);
  await page.waitForSelector(`#scene-${scene.id} .outline-panel`);
});

test('a restart shows the same line at the top', async () => {
  // Both starts come from the same `restarts()` call, and the second one finds the novel that the
  // first one wrote.
  const startAgain = restarts();
  const first = await startAgain();
  // The place is taken in the second scene, so restoring it also depends on the height of the
  // whole scene above.
  const { novelId, sceneIds } = await writeNovel(first, paragraphs(...longNight), paragraphs(...longNight));
  const last = sceneIds[1]!;
  await open(first.page, `#/novels/${novelId}/manuscript/all`, last);
  // The writer's first move ends the arrival.
  await first.page.keyboard.press('Shift');
  // Scrolling paragraph 20 to the start puts its top at 0, and 10 pixels more put it at -10. A
  // restart that merely went to the beginning of the line would then be off by 10 and fail.
  await first.page.evaluate((selector) => {
    document.querySelector(selector)!.children[20]!.scrollIntoView({ block: 'start' });
    window.scrollBy(0, 10);
  }, textIn(last));
  const before = await topLine(first.page, last);
  expect(before).toEqual({ text: longNight[20], top: -10 });
  // With `runBeforeUnload` the page may run its closing handlers, but `close` does not wait for
  // them. Only the end of the program shows that the first run is over, so the second must not
  // start before that.
  await first.page.close({ runBeforeUnload: true });
  await first.program.ended;

  const second = await startAgain();
  // The address leaves out the `/all` that the first run used.
  await open(second.page, `#/novels/${novelId}/manuscript`, last);
  await eventually(async () => {
    const after = await topLine(second.page, last);
    expect(after.text).toBe(before.text);
    // The browser scrolls to whole pixels.
    expect(Math.abs(after.top - before.top)).toBeLessThanOrEqual(1);
  });
});

test('a window that gets the focus again does not scroll to the caret', async () => {
  const { sceneIds } = await openNovel(paragraphs(...longNight), paragraphs(...longNight));
  await page.waitForFunction((text) => document.activeElement?.matches(text), {}, textIn(sceneIds[0]!));
  // The page must be high enough to scroll to 2000. Otherwise the browser would stop earlier, and
  // the check would fail for a reason that has nothing to do with the focus.
  await page.waitForFunction(() => document.documentElement.scrollHeight > 2000 + innerHeight);
  // The browser does the same when the window gets the focus again.
  const place = await page.evaluate(() => {
    // All of this runs in one turn of the page. `preventScroll` keeps the browser itself from
    // scrolling, and calling the prototype's method goes past any `focus` set on the element, so a
    // changed `scrollY` could only come from listeners that react at once.
    const text = document.activeElement as HTMLElement;
    window.scrollTo(0, 2000);
    text.blur();
    HTMLElement.prototype.focus.call(text, { preventScroll: true });
    document.dispatchEvent(new Event('selectionchange'));
    return scrollY;
  });
  expect(place).toBe(2000);
});

test('the line at the top stays there, however often the window is resized', async () => {
  // Eleven scenes of unevenly wrapping paragraphs stand above the one being read, so each new
  // width shifts it by a large amount unless the page corrects its scroll position.
  const { sceneIds } = await openNovel(...Array(12).fill(longParagraphs));
  const last = sceneIds[11]!;
  // The writer's first move ends the arrival.
  await page.keyboard.press('Shift');
  await page.$eval(textIn(last), (text) => {
    // The listener has to be there before the scroll begins, or a quick `scrollend` could be
    // missed. `$eval` waits for the returned promise, so the place is measured only after the
    // scrolling has ended.
    const hasScrolled = new Promise((resolve) =>
      document.addEventListener('scrollend', resolve, { once: true }),
    );
    text.children[20]!.scrollIntoView({ block: 'start' });
    return hasScrolled;
  });
  const before = await topLine(page, last);
  const twoFrames = () =>
    page.evaluate(
      () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
    );
  const showAt = async (width: number) => {
    await page.setViewport({ width, height: 800 });
    // The new size reaches the page with a delay, so the frames are counted only once the page
    // itself reports the width.
    await page.waitForFunction((expected) => innerWidth === expected, {}, width);
    // Two frames later the page has its new layout and scroll position.
    await twoFrames();
    return topLine(page, last);
  };
  // At another width the line wraps differently, so only its text is compared here. The exact
  // position is compared at the end, back at 1300.
  expect((await showAt(760)).text).toBe(before.text);
  expect((await showAt(1600)).text).toBe(before.text);
  // The edge of the window is dragged to and fro, and the scenes above change their height each time.
  for (let round = 0; round < 10; round += 1)
    for (const width of [1000, 1300]) {
      // Twenty resizes without a check in between: an error of one pixel in each would add up to
      // 20 pixels and show in the last comparison.
      await page.setViewport({ width, height: 800 });
      await twoFrames();
    }
  await showAt(1300);
  await eventually(async () => expect(await topLine(page, last)).toEqual(before));
});

test('a link that names only a block leads to it, also before its text has been read', async () => {
  // The scene's number in front makes the same line differ from scene to scene, so the text alone
  // tells which scene was reached, and `idOf` is given a text that occurs once.
  const linesOf = (scene: number) => longNight.map((line) => `${scene}: ${line}`);
  const texts = Array.from({ length: 9 }, (_, scene) => paragraphs(...linesOf(scene)));
  const { novelId, sceneIds } = await writeNovel(program, ...texts);
  const last = sceneIds[8]!;
  // The address names block 20 of the last scene, but no scene. The page has to find out by itself
  // where that block belongs.
  await program.go(`/novels/${novelId}/manuscript/all?nodeId=${idOf(linesOf(8)[20]!, 20)}`);
  await page.waitForSelector(textIn(last));
  await eventually(async () => expect((await topLine(page, last)).text).toBe(linesOf(8)[19]));
});

test('the page stays with the text when another window moves its scene', async () => {
  const { novelId, sceneIds } = await openNovel(...Array(4).fill(paragraphs(...longNight)));
  const [first, second, third, last] = sceneIds as [string, string, string, string];
  const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  const chapterId = acts[0]!.chapters![0]!.id;
  const { data: other } = (await call('chapters.create', { actId: acts[0]!.id })) as { data: Chapter };
  // Typing puts the caret and the latest change in the scene that is about to move, so the page
  // has unsaved or just saved work in it when the order changes.
  await putCaretAfter(page, third, 'Line 20');
  await page.keyboard.type(' here');
  await untilCalm(page);
  // Read once, before the first move, and compared after both. A small shift in each move can
  // therefore not hide behind a fresh measurement.
  const { text } = await topLine(page, third);
  const moved = { fromChapterId: chapterId, toChapterId: other.id, toOrder: [third] };
  // The order of the two moves matters. The first puts the scenes in the order third, last, first,
  // second; the second takes the third one out to the other chapter, and its `fromOrder` is what
  // then remains: last, first, second.
  for (const move of [
    () => call('scenes.reorder', { chapterId, sceneOrder: [third, last, first, second] }),
    () => call('scenes.move', { sceneId: third, fromOrder: [last, first, second], ...moved }),
  ]) {
    await move();
    await untilCalm(page);
    await eventually(async () => expect((await topLine(page, third)).text).toBe(text));
  }
});

test('after the scene in view was deleted, the page stands where that scene began', async () => {
  const { sceneIds } = await openNovel(...Array(4).fill(longParagraphs));
  const [first, second, third, last] = sceneIds as [string, string, string, string];
  const deleteInView = async (scene: string) => {
    await putCaretAfter(page, scene, 'Line 30');
    await page.keyboard.type(' here');
    await untilCalm(page);
    await call('scenes.delete', scene);
    await page.waitForSelector(textIn(scene), { hidden: true });
    await untilCalm(page);
  };
  // Nothing follows the last scene, so the place where it began is the end of the third. That end
  // must lie inside the window, which is 800 pixels high.
  await deleteInView(last);
  const end = await page.$eval(
    `${textIn(third)} > :last-child`,
    (line) => line.getBoundingClientRect().bottom,
  );
  expect(end).toBeGreaterThan(0);
  expect(end).toBeLessThan(800);
  await deleteInView(first);
  // The second scene moves up to where the first began, so its own first line has to be at the
  // top.
  expect((await topLine(page, second)).text).toContain('Line 0');
});

test('a double click at the edge of the window selects a word without scrolling', async () => {
  await openNovel(longParagraphs, longParagraphs);
  await page.evaluate(() => window.scrollTo(0, 2600));
  // Looks at the point 200 pixels into the text at height `y`. Zero stands for 8 pixels below the
  // context bar, whose position is known only in the page. It returns the word under that point
  // together with what is selected, so one call before the click and one after it can be compared.
  const look = (y: number) =>
    page.evaluate((height) => {
      const text = document.querySelector('.scene-text .ProseMirror')!.getBoundingClientRect();
      const bar = document.querySelector('[data-tamberlyn-context-bar]')!.getBoundingClientRect();
      const x = text.left + 200;
      const { offsetNode, offset } = document.caretPositionFromPoint(x, height || bar.bottom + 8)!;
      const words = offsetNode.textContent!;
      // Joins the letters before the caret position with those after it: in "Rain on", offset 2
      // gives "Ra" and "in". Both patterns also match nothing, so `match` does not return null
      // here.
      const word = words.slice(0, offset).match(/\w*$/)![0] + words.slice(offset).match(/^\w*/)![0];
      return {
        ...{ x, y: height || bar.bottom + 8, scrollY },
        word,
        marked: getSelection()!.toString().trim(),
      };
    }, y);
  // 785 is 15 pixels above the lower edge of the window, and 0 is the line just below the bar.
  for (const height of [785, 0]) {
    const { x, y, word, scrollY } = await look(height);
    await page.mouse.click(x, y, { count: 2 });
    expect(await look(height)).toMatchObject({ scrollY, marked: word });
  }
  // Dragging the pointer out of the window still scrolls.
  await page.mouse.move(700, 700);
  await page.mouse.down();
  // The window ends at 800, so the last two positions lie outside it.
  for (const y of [780, 820, 840]) await page.mouse.move(700, y);
  await page.mouse.up();
  expect(await page.evaluate(() => scrollY)).toBeGreaterThan(2600);
});

test('no blank frame is shown while a novel opens', async () => {
  const { novelId } = await writeNovel(program, ...longNight.map((line) => paragraphs(line)));
  await call('novels.update', novelId, { title: 'The Lighthouse' });
  // The list is loaded when it opens.
  await program.go('/settings');
  await program.go('/novels');
  const card = page.locator('main button ::-p-text(The Lighthouse)');
  // The card must be there before the recording starts, or the first entry could be `nothing`.
  await card.wait();
  // Not awaited on purpose: the recording has to run in the page while the card is clicked, and
  // its result is collected afterwards.
  const pictures = page.evaluate(async () => {
    const seen: string[] = [];
    // An element counts only if it has text and is not transparent. An empty editor, or one still
    // fading in from zero opacity, would otherwise pass as shown.
    const isSeen = (part: string) =>
      [...document.querySelectorAll(part)].some(
        (element) => element.textContent !== '' && element.checkVisibility({ opacityProperty: true }),
      );
    while (seen.at(-1) !== 'text') {
      await new Promise(requestAnimationFrame);
      const shown = isSeen('.scene-text .ProseMirror')
        ? 'text'
        : isSeen('.MuiCardActionArea-root') && 'shelf';
      seen.push(shown || 'nothing');
    }
    // The set keeps the first appearance of each picture: shelf, shelf, text becomes shelf, text.
    // A single blank frame in between would leave `nothing` in the list.
    return [...new Set(seen)];
  });
  await card.click();
  expect(await pictures).toEqual(['shelf', 'text']);
});

test('the card of a novel that takes long to open shows that', async () => {
  const { mill } = await lookAtShelf();
  // `isRead` stays pending until `goOn` is called, which holds back the texts for as long as the
  // check of the busy card takes.
  const [isRead, goOn] = deferred();
  delayRequest(program, scenes.getTexts.channel, () => isRead);
  await page.locator(`main button ::-p-text(${mill.title})`).click();
  await page.waitForSelector(`[aria-busy=true] ::-p-text(${mill.title})`);
  goOn();
  await page.waitForSelector(textIn(mill.sceneIds[0]!), { visible: true });
});

test('a novel under the pointer is rendered in advance, and opens with its latest text', async () => {
  const { mill, ferry, pointUntilDrawn, drawn } = await lookAtShelf();
  await pointUntilDrawn(mill);
  await pointUntilDrawn(ferry);
  const { title, sceneIds } = ferry;
  // The program reports no change of a text alone to the pages, because only this one could have typed it.
  await call('scenes.update', sceneIds[0], { content: paragraphs('The new ferry.'), summary: 'A new one.' });
  await page.locator(`main button ::-p-text(${title})`).click();
  await page.waitForSelector(textIn(sceneIds[0]!), { visible: true });
  // The text rendered in advance may be seen first, so the new one is waited for.
  await eventually(async () =>
    expect(await page.$eval(textIn(sceneIds[0]!), (text) => text.textContent)).toBe('The new ferry.'),
  );
  await program.go('/novels');
  await eventually(async () => expect(await drawn()).toEqual([]));
});

test('a novel under the pointer stays rendered when another one that the pointer has left loads late', async () => {
  const { mill, ferry, pointUntilDrawn, drawn } = await lookAtShelf();
  const [isPassed, letGo] = deferred();
  // `line` is declared only below, which works because this runs when a request arrives. The
  // second argument is the list of scene ids, and a list with one id turns into that id as a
  // string.
  const isOfFerry = () => String(line.mock.lastCall![1]) === ferry.sceneIds[0];
  // For other novels the condition is false and there is nothing to wait for, so only the ferry's
  // texts are held back.
  const line = delayRequest(program, scenes.getTexts.channel, () => isOfFerry() && isPassed);
  await eventually(async () => {
    await page.locator(`main button ::-p-text(${ferry.title})`).hover();
    // The pointer may leave only after the request for the ferry is on its way. Otherwise there
    // would be no late answer to test.
    expect(line).toHaveBeenCalledWith(scenes.getTexts.channel, ferry.sceneIds, expect.anything());
  });
  await pointUntilDrawn(mill);
  letGo();
  await untilCalm(page);
  expect(await drawn()).toEqual([[mill.sceneIds[0], false]]);
});

test('every format setting changes the text without scrolling, and is kept after a restart', async () => {
  const startAgain = restarts();
  const first = await startAgain();
  const night = paragraphs(...longNight);
  const stars = {
    type: 'paragraph',
    attrs: { textAlign: 'center' },
    content: [{ type: 'text', text: '* * *' }],
  };
  // The stars become the second paragraph, which is the `p:nth-child(2)` measured after the
  // restart.
  night.content!.splice(1, 0, stars);
  const { novelId, sceneIds } = await writeNovel(first, night);
  const scene = sceneIds[0]!;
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
  // The other lengths follow from the text size of 18.24px: the line height is 1.9 times, the
  // space above 1.8 times and the indent 2.25 times that size. A changed size therefore changes
  // all four numbers.
  const chosen = {
    fontFamily: expect.stringMatching(/^Garamond/),
    fontSize: '18.24px',
    lineHeight: '34.656px',
    marginTop: '32.832px',
    textIndent: '41.04px',
    textAlign: 'justify',
  };
  // Makes sure that the settings differ from the start in at least one value, or the check below
  // could pass without any effect of the dialog.
  expect(before).not.toMatchObject(chosen);
  await eventually(async () => expect(await look(first.page)).toEqual(chosen));
  const isStill = async () => {
    const now = await topLine(first.page, scene);
    expect(now.text).toBe(top.text);
    // The letters stay where they are. A loose line begins a little higher above them.
    expect(Math.abs(now.top - top.top)).toBeLessThan(5);
  };
  // Checked once with the dialog open and again after it has closed, since the closing could also
  // move the page.
  await isStill();
  await first.page.keyboard.press('Escape');
  await first.page.waitForSelector('[role="dialog"]', { hidden: true });
  await isStill();
  await first.page.close({ runBeforeUnload: true });
  await first.program.ended;

  const second = await startAgain();
  await open(second.page, `#/novels/${novelId}/manuscript`, scene);
  expect(await look(second.page)).toEqual(chosen);
  // The paragraph is as wide as the column, so its own box says nothing about its words. The range
  // gives the box of the words alone.
  const spaceAroundStars = await second.page.$eval(`${textIn(scene)} p:nth-child(2)`, (line) => {
    const words = document.createRange();
    words.selectNodeContents(line);
    const [outer, inner] = [line.getBoundingClientRect(), words.getBoundingClientRect()];
    return [inner.left - outer.left, outer.right - inner.right] as const;
  });
  // Equal space on both sides, to within half a pixel, shows that centred text stays centred
  // although Justify and an indent were chosen.
  expect(spaceAroundStars[0]).toBeCloseTo(spaceAroundStars[1], 0);
  // The address was opened without a view, and the program has completed it with the one used
  // before.
  expect(await second.page.evaluate(() => location.hash)).toMatch(/manuscript\/all$/);
});

test('find includes unsaved text, and Escape returns to the caret', async () => {
  const filler = Array.from({ length: 60 }, () => 'Rain on the roof.');
  const { novelId, sceneIds } = await writeNovel(
    program,
    paragraphs('The keeper waits.', ...filler),
    paragraphs(...filler, 'Another keeper.'),
  );
  const [first, second] = sceneIds as [string, string];
  await open(page, `#/novels/${novelId}/manuscript/all`, second);
  await putCaretAfter(page, first, 'The');
  // The first scene now reads "The other keeper and the keeper waits." With the one in the second
  // scene that makes 3 matches, while the stored texts hold only 2, so the count shows whether
  // unsaved text is searched.
  await page.keyboard.type(' other keeper and the');
  await pressWithControl(page, 'f');
  await page.keyboard.type('KEEPER');
  const results = () => page.$eval('[data-testid="novel-search-results"]', (text) => text.textContent);
  // Enter counts from the first match, even if the search for the last letter has not started.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await eventually(async () => expect(await results()).toBe('3 of 3 matches'));
  // Gives the id of the scene only if the match lies inside the window and below its top 100
  // pixels, and false otherwise. A match that is marked but out of sight therefore fails the
  // comparison.
  const active = () =>
    page.$eval('.search-match-active', (match) => {
      const { top } = match.getBoundingClientRect();
      return (
        top > 100 && top < innerHeight && match.closest('[data-scene-id]')!.getAttribute('data-scene-id')
      );
    });
  await eventually(async () => expect(await active()).toBe(second));
  await page.keyboard.press('Escape');
  await eventually(async () => expect(await page.evaluate(() => scrollY)).toBeLessThan(200));
  await page.keyboard.type('!');
  expect(await shown(page, first)).toContain('The other keeper and the!');

  await pressWithControl(page, 'f');
  await page.keyboard.type('another keeper');
  await eventually(async () => expect(await active()).toBe(second));
  // Control and Enter leave the field and put the caret behind the match, which is why the typed
  // word lands between "keeper" and the full stop.
  await page.keyboard.down('Control');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Control');
  await page.keyboard.type(' sings');
  expect(await shown(page, second)).toMatch(/Another keeper sings\.$/);
  // The caret has already been moved into the text, so this Escape must leave it there instead of
  // returning to where the search began.
  await page.keyboard.press('Escape');
  await page.waitForSelector('[data-testid="novel-search-input"]', { hidden: true });
  await page.keyboard.type(' on');
  expect(await shown(page, second)).toMatch(/Another keeper sings on\.$/);
});

test('Enter goes to the next match after the writer has replaced one', async () => {
  await openNovel(
    paragraphs('Mara rows. Mara sings.'),
    paragraphs('Mara waits. Mara sleeps.'),
    paragraphs('Mara wakes.'),
  );
  const isAt = async (place: string, line: string) => {
    await page.waitForSelector(`[role=status]::-p-text(${place} matches)`);
    const active = () => page.$eval('.search-match-active', (match) => match.closest('p')!.textContent);
    await eventually(async () => expect(await active()).toBe(line));
  };
  await pressWithControl(page, 'f');
  await page.keyboard.type('Mara');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await isAt('3 of 5', 'Mara waits. Mara sleeps.');
  // Goes into the text behind the match, deletes the word before the caret, types another and
  // returns to the field. The last Enter then has to count from the replaced place.
  const replace = async () => {
    await pressWithControl(page, 'Enter');
    await pressWithControl(page, 'Backspace');
    await page.keyboard.type('Ann');
    await pressWithControl(page, 'f');
    await page.keyboard.press('Enter');
  };
  await replace();
  // One of five matches is gone, so the former fourth is now the third. The number stays at 3
  // while the place moves on, and after the next replacement 3 of 3 is the last scene.
  await isAt('3 of 4', 'Ann waits. Mara sleeps.');
  await replace();
  await isAt('3 of 3', 'Mara wakes.');
  await page.keyboard.press('Escape');
});

test('without a match further down, find begins in the scene being read, even while the program is busy', async () => {
  const night = paragraphs('The keeper waits.', ...longNight);
  const { sceneIds } = await openNovel(night, night);
  await putCaretAfter(page, sceneIds[1]!, 'Line 39');
  await page.keyboard.press('Shift');
  // The only match in the second scene is in its first line, far above what is being read, so
  // nothing follows further down.
  await page.evaluate(() => scrollTo(0, document.body.scrollHeight));
  const [isCalm, calmDown] = deferred();
  delayRequest(program, novelViewPositions.get.channel, () => isCalm);
  await pressWithControl(page, 'f');
  await page.keyboard.type('keeper');
  const hasFound = (result: string) => page.waitForSelector(`[role=status]::-p-text(${result})`);
  // Beginning in the scene being read gives the second match. Beginning at the top of the novel
  // would give 1 of 2.
  await hasFound('2 of 2 matches');
  await page.keyboard.press('Enter');
  await hasFound('1 of 2 matches');
  // Lets the held request finish before the test ends.
  calmDown();
  await page.keyboard.press('Escape');
});

test('going back ends a search, and the search has moved neither the place that was left nor the caret', async () => {
  const { novelId, sceneIds } = await openNovel(...Array(3).fill(paragraphs(...longNight)));
  const [first, second, third] = sceneIds as [string, string, string];
  // Waits for the focus, types, and checks how the scene begins. `start` is needed when something
  // was typed there earlier; it is used as a pattern, so its dots match any character.
  const writeIn = async (sceneId: string, text: string, start = text) => {
    await page.waitForSelector(`${textIn(sceneId)}:focus`);
    await page.keyboard.type(text);
    await eventually(async () => expect(await shown(page, sceneId)).toMatch(new RegExp(`^${start}`)));
  };
  await program.go(`/novels/${novelId}/manuscript/all/${first}`);
  await writeIn(first, 'Low. ');
  await program.go(`/novels/${novelId}/manuscript/all/${second}`);
  await writeIn(second, 'High. ');
  await pressWithControl(page, 'f');
  // Each letter is searched before the next one.
  await page.keyboard.type('Line 39', { delay: 150 });
  await page.waitForSelector(`${textIn(second)} .search-match-active`);
  await page.keyboard.press('Enter');
  await page.waitForSelector(`${textIn(third)} .search-match-active`);
  await page.mouse.click(700, 400, { button: 'back' });
  // The caret must still stand behind "Low. ", where it was when the scene was left, so the new
  // word follows it.
  await writeIn(first, 'Fog. ', 'Low. Fog. ');
  await page.mouse.click(700, 400, { button: 'forward' });
  await page.waitForSelector(`${textIn(second)}:focus`);
  expect((await topLine(page, second)).text).toBe(`High. ${longNight[0]}`);
});

test('find scrolls to matches in folded sections and distant summaries, and Escape scrolls back', async () => {
  const section = { type: 'collapsible', attrs: { id: 'section', collapsed: true } };
  const folded = { ...section, content: paragraphs('The keeper sleeps.').content };
  // Three separate documents, because the section is inserted into the second one. With a shared
  // document it would be in all of them.
  const texts = [paragraphs(...longNight), paragraphs(...longNight), paragraphs(...longNight)];
  texts[1]!.content!.splice(20, 0, folded);
  const { novelId, sceneIds } = await writeNovel(program, ...texts);
  const [first, , far] = sceneIds as [string, string, string];
  await call('scenes.update', far, { summary: 'The keeper leaves.' });
  await open(page, `#/novels/${novelId}/manuscript/all`, first);
  await page.keyboard.press('Shift');
  await page.evaluate(() => window.scrollBy(0, 1000));
  await putCaretAfter(page, first, 'Line 22');
  const before = await topLine(page, first);

  // A missing element gets a height of 0 and so counts as not in sight, and the function is simply
  // asked again.
  const isInSight = (selector: string) =>
    page.waitForFunction(
      (target) => {
        const { top = 0, height = 0 } = document.querySelector(target)?.getBoundingClientRect() ?? {};
        return height > 0 && top > 100 && top < innerHeight;
      },
      {},
      selector,
    );
  await page.click('[data-testid="novel-search-toggle"]');
  await page.keyboard.type('keeper');
  // The matching text is folded away and has no place of its own, so the section itself must be in
  // sight.
  await isInSight('.ProseMirror [data-collapsed]');
  await page.click('[data-testid="novel-search-summary-toggle"]');
  await page.waitForFunction(() => document.body.textContent.includes('1 of 2 matches'));
  await page.keyboard.press('Enter');
  await isInSight('.scene-summary .search-match-active');
  await page.keyboard.press('Escape');
  await eventually(async () => expect(await topLine(page, first)).toEqual(before));
  await page.keyboard.type('!');
  expect(await shown(page, first)).toContain('Line 22!');
});

test('a long word in a title does not make the manuscript wider than the window', async () => {
  const { sceneIds } = await openNovel(paragraphs('Fog.'));
  await call('scenes.update', sceneIds[0]!, { subtitle: 'Donaudampfschifffahrtsgesellschaft' });
  await page.waitForSelector('.outline-title ::-p-text(Donaudampfschifffahrtsgesellschaft)');
  expect(await page.evaluate(() => document.documentElement.scrollWidth - innerWidth)).toBeLessThanOrEqual(0);
});

test('the title of a chapter stands above its text in a wide window, also without the outline', async () => {
  // Registered before the size is changed, so the shared page gets its usual size back even if the
  // test fails.
  onTestFinished(() => page.setViewport({ width: 1300, height: 800 }));
  await page.setViewport({ width: 1920, height: 1000 });
  await openNovel(paragraphs('Fog.'));
  const left = (selector: string) => page.$eval(selector, (shown) => shown.getBoundingClientRect().left);
  const isAbove = async () =>
    expect(Math.abs((await left('.chapter-heading textarea')) - (await left('.ProseMirror p')))).toBeLessThan(
      3,
    );
  await page.waitForSelector('.outline-panel');
  await isAbove();
  await page.click('[data-testid="outline-toggle"]');
  await page.waitForSelector('.outline-panel', { hidden: true });
  await isAbove();
  // Switches the outline on again for the tests that use the same page afterwards.
  await page.click('[data-testid="outline-toggle"]');
});

test('the divider below a short scene is in the middle, however long its summary is', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'), paragraphs('High tide.'));
  await call('scenes.update', sceneIds[0]!, { summary: longNight.join(' ') });
  await page.waitForFunction(
    (id) => document.querySelector(`#scene-${id} .scene-summary`)?.textContent.includes('Line 39'),
    {},
    sceneIds[0],
  );
  // Both gaps are taken from the upper edge of the diamond, so its own height counts in the lower
  // one. The 5 pixels allowed below have to cover that.
  const gaps = await page.evaluate(() => {
    const [above, below] = [...document.querySelectorAll('.scene-text .ProseMirror')];
    const divider = document.querySelector('.divider-diamond')!.getBoundingClientRect().top;
    return {
      above: divider - above!.getBoundingClientRect().bottom,
      below: below!.getBoundingClientRect().top - divider,
    };
  });
  expect(Math.abs(gaps.above - gaps.below)).toBeLessThan(5);
});

test('the end of a summary that is higher than the window is reached without leaving the start of the scene', async () => {
  const { sceneIds } = await openNovel(paragraphs(...longNight, ...longNight, ...longNight));
  await call('scenes.update', sceneIds[0]!, { summary: [...longNight, ...longNight].join('\n') });
  await page.waitForSelector('.scene-summary ::-p-text(Line 39)');
  // A click near the upper left corner hits the start of the summary, which is in view even though
  // its end is not. The editor takes the focus only after that click.
  const { x, y } = (await (await page.$('.scene-summary [role=textbox]'))!.boundingBox())!;
  await page.mouse.click(x + 5, y + 5);
  await page.waitForSelector('.scene-summary .ProseMirror:focus');
  await pressWithControl(page, 'End');
  await page.keyboard.type(' Rain.');
  // Both conditions are needed: scrolling the whole page down to the end of the summary would show
  // the caret, but leave the start of the scene more than two windows behind.
  const place = await page.evaluate(() => {
    const { bottom } = getSelection()!.getRangeAt(0).getBoundingClientRect();
    return { isSeen: bottom <= innerHeight, isNearStart: scrollY < 2 * innerHeight };
  });
  expect(place).toEqual({ isSeen: true, isNearStart: true });
});

test('a click below the last scene moves the caret to its end', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'), paragraphs('Fog.'));
  const [first, last] = sceneIds as [string, string];
  await putCaretAfter(page, first, 'Low');
  await page.mouse.click(700, 790);
  await page.keyboard.type(' Rain.');
  expect(await shown(page, last)).toBe('Fog. Rain.');
});

// The window is 800 pixels high. At 50 the last scene begins behind the bars at the top, and at
// 790 only its first 10 pixels are inside the window.
test.each([
  { place: 'behind the bars', sceneTop: 50, clickAt: 600 },
  { place: 'below the window', sceneTop: 790, clickAt: 785 },
])('a click beside the text scrolls to the nearest line if that is $place', async ({ sceneTop, clickAt }) => {
  const { sceneIds } = await openNovel(paragraphs(...longNight), paragraphs('Fog.'));
  const last = sceneIds[1]!;
  await putCaretAfter(page, sceneIds[0]!, longNight[0]!);
  const isLineSeen = () =>
    page.$eval(`${textIn(last)} p`, (line) => {
      const bars = document.querySelector('[data-tamberlyn-context-bar]')!.getBoundingClientRect();
      const { top, bottom } = line.getBoundingClientRect();
      return top >= bars.bottom && bottom <= innerHeight;
    });
  // Scrolls by the difference between where the scene is and where it should be: from 1400 to 50
  // that is 1350 pixels down.
  await page.$eval(
    `#scene-${last}`,
    (scene, top) => scrollBy(0, scene.getBoundingClientRect().top - top),
    sceneTop,
  );
  // The line has to be hidden before the click, or the check after it would prove nothing.
  expect(await isLineSeen()).toBe(false);
  await page.mouse.click(1052, clickAt);
  expect(await isLineSeen()).toBe(true);
  // The caret was in the first scene, so the typed mark also shows that the click moved it to the
  // last.
  await page.keyboard.type('!');
  expect(await shown(page, last)).toContain('!');
});
