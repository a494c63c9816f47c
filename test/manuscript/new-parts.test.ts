import { expect, test } from 'vitest';
import { scenes } from '#shared/channels/index';
import type { Act, Chapter, Scene } from '#shared/records/structure';
import { delayAnswer, delayRequest } from '../support/delayed-requests';
import { eventually } from '../support/waiting';
import {
  call,
  delayTimers,
  endings,
  open,
  openNovel,
  page,
  paragraphs,
  press,
  program,
  putCaretAfter,
  stored,
  textIn,
  writeNovel,
} from './novel';

test('a new chapter is named and begun without the mouse', async () => {
  await openNovel(paragraphs('Low tide.'));
  await page.locator('button ::-p-text(New Chapter)').click();
  const titles = () => page.$$eval('.chapter textarea', (fields) => fields.map(({ value }) => value));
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
  for (const way of ['down', 'up'] as const) {
    await page.keyboard[way]('Shift');
    await page.keyboard.press('Tab');
  }
  await page.keyboard.type('The Ferry');
  expect(await titles()).toEqual(['The Ferry', 'The Weir']);
});

test('the words that follow the name of a new chapter go into its first scene', async () => {
  await openNovel(paragraphs('Low tide.'));
  await page.locator('button ::-p-text(New Chapter)').click();
  await page.keyboard.type('The Weir');
  await page.keyboard.press('Enter');
  await page.keyboard.type('It lay in the ditch.', { delay: 10 });
  await eventually(async () =>
    expect(
      await page.$$eval('.chapter + .chapter .ProseMirror', (all) => all.map((text) => text.textContent)),
    ).toEqual(['It lay in the ditch.']),
  );
});

test('no letter is lost that is typed at once in a new novel and a new scene', async () => {
  await page.evaluate(() => {
    location.hash = '#/novels';
  });
  await page.locator('[role=link] ::-p-text(Create Novel)').click();
  await page.keyboard.type('Salt');
  await page.keyboard.press('Enter');
  await page.keyboard.type('- One.');
  await page.waitForSelector('.scene-text .ProseMirror:focus');
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await page.keyboard.type('Two ');
  await page.keyboard.press('Enter');
  await page.keyboard.type('three');
  const lines = () =>
    page.$$eval('.scene-text .ProseMirror p', (all) => all.map(({ textContent }) => textContent));
  await eventually(async () => expect(await lines()).toEqual(['- One.', 'Two ', 'three']));
  await page.locator('button ::-p-text(Salt)').wait();
});

test('a letter that follows the title of a new novel is the first of its text, however seldom the page is drawn', async () => {
  await page.evaluate(() => {
    location.hash = '#/novels';
  });
  await page.locator('[role=link] ::-p-text(Create Novel)').wait();
  await page.evaluate(() => {
    const { requestAnimationFrame } = window;
    Object.assign(window, { drawSoon: requestAnimationFrame });
    window.requestAnimationFrame = (draw) => window.setTimeout(() => requestAnimationFrame(draw), 1000);
  });
  endings.push(() =>
    page.evaluate(() => Object.assign(window, { requestAnimationFrame: Reflect.get(window, 'drawSoon') })),
  );
  await page.evaluate(() => {
    const button = [...document.querySelectorAll<HTMLElement>('[role=link]')];
    button.find(({ textContent }) => textContent === 'Create Novel')!.click();
    for (const key of [...'Salt', 'Enter'])
      document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  });
  await page.waitForSelector('#title:focus');
  await page.keyboard.type('One.');
  await eventually(async () =>
    expect(await page.$$eval('.scene-text .ProseMirror', ([text]) => text?.textContent)).toBe('One.'),
  );
});

test('the line after the name of a new act names its first chapter, and the next one begins its first scene', async () => {
  await openNovel(paragraphs('Low tide.'));
  await page.locator('button ::-p-text(New Act)').click();
  for (const line of ['The Weir', 'Dry summer']) {
    await page.keyboard.type(line, { delay: 10 });
    await page.keyboard.press('Enter');
  }
  await page.keyboard.type('It lay in the ditch.', { delay: 10 });
  const written = () =>
    page.$$eval('.act + .act :is(textarea, .scene-text .ProseMirror)', (all) =>
      all.map((place) => (place instanceof HTMLTextAreaElement ? place.value : place.textContent)),
    );
  await eventually(async () =>
    expect(await written()).toEqual(['The Weir', 'Dry summer', 'It lay in the ditch.']),
  );
});

