/*
 * Checks that the writer goes on at the right place after leaving, reloading, restarting, clicking
 * beside a block or moving with keys. Two kinds of evidence are used: letters that are typed and
 * looked up in the text, and the place that the page keeps in `localStorage` under
 * `manuscript.place:` and the id of the novel. Its `caret` and its `line` are separate, since the
 * writer may have scrolled far from the caret. Most tests share one page and leave the manuscript
 * by changing the address; those that need a program to end, or that damage the page, start their
 * own through `restarts`. Fixed pauses are there to let a delayed storing happen first.
 */
import type { TiptapEditorHTMLElement } from '@tiptap/core';
import type { KeyInput } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { scenes } from '#shared/channels/index';
import type { DocumentNode, EditorDocument } from '#shared/documents/index';
import { delayRequest } from '../support/delayed-requests';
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
  stored,
  textIn,
  topLine,
  writeNovel,
} from './novel';

startOnce();

/** Puts a folded beat above the text, in which a caret would be invisible. */
const belowPlan = ({ content = [] }: EditorDocument): EditorDocument => {
  // The words of the folded beat are still part of what `shown` returns, so tests with such a
  // scene look for a part of the text or cut off everything up to "drowns.".
  const plan = { type: 'beat', attrs: { collapsed: true }, content: paragraphs('She drowns.').content };
  return { type: 'doc', content: [plan, ...content] };
};

test('the caret’s position is stored while the writer types, not only when the page closes', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low'));
  const [scene] = sceneIds as [string];
  // By then the page has stored the position at which it was opened.
  await new Promise((resolve) => setTimeout(resolve, 600));
  await putCaretAfter(page, scene, 'Low');
  await page.keyboard.type(' tide');
  const remembered = () => page.evaluate((id) => localStorage.getItem(`manuscript.place:${id}`), novelId);
  // The start of the paragraph takes one position and "Low tide" has eight characters, so the
  // caret is at 9. The comma in the pattern keeps 90 or 91 from matching.
  await eventually(async () => expect(await remembered()).toMatch(`{"sceneId":"${scene}","position":9,`));
});

test('the caret’s position is stored even if the writer leaves before a slow page has rendered', async () => {
  // This test disables a function of its page for good, so it runs in a program of its own and not
  // on the shared page.
  const slow = await restarts()();
  const { page } = slow;
  const { novelId, sceneIds } = await writeNovel(slow, paragraphs('Low'));
  const [scene] = sceneIds as [string];
  await page.evaluate((id) => {
    // The page renders no further frames.
    window.requestAnimationFrame = () => 0;
    location.hash = `#/novels/${id}/manuscript/all`;
  }, novelId);
  // `waitForFunction` normally checks once per animation frame, and there are no frames any more.
  // With a fixed interval of 50 milliseconds it still gets its turn.
  await page.waitForFunction((text) => document.querySelector(text), { polling: 50 }, textIn(scene));
  await putCaretAfter(page, scene, 'Low');
  // The text is inserted in one go and not key by key, and the page is left right after it, so the
  // caret has to be stored on leaving.
  await page.keyboard.sendCharacter(' tide');
  await slow.go(`/novels/${novelId}/storyboard`);
  const remembered = () => page.evaluate((id) => localStorage.getItem(`manuscript.place:${id}`), novelId);
  await eventually(async () => expect(await remembered()).toMatch(`{"sceneId":"${scene}","position":9,`));
});

test('the caret returns to the end of the last paragraph, even if the text has grown since', async () => {
  const startAgain = restarts();
  const first = await startAgain();
  const { novelId, sceneIds } = await writeNovel(first, paragraphs('Fog.', 'The river rose'));
  const [scene] = sceneIds as [string];
  const address = `#/novels/${novelId}/manuscript/all`;
  await open(first.page, address, scene);
  await putCaretAfter(first.page, scene, 'rose');
  await first.go(`/novels/${novelId}/storyboard`);
  const content = paragraphs('Fog.', 'The river rose in the nig');
  // The first paragraph grows from 4 to 18 characters. The old caret was at 21: 6 for the first
  // paragraph, 1 for the start of the second and 14 for its words. In the new text, 21 is the very
  // beginning of the second paragraph, so the bare number would lead to the wrong place.
  content.content![0]!.content![0]!.text = 'Fog, and more fog.';
  await first.call('scenes.update', scene, { content });
  await first.stop();

  const second = await startAgain();
  await open(second.page, address, scene);
  await second.page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  // These letters complete "nig" to "night.", which works only at the new end of the paragraph,
  // not at the old one behind "rose".
  await second.page.keyboard.type('ht.');
  expect(await shown(second.page, scene)).toBe('Fog, and more fog.The river rose in the night.');
});

