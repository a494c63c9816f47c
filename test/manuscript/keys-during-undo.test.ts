/*
 * Drives the manuscript page with key, mouse and input-method events while an undo is kept
 * unfinished, then compares the texts, titles and labels that result. Most tests store a novel,
 * hold a channel of the program with a timer, a deferred promise or a wait for some state of the
 * page, press Ctrl+Z, go on typing, and let the undo finish. The hold has to be in place before
 * the undo key, or the undo could be over before the next letter. Results are mostly polled with
 * `eventually`, because waiting input arrives after the undo. Page and program are shared by the
 * tests, so a changed user agent or an added error listener is taken back when its test finishes.
 */
import type { KeyInput } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { scenes, undoHistory } from '#shared/channels/index';
import type { Act } from '#shared/records/structure';
import { delayAnswer, delayRequest } from '../support/delayed-requests';
import { deferred, eventually } from '../support/waiting';
import {
  call,
  labelsOf,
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
  writeNovel,
} from './novel';

startOnce();

test('letters typed in two scenes during a slow undo stay in their scenes', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];
  await call('sceneRevisions.create', { sceneId: two, content: paragraphs('Two.') });
  await open(page, `#/novels/${novelId}/manuscript/all`, one);
  await page.click(textIn(one));
  await page.keyboard.press('End');
  // The hold ends when the second scene has the focus, so the undo is still running while ' More.'
  // is typed and the other scene is clicked. If the page delayed the focus itself until the undo
  // was over, the two would wait for each other and this wait would time out.
  delayRequest(program, undoHistory.list.channel, () => page.waitForSelector(`${textIn(two)}:focus`));
  await pressWithControl(page, 'z');
  await page.keyboard.type(' More.');
  await page.click(textIn(two));
  await page.keyboard.press('End');
  await page.keyboard.type(' Less.');
  await eventually(async () =>
    expect([await shown(page, one), await shown(page, two)]).toEqual(['One. More.', 'Two. Less.']),
  );
});

test('letters typed during a slow undo stay out of a scene that another author changes meanwhile', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];
  await call('labels.create', { label: 'Dusk', color: 'blue' });
  await putCaretAfter(page, one, 'One.');
  await setLabels(page, one, 'Dusk');
  // The callback does its work before the answer to the undo is let through. It awaits the new
  // text of the second scene on the page, so the answer meets a page that already shows 'Two.
  // Three.'.
  delayAnswer(program, undoHistory.undo.channel, async () => {
    await call('scenes.update', two, { content: paragraphs('Two. Three.') });
    await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
    await eventually(async () => expect(await shown(page, two)).toBe('Two. Three.'));
  });
  await pressWithControl(page, 'z');
  await page.keyboard.type(' More.');
  // The step to undo is the label, so 'One.' itself stays as it was and only gains ' More.'. Text
  // put into the wrong scene, or an old copy of the second scene written back, would change the
  // second entry.
  await eventually(async () =>
    expect([await shown(page, one), await shown(page, two)]).toEqual(['One. More.', 'Two. Three.']),
  );
});

test('a slow undo reverts what was typed before it, not what was added since', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('One.'));
  // Requests on this channel take half a second longer, which is enough for the next button to be
  // clicked and a title to be typed while the undo before it is unfinished.
  delayRequest(program, undoHistory.list.channel, () => new Promise((resolve) => setTimeout(resolve, 500)));
  // Types straight after the click without waiting for the title field, so the letters also depend
  // on the page directing them to the new part.
  const add = async (part: string, title: string) => {
    await page.locator(`.add-buttons button ::-p-text(New ${part})`).click();
    await page.keyboard.type(title);
  };
  await add('Chapter', 'Fog');
  await pressWithControl(page, 'z');
  await add('Act', 'Rain');
  await pressWithControl(page, 'z');
  // The new act moves the button down.
  await page.waitForFunction(() => document.querySelectorAll('.act').length === 2);
  await add('Act', 'Low water');
  await page.click(textIn(sceneIds[0]!));
  await page.keyboard.press('End');
  await page.keyboard.type(' Two.');
  await eventually(async () => {
    expect(await shown(page, sceneIds[0]!)).toBe('One. Two.');
    const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
    // The first undo takes back 'Fog' and the second 'Rain', but both parts stay, under their
    // default titles. 'Low water' was typed after the second undo key and must survive. That makes
    // three acts, with two chapters in the first.
    expect(acts.map(({ title }) => title)).toEqual(['Untitled Act', 'Untitled Act', 'Low water']);
    expect(acts[0]!.chapters!.map(({ title }) => title)).toEqual(['Untitled Chapter', 'Untitled Chapter']);
  });
});

