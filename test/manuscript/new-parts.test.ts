/*
 * Types into novels, acts, chapters, scenes and subtitles that have only just been created, and
 * checks that the letters end up in the right place and order. Many tests type directly after a
 * click, without waiting for the focus, because that gap is what they examine; an added wait would
 * hide a failure. The gap is widened by slowing the processor, the frames or the timers, or by
 * holding requests to the program. Others undo, delete, leave or click elsewhere before the new
 * part is ready. Page and program are shared, so most tests begin with a novel of their own and
 * put the processor's speed back when they finish.
 */
import { expect, onTestFinished, test } from 'vitest';
import { scenes } from '#shared/channels/index';
import type { Act, Chapter, Scene } from '#shared/records/structure';
import { delayAnswer, delayRequest } from '../support/delayed-requests';
import { deferred, eventually } from '../support/waiting';
import {
  call,
  delayFrames,
  delayTimers,
  longNight,
  open,
  openNovel,
  page,
  paragraphs,
  pressWithControl,
  program,
  putCaretAfter,
  shown,
  startOnce,
  stored,
  textIn,
  writeNovel,
} from './novel';

startOnce();

test('a new chapter can be named and its first scene started by keyboard', async () => {
  await openNovel(paragraphs('Low tide.'));
  await page.locator('button ::-p-text(New Chapter)').click();
  const titles = () => page.$$eval('.chapter textarea', (fields) => fields.map(({ value }) => value));
  // Waits for the focus, since this test is about the path by keyboard and not about speed.
  // `.chapter + .chapter` matches the second chapter, the new one.
  await page.waitForFunction(() => document.activeElement?.matches('.chapter + .chapter textarea'));
  await page.keyboard.type('The Weir');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.activeElement?.matches('.chapter + .chapter .ProseMirror'));
  await page.keyboard.type('High tide.');
  expect(await titles()).toEqual(['Untitled Chapter', 'The Weir']);
  expect(await page.$eval('.chapter + .chapter .ProseMirror', (text) => text.textContent)).toBe('High tide.');
  // Older chapters can be renamed by keyboard too.
  await page.focus('.chapter textarea');
  // The first round presses Shift and then Tab, which leaves the title backwards; the second lets
  // Shift go and presses Tab to return. The title then reads 'The Ferry' with nothing left of
  // 'Untitled Chapter', so letters typed on arrival replace the old name.
  for (const action of ['down', 'up'] as const) {
    await page.keyboard[action]('Shift');
    await page.keyboard.press('Tab');
  }
  await page.keyboard.type('The Ferry');
  expect(await titles()).toEqual(['The Ferry', 'The Weir']);
});

test('text typed after the name of a new chapter begins its first scene', async () => {
  await openNovel(paragraphs('Low tide.'));
  await page.locator('button ::-p-text(New Chapter)').click();
  await page.keyboard.type('The Weir');
  await page.keyboard.press('Enter');
  await page.keyboard.type('It lay in the ditch.', { delay: 10 });
  // The list holds the text of each scene in the new chapter, so the comparison also fails if
  // Enter or the typing creates a second scene.
  await eventually(async () =>
    expect(
      await page.$$eval('.chapter + .chapter .ProseMirror', (all) => all.map((text) => text.textContent)),
    ).toEqual(['It lay in the ditch.']),
  );
});

test('letters typed right after creating a novel or a scene are not lost', async () => {
  await page.evaluate(() => {
    location.hash = '#/novels';
  });
  await page.locator('[role=link] ::-p-text(Create Novel)').click();
  await page.keyboard.type('Salt');
  await page.keyboard.press('Enter');
  // The dash and space must stay as typed. If the editor turned them into a list, the first line
  // would read 'One.' and not '- One.'.
  await page.keyboard.type('- One.');
  await page.waitForSelector('.scene-text .ProseMirror:focus');
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await page.keyboard.type('Two ');
  await page.keyboard.press('Enter');
  await page.keyboard.type('three');
  const lines = () =>
    page.$$eval('.scene-text .ProseMirror p', (all) => all.map(({ textContent }) => textContent));
  // The space at the end of 'Two ' is expected too. It is easily lost when letters typed early are
  // handed to a new editor.
  await eventually(async () => expect(await lines()).toEqual(['- One.', 'Two ', 'three']));
  await page.locator('button ::-p-text(Salt)').wait();
});

