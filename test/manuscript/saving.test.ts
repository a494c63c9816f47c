/*
 * Types into the manuscript page of a running program and checks that the words reach the store,
 * also when the window closes, another page opens, or a save is slow or fails. `shown` reads what
 * the page displays and `stored` what the program has kept, so a test can tell words that are
 * merely visible from words that are saved. Saves are held back or refused by wrapping the
 * `scenes.update` channel before the keys that cause them. Saving runs beside the typing, so
 * results that take time are polled with `eventually`. The tests share one `program` and `page`,
 * except the first, which starts its own through `restarts`.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { novelPreferences, scenes } from '#shared/channels/index';
import { delayAnswer, delayRequest } from '../support/delayed-requests';
import { deferred, eventually } from '../support/waiting';
import {
  call,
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
  writeNovel,
} from './novel';

startOnce();

test('text typed right before the window closes is saved, and the caret is at its end after a restart', async () => {
  const startAgain = restarts();
  const first = await startAgain();
  const { novelId, sceneIds } = await writeNovel(first, paragraphs('The river rose.'));
  const address = `#/novels/${novelId}/manuscript/all`;
  await open(first.page, address, sceneIds[0]!);
  await putCaretAfter(first.page, sceneIds[0]!, 'rose.');
  await first.page.keyboard.type(' Nobody slept that nig');
  // Puppeteer skips the beforeunload handlers on `close` unless it is told to run them. The test
  // then waits for the program to end, so that the second start finds what the first one has
  // written.
  await first.page.close({ runBeforeUnload: true });
  await first.program.ended;

  const second = await startAgain();
  await open(second.page, address, sceneIds[0]!);
  // Nothing is clicked after the restart: the page has to focus the editor by itself. 'ht.'
  // completes 'nig' to 'night.' only if the caret stands at the end of the text.
  await second.page.waitForFunction(() => document.activeElement?.matches('.ProseMirror'));
  await second.page.keyboard.type('ht.');
  expect(await shown(second.page, sceneIds[0]!)).toBe('The river rose. Nobody slept that night.');
});

test('a link followed during typing opens at once, and later keys do not change the text', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'));
  await page.click(textIn(sceneIds[0]!));
  await page.keyboard.press('End');
  await page.keyboard.type(' Fog.');
  // The delay is long enough for the next letter.
  delayRequest(program, scenes.update.channel, () => new Promise((resolve) => setTimeout(resolve, 100)));
  await page.click('nav ::-p-text(Storyboard)');
  // A letter comes about every 10 ms while a save takes at least 100 ms, so a page that waited for
  // a pause in the typing would not open. The limit of 150 letters ends the loop in that case, and
  // the next line reports it.
  for (let letter = 0; letter < 150 && !(await page.$('.scene-card')); letter += 1)
    await page.keyboard.type('x', { delay: 10 });
  expect(await page.$('.scene-card')).not.toBeNull();
  // The closing quote directly after 'Fog.' matters: with one stored 'x' behind it, the string
  // would no longer match.
  expect(await stored(program, sceneIds[0]!)).toContain('"Low tide. Fog."');
});

test('a chapter chosen in the view menu opens at once, even if the last words are saved late', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'), paragraphs('High tide.'));
  const [one, two] = sceneIds as [string, string];
  await putCaretAfter(page, two, 'High tide.');
  // The answer is let go only when the test has finished, also after a failure. The wait for the
  // focus below therefore has to succeed while the save is still unanswered.
  const [delayed, release] = deferred();
  onTestFinished(release);
  delayAnswer(program, scenes.update.channel, () => delayed);
  await page.keyboard.type(' Fog.');
  await page.locator('button ::-p-text(Everything)').click();
  await page.locator('[role=menuitem]::-p-text(Untitled Chapter)').click();
  // The caret was in the second scene, so focus in the first one shows that the choice in the menu
  // took effect.
  await page.waitForSelector(`${textIn(one)}:focus`);
});

test('letters typed after a click on a link go into the text if the page must stay open', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'));
  await page.click(textIn(sceneIds[0]!));
  await page.keyboard.press('End');
  await page.keyboard.type(' Fog');
  let fail = () => {};
  // The executor runs at once, so `fail` already rejects this promise when the request is wrapped.
  // The same promise serves later saves too, which is why they keep failing after `fail()` until
  // `mockRestore`.
  const full = new Promise<void>((_, reject) => {
    fail = () => reject(new Error('The disk is full'));
  });
  const line = delayRequest(program, scenes.update.channel, () => full);
  await page.click('nav ::-p-text(Storyboard)');
  await page.keyboard.type(' came.');
  // While the outcome of the save is open, ' came.' is held back and not shown. The failure keeps
  // the page open, and then the held letters appear in the text.
  expect(await shown(page, sceneIds[0]!)).toBe('Low tide. Fog');
  fail();
  await eventually(async () => expect(await shown(page, sceneIds[0]!)).toBe('Low tide. Fog came.'));
  line.mockRestore();
  await eventually(async () => expect(await stored(program, sceneIds[0]!)).toContain('Fog came.'));
});

test('text that cannot be saved can be undone, and does not prevent the undo of other steps', async () => {
  const { novelId, sceneIds } = await openNovel(paragraphs('Low tide.'));
  const [scene] = sceneIds as [string];
  await call('notes.create', { novelId, name: 'Boats' });
  const line = delayRequest(program, scenes.update.channel, () =>
    Promise.reject(new Error('The disk is full')),
  );
  await putCaretAfter(page, scene, 'tide.');
  await page.keyboard.type(' Fog');
  await page.click('[aria-label="Open undo history"]');
  await page.locator('[role="menuitem"] ::-p-text(Boats)').click();
  // The note is gone although the scene still cannot be saved, so the failing save did not block a
  // step that has nothing to do with it. The checks below show that ' Fog' is still there and can
  // itself be undone.
  await eventually(async () =>
    expect(await call('notes.getList', { filter: { novelId } })).toMatchObject({ total: 0 }),
  );
  expect(await shown(page, scene)).toBe('Low tide. Fog');
  await page.click(textIn(scene));
  await pressWithControl(page, 'z');
  await eventually(async () => expect(await shown(page, scene)).toBe('Low tide.'));
  line.mockRestore();
});

test('a click back into the text before the next page opens lets the writer continue there', async () => {
  const { sceneIds } = await openNovel(paragraphs('Low tide.'));
  await putCaretAfter(page, sceneIds[0]!, 'tide.');
  await page.keyboard.type(' Fog');
  const [isFree, letGo] = deferred();
  delayRequest(program, scenes.update.channel, () => isFree);
  await page.click('nav ::-p-text(Storyboard)');
  // This click makes the difference to the link test above, where letters typed while the page is
  // leaving are dropped. Here the writer has returned to the text, so ' came.' has to be kept, and
  // the storyboard still opens once the save may go on.
  await page.click(textIn(sceneIds[0]!));
  await page.keyboard.press('End');
  await page.keyboard.type(' came.');
  letGo();
  await page.waitForSelector('.scene-card');
  await eventually(async () =>
    expect(await stored(program, sceneIds[0]!)).toContain('"Low tide. Fog came."'),
  );
});

test('settings that cannot be saved are not sent again and again', async () => {
  const { novelId, sceneIds } = await writeNovel(program, paragraphs('One.'));
  const { router } = program.program;
  // Bound before the spy replaces the method, so that the other channels still reach the real
  // handler with the right `this`.
  const answer = router.handleRequest.bind(router);
  const requests: string[] = [];
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (channel, ...rest) => {
    if (channel !== novelPreferences.save.channel) return answer(channel, ...rest);
    requests.push(JSON.stringify(rest[0]));
    throw new Error('The disk is full');
  });
  onTestFinished(() => line.mockRestore());
  await open(page, `#/novels/${novelId}/manuscript/all`, sceneIds[0]!);
  await eventually(() => expect(requests.join()).toContain('formatSettings'));
  await putCaretAfter(page, sceneIds[0]!, 'One.');
  await page.keyboard.type(' Two.');
  // The saved words show that the page went on working after the refused settings. Only then does
  // the count below mean something: a repeated attempt would have had time to arrive.
  await eventually(async () => expect(await stored(program, sceneIds[0]!)).toContain('Two.'));
  expect(requests.filter((change) => change.includes('formatSettings'))).toHaveLength(1);
});

test('text is saved every two seconds during continuous typing', async () => {
  const { sceneIds } = await openNovel(paragraphs('The river rose.'));
  await putCaretAfter(program.page, sceneIds[0]!, 'rose.');
  // 44 letters at 80 ms each take about 3.5 seconds without a longer pause. The first ten, 'and
  // rose a', are typed within the first second, so a save after two seconds contains them. The
  // check comes without `eventually`, since a save after the typing would prove nothing.
  const typed = 'and rose and rose and rose and rose and rose';
  await page.keyboard.type(typed, { delay: 80 });
  expect(await stored(program, sceneIds[0]!)).toContain(typed.slice(0, 10));
});

test('text that cannot be saved stays on the page with a notice, and is saved at the next attempt', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'), paragraphs('Two.'));
  const [one, two] = sceneIds as [string, string];

  const line = delayRequest(program, scenes.update.channel, () => {
    throw new Error('The disk is full');
  });
  await putCaretAfter(page, one, 'One.');
  await page.keyboard.type(' More.');
  await page.waitForFunction(() => document.body.textContent.includes('The disk is full'));
  expect(await shown(page, one)).toBe('One. More.');

  line.mockRestore();
  // No further letter is typed. The focus merely moves to the other scene, and the words of the
  // first one must be saved without being entered again.
  await page.focus(textIn(two));
  await eventually(async () => expect(await stored(program, one)).toContain('One. More.'));
});

test('letters typed right after a click on a summary are kept, and undo restores an overwritten one', async () => {
  const { sceneIds } = await openNovel(paragraphs('One.'));
  const scene = `#scene-${sceneIds[0]}`;
  await page.locator(`${scene} .scene-summary [role="textbox"]`).click();
  await page.keyboard.type('The river rises.');
  const summary = () => page.$eval(`${scene} .scene-summary`, (field) => field.textContent);
  expect(await summary()).toBe('The river rises.');
  // Selects the whole summary, so that 'x' replaces it. One undo must bring back the full
  // sentence, not an empty field.
  await pressWithControl(page, 'a');
  await page.keyboard.type('x');
  expect(await summary()).toBe('x');
  await pressWithControl(page, 'z');
  await eventually(async () => expect(await summary()).toBe('The river rises.'));

  const choose = async (name: string) => {
    await page.locator(`${scene} .scene-menus button`).click();
    await page.locator(`[role="menuitem"] ::-p-text(${name})`).click();
  };
  const subtitle = `${scene} .scene-subtitle`;
  await choose('Add Subtitle');
  await page.waitForSelector(`${subtitle}:focus`);
  await page.keyboard.type('Low water');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Now ');
  const lines = () =>
    page.$$eval(`${textIn(sceneIds[0]!)} > p`, (all) => all.map((line) => line.textContent));
  // 'Now ' stands before 'One.' in the same paragraph: Enter in the subtitle moved the caret to
  // the start of the text and added no empty line.
  expect(await lines()).toEqual(['Now One.']);
  await choose('Subtitle');
  await page.waitForSelector(subtitle, { hidden: true });
  await page.click('[aria-label="Open undo history"]');
  await page.locator('[role="menuitem"] ::-p-text(Removed scene subtitle)').click();
  await page.waitForSelector(subtitle);
  expect(await page.$eval(subtitle, (field) => (field as HTMLInputElement).value)).toBe('Low water');
});
