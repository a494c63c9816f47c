import { expect, test } from 'vitest';
import { ai } from '#shared/channels/index';
import type { DocumentNode } from '#shared/documents/index';
import type { Scene } from '#shared/records/structure';
import { delayRequest } from '../support/delayed-requests';
import { deferred } from '../support/waiting';
import {
  answer,
  beat,
  call,
  generate,
  models,
  open,
  openLongScene,
  openNovelId,
  page,
  paragraph,
  patience,
  press,
  program,
  putCaretAfter,
  quickly,
  rewriteButton,
  rewriteScene,
  shown,
  slowly,
  stored,
  textIn,
  undo,
} from './scene';

test('a double click on the buttons of a beat counts once', async () => {
  const scene = await open(beat('twice'));
  const pressTwice = (name: string) =>
    page.locator(`.scene button::-p-text(${name})`).click({ count: 2, delay: 100 });
  const chosen = () => page.$$eval('.scene [aria-pressed=true]', (all) => all.map((one) => one.textContent));
  await press('800 words');
  await pressTwice('General Prose Generation');
  await pressTwice('Apply');
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
  await page.locator('.scene button::-p-text(General Prose Generation)').wait();
  expect(await chosen()).toEqual(['800 words']);
});

test('a beat that was folded when the novel was opened writes as soon as it is unfolded', async () => {
  const scene = await open({ ...beat('folded'), attrs: { id: 'folded', collapsed: true } });
  await press('Show');
  await generate();
  await press('Apply');
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
});

test('the button beside a prompt stays where it is while the page learns how much the model can read', async () => {
  await open(beat('still'));
  const [button] = await Promise.all([
    page.waitForSelector('.scene button[aria-label="Open Prompt Actions"]'),
    page.waitForSelector('.scene ::-p-text(General Prose Generation)'),
  ]);
  const { x } = (await button!.boundingBox())!;
  await page.waitForSelector('.scene ::-p-text(/ 9,000)');
  expect((await button!.boundingBox())!.x).toBe(x);
});

test('a warning goes with the key that mends its cause, and the button below stays where it is', async () => {
  await open({ type: 'beat', attrs: { id: 'fresh' }, content: [{ type: 'paragraph' }] });
  const warning = '.scene li::-p-text(The beat is)';
  await page.waitForSelector(warning);
  await page.locator('[data-id=fresh] p').click();
  await page.keyboard.type('Ann walks down to the mill.');
  expect(await page.$(warning)).toBeNull();
});

test('the estimate that is stored for a beat is small, also when its text is long', async () => {
  await open({ ...beat('long'), content: [paragraph('They take the boat. '.repeat(15), 'long text')] });
  const remembered = () =>
    page.evaluate(() => localStorage.getItem('tamberlyn:beat:context-estimate:long')?.length);
  await expect.poll(remembered, patience).toBeGreaterThan(0);
  expect(await remembered()).toBeLessThan(500);
});

test('a beat whose connection is switched off is written by the default model, and the writer hears of it', async () => {
  const off = await call<{ id: string }>('llmProviders.create', {
    ...models.connection('openai'),
    enabled: false,
  });
  const attrs = { id: 'switched off', model: { connectionId: off.id, modelId: 'model-b' } };
  const scene = await open({ ...beat('switched off'), attrs });
  await page.locator('.MuiSnackbar-root ::-p-text(Reverted to provider default)').wait();
  await generate();
  await press('Apply');
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
  await call('llmProviders.remove', off.id);
});

test('the choices of a beat are kept, also when the writer leaves at once', async () => {
  const scene = await open(beat('chosen'));
  await press('400 words');
  await program.go(`/novels/${await openNovelId()}/storyboard`);
  const chosen = async () => {
    const { content } = await call<{ content: DocumentNode }>('scenes.getOne', scene);
    return Object.values(content.content![0]!.attrs!.inputs ?? {});
  };
  await expect.poll(chosen, patience).toHaveLength(1);
});