test('an undo right after naming a new chapter reverts the name, even if saves are answered late', async () => {
  await openNovel(paragraphs('One.'));
  // Here the answers to saved scenes are late, not the undo history. The undo key can therefore
  // come while the page still waits to hear that the words before it were saved.
  delayAnswer(program, scenes.update.channel, () => new Promise((resolve) => setTimeout(resolve, 900)));
  const add = async (part: string, words: string) => {
    await page.locator(`.add-buttons button ::-p-text(New ${part})`).click();
    await page.keyboard.type(words);
  };
  await add('Scene', 'Mara rows.');
  await pressWithControl(page, 'z');
  await page.keyboard.type('Again.');
  await add('Chapter', 'Ferry');
  await pressWithControl(page, 'z');
  await page.keyboard.type('Weir');
  const titles = () => page.$$eval('.chapter textarea', (fields) => fields.map(({ value }) => value));
  // 'Mara rows.' is undone and replaced by 'Again.', then 'Ferry' by 'Weir'. An undo that removed
  // the chapter would leave one title, and one that reverted an older step would leave 'Ferry' in
  // the field.
  await eventually(async () => expect(await titles()).toEqual(['Untitled Chapter', 'Weir']));
});

test('an undo right after setting labels removes them one by one before typed words, even with late answers', async () => {
  const [scene] = (await openNovel(paragraphs('One.'))).sceneIds as [string];
  for (const label of ['Fog', 'Rain']) await call('labels.create', { label, color: 'blue' });
  await putCaretAfter(page, scene, 'One.');
  await page.keyboard.type(' Two.');
  // Set after ' Two.' has been typed and before the labels, so the history answers late from the
  // labels on.
  delayAnswer(program, undoHistory.list.channel, () => new Promise((resolve) => setTimeout(resolve, 900)));
  await setLabels(page, scene, 'Fog', 'Rain');
  // Puts the text first and the labels after it, so one comparison shows at once that an undo
  // changed the one and left the other alone.
  const state = async () => [await shown(page, scene), ...(await labelsOf(page, scene))];
  expect(await state()).toEqual(['One. Two.', 'Fog', 'Rain']);
  // Both labels are set by one call, yet each is a step of its own. The first undo removes 'Rain',
  // the second 'Fog', and only the third ' Two.'. Each result is awaited before the next key, so a
  // wrong order can't hide behind the final state.
  for (const left of [['One. Two.', 'Fog'], ['One. Two.'], ['One.']]) {
    await pressWithControl(page, 'z');
    await eventually(async () => expect(await state()).toEqual(left));
  }
});

test.each([
  { first: 'Fog', last: ' Two.' },
  { first: ' Two.', last: 'Fog' },
])(
  'undo and redo of words and labels keep their order, even with late answers ($first, $last)',
  async ({ first, last }) => {
    const [scene] = (await openNovel(paragraphs('One.'))).sceneIds as [string];
    await call('labels.create', { label: 'Fog', color: 'blue' });
    await putCaretAfter(page, scene, 'One.');
    // 'Fog' stands for setting the label, and the other value is typed as words. The two rows of
    // the table thus run the same steps in both orders.
    for (const step of [first, last])
      await (step === 'Fog' ? setLabels(page, scene, step) : page.keyboard.type(step));
    delayAnswer(program, undoHistory.list.channel, () => new Promise((resolve) => setTimeout(resolve, 900)));
    // Gives the steps now in effect, in the order in which they were made. With the text 'One.
    // Two.' and the label 'Fog', `present` is [' Two.', 'Fog']; filtering [first, last] by it
    // restores the order of the row. After all is undone the text part is '', which matches
    // neither step.
    const steps = async () => {
      const present = [(await shown(page, scene)).replace('One.', ''), ...(await labelsOf(page, scene))];
      return [first, last].filter((step) => present.includes(step));
    };
    // Undoes both steps, redoes both and undoes one again. The last entry shows that a redone step
    // can be undone like a fresh one.
    for (const [key, left] of [
      ['z', [first]],
      ['z', []],
      ['y', [first]],
      ['y', [first, last]],
      ['z', [first]],
    ] as const) {
      await pressWithControl(page, key);
      await eventually(async () => expect(await steps()).toEqual(left));
    }
  },
);