test('the next start goes on at the latest caret, even if the program ends right after a click elsewhere', async () => {
  const startAgain = restarts();
  const first = await startAgain();
  const { novelId, sceneIds } = await writeNovel(first, paragraphs('Fog.', 'The river', 'Nobody'));
  const [scene] = sceneIds as [string];
  await open(first.page, `#/novels/${novelId}/manuscript/all`, scene);
  await putCaretAfter(first.page, scene, 'The river');
  await first.page.keyboard.type(' rose.');
  const remembered = () =>
    first.page.evaluate((id) => localStorage.getItem(`manuscript.place:${id}`), novelId);
  // "Fog." takes 6 positions with the borders of its paragraph, then come 1 for the next start and
  // 15 characters of "The river rose.", which makes 22. Waiting for it ensures that an older caret
  // is stored before the writer moves on.
  await eventually(async () => expect(await remembered()).toContain('"position":22'));
  await putCaretAfter(first.page, scene, 'Nobody');
  await first.page.keyboard.type(' sle');
  // The program is stopped without waiting for the new caret to be stored. If only the older one
  // survived, "pt." would be added to the second paragraph.
  await first.stop();

  const second = await startAgain();
  await second.page.locator('::-p-text(The Weir)').click();
  await second.page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  await second.page.keyboard.type('pt.');
  expect(await shown(second.page, scene)).toBe('Fog.The river rose.Nobody slept.');
});

test('moving through another scene with Tab does not change the stored caret', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low'), paragraphs('High'));
  const [one, two] = sceneIds as [string, string];
  await putCaretAfter(page, one, 'Low');
  await page.keyboard.type(' tide');
  const scene = () =>
    page.evaluate(
      (id) => JSON.parse(localStorage.getItem(`manuscript.place:${id}`)!).caret?.sceneId,
      novelId,
    );
  await eventually(async () => expect(await scene()).toBe(one));
  await page.keyboard.press('Escape');
  // How many controls lie between the two scenes does not matter here: Tab is pressed until the
  // text of the second one has the focus. Focus alone is not yet a new caret; typing there is, as
  // the end of the test shows.
  while (!(await page.$(`${textIn(two)}:focus`))) await page.keyboard.press('Tab');
  // By then a moved caret would be stored.
  await new Promise((resolve) => setTimeout(resolve, 600));
  expect(await scene()).toBe(one);
  await page.keyboard.type('A ');
  await eventually(async () => expect(await scene()).toBe(two));
});

test('the caret is at its old place after a visit to another novel', async () => {
  // The first novel is opened, left for an empty one and then chosen again from the menu in the
  // sidebar, all without a reload of the page.
  const [one, other] = [await writeNovel(program, paragraphs('Low')), await writeNovel(program)];
  await call('novels.update', one.novelId, { title: 'The Ferry' });
  await open(page, `#/novels/${one.novelId}/manuscript/all`, one.sceneIds[0]!);
  // By then the page has stored the position at which it was opened.
  await new Promise((resolve) => setTimeout(resolve, 600));
  await putCaretAfter(page, one.sceneIds[0]!, 'Low');
  await open(page, `#/novels/${other.novelId}/manuscript/all`, other.sceneIds[0]!);
  await page.locator('aside button[aria-haspopup=menu]').click();
  await page.waitForSelector('[role=menu] input');
  await page.keyboard.type('ferry');
  // Enter must not be pressed before the search has been applied, so the test waits for the item
  // with the wanted title.
  await page.locator('[role=menuitem] ::-p-text(The Ferry)').wait();
  await page.keyboard.press('Enter');
  await page.waitForSelector(`${textIn(one.sceneIds[0]!)}:focus`);
  await page.keyboard.type(' tide.');
  expect(await shown(page, one.sceneIds[0]!)).toBe('Low tide.');
});