test('the outline of a new scene moves no button when it appears, and a click on it before that is not lost', async () => {
  await openNovel(paragraphs('Low tide.'));
  // A processor four times slower leaves time between the appearance of the scene and that of its
  // outline, in which the click below takes place.
  await page.emulateCPUThrottling(4);
  onTestFinished(() => page.emulateCPUThrottling(1));
  const newScene = '.add-buttons button ::-p-text(New Scene)';
  await page.locator(newScene).click();
  await page.keyboard.type('High tide.');
  // Measures from the top of the focused scene to the buttons, so scrolling doesn't count.
  // Rounding keeps fractions of a pixel from failing the comparison.
  const distance = () =>
    page.$eval('.scene:focus-within', (scene) => {
      const buttons = document.querySelector('.add-buttons')!;
      return Math.round(buttons.getBoundingClientRect().top - scene.getBoundingClientRect().top);
    });
  const before = await distance();
  const column = (await (await page.$('.scene:focus-within .outline-column'))!.boundingBox())!;
  // Clicks a fixed spot in the column and not the outline's editor, because waiting for the editor
  // would skip the moment in question.
  await page.mouse.click(column.x + 60, column.y + 75);
  await page.keyboard.type('The ferry waits.');
  expect(await page.$eval('.outline-column .ProseMirror', (text) => text.textContent)).toBe(
    'The ferry waits.',
  );
  expect(await distance()).toBe(before);
});

test('text typed right after the title of a new novel begins its first scene, even if the page renders slowly', async () => {
  await page.evaluate(() => {
    location.hash = '#/novels';
  });
  await page.locator('[role=link] ::-p-text(Create Novel)').wait();
  // Set once the button is there, so that only the steps from the click onwards meet slow frames.
  await delayFrames(page, 1000);
  // The click and the keys happen in one go within the page, so nothing can be rendered between
  // them. Keydown events made by a script write no text by themselves, so 'Salt' gets into the
  // title only if the page collects the keys and passes them on.
  await page.evaluate(() => {
    const button = [...document.querySelectorAll<HTMLElement>('[role=link]')];
    button.find(({ textContent }) => textContent === 'Create Novel')!.click();
    for (const key of [...'Salt', 'Enter'])
      document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  });
  await page.waitForSelector('#title:focus');
  // These are real keys again, typed as soon as the title has the focus. They must follow the
  // Enter into the scene and not extend the title.
  await page.keyboard.type('One.');
  await eventually(async () =>
    expect(await page.$$eval('.scene-text .ProseMirror', ([text]) => text?.textContent)).toBe('One.'),
  );
});

test.each([
  ['gone back to', () => page.mouse.click(700, 400, { button: 'back' })],
  ['opened at a scene', () => page.locator('.scene-card [title="Edit Scene"]').click()],
])(
  'a new scene keeps the caret in a manuscript that the writer has just %s, even if the page renders slowly',
  async (_, openText) => {
    const { sceneIds } = await openNovel(paragraphs('Low tide.'));
    // Leaves a caret position in the old scene that the page might return to later. If it did so
    // during the typing, letters would end up in 'Low tide.'.
    await putCaretAfter(page, sceneIds[0]!, 'Low');
    await page.locator('[aria-label="Switch to Storyboard mode"]').click();
    await page.locator('.scene-card').wait();
    await delayFrames(page, 500);
    await openText();
    const newScene = await page.waitForSelector('.add-buttons button ::-p-text(New Scene)');
    // The place is read once and clicked directly. A locator would wait until the button stands
    // still over several frames, and with slow frames that would let the page finish first.
    const { x, y } = (await newScene!.boundingBox())!;
    await page.mouse.click(x + 5, y + 5);
    // Ten letters at 100 ms take about a second, longer than the delay of 500 ms given for frames,
    // so a late change of focus would fall in the middle of the words.
    await page.keyboard.type('High tide.', { delay: 100 });
    const texts = () =>
      page.$$eval('.scene-text .ProseMirror', (all) => all.map(({ textContent }) => textContent));
    await eventually(async () => expect(await texts()).toEqual(['Low tide.', 'High tide.']));
  },
);