test('a slow undo reverts its own step and keeps what others write and label meanwhile', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.', 'End.'));
  const [scene] = sceneIds as [string];
  // Stores a text and a revision of it through the program, not by typing, as another author's
  // change would arrive.
  const write = async (...texts: string[]) => {
    const content = paragraphs(...texts);
    // The paragraph at the same index gets the same id in each version: 'End.' and 'The end.' are
    // both 'block 1'. The versions then differ in their words and not in the identity of their
    // paragraphs.
    for (const [index, block] of content.content!.entries()) block.attrs = { id: `block ${index}` };
    await call('scenes.update', scene, { content });
    await call('sceneRevisions.create', { sceneId: scene, content });
  };
  const label = async (name: string) => {
    const { data } = (await call('labels.create', { label: name, color: 'blue' })) as {
      data: { id: string };
    };
    await call('scenesToLabels.create', { sceneId: scene, labelId: data.id });
  };
  // Leaves two revisions that differ only in the first paragraph, so the newest step is the
  // addition of ' Two.'.
  for (const words of ['One.', 'One. Two.']) await write(words, 'End.');
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  // `shown` joins paragraphs without a separator, hence 'Two.End.'.
  await eventually(async () => expect(await shown(page, scene)).toBe('One. Two.End.'));
  await page.focus(textIn(scene));
  // Presses undo, makes the change while the answer of the history is held, and then lets the
  // answer go. The mock is restored before the release, so that a second use starts from an
  // undelayed channel instead of putting one delay on another.
  const undoWhile = async (change: () => Promise<unknown>) => {
    const [delayed, release] = deferred();
    const line = delayAnswer(program, undoHistory.list.channel, () => delayed);
    await pressWithControl(page, 'z');
    await change();
    line.mockRestore();
    release();
  };
  // The other author changes only the second paragraph and repeats the first as it stands. The
  // undo must take ' Two.' out of the first and keep 'The end.', so writing the whole older
  // revision back would fail.
  await undoWhile(() => write('One. Two.', 'The end.'));
  await eventually(async () => expect(await shown(page, scene)).toBe('One.The end.'));
  // 'Mist' is there before the undo key and 'Snow' comes during the undo. Only the step that was
  // newest when the key was pressed may go.
  await label('Mist');
  await undoWhile(() => label('Snow'));
  await eventually(async () => expect(await labelsOf(page, scene)).toEqual(['Snow']));
});

test('text without key events, as from dictation, waits for a running undo too', async () => {
  await openNovel(paragraphs('One.'));
  delayRequest(program, undoHistory.list.channel, () => new Promise((resolve) => setTimeout(resolve, 500)));
  await page.locator('.add-buttons button ::-p-text(New Chapter)').click();
  await page.keyboard.type('Ferry');
  await pressWithControl(page, 'z');
  // `sendCharacter` inserts text without a keydown event. A page that held back letters by their
  // keydown alone would let 'The ' into the field before the undo, which could then remove or
  // misplace it.
  await page.keyboard.sendCharacter('The ');
  await page.keyboard.type('Weir');
  await page.keyboard.sendCharacter(' 🌊');
  // The selector finds the second chapter, the one just added. Its title loses 'Ferry' and then
  // gets 'The ', 'Weir' and ' 🌊' in the order of typing.
  const title = () => page.$eval('.chapter + .chapter textarea', ({ value }) => value);
  await eventually(async () => expect(await title()).toBe('The Weir 🌊'));
});