test('a caret that moves in the very moment in which the model writes stays where it was put', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('moment'), paragraph('Morning.', 'b'));
  Object.assign(models.setting, slowly);
  await generate();
  await page.waitForSelector('.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing])');
  // A busy page tells of a caret late: here not before the model has written on.
  await page.evaluate(() => {
    const hold = (event: Event) => event.isTrusted && event.stopImmediatePropagation();
    window.addEventListener('selectionchange', hold, true);
    Object.assign(window, { letGo: () => window.removeEventListener('selectionchange', hold, true) });
  });
  const before = await shown(scene);
  await putCaretAfter(scene, 'Morning.');
  await expect.poll(() => shown(scene), patience).not.toBe(before);
  const caret = await page.evaluate(() => {
    (window as unknown as { letGo(): void }).letGo();
    return getSelection()!.focusNode!.textContent;
  });
  expect(caret).toBe('Morning.');
  await press('Stop');
  Object.assign(models.setting, quickly);
});

test('the preview is there again after a text that was begun from it', async () => {
  await open(beat('seen'));
  const openTweaker = async () => {
    await page.locator('.scene button[aria-label="Open Prompt Actions"]').click();
    await page.locator('[role=menuitem]::-p-text(Tweak and Preview)').click();
  };
  await openTweaker();
  await page.locator('[role=dialog] button[value=preview]').click();
  await page.locator('[role=dialog] [aria-label="System Message"]').wait();
  await page.locator('[role=dialog] button::-p-text(Generate)').click();
  await press('Discard');
  await openTweaker();
  await page.locator('[role=dialog] [aria-label="System Message"]').wait();
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
});

test('a text that was stopped, tried again and discarded leaves nothing behind', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('second'));
  Object.assign(models.setting, slowly);
  await generate();
  await page.waitForSelector('.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing])');
  const place = () =>
    page.$eval('.scene ::-p-text(Discard)', (button) => button.getBoundingClientRect().toJSON());
  const whileWriting = await place();
  await press('Stop');
  await page.locator('.scene button::-p-text(Apply)').wait();
  // A button that moved now would slip away from under the pointer.
  expect(await place()).toEqual(whileWriting);
  await press('Retry');
  await page.waitForSelector('.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing])');
  await press('Discard');
  await page.locator('.scene button::-p-text(General Prose Generation)').wait();
  expect(await shown(scene)).toBe('It was late.');
  await expect.poll(() => [...models.answering.values()], patience).toEqual([]);
  Object.assign(models.setting, quickly);
  expect(await stored(scene)).toBe('It was late.');
});

test('a stop before the first word leaves no decision open', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('still'));
  models.setting.fault = 'silent';
  await generate();
  await press('Stop');
  await page.locator('.scene button::-p-text(General Prose Generation)').wait();
  await rewriteScene();
  await rewriteButton('Stop').click();
  await page.waitForSelector('[data-testid=scene-rewrite-panel]', { hidden: true });
  models.setting.fault = null;
  expect(await page.$('.scene button::-p-text(Apply)')).toBeNull();
  await putCaretAfter(scene, 'late.');
  await page.keyboard.type(' Nobody came.');
  await expect.poll(() => stored(scene), patience).toBe('It was late. Nobody came.');
});

test('a request that is cancelled in the list of jobs before its first word leaves the beat as it was', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('silent'));
  models.setting.fault = 'silent';
  await generate();
  await page.locator('[data-testid=app-state-indicator]').click();
  await page.locator('[data-ai-job-status=running] button::-p-text(Cancel)').click();
  await page.waitForSelector('[data-ai-job-status=cancelled]');
  // The button has gone, and the list takes its focus back a moment later.
  await page.waitForFunction(() => document.activeElement !== document.body);
  await page.keyboard.press('Escape');
  await page.waitForSelector('[data-ai-job-status]', { hidden: true });
  models.setting.fault = null;
  await generate();
  await press('Apply');
  expect(await shown(scene)).toBe('It was late.|The river rose.|Nobody slept.');
});

test('the buttons of a beat that is written at the foot of the window are in sight', async () => {
  const scene = await openLongScene();
  await page.$eval(`${textIn(scene)} > :nth-child(20)`, (line) => line.scrollIntoView({ block: 'end' }));
  await putCaretAfter(scene, 'rose 19.');
  await page.keyboard.press('Enter');
  await page.keyboard.type('| Ann rows.', { delay: 20 });
  const room = () =>
    page.$eval('.scene button::-p-text(General Prose Generation)', (button) => {
      const { bottom } = button.getBoundingClientRect();
      return innerHeight - bottom;
    });
  await expect.poll(room, patience).toBeGreaterThan(0);
});