test('a scene that is opened from the storyboard has the caret in visible text, not in a folded beat', async () => {
  const { novelId, sceneIds } = await writeNovel(
    program,
    paragraphs('Low tide.'),
    belowPlan(paragraphs('High tide.')),
  );
  await open(page, `#/novels/${novelId}/manuscript/all/${sceneIds[1]}`, sceneIds[1]!);
  await page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  await page.keyboard.type('A ');
  // The folded beat comes first in the scene, so the whole text cannot start with the typed
  // letter. The letter has to stand directly before the visible paragraph.
  expect(await shown(page, sceneIds[1]!)).toContain('A High tide.');
});

/**
 * A list takes list items and not bare paragraphs, so its row brings its own content. The other
 * rows leave it out and get a paragraph by default.
 */
const inList = { type: 'listItem', content: paragraphs('Inside.').content };
test.each<[string, string, object, object[]?]>([
  ['open beats', 'beat', {}],
  ['folded beats', 'beat', { collapsed: true }],
  ['sections that are hidden from models', 'collapsible', { hideFromAi: true }],
  ['folded sections', 'collapsible', { collapsed: true }],
  ['folded additions to the lore', 'loreAddition', { collapsed: true }],
  ['quotations', 'blockquote', {}],
  ['lists', 'bulletList', {}, [inList]],
])('a click above, between or below %s leads to prose of the scene', async (_, type, attrs, content) => {
  const block = { type, attrs, content: content ?? paragraphs('Inside.').content } as DocumentNode;
  const { sceneIds } = await openNovel({ type: 'doc', content: [block, block] });
  const text = textIn(sceneIds[0]!);
  // Reads the document of the editor and not the elements on the page: paragraphs by their text,
  // everything else as "block". A temporary element such as the gap cursor therefore cannot appear
  // in the result.
  const blocks = () =>
    page.$eval(text, (element) => {
      const { doc } = (element as TiptapEditorHTMLElement).editor!.state;
      return doc.children.map((child) => (child.type.name === 'paragraph' ? child.textContent : 'block'));
    });
  const typeBeside = async (index: number, side: 'top' | 'bottom', words: string) => {
    // Paragraphs and the gap cursor are left out of the count, so index 0 and 1 keep meaning the
    // same two blocks while paragraphs are added around them.
    const place = await page.$$eval(
      `${text} > :not(p, .ProseMirror-gapcursor)`,
      (elements, at, edge) => {
        // Smooth scrolling would still be under way when the box is measured, and the click would
        // then miss its place.
        elements[at]!.scrollIntoView({ block: 'center', behavior: 'instant' });
        const box = elements[at]!.getBoundingClientRect();
        // The click lands 7 pixels outside the chosen edge, in the gap beside the block and not in
        // the block.
        return { x: box.left + 50, y: box[edge] + (edge === 'top' ? -7 : 7) };
      },
      index,
      side,
    );
    await page.mouse.click(place.x, place.y);
    await page.keyboard.type(words);
  };
  await typeBeside(1, 'bottom', 'Below.');
  await typeBeside(0, 'bottom', 'Between.');
  await typeBeside(0, 'top', 'Above.');
  expect(await blocks()).toEqual(['Above.', 'block', 'Between.', 'block', 'Below.']);
  await eventually(async () => {
    // How many steps the undo history holds is left open. Each attempt undoes one more, until only
    // the two blocks remain, which shows that no added paragraph is beyond undoing.
    await pressWithControl(page, 'z');
    expect(await blocks()).toEqual(['block', 'block']);
  });
});

test('an accent that is cancelled between two blocks leaves no paragraph there', async () => {
  const quotation = { type: 'blockquote', content: paragraphs('Inside.').content! };
  const { sceneIds } = await openNovel({ type: 'doc', content: [quotation, quotation] });
  const text = textIn(sceneIds[0]!);
  const blocks = () =>
    page.$$eval(`${text} > :not(.ProseMirror-gapcursor)`, (all) => all.map((b) => b.textContent));
  await page.focus(text);
  // The scene begins with a quotation, so the start of the document lies in front of a block,
  // where no paragraph exists to hold the caret.
  await pressWithControl(page, 'Home');
  const browser = await page.createCDPSession();
  // An unfinished accent is a composition and not a key press, so it is sent through the DevTools
  // protocol. An empty text cancels it.
  const compose = (accent: string) =>
    browser.send('Input.imeSetComposition', {
      text: accent,
      selectionStart: accent.length,
      selectionEnd: accent.length,
    });
  await compose('´');
  // The unfinished accent already needs a paragraph. Once it is cancelled, that paragraph has to
  // go, while the caret stays so that "Fog." can create a new one in the same place.
  expect(await blocks()).toEqual(['´', 'Inside.', 'Inside.']);
  await compose('');
  await eventually(async () => expect(await blocks()).toEqual(['Inside.', 'Inside.']));
  await page.keyboard.type('Fog.');
  expect(await blocks()).toEqual(['Fog.', 'Inside.', 'Inside.']);
});