test.each([
  ['chapter', 'Ferry', '.chapter + .chapter .scene-text .ProseMirror'],
  ['act', 'Weir', '.act + .act .chapter textarea'],
])(
  'letters typed after opening an empty %s begin its first part, not the start of the novel',
  async (kind, title, field) => {
    const { novelId, sceneIds } = await writeNovel(program, paragraphs(...longNight));
    const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
    // Made directly in the program, the chapter gets no scene and the act no chapter, so the first
    // part has to be created when the writer types.
    await call('chapters.create', { actId: acts[0]!.id, title: 'Ferry' });
    await call('acts.create', { novelId, title: 'Weir' });
    await program.go(`/novels/${novelId}/storyboard`);
    await page
      .locator(`[title="Edit ${kind[0]!.toUpperCase()}${kind.slice(1)}"][aria-label$=${title}]`)
      .click();
    await page.keyboard.type('Fog.');
    // Titles are text areas with a value, while scene texts are editors with text content. One
    // function reads both.
    const begun = () =>
      page.$eval(field, (part) => (part instanceof HTMLTextAreaElement ? part.value : part.textContent));
    await eventually(async () => expect(await begun()).toBe('Fog.'));
    expect(await shown(page, sceneIds[0]!)).not.toContain('Fog.');
  },
);

test('letters typed after opening a novel without scenes begin its first scene', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Low tide.'));
  await call('novels.update', novelId, { title: 'The Dry Dock' });
  // Leaves the novel with a chapter but no scene, so there is no text that could take the first
  // letters.
  await call('scenes.delete', sceneIds[0]);
  await program.go('/novels');
  await page.locator('button ::-p-text(The Dry Dock)').click();
  await page.keyboard.type('Fog.');
  // As long as no scene exists the list is empty and `text` undefined. The optional access then
  // gives undefined, so the polling goes on.
  await eventually(async () =>
    expect(await page.$$eval('.scene-text .ProseMirror', ([text]) => text?.textContent)).toBe('Fog.'),
  );
});

test('after naming a new act, the next line names its chapter and the one after that begins its scene', async () => {
  await openNovel(paragraphs('Low tide.'));
  await page.locator('button ::-p-text(New Act)').click();
  for (const line of ['The Weir', 'Dry summer']) {
    await page.keyboard.type(line, { delay: 10 });
    await page.keyboard.press('Enter');
  }
  await page.keyboard.type('It lay in the ditch.', { delay: 10 });
  // Collects titles and scene texts of the new act in the order of the page. The comparison thus
  // covers the wording, the order and the absence of any further part.
  const written = () =>
    page.$$eval('.act + .act :is(textarea, .scene-text .ProseMirror)', (all) =>
      all.map((place) => (place instanceof HTMLTextAreaElement ? place.value : place.textContent)),
    );
  await eventually(async () =>
    expect(await written()).toEqual(['The Weir', 'Dry summer', 'It lay in the ditch.']),
  );
});

test('letters typed at once in a new novel keep their order on a slow processor', async () => {
  await page.evaluate(() => {
    location.hash = '#/novels/create';
  });
  await page.waitForFunction(() => document.activeElement?.matches('#title'));
  await page.keyboard.type('Salt');
  // The title is typed at full speed, so that the slowness falls on creating and opening the
  // novel.
  await page.emulateCPUThrottling(5);
  onTestFinished(() => page.emulateCPUThrottling(1));
  await page.keyboard.press('Enter');
  // Counts from 0 to 39 with a space after each number, 110 characters in all. Since the numbers
  // differ, a lost or swapped character shows in the result, which would be harder to see in
  // repeated words.
  const words = Array.from({ length: 40 }, (_, number) => `${number} `).join('');
  await page.keyboard.type(words, { delay: 15 });
  await eventually(async () =>
    expect(await page.$$eval('.scene-text .ProseMirror', ([text]) => text?.textContent)).toBe(words),
  );
});