test('accents and text of an input method keep their place among letters typed during an undo', async () => {
  await openNovel(paragraphs('One.'));
  // Dead keys and open compositions are sent through the DevTools protocol, as Puppeteer's
  // keyboard has no call for a composition.
  const browser = await page.createCDPSession();
  const pressKey = (key: string, text?: string) =>
    browser.send('Input.dispatchKeyEvent', { type: 'keyDown', key, code: 'KeyE', text });
  const [delayed, release] = deferred();
  const line = delayRequest(program, undoHistory.list.channel, () => delayed);
  await page.locator('.add-buttons button ::-p-text(New Chapter)').click();
  await page.keyboard.type('Ferry');
  await pressWithControl(page, 'z');
  await page.keyboard.type('Caf');
  // A dead key carries no text and writes nothing by itself. The accent arrives with the next key,
  // whose `key` is 'e' but whose text is 'é', so the page has to keep the text and not the name of
  // the key.
  await pressKey('Dead');
  await pressKey('e', 'é');
  // Opens a composition with the caret behind its two letters and leaves it open. The letters are
  // provisional: the later `insertText` replaces 'ni' with '你', so the title has no 'ni' in it.
  await browser.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 });
  release();
  // The undo must still wait now, because it would disturb the open input method.
  await Promise.all(line.mock.results.map(({ value }) => value));
  await browser.send('Input.insertText', { text: '你' });
  await page.keyboard.type('!');
  const title = () => page.$eval('.chapter + .chapter textarea', ({ value }) => value);
  await eventually(async () => expect(await title()).toBe('Café你!'));
});

/** Adds a field of its own to the page, without React or an editor, and focuses it. */
async function addField(type: 'text' | 'number') {
  // The function runs in the page and can't see variables of the test, so the type is passed in as
  // an argument.
  await page.evaluate((type) => {
    // The page is shared, so a field left by an earlier test has to go first, or `#added` would
    // match two.
    document.querySelector('#added')?.remove();
    const field = Object.assign(document.createElement('input'), { id: 'added', type });
    document.querySelector('#main-content')!.prepend(field);
    field.focus();
  }, type);
}
const addedText = () => page.$eval('#added', (field) => (field as HTMLInputElement).value);

/** Has an input method begin a text in the focused field, without completing it. */
async function compose(text: string) {
  const browser = await page.createCDPSession();
  await browser.send('Input.imeSetComposition', {
    text,
    selectionStart: text.length,
    selectionEnd: text.length,
  });
  // The caller gets the session so that it can complete the composition with `insertText`. The
  // test that leaves its composition open ignores it.
  return browser;
}

test('an undo still works after the page has changed in the middle of the text of an input method', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('One.'));
  const [delayed, release] = deferred();
  // Holds the save of ' Two.', so that the composition can begin in the manuscript after the click
  // on Storyboard but before the page has changed.
  delayRequest(program, scenes.update.channel, () => delayed);
  await putCaretAfter(page, sceneIds[0]!, 'One.');
  await page.keyboard.type(' Two.');
  await page.locator('header [aria-label="Switch to Storyboard mode"]').click();
  // This text is never completed, because its field disappears with the page. An undo that waited
  // only for the end of the composition would wait forever; the rest of the test shows that
  // 'Ferry' is still undone.
  await compose('ni');
  release();
  // Checks the address and the old text together, since either could change before the other.
  await page.waitForFunction(
    () => location.hash.endsWith('/storyboard') && !document.querySelector('.scene-text'),
  );
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await page.locator('.add-buttons button ::-p-text(New Chapter)').click();
  await page.keyboard.type('Ferry');
  await pressWithControl(page, 'z');
  const titles = () => page.$$eval('.chapter textarea', (fields) => fields.map(({ value }) => value));
  await eventually(async () => expect(await titles()).toEqual(['Untitled Chapter', 'Untitled Chapter']));
});

test('a number field that refuses the text of an input method during an undo does not stop the page', async () => {
  await openNovel(paragraphs('One.'));
  delayRequest(program, undoHistory.list.channel, () => new Promise((resolve) => setTimeout(resolve, 500)));
  await page.locator('.add-buttons button ::-p-text(New Chapter)').click();
  await page.keyboard.type('Ferry');
  await pressWithControl(page, 'z');
  await addField('number');
  // A number field doesn't accept '你', so the value does not become what was put in. The digits
  // typed next must still arrive, which gives '12'.
  await (await compose('ni')).send('Input.insertText', { text: '你' });
  await page.keyboard.type('12');
  await eventually(async () => expect(await addedText()).toBe('12'));
});

async function pretendMac() {
  await page.evaluate((value) => {
    // The property is defined on `navigator` itself and hides the inherited one. It must be
    // configurable, or it couldn't be deleted when the test finishes to uncover the real value
    // again.
    Object.defineProperty(navigator, 'userAgent', { value, configurable: true });
  }, 'Macintosh; Intel Mac OS X 10_15_7');
  onTestFinished(() => page.evaluate(() => void Reflect.deleteProperty(navigator, 'userAgent')));
}