test('a click between a paragraph and a section or beat leads to the paragraph', async () => {
  const [above, inside, below] = ['Low', 'Inside.', ' tide.'].map((text) => paragraphs(text).content!);
  const blocks = ['collapsible', 'beat'].map((type) => ({ type, content: inside }));
  const { sceneIds } = await openNovel({
    type: 'doc',
    content: [...above!, blocks[0]!, ...below!, blocks[1]!],
  });
  const texts = () => page.$$eval(`${textIn(sceneIds[0]!)} > p`, (all) => all.map((p) => p.textContent));
  // The index counts paragraphs and blocks together: 0 is "Low", 1 the section, 2 " tide." and 3
  // the beat. The click goes 8 pixels below the element, to the right of its short words.
  const clickBelow = async (block: number) => {
    const box = await (await page.$$(`${textIn(sceneIds[0]!)} > :not(.ProseMirror-gapcursor)`))[
      block
    ]!.boundingBox();
    await page.mouse.click(box!.x + 200, box!.y + box!.height + 8);
  };
  await clickBelow(0);
  await page.keyboard.type('er');
  await clickBelow(1);
  await page.keyboard.type('The');
  await clickBelow(2);
  await page.keyboard.type(' Fog.');
  // Below "Low" the caret goes to the end of that paragraph, which gives "Lower". Below the
  // section it goes to the start of the next one, which gives "The tide.", and below that one to
  // its end again.
  expect(await texts()).toEqual(['Lower', 'The tide. Fog.']);
});

test('Enter right after Home splits the text at the new caret', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'));
  const scene = sceneIds[0]!;
  await putCaretAfter(page, scene, 'tide.');
  await page.keyboard.type(' Fog.');
  // Everything here runs in one go, so the page gets no event about a changed selection between
  // the steps. The editor has to notice the new caret when Enter arrives.
  await page.$eval(textIn(scene), (text) => {
    const press = (key: string, keyCode: number) =>
      text.dispatchEvent(new KeyboardEvent('keydown', { key, keyCode, bubbles: true, cancelable: true }));
    (text as HTMLElement).blur();
    (text as HTMLElement).focus();
    press('Home', 36);
    // A key event made by a script does not move the caret, so this line does what the browser
    // would do for Home.
    getSelection()!.collapse(text.querySelector('p')!.firstChild, 0);
    press('Enter', 13);
  });
  // With the outdated caret behind "Fog.", the split would put the empty paragraph last. The empty
  // one comes first only if the new caret at 0 was used.
  expect(await page.$$eval(`${textIn(scene)} p`, (all) => all.map((line) => line.textContent))).toEqual([
    '',
    'Low tide. Fog.',
  ]);
});

test('the arrow keys move from scene to scene', async () => {
  const { novelId, sceneIds } = await writeNovel(
    program,
    paragraphs('One.', 'Low tide.'),
    belowPlan(paragraphs('High tide.', 'Two.')),
  );
  const [low, high] = sceneIds as [string, string];
  await open(page, `#/novels/${novelId}/manuscript/all`, high);
  await putCaretAfter(page, low, 'Low');
  // The next line down belongs to the folded beat of the other scene, in which a caret could not
  // be seen. It has to be skipped in favour of "High tide.".
  await page.keyboard.press('ArrowDown');
  // Right after it gets the focus, the editor restores its selection if it has not noticed a change.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 60)));
  await page.keyboard.type('er');
  // Which letter of "High" is below the caret depends on the widths of the letters, so the pattern
  // allows for "er" at several places in or right behind that word.
  expect(await shown(page, high)).toMatch(/Hi\w*er\w* tide\.Two\.$/);
  const typedAt = (await shown(page, high)).split('drowns.')[1]!.indexOf('er');
  // If "Higher" was typed, "er" starts at 4 and the count runs from 6 down to 0, which makes seven
  // presses. Six reach the start of the paragraph and the seventh crosses into the scene before.
  for (let left = typedAt + 'er'.length; left >= 0; left -= 1)
    await page.keyboard.press('ArrowLeft', { delay: 30 });
  await page.keyboard.type(' Rain.');
  expect(await shown(page, low)).toBe('One.Low tide. Rain.');
  await page.keyboard.press('ArrowUp');
  await page.keyboard.type(' Fog.');
  // "One." is shorter than the line below it, so going up from the end of that line leads to the
  // end of "One.".
  expect(await shown(page, low)).toBe('One. Fog.Low tide. Rain.');
});