test('one undo too many removes neither a new scene or subtitle nor the letters typed next', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  // Single letters, since a slow machine would make several steps of a word.
  await page.keyboard.type('T');
  const texts = () =>
    page.$$eval('.scene-text .ProseMirror', (all) => all.map(({ textContent }) => textContent));
  await eventually(async () => expect(await texts()).toEqual(['One.', 'T']));
  // Control stays down for both presses, so they come as one quick double undo. The first removes
  // 'T'. The next older step would be the creation of the scene, which the second must not undo,
  // or 'Three' would have no place to go.
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await page.keyboard.type('Three');
  await eventually(async () => expect(await texts()).toEqual(['One.', 'Three']));

  await page.locator(`#scene-${sceneIds[0]} [aria-label$=Actions]`).click();
  await page.locator('[role=menuitem] ::-p-text(Add Subtitle)').click();
  const subtitle = await page.waitForSelector('[aria-label="Scene subtitle"]:focus');
  // The same with a subtitle: the first undo removes 'F', and the second must leave the empty
  // field in place.
  await page.keyboard.type('F');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await page.keyboard.type('Rain');
  await eventually(async () =>
    expect(await subtitle!.evaluate((field) => (field as HTMLInputElement).value)).toBe('Rain'),
  );
  // Compares with the element found before the undo, so a field that was removed and created again
  // would fail even with the right value.
  expect(await subtitle!.evaluate((field) => field === document.activeElement)).toBe(true);
});

test.each([
  ['scene', '.add-buttons button ::-p-text(New Scene)'],
  ['chapter', '.add-buttons button ::-p-text(New Chapter)'],
  ['act', '.add-buttons button ::-p-text(New Act)'],
  ['note', '[aria-label="Create new note"]'],
])(
  'after a new %s was undone, the next letters go where the writer was in the text',
  async (part, button) => {
    const { sceneIds } = await openNovel(paragraphs('Low tide.'), paragraphs('High tide.'));
    await putCaretAfter(page, sceneIds[0]!, 'Low');
    // The button for a new note is in this tab of the sidebar, which has to be opened first.
    if (part === 'note') await page.locator('aside [role=tab][aria-label="Note Book"]').click();
    await page.locator(button).click();
    // Waits until a field other than the first scene has the focus. Without it the undo could be
    // pressed before the new part has taken the writer away from the text.
    await page.waitForSelector(`:is(textarea, input, .ProseMirror):focus:not(${textIn(sceneIds[0]!)})`);
    await pressWithControl(page, 'z');
    await page.keyboard.type('er');
    // The caret was behind 'Low', so 'er' makes 'Lower tide.' if it has returned to exactly that
    // place.
    await eventually(async () => expect(await shown(page, sceneIds[0]!)).toBe('Lower tide.'));
  },
);

test('a subtitle stays undone even if the page’s timers run late', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  await call('scenes.update', sceneIds[0], { subtitle: 'Rain' });
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await delayTimers(page, 300);
  const subtitle = await page.waitForSelector('[aria-label="Scene subtitle"]');
  const typed = () => subtitle!.evaluate((field) => (field as HTMLInputElement).value);
  await subtitle!.focus();
  await page.keyboard.press('End');
  // The title goes from 'Rain' to 'Rainstorm', back to 'Rain' and on to 'Rainbow'. A late timer
  // that brought back the undone value would spoil one of the last two.
  await page.keyboard.type('storm');
  await pressWithControl(page, 'z');
  await eventually(async () => expect(await typed()).toBe('Rain'));
  await page.keyboard.type('bow');
  await eventually(async () => expect(await typed()).toBe('Rainbow'));
});

test.each(['all', 'scene'])(
  'the manuscript stays visible when the scene in its address is deleted (%s)',
  async (view) => {
    const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
    const [one, two] = sceneIds as [string, string];
    await open(page, `#/novels/${novelId}/manuscript/${view}/${one}`, one);
    await page.locator(`#scene-${one} [aria-label$=Actions]`).click();
    await page.locator('[role=menuitem] ::-p-text(Delete)').click();
    await page.locator('[role=dialog] button ::-p-text(Delete)').click();
    await page.waitForSelector(textIn(one), { hidden: true });
    await page.locator('.add-buttons button ::-p-text(New Act)').wait();
    // Runs in the page. `checkVisibility` with this option also counts an element with an opacity
    // of 0 as unseen, which finding it in the document would not reveal.
    const isSeen = (selector: string) =>
      document.querySelector(selector)!.checkVisibility({ opacityProperty: true });
    expect(await page.evaluate(isSeen, textIn(two))).toBe(true);
  },
);