test('Ctrl+A on a Mac, which moves the caret there, selects no text during an undo', async () => {
  await openNovel(paragraphs('One.'));
  await pretendMac();
  delayRequest(program, undoHistory.list.channel, () => new Promise((resolve) => setTimeout(resolve, 500)));
  await page.locator('.add-buttons button ::-p-text(New Chapter)').click();
  await page.keyboard.type('Ferry');
  await pressWithControl(page, 'z');
  await addField('text');
  await page.keyboard.type('Low');
  // Taken as Select All, this key would let the '!' replace 'Low' and leave '!'. With the caret
  // moved to the start the result would be '!Low'. The expected 'Low!' rules out both.
  await pressWithControl(page, 'a');
  await page.keyboard.type('!');
  await eventually(async () => expect(await addedText()).toBe('Low!'));
});

test('dashes, movements and deletions typed on a Mac wait for a running undo', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low'));
  const scene = sceneIds[0]!;
  await pretendMac();
  const browser = await page.createCDPSession();
  await putCaretAfter(page, scene, 'Low');
  const [delayed, release] = deferred();
  delayRequest(program, undoHistory.list.channel, () => delayed);
  await pressWithControl(page, 'z');
  await page.keyboard.type(' tide ');
  // The DevTools protocol counts modifiers as bits, and 1 is Alt, which a Mac calls Option. The
  // dash thus has a modifier and a text, and must be typed, not taken for a shortcut.
  const withOption = 1;
  const dash = { key: '–', text: '–', code: 'Minus', modifiers: withOption };
  await browser.send('Input.dispatchKeyEvent', { type: 'keyDown', ...dash });
  await page.keyboard.type(' fog');
  const pressWithCmd = async (key: KeyInput) => {
    await page.keyboard.down('Meta');
    await page.keyboard.press(key);
    await page.keyboard.up('Meta');
  };
  // The text is 'Low tide – fog' by now. Cmd+Left goes to its start, 'Mist. ' is typed there,
  // Cmd+Backspace deletes back to the start of the line and so removes just that, and Cmd+Right
  // returns to the end for the '!'. One key out of order would leave 'Mist. ' or delete something
  // else.
  await pressWithCmd('ArrowLeft');
  await page.keyboard.type('Mist. ');
  await pressWithCmd('Backspace');
  await pressWithCmd('ArrowRight');
  await page.keyboard.type('!');
  release();
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide – fog!'));
});

const undoButton = '[aria-label="Undo"]';
const sidebarTab = 'aside [role=tab]';
// `after` shows where the '!' lands. One undo turns 'Three new.' into 'Three', so the caret
// belongs behind 'Three'. Two undos also turn 'Two new.' into 'Two' and leave the caret there.
test.each([
  { name: 'the button was pressed twice', presses: 2, after: 'One.Two!Three' },
  { name: 'a tab was pressed during the undo', tab: 'pressed', after: 'One.Two new.Three!' },
  { name: 'a tab is held until the undo is over', tab: 'held', after: 'One.Two new.Three!' },
])('the writer goes on at the change of a slow undo: $name', async ({ presses = 1, tab, after }) => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  const [scene] = sceneIds as [string];
  for (const texts of [
    ['One.', 'Two', 'Three'],
    ['One.', 'Two new.', 'Three'],
    ['One.', 'Two new.', 'Three new.'],
  ]) {
    const content = paragraphs(...texts);
    await call('scenes.update', scene, { content });
    await call('sceneRevisions.create', { sceneId: scene, content });
  }
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  await eventually(async () => expect(await shown(page, scene)).toBe('One.Two new.Three new.'));
  // The caret starts in a paragraph that no undo touches, so a '!' behind 'One.' would show that
  // it had not moved to the change.
  await putCaretAfter(page, scene, 'One.');
  const [delayed, release] = deferred();
  const line = delayAnswer(program, undoHistory.undo.channel, () => delayed);
  await page.click(undoButton, { count: presses });
  if (tab) await page.hover(sidebarTab);
  if (tab) await page.mouse.down();
  if (tab === 'pressed') await page.mouse.up();
  // The button has another icon now, so the one that was pressed has left the page.
  await page.waitForSelector(`${undoButton}[aria-busy=true]`);
  // With the mock gone, a second undo is not held. The first goes on waiting for `release`.
  line.mockRestore();
  release();
  await eventually(async () => expect(await shown(page, scene)).not.toContain('Three new.'));
  // In this case the mouse button has been down since before the undo ended. Letting it go also
  // leaves the shared mouse unpressed for later tests.
  if (tab === 'held') await page.mouse.up();
  await page.keyboard.type('!');
  await eventually(async () => expect(await shown(page, scene)).toBe(after));
});