test('letters that are typed at once in a new novel keep their order, also on a slow processor', async () => {
  await page.evaluate(() => {
    location.hash = '#/novels/create';
  });
  await page.waitForFunction(() => document.activeElement?.matches('#title'));
  await page.keyboard.type('Salt');
  await page.emulateCPUThrottling(5);
  endings.push(() => page.emulateCPUThrottling(1));
  await page.keyboard.press('Enter');
  const words = Array.from({ length: 40 }, (_, number) => `${number} `).join('');
  await page.keyboard.type(words, { delay: 15 });
  await eventually(async () =>
    expect(await page.$$eval('.scene-text .ProseMirror', ([text]) => text?.textContent)).toBe(words),
  );
});

test('one undo too many takes neither a new scene or subtitle away nor the letters that follow', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await page.keyboard.type('Two');
  const texts = () =>
    page.$$eval('.scene-text .ProseMirror', (all) => all.map(({ textContent }) => textContent));
  await eventually(async () => expect(await texts()).toEqual(['One.', 'Two']));
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await page.keyboard.type('Three');
  await eventually(async () => expect(await texts()).toEqual(['One.', 'Three']));

  await page.locator(`#scene-${sceneIds[0]} [aria-label$=Actions]`).click();
  await page.locator('[role=menuitem] ::-p-text(Add Subtitle)').click();
  const subtitle = await page.waitForSelector('[aria-label="Scene subtitle"]:focus');
  await page.keyboard.type('Flood');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await page.keyboard.type('Rain');
  await eventually(async () =>
    expect(await subtitle!.evaluate((field) => (field as HTMLInputElement).value)).toBe('Rain'),
  );
  expect(await subtitle!.evaluate((field) => field === document.activeElement)).toBe(true);
});

test("an undone subtitle stays so, although the page's timers come long after the program's answers", async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  await call('scenes.update', sceneIds[0], { subtitle: 'Rain' });
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await delayTimers(page, 300);
  const subtitle = await page.waitForSelector('[aria-label="Scene subtitle"]');
  const typed = () => subtitle!.evaluate((field) => (field as HTMLInputElement).value);
  await subtitle!.focus();
  await page.keyboard.press('End');
  await page.keyboard.type('storm');
  await press(page, 'z');
  await eventually(async () => expect(await typed()).toBe('Rain'));
  await page.keyboard.type('bow');
  await eventually(async () => expect(await typed()).toBe('Rainbow'));
});

test.each(['all', 'scene'])(
  'the manuscript stays in sight when the scene is deleted at which it was opened (%s)',
  async (view) => {
    const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
    const [one, two] = sceneIds as [string, string];
    await open(page, `#/novels/${novelId}/manuscript/${view}/${one}`, one);
    await page.locator(`#scene-${one} [aria-label$=Actions]`).click();
    await page.locator('[role=menuitem] ::-p-text(Delete)').click();
    await page.locator('[role=dialog] button ::-p-text(Delete)').click();
    await page.waitForSelector(textIn(one), { hidden: true });
    await page.locator('.add-buttons button ::-p-text(New Act)').wait();
    const isSeen = (selector: string) =>
      document.querySelector(selector)!.checkVisibility({ opacityProperty: true });
    expect(await page.evaluate(isSeen, textIn(two))).toBe(true);
  },
);

test('a chapter that has lost its scenes takes new ones, and the writer stays in it', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const { data: scene } = (await call('scenes.getOne', sceneIds[0])) as { data: Scene };
  const { data: chapter } = (await call('chapters.getOne', scene.chapterId)) as { data: Chapter };
  await call('chapters.create', { actId: chapter.actId, title: 'The Ferry' });
  await open(page, `#/novels/${novelId}/manuscript/all`, scene.id);
  await page.locator(`#scene-${scene.id} [aria-label$=Actions]`).click();
  await page.locator('[role=menuitem] ::-p-text(Delete)').click();
  await page.locator('[role=dialog] button ::-p-text(Delete)').click();
  await page.waitForSelector(`#chapter-${chapter.id} button:focus`);
  await page.locator(`#chapter-${chapter.id} .add-buttons button`).click();
  await page.keyboard.type('Anew.');
  const text = await page.waitForSelector(`#chapter-${chapter.id} .scene-text .ProseMirror`);
  await eventually(async () => expect(await text!.evaluate((own) => own.textContent)).toBe('Anew.'));
});