test('after deleting the only scene of a chapter, a new one is added to the same chapter', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const { data: scene } = (await call('scenes.getOne', sceneIds[0])) as { data: Scene };
  const { data: chapter } = (await call('chapters.getOne', scene.chapterId)) as { data: Chapter };
  // A second chapter gives the new scene a wrong place to go, without which the test couldn't tell
  // the difference.
  await call('chapters.create', { actId: chapter.actId, title: 'The Ferry' });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene.id);
  await page.locator(`#scene-${scene.id} [aria-label$=Actions]`).click();
  await page.locator('[role=menuitem] ::-p-text(Delete)').click();
  await page.locator('[role=dialog] button ::-p-text(Delete)').click();
  await page.waitForSelector(`#scene-${scene.id}`, { hidden: true });
  // The text of these words is gone. They press nothing.
  await page.keyboard.type(' and so on');
  expect(await page.$('[role=menu]')).toBeNull();
  // The button is looked up by the id of the chapter, and so is the text below, so a scene added
  // to 'The Ferry' would not be found.
  await page.locator(`#chapter-${chapter.id} .add-buttons button`).click();
  await page.keyboard.type('Anew.');
  const text = await page.waitForSelector(`#chapter-${chapter.id} .scene-text .ProseMirror`);
  await eventually(async () => expect(await text!.evaluate((own) => own.textContent)).toBe('Anew.'));
});

test('a new scene gets the letters typed for it, but no focus if the writer is already in another scene', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  const one = sceneIds[0]!;
  // The scene is not created until the writer is in the old one, so the letters for the new scene
  // have to be kept in the meantime.
  const line = delayRequest(program, scenes.create.channel, () =>
    page.waitForSelector(`${textIn(one)}:focus`),
  );
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  // The request must be on its way before the typing and the click, otherwise the test might go on
  // before the click on the button has had any effect.
  await eventually(() =>
    expect(line).toHaveBeenCalledWith(scenes.create.channel, expect.anything(), expect.anything()),
  );
  await page.keyboard.type('Two.');
  await page.click(textIn(one));
  await putCaretAfter(page, one, 'One.');
  const texts = () =>
    page.$$eval('.scene-text .ProseMirror', (all) => all.map(({ textContent }) => textContent));
  await eventually(async () => expect(await texts()).toEqual(['One.', 'Two.']));
  // Typed after the new scene has appeared with its text. The words go to the first scene only if
  // the newcomer did not take the focus.
  await page.keyboard.type(' More.');
  expect(await texts()).toEqual(['One. More.', 'Two.']);
});

test('a new scene gets the letters typed for it even if a menu has opened meanwhile', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  // The new scene can't be stored before a menu is open, so it appears while the focus is in the
  // menu.
  const line = delayRequest(program, scenes.create.channel, () => page.waitForSelector('[role=menu]'));
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await eventually(() =>
    expect(line).toHaveBeenCalledWith(scenes.create.channel, expect.anything(), expect.anything()),
  );
  await page.keyboard.type('Two.');
  await page.locator(`#scene-${sceneIds[0]} .scene-menus button`).click();
  const added = await page.waitForSelector(`.scene:not(#scene-${sceneIds[0]}) .scene-text .ProseMirror`);
  await page.keyboard.press('Escape');
  await eventually(async () => expect(await added!.evaluate((text) => text.textContent)).toBe('Two.'));
});

test('a new scene gets the letters typed for it even if the writer leaves before it is stored', async () => {
  const { novelId } = await openNovel(paragraphs('One.'));
  const [isLetGo, letGo] = deferred();
  delayAnswer(program, scenes.create.channel, () => isLetGo);
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await page.keyboard.type('Two.');
  await page.click('nav ::-p-text(Storyboard)');
  letGo();
  // Matches only when there are at least two cards, which means that the new scene is in the
  // storyboard.
  await page.waitForSelector('.scene-card ~ .scene-card');
  const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  const [, added] = acts[0]!.chapters![0]!.scenes!;
  // The quotation marks are part of the stored form and enclose the words, so neither missing nor
  // extra letters would match.
  await eventually(async () => expect(await stored(program, added!.id)).toContain('"Two."'));
});