test('keys that move the caret or select text wait for a running undo', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'));
  const scene = sceneIds[0]!;
  await putCaretAfter(page, scene, 'Low');
  const [delayed, release] = deferred();
  delayRequest(program, undoHistory.list.channel, () => delayed);
  await pressWithControl(page, 'z');
  await page.keyboard.press('End');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.down('Shift');
  // One step to the left for each of the four letters. End and one step left put the caret before
  // the full stop, so the selection is exactly 'tide' and 'fog' replaces it.
  for (const _ of 'tide') await page.keyboard.press('ArrowLeft');
  await page.keyboard.up('Shift');
  await page.keyboard.type('fog');
  release();
  await eventually(async () => expect(await shown(page, scene)).toBe('Low fog.'));
});

test('Page Up, Page Down, Tab and the undo of a field wait for a running undo of the story', async () => {
  // Eighty paragraphs are meant to be taller than the window, so that Page Down has somewhere to
  // go.
  const lines = Array.from({ length: 80 }, (_, index) => `Line ${index}.`);
  const { sceneIds } = await openNovel(paragraphs(...lines));
  const scene = sceneIds[0]!;
  // Runs the given keys while the history request is held, then restores the channel and releases
  // it, so the three parts of the test don't disturb each other.
  const whileUndoing = async (pressKeys: () => Promise<unknown>) => {
    const [delayed, release] = deferred();
    const line = delayRequest(program, undoHistory.list.channel, () => delayed);
    await pressWithControl(page, 'z');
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
  // ' Rain.' must be on the first line, after Page Up, and ' Fog.' on a later one. Which line that
  // is depends on the height of the window, so the pattern leaves its number open.
  await eventually(async () =>
    expect(await shown(page, scene)).toMatch(/^Line 0\. Rain\..*Line \d+\. Fog\./),
  );

  const title = await page.waitForSelector('[aria-label="Chapter title"]');
  const hasFocus = () => title!.evaluate((field) => field === document.activeElement);
  await title!.focus();
  await whileUndoing(() => page.keyboard.press('Tab'));
  await eventually(async () => expect(await hasFocus()).toBe(false));

  await page.locator('aside [role=tab][aria-label="Search"]').click();
  const search = await page.waitForSelector('aside input[type=search]:focus');
  await page.keyboard.type('f');
  // The focus goes back to the scene so that the first Ctrl+Z undoes a step of the story. The
  // second is pressed in the search field and belongs to its 'f', which must be gone once both are
  // done.
  await page.focus(textIn(scene));
  await whileUndoing(async () => {
    await search!.focus();
    await pressWithControl(page, 'z');
  });
  await eventually(async () => expect(await search!.evaluate(({ value }) => value)).toBe(''));
});

test('skipping, deleting, cutting and pasting words keep their order during a slow undo', async () => {
  const { sceneIds } = await openNovel(paragraphs('Fog. The old weir stood', 'Two.'));
  const scene = sceneIds[0]!;
  await putCaretAfter(page, scene, 'weir');
  const [delayed, release] = deferred();
  delayRequest(program, undoHistory.list.channel, () => delayed);
  await pressWithControl(page, 'z');
  // Removes 'weir' and leaves two spaces between 'old' and 'stood'. The caret then goes before
  // 'old', 'very ' is typed, and 'old' is selected and cut. That gives three spaces, as expected
  // below. The cut word is pasted at the end of the second paragraph, between ' So ' and '!'.
  await pressWithControl(page, 'Backspace');
  await pressWithControl(page, 'ArrowLeft');
  await page.keyboard.type('very ');
  await page.keyboard.down('Shift');
  await pressWithControl(page, 'ArrowRight');
  await page.keyboard.up('Shift');
  await pressWithControl(page, 'x');
  await pressWithControl(page, 'End');
  await page.keyboard.type(' So ');
  await pressWithControl(page, 'v');
  await page.keyboard.type('!');
  release();
  await eventually(async () => expect(await shown(page, scene)).toBe('Fog. The very   stoodTwo. So old!'));
});

test('letters typed during a slow undo are saved even if the writer leaves the page at once', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  const one = sceneIds[0]!;
  await page.click(textIn(one));
  await page.keyboard.press('End');
  const [delayed, release] = deferred();
  delayRequest(program, undoHistory.list.channel, () => delayed);
  await pressWithControl(page, 'z');
  await page.keyboard.type(' More.');
  await page.click('nav ::-p-text(Storyboard)');
  // A page that did not wait for the undo would have closed by then.
  await page.waitForSelector(textIn(one), { hidden: true, timeout: 1500 }).catch(() => undefined);
  release();
  await page.waitForSelector('.scene-card');
  // Read once, without polling: when the storyboard shows its cards, the letters must already be
  // stored.
  expect(await stored(program, one)).toContain('One. More.');
});