test('a new scene takes nobody away who already writes in another, and gets what was typed for it', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  const one = sceneIds[0]!;
  const line = delayRequest(program, scenes.create.channel, () =>
    page.waitForSelector(`${textIn(one)}:focus`),
  );
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await eventually(() =>
    expect(line).toHaveBeenCalledWith(scenes.create.channel, expect.anything(), expect.anything()),
  );
  await page.keyboard.type('Two.');
  await page.click(textIn(one));
  await putCaretAfter(page, one, 'One.');
  const texts = () =>
    page.$$eval('.scene-text .ProseMirror', (all) => all.map(({ textContent }) => textContent));
  await eventually(async () => expect(await texts()).toEqual(['One.', 'Two.']));
  await page.keyboard.type(' More.');
  expect(await texts()).toEqual(['One. More.', 'Two.']);
});

test('words for a new scene arrive there, also when a menu has opened over it meanwhile', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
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

test('words for a new scene are in it, also when the writer leaves before it is there', async () => {
  const { novelId } = await openNovel(paragraphs('One.'));
  let letGo = () => {};
  const isLetGo = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  delayAnswer(program, scenes.create.channel, () => isLetGo);
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await page.keyboard.type('Two.');
  await page.click('nav ::-p-text(Storyboard)');
  letGo();
  await page.waitForSelector('.scene-card ~ .scene-card');
  const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  const [, added] = acts[0]!.chapters![0]!.scenes!;
  await eventually(async () => expect(await stored(program, added!.id)).toContain('"Two."'));
});

test('a new scene that cannot be stored stays with its words, and is stored with them as soon as it can be', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  let isFull = true;
  delayRequest(program, scenes.create.channel, () => isFull && Promise.reject(new Error('disk full')));
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await page.keyboard.type('Two.');
  await page.waitForSelector('::-p-text(Failed to add scene.)');
  await page.click(textIn(sceneIds[0]!));
  // The page does not let the writer leave it, and the scene waits for more words.
  await page.click('nav ::-p-text(Storyboard)');
  await page.waitForSelector('::-p-text(Failed to save changes)');
  const added = (await page.waitForSelector(`.scene:not(#scene-${sceneIds[0]}) .scene-text .ProseMirror`))!;
  await added.focus();
  await page.keyboard.press('End');
  await page.keyboard.type(' Three.');
  isFull = false;
  const id = await added.evaluate((text) => text.closest<HTMLElement>('.scene')!.dataset.sceneId!);
  await eventually(async () => expect(await stored(program, id)).toContain('"Two. Three."'));
  await page.click('nav ::-p-text(Storyboard)');
  await page.waitForSelector('.scene-card ~ .scene-card');
});

test('a click arrives although a new subtitle moves the button away before it is let go', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('Dawn.'));
  await call('scenes.update', sceneIds[0], { subtitle: 'Rain' });
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  const button = await page.waitForSelector('.scene .outline-panel [aria-haspopup=menu]');
  const place = async () => (await button!.boundingBox())!;
  const { x, y, width, height } = await place();
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  const subtitle = 'Rain on the fields, on the river and on the roofs of the valley, all day and all night';
  await call('scenes.update', sceneIds[0], { subtitle });
  await eventually(async () => expect((await place()).y).toBeGreaterThan(y + height));
  await page.mouse.up();
  await page.waitForSelector('[role=menu]');
  await page.keyboard.press('Escape');
});

test('words for a new subtitle arrive there, however late it comes', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  let goOn = () => {};
  const typed = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  delayRequest(program, scenes.update.channel, () => typed);
  await page.locator(`#scene-${sceneIds[0]} .scene-menus button`).click();
  await page.locator('[role=menuitem] ::-p-text(Add Subtitle)').click();
  await page.keyboard.type('Low water');
  goOn();
  const subtitle = () => page.$eval('.scene-subtitle', (field) => (field as HTMLInputElement).value);
  await eventually(async () => expect(await subtitle()).toBe('Low water'));
});