test('letters typed right after opening the manuscript are not lost', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await call('novels.update', novelId, { title: 'The Sluice' });
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.click(textIn(sceneIds[0]!));
  await page.keyboard.press('End');
  await page.keyboard.type(' One');
  await page.locator('[aria-label="Back to Novels"]').click();
  // Only then is the button the one in the list, not that of the open novel.
  await page.waitForFunction(() => location.hash === '#/novels');
  await page.locator('button ::-p-text(The Sluice)').click();
  // There is no waiting between the click and the letters. The delay of 20 milliseconds spreads
  // them over the time in which the manuscript opens, so some are typed before its text exists.
  // The steps below repeat this for other ways into the manuscript, each with a new word.
  await page.keyboard.type(' two', { delay: 20 });
  await eventually(async () => expect(await shown(page, sceneIds[0]!)).toBe('Low tide. One two'));
  await page.locator('[aria-label="Switch to Storyboard mode"]').click();
  await page.waitForSelector('.scene-card');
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

// Each row gives the words for the title, an action that takes the writer elsewhere, and a check.
// The action runs in the test, while the check is evaluated inside the page.
test.each([
  [
    'opens the chats',
    () => page.locator('header [role=link] ::-p-text(Chats)').click(),
    () => location.hash.endsWith('/chats'),
  ],
  ['goes back', () => page.mouse.click(700, 400, { button: 'back' }), () => location.hash === '#/prompts'],
  [
    'clicks into a search',
    () => page.click('aside [role=tabpanel]:not([hidden]) input[type=search]'),
    () => document.activeElement!.matches('[type=search]'),
  ],
])(
  'letters for a manuscript reach its text if the writer %s before it appears',
  async (_, leave, hasLeft) => {
    const { sceneIds } = await openNovel(paragraphs('Low tide.'));
    await putCaretAfter(page, sceneIds[0]!, 'Low');
    await program.go('/prompts');
    const [delayed, release] = deferred();
    // The texts of the scenes are held back until `release` is called. The letters are typed and
    // the writer moves on while the manuscript still has nothing to show.
    delayRequest(program, scenes.getTexts.channel, () => delayed);
    await page.locator('[aria-label="Back to the novel"]').click();
    await page.keyboard.type('er');
    await leave();
    release();
    // The stored text is read because the page may be showing something else by now. The quotation
    // marks around the words make sure that this is the whole text of the paragraph.
    await eventually(async () => expect(await stored(program, sceneIds[0]!)).toContain('"Lower tide."'));
    // Delivering the letters must not pull the writer back from where they went.
    await page.waitForFunction(hasLeft);
  },
);

test('a novel that does not resume at the last position takes letters at its top', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low tide.'), paragraphs('High tide.'));
  const [first, second] = sceneIds as [string, string];
  await call('novels.update', novelId, { title: 'The Mole' });
  await putCaretAfter(page, second, 'High');
  const remembered = () => page.evaluate((id) => localStorage.getItem(`manuscript.place:${id}`), novelId);
  // A caret in the second scene is known to be stored before the switch is used. The letters at
  // the top of the first scene thus show that it was ignored and not merely missing.
  await eventually(async () => expect(await remembered()).toContain(`"caret":{"sceneId":"${second}"`));
  await page.locator('[aria-label="Format"]').click();
  await page.locator('[role=switch]').click();
  await page.keyboard.press('Escape');
  await page.locator('[aria-label="Back to Novels"]').click();
  await page.waitForFunction(() => location.hash === '#/novels');
  await page.locator('button ::-p-text(The Mole)').click();
  await page.keyboard.type('Fog. ', { delay: 20 });
  await eventually(async () => expect(await shown(page, first)).toBe('Fog. Low tide.'));
});

