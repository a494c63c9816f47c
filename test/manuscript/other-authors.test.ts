import { expect, test, vi } from 'vitest';
import { acts, scenes, undoHistory } from '#shared/channels/index';
import { docToPlainText } from '#shared/documents/index';
import type { Act, Chapter, Scene } from '#shared/records/structure';
import { delayAnswer, delayRequest } from '../support/delayed-requests';
import { eventually } from '../support/waiting';
import {
  call,
  endings,
  open,
  openNovel,
  page,
  paragraphs,
  program,
  putCaretAfter,
  shown,
  stored,
  textIn,
  writeNovel,
} from './novel';

test('a reading of the novel that arrives late takes no subtitle from under the hands of its writer', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  const scene = `#scene-${sceneIds[0]}`;
  const { router } = program.program;
  const answer = router.handleRequest.bind(router);
  let release = () => {};
  const late = new Promise<void>((resolve) => {
    release = resolve;
  });
  let isHeld = false;
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (channel, ...rest) => {
    const given = await answer(channel, ...rest);
    if (channel !== acts.getOutline.channel || isHeld) return given;
    isHeld = true;
    await late;
    return given;
  });
  endings.push(() => line.mockRestore());
  await call('scenes.update', sceneIds[0], { summary: 'The river rises.' });
  await eventually(() => expect(isHeld).toBe(true));
  await page.locator(`${scene} .scene-menus button`).click();
  await page.locator('[role="menuitem"] ::-p-text(Add Subtitle)').click();
  const subtitle = await page.waitForSelector(`${scene} .scene-subtitle:focus`);
  release();
  await page.waitForSelector(`${scene} .scene-summary ::-p-text(The river rises.)`);
  await page.keyboard.type('Low water');
  expect(await subtitle!.evaluate((field) => [field.isConnected, (field as HTMLInputElement).value])).toEqual(
    [true, 'Low water'],
  );
});

test('the scene at which the manuscript was opened is called by its name before it goes, and the rest stays', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];
  await call('novels.update', novelId, { structureMode: 'scenes_only' });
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
  await page.waitForSelector(textIn(one), { visible: true });
});

test('a scene goes as soon as it is deleted, and comes back with what was typed just before', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'), paragraphs('Two.'));
  const two = sceneIds[1]!;
  let deleteNow = () => {};
  delayRequest(program, scenes.delete.channel, () => new Promise<void>((resolve) => (deleteNow = resolve)));
  await putCaretAfter(page, two, 'Two.');
  await page.keyboard.type(' More.');
  await deleteScene(two);
  await page.waitForSelector(textIn(two), { hidden: true });
  // The page has read the novel again meanwhile.
  await eventually(async () => expect(await stored(program, two)).toContain('More.'));
  expect(await page.$(textIn(two))).toBeNull();
  deleteNow();
  await undoDeletion();
  await page.waitForSelector(textIn(two));
  await eventually(async () => expect(await shown(page, two)).toBe('Two. More.'));
});

test('a scene that is added, written and deleted during a slow undo comes back with its text', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];
  await deleteScene(two);
  delayAnswer(program, undoHistory.undo.channel, () => new Promise((resolve) => setTimeout(resolve, 2000)));
  await undoDeletion();
  // The scene that comes back moves the button. The undo is still unanswered then.
  await page.waitForSelector(textIn(two), { visible: true });
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  await page.keyboard.type('Three.');
  const added = await page.waitForSelector(`.scene:not(#scene-${one}, #scene-${two})`);
  const three = await added!.evaluate((scene) => scene.getAttribute('data-scene-id')!);
  await deleteScene(three);
  await page.waitForSelector(textIn(three), { hidden: true });
  await undoDeletion();
  await eventually(async () => expect(await shown(page, three)).toBe('Three.'));
});

test('a sentence that was typed stands there after a look at another page, and nobody is said to have changed it', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('The river rose.'));
  const scene = sceneIds[0]!;
  const address = `#/novels/${novelId}/manuscript/all`;
  await open(page, address, scene);
  await program.go(`/novels/${novelId}/storyboard`);
  await page.waitForSelector(textIn(scene), { hidden: true });
  await open(page, address, scene);
  let text = 'The river rose.';
  for (const elsewhere of ['/settings', '/novels', `/novels/${novelId}/storyboard`]) {
    await putCaretAfter(page, scene, text);
    await page.keyboard.type(' Nobody slept.');
    text += ' Nobody slept.';
    await program.go(elsewhere);
    await page.waitForSelector(textIn(scene), { hidden: true });
    await open(page, address, scene);
    expect(await shown(page, scene)).toBe(text);
  }
  await putCaretAfter(page, scene, text);
  await page.keyboard.type('!');
  await eventually(async () => expect(await stored(program, scene)).toContain(`${text}!`));
  expect(await page.$$('.MuiSnackbar-root')).toEqual([]);
});

test('changes from other windows are shown, but never replace the words that the writer is typing', async () => {
  const { sceneIds } = await openNovel(paragraphs('Mine.'), paragraphs('Old.'));
  const [mine, other] = sceneIds as [string, string];
  await putCaretAfter(page, mine, 'Mine.');
  await page.keyboard.type(' All');
  // Before the writer's own words are saved.
  await Promise.all([
    call('scenes.update', mine, { content: paragraphs('Theirs.') }),
    call('scenes.update', other, { content: paragraphs('New.') }),
  ]);
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  await page.waitForFunction(
    (selector) => document.querySelector(selector)!.textContent === 'New.',
    {},
    textIn(other),
  );
  await page.keyboard.type(' mine.');
  expect(await shown(page, mine)).toBe('Mine. All mine.');
  await eventually(async () => expect(await stored(program, mine)).toContain('Mine. All mine.'));
});