test('a very long answer that comes at once is drawn piece by piece, and can be stopped on its way', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('long'));
  const [connection] = await call<{ id: string }[]>('llmProviders.list');
  await call('llmProviders.update', connection!.id, { enableStreaming: false });
  models.setting.play = () => ({ text: 'The river rose. '.repeat(20_000) });
  const drawn = page.evaluate(async (selector) => {
    const text = document.querySelector(selector)!;
    const lengths = [text.textContent!.length];
    while (lengths.at(-1)! < 100_000) {
      await new Promise(requestAnimationFrame);
      lengths.push(text.textContent!.length);
    }
    [...document.querySelectorAll<HTMLElement>('.scene button')]
      .find(({ textContent }) => textContent === 'Stop')!
      .click();
    return Math.max(...lengths.map((length, index) => length - (lengths[index - 1] ?? length)));
  }, textIn(scene));
  await generate();
  expect(await drawn).toBeLessThan(50_000);
  await page.locator('.scene button::-p-text(Apply)').wait();
  expect((await shown(scene)).length).toBeLessThan(200_000);
  await press('Discard');
  await call('llmProviders.update', connection!.id, { enableStreaming: true });
  models.setting.play = () => ({ text: answer });
});

test('an entry that is hidden from models cannot be chosen for a beat, and is marked where it was chosen before', async () => {
  const scene = await open(beat('hidden'));
  const novelId = await openNovelId();
  const entry = (name: string, aiVisibility = 'visible') =>
    call<{ id: string }>('loreEntries.create', { name, novelId, type: 'character', aiVisibility });
  await entry('Ann', 'hidden');
  const { id } = await entry('Bea');
  const choices = () =>
    page.$$eval('[role=menuitemcheckbox]', (items) =>
      items
        .filter(({ textContent }) => /^(Ann|Bea)/.test(textContent))
        .map((item) => [item.textContent.slice(0, 3), item.ariaDisabled === 'true']),
    );
  const warns = (isWarned: boolean) =>
    page.waitForFunction(
      (selector, expected) =>
        document.querySelector(selector)!.textContent!.includes("don't mention any Lore") === expected,
      patience,
      textIn(scene),
      isWarned,
    );
  await warns(true);
  await press('Add context');
  await page.locator('[role=menuitem]::-p-text(Lore Entries)').click();
  await page.locator('[role=menuitemcheckbox]::-p-text(Bea)').click();
  expect(await choices()).toEqual([
    ['Ann', true],
    ['Bea', false],
  ]);
  await warns(false);
  await call('loreEntries.update', id, { aiVisibility: 'hidden' });
  await page.waitForSelector('.scene ::-p-text(Bea: not sent)');
  await warns(true);
});

test('a summary that the writer asks for is waited for on each page, and theirs comes back with an undo', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  await page.locator('.outline-panel .summary-text').click();
  await page.keyboard.type('Ann waits.');
  const [released, release] = deferred();
  delayRequest(program, ai.generateSceneSummary.channel, () => released);
  await page.locator('[aria-label="Act 1 Chapter 1 Scene 1 Actions"]').click();
  await page.locator('[role=menuitem]::-p-text(Summarize the Scene)').click();
  await page.locator('[role=menuitem]::-p-text(Scene Summary)').click();
  await page.waitForSelector('.scene-summary-progress');
  const novelId = await openNovelId();
  await program.go(`/novels/${novelId}/storyboard`);
  await page.waitForSelector('.scene-card .scene-summary-progress');
  await program.go(`/novels/${novelId}/manuscript/all`);
  await page.waitForSelector(textIn(scene));
  await page.waitForSelector('.scene-summary-progress');
  release();
  await page.waitForSelector('.scene-summary ::-p-text(The river rose.)');
  const summary = async () => (await call<Scene>('scenes.getOne', scene)).summary;
  expect(await summary()).toBe(answer);
  await undo();
  await expect.poll(summary, patience).toBe('Ann waits.');
});