test('returning to a novel by keyboard scrolls to the caret', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs(...longNight));
  await call('novels.update', novelId, { title: 'The Lock' });
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await putCaretAfter(page, sceneIds[0]!, longNight[0]!);
  // After this key, the page no longer holds back keys for a text that is still opening.
  await page.keyboard.press('End');
  // Works with focus and Enter alone, so that no mouse click can move the caret or scroll the
  // page.
  const enter = async (button: string) => {
    await (await page.waitForSelector(button))!.focus();
    await page.keyboard.press('Enter');
  };
  // The browser scrolls a focused element into view. This button takes the page more than 1000
  // pixels away from the caret in the first line, so the return has a distance to cover.
  await page.focus('.add-buttons button');
  await page.waitForFunction(() => scrollY > 1000);
  await enter('[aria-label="Back to Novels"]');
  await page.waitForFunction(() => location.hash === '#/novels');
  // The function is repeated until the card exists and really has the focus. While the list is
  // still loading, `card` is undefined, which equals no active element.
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
  expect(await page.evaluate(() => scrollY)).toBeLessThan(1000);
});

test('returning to a place far from the caret does not move the caret', async () => {
  const { sceneIds } = await openNovel(paragraphs(...longNight));
  const [scene] = sceneIds as [string];
  await putCaretAfter(page, scene, longNight[0]!);
  // Each departure happens at the bottom of the page while the caret stays in the first line, so
  // the place to show and the place to type differ.
  const leave = async () => {
    await page.evaluate(() => scrollTo(0, document.body.scrollHeight));
    await page.locator('[aria-label="Switch to Storyboard mode"]').click();
    await page.waitForSelector('.scene-card');
  };
  await leave();
  await page.locator('[aria-label="Switch to Write mode"]').click();
  await page.keyboard.type(' Fog.', { delay: 20 });
  await eventually(async () => expect(await shown(page, scene)).toContain(`${longNight[0]} Fog.`));
  await leave();
  // The letters arrive before the page has gone back.
  await Promise.all([
    page.mouse.down({ button: 'back' }),
    page.mouse.up({ button: 'back' }),
    ...[...' Rain.'].map((letter) => page.keyboard.press(letter as KeyInput)),
  ]);
  await eventually(async () => expect(await shown(page, scene)).toContain(`${longNight[0]} Fog. Rain.`));
});

test('going back from the prompts leads to the top of the novel if the writer was there', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs(...longNight), paragraphs(...longNight));
  const [first, second] = sceneIds as [string, string];
  for (const id of [second, first]) await open(page, `#/novels/${novelId}/manuscript/all/${second}`, id);
  // The page keeps scrolling to the place where it was opened until the first key.
  await page.keyboard.press('Shift');
  // The address names the second scene, but the writer moves to the top of the first. Going back
  // has to follow this last place and not the address.
  await page.evaluate(() => scrollTo(0, 0));
  await putCaretAfter(page, first, longNight[0]!);
  const remembered = () => page.evaluate((id) => localStorage.getItem(`manuscript.place:${id}`), novelId);
  await eventually(async () => expect(await remembered()).toContain(`"caret":{"sceneId":"${first}"`));
  await program.go('/prompts');
  await page.waitForSelector('.scene-text', { hidden: true });
  await page.mouse.click(700, 400, { button: 'back' });
  await page.waitForSelector(`${textIn(first)}:focus`);
  expect(await page.evaluate(() => scrollY)).toBe(0);
});