test('a scene that is moved while the writer is in it keeps their words and their caret', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];
  const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  const from = acts[0]!.chapters![0]!.id;
  const { data: to } = (await call('chapters.create', { actId: acts[0]!.id })) as { data: Act };
  await open(page, `#/novels/${novelId}/manuscript/all`, two);
  await putCaretAfter(page, two, 'Two');
  await page.keyboard.type(' more');
  const move = { fromChapterId: from, toChapterId: to.id, fromOrder: [one], toOrder: [two] };
  await call('scenes.move', { sceneId: two, ...move });
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  await page.waitForSelector(`#chapter-${to.id} .ProseMirror:focus`);
  await page.keyboard.type(' words');
  expect(await shown(page, two)).toBe('Two more words.');
  await eventually(async () => expect(await stored(program, two)).toContain('Two more words.'));
});

test('the words that another author adds to a scene during a save stand beside the writer’s', async () => {
  const { sceneIds } = await openNovel(paragraphs('Mine.'));
  const scene = sceneIds[0]!;
  await putCaretAfter(page, scene, 'Mine.');
  // The page hears of it only after its own words have arrived.
  delayRequest(program, scenes.getTexts.channel, () =>
    eventually(async () => expect(await stored(program, scene)).toContain('All')),
  );
  await page.keyboard.type(' All');
  await call('scenes.update', scene, { content: paragraphs('Mine.', 'Theirs.') });
  await eventually(async () => expect(await shown(page, scene)).toBe('Mine. AllTheirs.'));
  await page.keyboard.type(' mine.');
  const both = 'Mine. All mine.\n\nTheirs.';
  const text = async () =>
    docToPlainText(((await call('scenes.getOne', scene)) as { data: Scene }).data.content);
  await eventually(async () => expect(await text()).toBe(both));
  expect(await shown(page, scene)).toBe('Mine. All mine.Theirs.');
  expect(await page.$('::-p-text(This scene was changed elsewhere while you wrote.)')).toBeNull();
});

test('words whose save fails while the next one is under way stay, also beside those of another author', async () => {
  const { sceneIds } = await openNovel(paragraphs('Mine.'));
  const scene = sceneIds[0]!;
  const { router } = program.program;
  const answer = router.handleRequest.bind(router);
  let saves = 0;
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (...question) => {
    const isSave = question[0] === scenes.update.channel && JSON.stringify(question[1]).includes('__basedOn');
    if (!isSave) return answer(...question);
    saves += 1;
    if (saves > 1) return answer(...question);
    await eventually(() => expect(saves).toBe(2));
    throw new Error('disk full');
  });
  endings.push(() => line.mockRestore());
  const write = async (after: string, words: string) => {
    await putCaretAfter(page, scene, after);
    await page.keyboard.type(words);
    await page.focus('.chapter textarea');
  };
  await write('Mine.', ' All');
  await eventually(() => expect(saves).toBe(1));
  await call('scenes.update', scene, { content: paragraphs('Mine.', 'Theirs.') });
  await write(' All', ' mine.');
  const text = async () =>
    docToPlainText(((await call('scenes.getOne', scene)) as { data: Scene }).data.content);
  await eventually(async () => expect(await text()).toBe('Mine. All mine.\n\nTheirs.'));
  expect(await shown(page, scene)).toBe('Mine. All mine.Theirs.');
});

test('the words that another author adds to a scene stay when the page goes away with unsaved words', async () => {
  const { sceneIds } = await openNovel(paragraphs('Mine.'));
  const scene = sceneIds[0]!;
  await putCaretAfter(page, scene, 'Mine.');
  delayRequest(program, scenes.getTexts.channel, () => page.waitForNavigation());
  await page.keyboard.type(' All mine.');
  await call('scenes.update', scene, { content: paragraphs('Mine.', 'Theirs.') });
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
  const { data } = (await call('scenes.getOne', scene)) as { data: Scene };
  expect(docToPlainText(data.content)).toBe('Mine. All mine.\n\nTheirs.');
});

test('no letter is lost that is typed in a scene while it is moved from chapter to chapter', async () => {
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
    const fromOrder = fromChapterId === chapters[0] ? [sceneIds[0]!] : [];
    const toOrder = toChapterId === chapters[0] ? sceneIds : [sceneId];
    await call('scenes.move', { sceneId, fromChapterId, toChapterId, fromOrder, toOrder });
    for (const letter of ` ${move}abcdefgh`) {
      typed += letter;
      await page.keyboard.type(letter, { delay: 20 });
    }
  }
  await eventually(async () => expect(await shown(page, sceneId)).toBe(`Two.${typed}End.`));
  expect(await shown(page, sceneIds[0]!)).toBe('One.');
});

async function deleteScene(sceneId: string) {
  await page.locator(`#scene-${sceneId} .scene-menus button`).click();
  await page.locator('[role="menuitem"] ::-p-text(Delete)').click();
  await page.locator('[role="dialog"] button ::-p-text(Delete)').click();
}

/** Chooses the deletion in the undo history. It may take a moment until it is listed there. */
async function undoDeletion() {
  const { page } = program;
  await eventually(async () => {
    await page.keyboard.press('Escape');
    await page.click('[aria-label="Open undo history"]');
    await page.waitForSelector('[role="menuitem"] ::-p-text(Delete)', { timeout: 1000 });
  });
  await page.locator('[role="menuitem"] ::-p-text(Delete)').click();
}