test('a new scene that cannot be stored stays on the page, and is stored with its text at the next attempt', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  let isFull = true;
  // `isFull` is read anew for each request. While it is true the request is rejected; once it is
  // false the callback gives false and the request goes through.
  delayRequest(program, scenes.create.channel, () => isFull && Promise.reject(new Error('disk full')));
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await page.keyboard.type('Two.');
  await page.waitForSelector('::-p-text(Failed to add scene.)');
  await page.click(textIn(sceneIds[0]!));
  // The page stays open because of the unsaved scene, in which the writer can continue.
  await page.click('nav ::-p-text(Storyboard)');
  await page.waitForSelector('::-p-text(Failed to save changes)');
  const added = (await page.waitForSelector(`.scene:not(#scene-${sceneIds[0]}) .scene-text .ProseMirror`))!;
  await added.focus();
  await page.keyboard.press('End');
  await page.keyboard.type(' Three.');
  isFull = false;
  // The id is taken from the page, because the scene could not be stored and so can't be looked up
  // in the program yet.
  const id = await added.evaluate((text) => text.closest<HTMLElement>('.scene')!.dataset.sceneId!);
  await eventually(async () => expect(await stored(program, id)).toContain('"Two. Three."'));
  // The same click that failed before must now leave the page, as nothing is unsaved any more.
  await page.click('nav ::-p-text(Storyboard)');
  await page.waitForSelector('.scene-card ~ .scene-card');
});

test('a double click adds one chapter, although the first click moves the button away', async () => {
  await openNovel(paragraphs('One.'));
  for (const title of ['Ferry', 'Weir']) {
    // The delay keeps the button down for 60 ms in each click. The layout can thus change between
    // the two, and the second may hit whatever has moved under the pointer.
    await page.locator('.add-buttons button ::-p-text(New Chapter)').click({ count: 2, delay: 60 });
    await page.keyboard.type(title);
  }
  const titles = await page.$$eval('.chapter textarea', (fields) => fields.map(({ value }) => value));
  expect(titles).toEqual(['Untitled Chapter', 'Ferry', 'Weir']);
});

test.each([
  ['works', 0],
  ['does nothing if the writer moves the pointer away', 40],
])('a click on a button that the layout moves away while it is pressed %s', async (_, distance) => {
  const { sceneIds } = await openNovel(paragraphs('Dawn.'));
  await call('scenes.update', sceneIds[0], { subtitle: 'Rain' });
  await page.waitForSelector('[aria-label="Scene subtitle"]');
  const button = await page.waitForSelector('.scene .outline-panel [aria-haspopup=menu]');
  // Measured anew at each call, since the button moves during the test.
  const place = async () => (await button!.boundingBox())!;
  const { x, y, width, height } = await place();
  const [left, top] = [x + width / 2, y + height / 2];
  await page.mouse.move(left, top);
  await page.mouse.down();
  // Long enough to wrap onto further lines, which pushes the button down while it is pressed.
  const subtitle = 'Rain on the fields, on the river and on the roofs of the valley, all day and all night';
  await call('scenes.update', sceneIds[0], { subtitle });
  // Waits until the top of the button is below its former bottom edge. The pointer is then outside
  // it, and the browser alone would report no click on it.
  await eventually(async () => expect((await place()).y).toBeGreaterThan(y + height));
  // With a distance of 0 the pointer stays where it was pressed and the click must count. With 40
  // it has moved sideways, as when a writer changes their mind.
  await page.mouse.move(left + distance, top);
  await page.mouse.up();
  // The menu would open by the next frame.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(resolve)));
  expect(Boolean(await page.$('[role=menu]'))).toBe(distance === 0);
  await page.keyboard.press('Escape');
});

test('letters typed for a new subtitle are not lost, even if it is stored late', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  // The save is let go only after the whole subtitle has been typed, so the letters can't rely on
  // its being stored.
  const [typed, goOn] = deferred();
  delayRequest(program, scenes.update.channel, () => typed);
  await page.locator(`#scene-${sceneIds[0]} .scene-menus button`).click();
  await page.locator('[role=menuitem] ::-p-text(Add Subtitle)').click();
  await page.keyboard.type('Low water');
  goOn();
  const subtitle = () => page.$eval('.scene-subtitle', (field) => (field as HTMLInputElement).value);
  await eventually(async () => expect(await subtitle()).toBe('Low water'));
});