test('letters for the last scene of a long novel do not wait until all others have their editors', async () => {
  // The same paragraph object serves all 60 scenes, as only their number and order matter here.
  const { novelId, sceneIds } = await writeNovel(program, ...Array(60).fill(paragraphs('Low tide.')));
  const [first, last] = [sceneIds[0]!, sceneIds.at(-1)!];
  await call('novels.update', novelId, { title: 'The Long Mole' });
  for (const id of [last, first]) await open(page, `#/novels/${novelId}/manuscript/all/${last}`, id);
  await putCaretAfter(page, last, 'Low');
  // The page keeps scrolling to the place where it was opened until the first key.
  await page.keyboard.press('Shift');
  await page.evaluate(() => scrollTo(0, 0));
  const remembered = () => page.evaluate((id) => localStorage.getItem(`manuscript.place:${id}`), novelId);
  // The stored line is in the first scene while the caret is in the last, so opening at the line
  // alone would bring the caret's editor last.
  await eventually(async () => expect(await remembered()).toContain(`"line":{"sceneId":"${first}"`));
  await program.go('/novels');
  // The reload discards whatever the page held in memory. The wait for the navigation starts
  // together with it, so that it cannot be missed.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
  const novel = await page.waitForSelector('main button ::-p-text(The Long Mole)');
  await page.evaluate((text) => {
    document.addEventListener('focusin', ({ target }) => {
      const isLast = (target as Element).matches(text);
      // As soon as the last scene gets the focus, the number of texts on the page at that moment
      // is written into the title, where the test can read it later.
      if (isLast) document.title = `${document.querySelectorAll('.scene-text').length} editors`;
    });
  }, textIn(last));
  await novel!.click();
  await page.keyboard.type('er');
  await eventually(async () => expect(await shown(page, last)).toBe('Lower tide.'));
  // The number is taken from the front of a title such as "12 editors", and fewer than half of the
  // 60 scenes may be there. Without a number the result is NaN, which fails the comparison too.
  expect(Number.parseInt(await page.title(), 10)).toBeLessThan(30);
});

test('after the scene with the caret was deleted, the writer continues in the first scene', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low'), paragraphs('High'));
  const [first, second] = sceneIds as [string, string];
  await putCaretAfter(page, second, 'High');
  await page.locator('[aria-label="Switch to Storyboard mode"]').click();
  await page.waitForSelector('.scene-card');
  await call('scenes.delete', second);
  // The scene is deleted while the storyboard is open. The page must have learned of it before the
  // writer returns, or the old scene could still be there for a moment.
  await page.waitForFunction(() => document.querySelectorAll('.scene-card').length === 1);
  await page.locator('[aria-label="Switch to Write mode"]').click();
  await page.keyboard.type('Fog. ');
  await eventually(async () => expect(await shown(page, first)).toBe('Fog. Low'));
});

test('after the browser was killed before it had stored the last place, the writer goes on in the right paragraph', async () => {
  const startAgain = restarts();
  const first = await startAgain();
  const { page } = first;
  const { novelId, sceneIds } = await writeNovel(first, paragraphs(...longNight), paragraphs(...longNight));
  const [low, high] = sceneIds as [string, string];
  const key = `manuscript.place:${novelId}`;
  const readPlace = () => page.evaluate((name) => localStorage.getItem(name)!, key);
  await open(page, `#/novels/${novelId}/manuscript/all`, high);
  await putCaretAfter(page, low, longNight[1]!);
  await eventually(async () => expect(await readPlace()).toContain(idOf(longNight[1]!, 1)));
  // This older place, in the second line of the first scene, is kept so that it can be put back
  // after the restart.
  const lastStored = await readPlace();
  await putCaretAfter(page, high, longNight[30]!);
  await page.keyboard.type(' High.');
  await page.close({ runBeforeUnload: true });
  // The program has to have ended before another start, so that the last typed words are in its
  // data.
  await first.program.ended;

  const second = await startAgain();
  // Storing the older place again imitates a browser that did not get to write its latest one. The
  // text itself is up to date, so the right paragraph has to be found from what the program has
  // kept.
  await second.page.evaluate((...item) => localStorage.setItem(...item), key, lastStored);
  await open(second.page, `#/novels/${novelId}/manuscript`, high);
  await second.page.waitForSelector(`${textIn(high)}:focus`);
  await second.page.keyboard.type('Fog. ');
  await eventually(async () =>
    expect(await shown(second.page, high)).toContain(`Fog. ${longNight[30]} High.`),
  );
});

