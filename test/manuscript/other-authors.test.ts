/*
 * Drives one running program by two routes at once: mouse and keyboard act as the writer in the
 * page, while `call` sends changes directly, as another author or window would. Each test creates
 * its own novel, because the program and the page are shared by the whole file. Several tests hold
 * back or fail requests on their way to the program, so that answers, saves and keystrokes meet in
 * a fixed order. The results are then compared on both sides: what the page shows and, where words
 * must last, what is stored. Since both lag behind the keyboard, most of these checks are repeated
 * until they hold.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { acts, scenes, undoHistory } from '#shared/channels/index';
import { type DocumentNode, docToPlainText } from '#shared/documents/index';
import type { Act, Chapter, Scene } from '#shared/records/structure';
import { delayAnswer, delayRequest } from '../support/delayed-requests';
import { deferred, eventually } from '../support/waiting';
import {
  call,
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
  topLine,
  writeNovel,
} from './novel';

// This only registers the hooks, so `program`, `page` and `call` have no value yet while this file
// is loaded. Read them inside tests or functions that tests call, not at the top level.
startOnce();

test('an outdated outline that arrives late does not remove a new subtitle', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  const scene = `#scene-${sceneIds[0]}`;
  const { router } = program.program;
  // Taken before the spy replaces the method, and bound because it is called without its object.
  // Looked up later, it would be the mock itself, which would then call itself without end.
  const answer = router.handleRequest.bind(router);
  const [delayed, release] = deferred();
  let isHeld = false;
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (channel, ...rest) => {
    // The answer is computed before the wait, so what is released later is the outline as it was
    // before the subtitle was added. Waiting first would return a current outline and test
    // nothing.
    const result = await answer(channel, ...rest);
    if (channel !== acts.getOutline.channel || isHeld) return result;
    // Set before the wait, so that only the first outline is held and later requests pass. It also
    // tells the test below that an outdated answer now exists.
    isHeld = true;
    await delayed;
    return result;
  });
  onTestFinished(() => line.mockRestore());
  await call('scenes.update', sceneIds[0], { summary: 'The river rises.' });
  await eventually(() => expect(isHeld).toBe(true));
  await page.locator(`${scene} .scene-menus button`).click();
  await page.locator('[role="menuitem"] ::-p-text(Add Subtitle)').click();
  const subtitle = await page.waitForSelector(`${scene} .scene-subtitle:focus`);
  release();
  // The new summary is the sign that an outline with this change has reached the page. Only
  // letters typed after that show whether the subtitle field survived it.
  await page.waitForSelector(`${scene} .scene-summary ::-p-text(The river rises.)`);
  await page.keyboard.type('Low water');
  // The handle still refers to the field found before the release. If the page had replaced the
  // field by an equal one, `isConnected` would be false, even if the words were visible.
  expect(await subtitle!.evaluate((field) => [field.isConnected, (field as HTMLInputElement).value])).toEqual(
    [true, 'Low water'],
  );
});

test('a summary that others change keeps their words, and the writer in it goes on where they were', async () => {
  const [scene] = (await openNovel(paragraphs('One.'))).sceneIds as [string];
  const summary = () => page.$eval(`#scene-${scene} .scene-summary`, (field) => field.textContent);
  const change = (text: string) => call('scenes.update', scene, { summary: text });
  const becomes = async (text: string) => {
    // `textContent` puts nothing between two paragraphs, while the stored summary has a line break
    // there. As `replace` with a string removes just the first break, the texts of this test may
    // have one at most.
    await eventually(async () => expect(await summary()).toBe(text.replace('\n', '')));
    await eventually(async () =>
      expect(await call('scenes.getOne', scene)).toMatchObject({ data: { summary: text } }),
    );
  };
  await change('The boats wait.');
  await becomes('The boats wait.');
  await page.click(`#scene-${scene} .scene-summary`);
  await page.waitForSelector(`#scene-${scene} .scene-summary .ProseMirror:focus`);
  // Places the caret before the full stop, so that ' here' turns 'The boats wait.' into 'The boats
  // wait here.'
  for (const key of ['End', 'ArrowLeft'] as const) await page.keyboard.press(key);
  await page.keyboard.type(' here');
  await becomes('The boats wait here.');
  await change('Twelve boats wait here. Ann sleeps.');
  await becomes('Twelve boats wait here. Ann sleeps.');
  // The caret must still be behind 'here', although the other author has since added text both
  // before and after it. No key or click puts it back.
  await page.keyboard.type(' now');
  // This change is stored before the writer's word.
  await change('Twelve red boats wait here. Ann sleeps.');
  await becomes('Twelve red boats wait here now. Ann sleeps.');
  await pressWithControl(page, 'End');
  // Both authors now add at the end of the same line. The writer's half word must stay on the
  // first line, before the other's line break, and the caret must stay behind 'wai', so that 'ts.'
  // completes it to 'waits.'
  await page.keyboard.type(' Bo wai');
  await change('Twelve red boats wait here now. Ann sleeps.\nBea sings.');
  await becomes('Twelve red boats wait here now. Ann sleeps. Bo wai\nBea sings.');
  await page.keyboard.type('ts.');
  await becomes('Twelve red boats wait here now. Ann sleeps. Bo waits.\nBea sings.');
});

test('the question before a deletion names the scene, and the other scenes stay visible', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];
  // The mode is changed before the page opens the novel, so the page starts with it.
  await call('novels.update', novelId, { structureMode: 'scenes_only' });
  await open(page, `#/novels/${novelId}/manuscript/all/${two}`, two);
  await page.locator(`#scene-${two} .scene-menus button`).click();
  await page.locator('[role="menuitem"] ::-p-text(Delete)').click();
  // The scene was created without a title, so the question can name it only by its position, here
  // the second.
  expect(
    await page
      .locator('[role="dialog"] h2')
      .map((title) => title.textContent)
      .wait(),
  ).toBe('Scene 2');
  await page.locator('[role="dialog"] button ::-p-text(Delete)').click();
  // `hidden` is also fulfilled by an element that is no longer in the page. The next wait needs
  // the other scene to be there and visible.
  await page.waitForSelector(textIn(two), { hidden: true });
  await page.waitForSelector(textIn(one), { visible: true });
});

test('a deleted scene disappears at once, and undo restores it with the last typed words', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'), paragraphs('Two.'));
  const two = sceneIds[1]!;
  let deleteNow = () => {};
  // `deleteNow` gets its effect only once the request for the deletion has arrived. Called
  // earlier, it would do nothing and the request would stay held.
  delayRequest(program, scenes.delete.channel, () => new Promise<void>((resolve) => (deleteNow = resolve)));
  await putCaretAfter(page, two, 'Two.');
  await page.keyboard.type(' More.');
  await deleteScene(two);
  // The deletion is still held at this point, so the page must hide the scene without waiting for
  // an answer.
  await page.waitForSelector(textIn(two), { hidden: true });
  // By then the page has loaded the novel again.
  await eventually(async () => expect(await stored(program, two)).toContain('More.'));
  // `$` looks once and does not wait. The scene is still stored, as the line above has just read
  // it, and yet the reloaded novel must not bring it back into the page.
  expect(await page.$(textIn(two))).toBeNull();
  deleteNow();
  await undoDeletion();
  await page.waitForSelector(textIn(two));
  await eventually(async () => expect(await shown(page, two)).toBe('Two. More.'));
});

test('a scene that was added and deleted during a slow undo can be restored with its text', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];
  await deleteScene(two);
  // Only the answer is late, by two seconds. The undo itself takes effect at once, so the restored
  // scene can appear while the page still waits for the reply.
  delayAnswer(program, undoHistory.undo.channel, () => new Promise((resolve) => setTimeout(resolve, 2000)));
  await undoDeletion();
  // The restored scene moves the button for new scenes. Its undo is still unanswered.
  await page.waitForSelector(textIn(two), { visible: true });
  await page.locator('.add-buttons button ::-p-text(New Scene)').click();
  // Nothing clicks into the new scene, so the words reach it only if it takes the focus by itself.
  await page.keyboard.type('Three.');
  // The id of the new scene is known only to the page, so it is found as the one that is neither
  // of the first two.
  const added = await page.waitForSelector(`.scene:not(#scene-${one}, #scene-${two})`);
  const three = await added!.evaluate((scene) => scene.getAttribute('data-scene-id')!);
  await deleteScene(three);
  await page.waitForSelector(textIn(three), { hidden: true });
  await undoDeletion();
  await eventually(async () => expect(await shown(page, three)).toBe('Three.'));
});

test('text typed before a visit to another page is kept, without a false notice of changes by others', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('The river rose.'));
  const scene = sceneIds[0]!;
  const address = `#/novels/${novelId}/manuscript/all`;
  await open(page, address, scene);
  // The first visit elsewhere happens without any typing, so the rounds below start from a scene
  // that has already been left and opened again.
  await program.go(`/novels/${novelId}/storyboard`);
  await page.waitForSelector(textIn(scene), { hidden: true });
  await open(page, address, scene);
  let text = 'The river rose.';
  for (const path of ['/settings', '/novels', `/novels/${novelId}/storyboard`]) {
    // The search looks within one text node, so the whole text must be in a single one. In the
    // first round the caret goes behind 'The river rose.', in the second behind 'The river rose.
    // Nobody slept.'
    await putCaretAfter(page, scene, text);
    await page.keyboard.type(' Nobody slept.');
    text += ' Nobody slept.';
    // Leaves right after the last key, without waiting until the words are stored.
    await program.go(path);
    await page.waitForSelector(textIn(scene), { hidden: true });
    await open(page, address, scene);
    // Read once, without retries: the words must be there as soon as the text is shown again, not
    // after a later reload.
    expect(await shown(page, scene)).toBe(text);
  }
  await putCaretAfter(page, scene, text);
  await page.keyboard.type('!');
  await eventually(async () => expect(await stored(program, scene)).toContain(`${text}!`));
  expect(await page.$$('.MuiSnackbar-root')).toEqual([]);
});

test('changes from other windows are shown, but never replace words that are just being typed', async () => {
  const { sceneIds } = await openNovel(paragraphs('Mine.'), paragraphs('Old.'));
  const [mine, other] = sceneIds as [string, string];
  await putCaretAfter(page, mine, 'Mine.');
  await page.keyboard.type(' All');
  // These changes are stored before the writer's own words.
  await Promise.all([
    call('scenes.update', mine, { content: paragraphs('Theirs.') }),
    call('scenes.update', other, { content: paragraphs('New.') }),
  ]);
  // Tells the page by hand that the novel has changed.
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  // The scene without typed words takes the other text as it is. Seeing 'New.' shows that the
  // changes have arrived before the typing goes on.
  await page.waitForFunction(
    (selector) => document.querySelector(selector)!.textContent === 'New.',
    {},
    textIn(other),
  );
  await page.keyboard.type(' mine.');
  // Both changes start from 'Mine.': the others replaced it by 'Theirs.' and the writer added '
  // All' behind it. Together they give 'Theirs. All', and the caret stays behind 'All' for the
  // rest.
  expect(await shown(page, mine)).toBe('Theirs. All mine.');
  await eventually(async () => expect(await stored(program, mine)).toContain('Theirs. All mine.'));
});

test('a scene that is moved during typing keeps its text and the caret', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];
  const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  const from = acts[0]!.chapters![0]!.id;
  const { data: to } = (await call('chapters.create', { actId: acts[0]!.id })) as { data: Act };
  await open(page, `#/novels/${novelId}/manuscript/all`, two);
  await putCaretAfter(page, two, 'Two');
  await page.keyboard.type(' more');
  // Both orders describe the chapters after the move: what remains in the old one, and what the
  // new one then holds.
  const move = { fromChapterId: from, toChapterId: to.id, fromOrder: [one], toOrder: [two] };
  await call('scenes.move', { sceneId: two, ...move });
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  // The selector names the new chapter, so it matches only when the text has the focus at its new
  // place. The next words are typed without another click.
  await page.waitForSelector(`#chapter-${to.id} .ProseMirror:focus`);
  await page.keyboard.type(' words');
  expect(await shown(page, two)).toBe('Two more words.');
  await eventually(async () => expect(await stored(program, two)).toContain('Two more words.'));
});

test('words for the summary of a scene that others move and delete go into no other text', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low tide.'), paragraphs('High tide.'));
  const [low, high] = sceneIds as [string, string];
  const { data: acts } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  const from = acts[0]!.chapters![0]!.id;
  const { data: to } = (await call('chapters.create', { actId: acts[0]!.id })) as { data: Chapter };
  // The caret is first put into the other scene, so that a focus that falls back to its former
  // place would show as extra words there.
  await putCaretAfter(page, low, 'Low');
  await page.locator(`#scene-${high} .summary-text`).click();
  await page.keyboard.type('Mara sleep.');
  // One press for each of the seven characters of ' sleep.', which brings the caret behind 'Mara'.
  // ' and' before the move and ' her dog' after it then give 'Mara and her dog sleep.'
  for (const _ of ' sleep.') await page.keyboard.press('ArrowLeft');
  await page.keyboard.type(' and');
  const move = { fromChapterId: from, toChapterId: to.id, fromOrder: [low], toOrder: [high] };
  await call('scenes.move', { sceneId: high, ...move });
  await page.waitForSelector(`#chapter-${to.id} .scene-summary .ProseMirror:focus`);
  await page.keyboard.type(' her dog');
  const summary = async () => ((await call('scenes.getOne', high)) as { data: Scene }).data.summary;
  await eventually(async () => expect(await summary()).toBe('Mara and her dog sleep.'));
  await call('scenes.delete', high);
  await page.waitForSelector(`#scene-${high}`, { hidden: true });
  // The field with the caret is gone, so these letters have no place to go. The scene that had the
  // caret before must not receive them.
  await page.keyboard.type(' all day');
  expect(await shown(page, low)).toBe('Low tide.');
});

test('text that another author adds to a scene during a save is merged with the writer’s', async () => {
  const { sceneIds } = await openNovel(paragraphs('Mine.'));
  const scene = sceneIds[0]!;
  await putCaretAfter(page, scene, 'Mine.');
  // The page loads the other text only after its own words are stored.
  delayRequest(program, scenes.getTexts.channel, () =>
    eventually(async () => expect(await stored(program, scene)).toContain('All')),
  );
  await page.keyboard.type(' All');
  await call('scenes.update', scene, { content: paragraphs('Mine.', 'Theirs.') });
  // `textContent` joins the two paragraphs without a space, hence 'AllTheirs.' The stored text
  // below is compared as plain text, where a blank line separates them.
  await eventually(async () => expect(await shown(page, scene)).toBe('Mine. AllTheirs.'));
  await page.keyboard.type(' mine.');
  const merged = 'Mine. All mine.\n\nTheirs.';
  const text = async () =>
    docToPlainText(((await call('scenes.getOne', scene)) as { data: Scene }).data.content);
  await eventually(async () => expect(await text()).toBe(merged));
  expect(await shown(page, scene)).toBe('Mine. All mine.Theirs.');
  expect(await page.$('::-p-text(This scene was changed elsewhere while you wrote.)')).toBeNull();
});

test('words of a failed save are stored with the next one, together with text of another author', async () => {
  const { sceneIds } = await openNovel(paragraphs('Mine.'));
  const scene = sceneIds[0]!;
  const { router } = program.program;
  const answer = router.handleRequest.bind(router);
  let saves = 0;
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (...question) => {
    // Tells the page's saves from the other author's: the update that this test sends through
    // `call` has no `knownDate`, so it is neither counted nor made to fail.
    const isSave = question[0] === scenes.update.channel && JSON.stringify(question[1]).includes('knownDate');
    if (!isSave) return answer(...question);
    saves += 1;
    if (saves > 1) return answer(...question);
    // The first save fails only after the second has arrived, so the page sends the second without
    // knowing of the failure. The first never reaches `answer`, so ' All' can be stored only by a
    // later save.
    await eventually(() => expect(saves).toBe(2));
    throw new Error('disk full');
  });
  onTestFinished(() => line.mockRestore());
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

test('text that another author adds to a scene is kept when the page reloads with unsaved words', async () => {
  const { sceneIds } = await openNovel(paragraphs('Mine.'));
  const scene = sceneIds[0]!;
  await putCaretAfter(page, scene, 'Mine.');
  // The page cannot get the other author's text before it reloads, so it leaves with words that it
  // has not merged itself.
  delayRequest(program, scenes.getTexts.channel, () => page.waitForNavigation());
  await page.keyboard.type(' All mine.');
  await call('scenes.update', scene, { content: paragraphs('Mine.', 'Theirs.') });
  // The wait must begin before the reload, or a quick navigation could be over before anyone
  // listens for it.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
  // Read once, without retries: the words must already be stored and merged when the reload is
  // complete.
  const { data } = (await call('scenes.getOne', scene)) as { data: Scene };
  expect(docToPlainText(data.content)).toBe('Mine. All mine.\n\nTheirs.');
});

test('after another author has replaced the whole outline, the writer’s letters go into none of the new scenes', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('One.'), paragraphs('Two.'));
  await putCaretAfter(page, sceneIds[1]!, 'Two.');
  await page.keyboard.type(' More');
  const { data: former } = (await call('acts.getOutline', novelId)) as { data: Act[] };
  // The outline was read before the new act is created, so this deletes only the former acts, and
  // with them the scene that has the caret.
  for (const { id } of former) await call('acts.delete', id);
  const { data: act } = (await call('acts.create', { novelId })) as { data: Act };
  const { data: chapter } = (await call('chapters.create', { actId: act.id })) as { data: Chapter };
  const { data: scene } = (await call('scenes.create', { chapterId: chapter.id })) as { data: Scene };
  await page.waitForSelector(textIn(scene.id), { visible: true });
  // The page could put a caret there only with the next frame.
  await page.evaluate(
    () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))),
  );
  // Keys go to whatever has the focus. If the page had moved the caret into the new scene, its
  // text would no longer be empty.
  await page.keyboard.type(' words');
  expect(await shown(page, scene.id)).toBe('');
});

test('letters typed in a scene while it moves between chapters are not lost', async () => {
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
    // Even moves go from the first chapter to the second, odd ones back. `toReversed` returns a
    // copy, so `chapters[0]` stays the first chapter for the comparisons below.
    const [fromChapterId, toChapterId] = move % 2 ? chapters.toReversed() : chapters;
    // The first chapter keeps scene 'One.' throughout. Move 0 therefore leaves it there alone and
    // puts the other scene into the empty chapter; move 1 leaves that chapter empty and restores
    // both scenes in their first order.
    const fromOrder = fromChapterId === chapters[0] ? [sceneIds[0]!] : [];
    const toOrder = toChapterId === chapters[0] ? sceneIds : [sceneId];
    await call('scenes.move', { sceneId, fromChapterId, toChapterId, fromOrder, toOrder });
    for (const letter of ` ${move}abcdefgh`) {
      typed += letter;
      // With 20 ms for each key, the ten or eleven letters of a round take at least 200 ms, so the
      // page follows the move while they are typed.
      await page.keyboard.type(letter, { delay: 20 });
    }
  }
  // The letters must stand in their order between the two paragraphs: 'Two. 0abcdefgh 1abcdefgh'
  // and so on, then 'End.' A caret that jumped to the start or the end of the scene would show
  // here.
  await eventually(async () => expect(await shown(page, sceneId)).toBe(`Two.${typed}End.`));
  expect(await shown(page, sceneIds[0]!)).toBe('One.');
});

test('when another author replaces all lines in the window with fewer, the page shows and keeps those', async () => {
  // Both scenes have the same forty lines, so the page stays long enough to scroll when the first
  // one shrinks to a single line.
  const { sceneIds } = await openNovel(...Array(2).fill(paragraphs(...longNight)));
  const scene = sceneIds[0]!;
  const update = async (...content: DocumentNode[]) => {
    await call('scenes.update', scene, { content: { type: 'doc', content } });
    await page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')));
  };
  await page.$eval(`${textIn(scene)} > :nth-child(30)`, (line) => line.scrollIntoView({ block: 'center' }));
  const dawn = paragraphs('Dawn.').content!;
  await update(...dawn);
  await eventually(async () => expect(await topLine(page, scene)).toMatchObject({ text: 'Dawn.' }));
  // 'Dawn.' is the last line both before and after the second update, so this measures the same
  // line each time.
  const topOfDawn = () =>
    page.$eval(`${textIn(scene)} > :last-child`, (line) => line.getBoundingClientRect().top);
  const before = await topOfDawn();
  await update(...paragraphs(...longNight.slice(0, 5)).content!, ...dawn);
  await page.waitForSelector(`${textIn(scene)} > :nth-child(6)`);
  // A precision of -1 allows a difference of less than 5 pixels. Five lines added above 'Dawn.'
  // would push it down much further if the page did not scroll along.
  await eventually(async () => expect(await topOfDawn()).toBeCloseTo(before, -1));
});

/**
 * Returns after the last click, not when the scene is gone, so callers that depend on this must
 * wait for it themselves.
 */
async function deleteScene(sceneId: string) {
  await page.locator(`#scene-${sceneId} .scene-menus button`).click();
  await page.locator('[role="menuitem"] ::-p-text(Delete)').click();
  await page.locator('[role="dialog"] button ::-p-text(Delete)').click();
}

/** Undoes the deletion from the history menu, which may list it only after a moment. */
async function undoDeletion() {
  const { page } = program;
  await eventually(async () => {
    // Closes the menu that a former attempt may have left open, so that the next click opens it
    // again with a newer list.
    await page.keyboard.press('Escape');
    await page.click('[aria-label="Open undo history"]');
    // The short limit ends an attempt soon, so that the menu is opened again. With Puppeteer's
    // default of 30 seconds, one attempt would keep waiting in a menu that was opened too early.
    await page.waitForSelector('[role="menuitem"] ::-p-text(Delete)', { timeout: 1000 });
  });
  await page.locator('[role="menuitem"] ::-p-text(Delete)').click();
}