test('a scene that was overwritten by accident can be restored by undo, even after leaving the page', async () => {
  // Thirty times 26 characters, less the trimmed last space, make 779. The accident thus costs a
  // long text and not a word or two.
  const storedText = 'The river rose all night. '.repeat(30).trim();
  const { novelId, sceneIds } = await openNovel(paragraphs(storedText));
  const scene = sceneIds[0]!;
  await putCaretAfter(page, scene, storedText);
  await page.keyboard.type(' It fell.');
  // Select All and one letter replace the whole scene. No undo is running here, so the 'x' is
  // expected at once.
  const overwriteText = async () => {
    await pressWithControl(page, 'a');
    await page.keyboard.type('x');
    expect(await shown(page, scene)).toBe('x');
  };
  await overwriteText();
  await pressWithControl(page, 'z');
  await eventually(async () => expect(await shown(page, scene)).toBe(`${storedText} It fell.`));
  await overwriteText();
  await page.click('nav ::-p-text(Storyboard)');
  // The old text has to leave the page first. The undo after reopening then meets a fresh editor,
  // and the long text, ' It fell.' included, has to come from what was stored.
  await page.waitForSelector(textIn(scene), { hidden: true });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene);
  await page.focus(textIn(scene));
  await pressWithControl(page, 'z');
  await eventually(async () => expect(await shown(page, scene)).toBe(`${storedText} It fell.`));
});

test('restored text that arrives after the page was left causes no error', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  const scene = sceneIds[0]!;
  await call('scenes.update', scene, { content: paragraphs('Two.') });
  const errors: unknown[] = [];
  const addError = (error: unknown) => errors.push(error);
  page.on('pageerror', addError);
  onTestFinished(() => void page.off('pageerror', addError));
  // The answer is held until no scene text is left on the page, so it arrives when there is
  // nothing to put it into.
  const line = delayRequest(program, scenes.getTexts.channel, () =>
    page.waitForSelector('.scene-text', { hidden: true }),
  );
  await page.evaluate((entityId) => {
    // The event and the change of address happen in one call, so the page starts to fetch the text
    // and leaves before the answer can come.
    const detail = { entries: [{ entityType: 'scene', entityId }], waitFor: () => {} };
    window.dispatchEvent(new CustomEvent('tamberlyn:storyRestored', { detail }));
    location.hash = '#/novels';
  }, scene);
  // Makes sure that the text was requested at all. Without this the test would pass even if the
  // event did nothing.
  await eventually(() =>
    expect(line).toHaveBeenCalledWith(scenes.getTexts.channel, [scene], expect.anything()),
  );
  await Promise.all(line.mock.results.map(({ value }) => value));
  // An error thrown while the late answer is handled may surface a little after it, so the list is
  // read only after a short pause.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(errors).toEqual([]);
});

test('the undo key asks before it removes a scene that contains text', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'), paragraphs('High tide.'));
  const scene = sceneIds[1]!;
  await page.focus(textIn(scene));
  await pressWithControl(page, 'z');
  // The menu item is the question. Escape declines it, and the scene must still have its text.
  await page.waitForSelector('[role="menuitem"]');
  await page.keyboard.press('Escape');
  expect(await shown(page, scene)).toBe('High tide.');
});