test('each novel opens at the line where it was left, or at its top with the titles', async () => {
  const untouched = await writeNovel(program, paragraphs(...longNight));
  const read = await writeNovel(program, paragraphs(...longNight));
  const go = async ({ novelId, sceneIds }: typeof read) => {
    await open(page, `#/novels/${novelId}/manuscript`, sceneIds[0]!);
    // The page keeps scrolling to the place where it was opened until the first key.
    await page.keyboard.press('Shift');
  };
  // Asks the program for the line it has kept for this novel and compares it with the id that
  // belongs to the line and its index.
  const isLeftAt = ({ novelId }: typeof read, line: string) =>
    eventually(async () => {
      const answer = await call('novelViewPositions.get', novelId);
      expect(answer).toMatchObject({ data: { entryId: idOf(line, longNight.indexOf(line)) } });
    });
  await go(untouched);
  await isLeftAt(untouched, longNight[0]!);
  await go(read);
  await page.evaluate(() => {
    window.scrollBy(0, 700);
    // Waiting for one frame gives the page time to take note of the scrolling before its top line
    // is read.
    return new Promise(requestAnimationFrame);
  });
  const before = await topLine(page, read.sceneIds[0]!);
  await go(untouched);
  // The first novel was left at its first line, so it has to open at 0, where the titles are, and
  // not merely with that line at the upper edge.
  await eventually(async () => expect(await page.evaluate(() => scrollY)).toBe(0));
  await go(read);
  await eventually(async () => expect(await topLine(page, read.sceneIds[0]!)).toEqual(before));
});

test('the link back from the prompts leads to the last position, not to the one in the first link', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs(...longNight));
  const [scene] = sceneIds as [string];
  // The link points to the first line of the scene. This makes the address and the last position
  // disagree once the page has been scrolled by 700 pixels.
  const firstLine = new URLSearchParams({ nodeId: idOf(longNight[0]!, 0), sceneId: scene });
  await open(page, `#/novels/${novelId}/manuscript/all/${scene}?${firstLine}`, scene);
  await page.keyboard.press('Shift');
  await page.evaluate(() => {
    window.scrollBy(0, 700);
    return new Promise(requestAnimationFrame);
  });
  const before = await topLine(page, scene);
  await program.go('/prompts');
  await page.locator('[aria-label="Back to the novel"]').click();
  await page.waitForSelector(textIn(scene));
  // If the way back used the old link, the first line would be on top again and not the one read
  // before leaving.
  await eventually(async () => expect(await topLine(page, scene)).toEqual(before));
});

test('an empty novel always opens at its top, with the titles', async () => {
  const { novelId, sceneIds } = await writeNovel(program);
  const address = `#/novels/${novelId}/manuscript`;
  await open(page, address, sceneIds[0]!);
  // The locator waits until the text is rendered.
  await page.locator(textIn(sceneIds[0]!)).click();
  await page.evaluate(() => {
    location.hash = '#/novels';
  });
  await page.waitForSelector('.scene-text', { hidden: true });
  await open(page, address, sceneIds[0]!);
  await page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  // The caret is placed in the empty text, but this must not scroll the titles out of view.
  expect(await page.evaluate(() => scrollY)).toBe(0);
});

test('the caret returns even if the text loads slowly', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('The river'));
  const scene = sceneIds[0]!;
  const address = `#/novels/${novelId}/manuscript/all`;
  await open(page, address, scene);
  await putCaretAfter(page, scene, 'The');
  // Leaving for the list removes the text from the page, so that it has to be loaded again, this
  // time slowly.
  await page.evaluate(() => {
    location.hash = '#/novels';
  });
  await page.waitForSelector('.scene-text', { hidden: true });

  delayRequest(program, scenes.getTexts.channel, () => new Promise((resolve) => setTimeout(resolve, 3000)));
  await open(page, address, scene);
  // The answer takes 3 seconds, so the limit of 5 leaves room for the focus to arrive after it.
  await page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'), { timeout: 5000 });
  await page.keyboard.type(' old');
  expect(await shown(page, scene)).toBe('The old river');
});

test('the caret returns to the end of a text that has become shorter', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('The river rose in the night'));
  const scene = sceneIds[0]!;
  const address = `#/novels/${novelId}/manuscript/all`;
  await open(page, address, scene);
  await putCaretAfter(page, scene, 'The river rose in the');
  await program.go(`/novels/${novelId}/revisions`);
  await page.waitForSelector('.scene-text', { hidden: true });
  // The old caret was at 22, behind the 21 characters of "The river rose in the". The new text
  // ends at 10, so the stored position no longer exists and the end is used in its place.
  await call('scenes.update', scene, { content: paragraphs('The river') });
  // After the reload the page has only its stored place and the shorter text to go by, not the
  // editor it had before.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
  await open(page, address, scene);
  await page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  await page.keyboard.type(' rose');
  expect(await shown(page, scene)).toBe('The river rose');
});
