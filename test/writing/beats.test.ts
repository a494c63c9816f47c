import { expect, onTestFinished, test } from 'vitest';
import { ai } from '#shared/channels/index';
import type { DocumentNode } from '#shared/documents/index';
import type { Prompt } from '#shared/records/prompts';
import type { SceneRevision } from '#shared/records/revisions';
import type { Scene } from '#shared/records/structure';
import { pressWithControl } from '../manuscript/novel';
import { delayRequest } from '../support/delayed-requests';
import { useUkrainian } from '../support/ukrainian';
import { deferred } from '../support/waiting';
import {
  answer,
  beat,
  call,
  click,
  discard,
  generate,
  models,
  open,
  openLongScene,
  openNovelId,
  page,
  paragraph,
  patience,
  pressUntil,
  program,
  putCaretAfter,
  quickly,
  redo,
  rewriteButton,
  rewriteScene,
  shown,
  slowly,
  startOnce,
  stored,
  textIn,
  undo,
} from './scene';

startOnce();

test('a double click on a button of a beat counts as one click', async () => {
  const scene = await open(beat('twice'));
  const pressTwice = (name: string) =>
    page.locator(`.scene button::-p-text(${name})`).click({ count: 2, delay: 100 });
  const chosen = () => page.$$eval('.scene [aria-pressed=true]', (all) => all.map((one) => one.textContent));
  await click('800 words');
  await pressTwice('General Prose Generation');
  await pressTwice('Apply');
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
  await page.locator('.scene button::-p-text(General Prose Generation)').wait();
  expect(await chosen()).toEqual(['800 words']);
});

test('by keyboard, the writer gets to the next beat below the caret, and back to the text after Discard', async () => {
  // The title of the section is a text too, which the writer only passes.
  const section = { type: 'collapsible', attrs: { title: 'Ideas' }, content: [paragraph('Ann', 'b')] };
  const scene = await open(beat('first'), paragraph('Morning came.', 'a'), section, beat('second'));
  const button = '[data-id=second] button::-p-text(General Prose Generation)';
  await page.waitForSelector(button);
  await putCaretAfter(scene, 'came.');
  await page.keyboard.press('Escape');
  const isReached = () => page.$eval(button, (text) => text.closest('button') === document.activeElement);
  for (let tabs = 0; tabs < 20 && !(await isReached()); tabs += 1) await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[data-id=second] button:focus::-p-text(Apply)');
  for (const key of ['Tab', 'Tab', 'Enter'] as const) await page.keyboard.press(key);
  await page.waitForSelector(button);
  await page.keyboard.type(' Fog.');
  expect(await shown(scene)).toBe('Morning came. Fog.');
});

test('choosing the same prompt again keeps what was entered for it', async () => {
  const scene = await open(beat('same'));
  const chosen = () => page.$$eval('.scene [aria-pressed=true]', (all) => all.map((one) => one.textContent));
  await click('800 words');
  await page.locator('.scene button[aria-label="Open Prompt Actions"]').click();
  await page.locator('[role=menuitemradio]::-p-text(General Prose Generation)').click();
  await page.waitForSelector('[role=menu]', { hidden: true });
  await expect.poll(async () => JSON.stringify(await call('scenes.getOne', scene))).toContain('"prompt":"');
  expect(await chosen()).toEqual(['800 words']);
});

test('the editor of a beat’s prompt stays with it, whatever name and type the prompt gets', async () => {
  const prompts = await call<Prompt[]>('prompts.getList', { page: 1, perPage: 200 });
  const { id, name, type } = prompts.find((prompt) => prompt.name === 'General Prose Generation')!;
  const other = await call<Prompt>('prompts.create', { name: 'A first prompt', type });
  onTestFinished(async () => {
    await call('prompts.update', id, { name, type });
    await call('prompts.delete', other.id);
  });
  await open(beat('named'));
  await page.locator('.scene button[aria-label="Open Prompt Actions"]').click();
  await page.locator('[role=menuitem]::-p-text(Tweak and Preview)').click();
  await page.locator('[role=dialog] button::-p-text(Edit)').click();
  const rename = async (typed: string, expected: string) => {
    await page.keyboard.type(typed);
    await page.waitForSelector(`.scene button::-p-text(${expected})`);
    expect((await call<Prompt>('prompts.getOne', id)).name).toBe(expected);
  };
  await page.locator('[role=dialog] [aria-label="Prompt name"]').click();
  await page.keyboard.press('End');
  await rename(' of', `${name} of`);
  await rename(' mine', `${name} of mine`);
  await call('prompts.update', id, { type: 'chat' });
  await page.waitForSelector('.scene button::-p-text(A first prompt)');
  await page.keyboard.type('!');
  await expect.poll(async () => (await call<Prompt>('prompts.getOne', id)).name).toBe(`${name} of mine!`);
});

test('a beat that was folded when the novel opened can be used as soon as it is unfolded', async () => {
  const scene = await open({ ...beat('folded'), attrs: { id: 'folded', collapsed: true } });
  await click('Show');
  await generate();
  await click('Apply');
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
});

test('the button beside a prompt does not move when the size of the context is shown', async () => {
  await open(beat('still'));
  const [button] = await Promise.all([
    page.waitForSelector('.scene button[aria-label="Open Prompt Actions"]'),
    page.waitForSelector('.scene ::-p-text(General Prose Generation)'),
  ]);
  const { x } = (await button!.boundingBox())!;
  await page.waitForSelector('.scene ::-p-text(/ 9,000)');
  expect((await button!.boundingBox())!.x).toBe(x);
});

test('the warning about an empty beat disappears with the first letter', async () => {
  await open({ type: 'beat', attrs: { id: 'fresh' }, content: [{ type: 'paragraph' }] });
  const warning = '.scene li::-p-text(The beat is)';
  await page.waitForSelector(warning);
  await page.locator('[data-id=fresh] p').click();
  await page.keyboard.type('Ann walks down to the mill.');
  expect(await page.$(warning)).toBeNull();
});

test('the stored estimate of a long beat does not contain its text', async () => {
  await open({ ...beat('long'), content: [paragraph('They take the boat. '.repeat(15), 'long text')] });
  const remembered = () =>
    page.evaluate(() => localStorage.getItem('tamberlyn:beat:context-estimate:long')?.length);
  await expect.poll(remembered, patience).toBeGreaterThan(0);
  expect(await remembered()).toBeLessThan(500);
});

test('estimates of former beats give way when they fill the storage, and a damaged one is ignored', async () => {
  const former = await page.evaluate(() => {
    const former = 'tamberlyn:beat:context-estimate:former';
    localStorage.setItem('tamberlyn:beat:context-estimate:damaged', '{"key":');
    let text = '';
    for (let length = 2 ** 23; length >= 1; length /= 2) {
      try {
        localStorage.setItem(former, text + ' '.repeat(length));
        text += ' '.repeat(length);
      } catch {
        // This much does not fit.
      }
    }
    return former;
  });
  await open(beat('damaged'));
  await page.waitForSelector('.scene ::-p-text(/ 9,000)');
  await expect.poll(() => page.evaluate((key) => localStorage.getItem(key), former), patience).toBeNull();
});

test('a beat whose connection is disabled uses the default model, with a notice', async () => {
  const off = await call<{ id: string }>('llmProviders.create', {
    ...models.connection('openai'),
    enabled: false,
  });
  const attrs = { id: 'switched off', model: { connectionId: off.id, modelId: 'model-b' } };
  const scene = await open({ ...beat('switched off'), attrs });
  await page.locator('.MuiSnackbar-root ::-p-text(Reverted to provider default)').wait();
  await generate();
  await click('Apply');
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
  await call('llmProviders.remove', off.id);
});

test('a beat asks its own model even if that is switched off, and its job has that name', async () => {
  const { id } = await call<{ id: string }>('llmProviders.create', models.connection('openai'));
  await call('llmProviders.test', id);
  const scene = await open({
    ...beat('own'),
    attrs: { id: 'own', model: { connectionId: id, modelId: 'model-c' } },
  });
  models.requests.length = 0;
  await generate();
  await click('Apply');
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
  expect(models.requests.at(-1)!.body).toMatchObject({ model: 'model-c' });
  await page.locator('[data-testid=app-state-indicator]').click();
  await page.waitForSelector('[data-ai-job-provider-model="OpenAI / model-c"]');
  await page.keyboard.press('Escape');
  await call('llmProviders.remove', id);
});

test('the options of a beat are saved even if the writer leaves at once', async () => {
  const scene = await open(beat('chosen'));
  await click('400 words');
  await program.go(`/novels/${await openNovelId()}/storyboard`);
  const chosen = async () => {
    const { content } = await call<{ content: DocumentNode }>('scenes.getOne', scene);
    return Object.values(content.content![0]!.attrs!.inputs ?? {});
  };
  await expect.poll(chosen, patience).toHaveLength(1);
});

test('undo takes back the words that were typed after a choice in a beat, and then the choice', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('length'));
  const state = async () => [
    await shown(scene),
    ...(await page.$$eval('.scene [aria-pressed=true]', (all) => all.map((one) => one.textContent))),
  ];
  await putCaretAfter(scene, 'late.');
  await click('800 words');
  await page.keyboard.type(' Fog.');
  await expect.poll(() => stored(scene), patience).toBe('It was late. Fog.');
  await undo();
  await expect.poll(state, patience).toEqual(['It was late.', '800 words']);
  await undo();
  await expect.poll(state, patience).toEqual(['It was late.', '400 words']);
});

test('find puts the caret after the match, even while a model writes above it', async () => {
  const scene = await open(beat('above'), paragraph('A lantern was lit.', 'a'));
  Object.assign(models.setting, slowly, { pace: 10 });
  await generate();
  await page.waitForSelector('.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing])');
  await pressWithControl(page, 'f');
  await page.keyboard.type('lantern');
  await page.waitForSelector('[role=status]::-p-text(1 of 1 matches)');
  const { length } = await shown(scene);
  await expect.poll(async () => (await shown(scene)).length, patience).toBeGreaterThan(length + 100);
  await pressWithControl(page, 'Enter');
  await page.keyboard.type(' of tin');
  Object.assign(models.setting, quickly);
  expect(await shown(scene)).toMatch(/A lantern of tin was lit\.$/);
  await click('Stop');
});

test('text that a model adds does not reset a caret that was just moved', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('moment'), paragraph('Morning.', 'b'));
  Object.assign(models.setting, slowly);
  await generate();
  await page.waitForSelector('.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing])');
  // On a busy page the editor learns of the new caret late, here only after the model has written more.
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
  await click('Stop');
  Object.assign(models.setting, quickly);
});

test('the preview of a prompt works again after generating a text from it', async () => {
  await open(beat('seen'));
  const openTweaker = async () => {
    await page.locator('.scene button[aria-label="Open Prompt Actions"]').click();
    await page.locator('[role=menuitem]::-p-text(Tweak and Preview)').click();
  };
  await openTweaker();
  await page.locator('[role=dialog] button[value=preview]').click();
  await page.locator('[role=dialog] [aria-label="System Message"]').wait();
  await page.locator('[role=dialog] button::-p-text(Generate)').click();
  await discard();
  await openTweaker();
  await page.locator('[role=dialog] [aria-label="System Message"]').wait();
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
});

test('a text that was stopped, retried and discarded leaves no trace and no running request', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('second'));
  Object.assign(models.setting, slowly);
  await generate();
  await page.waitForSelector('.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing])');
  const place = () =>
    page.$eval('.scene ::-p-text(Discard)', (button) => button.getBoundingClientRect().toJSON());
  const whileWriting = await place();
  await click('Stop');
  await page.locator('.scene button::-p-text(Apply)').wait();
  // The buttons must not move away from the pointer.
  expect(await place()).toEqual(whileWriting);
  await click('Retry');
  await page.waitForSelector('.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing])');
  await click('Discard');
  await page.locator('.scene button::-p-text(General Prose Generation)').wait();
  expect(await shown(scene)).toBe('It was late.');
  await expect.poll(() => [...models.answering.values()], patience).toEqual([]);
  Object.assign(models.setting, quickly);
  await expect.poll(() => stored(scene), patience).toBe('It was late.');
});

test.each([
  ['a beat', beat('again'), generate],
  ['a rewriting', paragraph('It was late.', 'again'), rewriteScene],
])(
  'a text is replaced by the first words of the next one, and stays if none come: %s',
  async (_, block, begin) => {
    const scene = await open(block);
    await begin();
    await page.locator('.scene button::-p-text(Apply)').wait();
    models.setting.play = () => ({ refusal: { status: 429, message: 'Try again in 20 s.' } });
    await click('Retry');
    await page.locator('.scene ::-p-text(Try again in 20 s.)').wait();
    models.setting.fault = 'silent';
    await click('Retry');
    await click('Stop');
    await page.locator('.scene button::-p-text(Apply)').wait();
    expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
    Object.assign(models.setting, { fault: null, play: () => ({ text: 'The river fell.' }) });
    await click('Retry');
    await page.locator(`${textIn(scene)} ::-p-text(fell.)`).wait();
    await click('Apply');
    expect(await shown(scene)).toBe('The river fell.');
    Object.assign(models.setting, quickly);
  },
);

const waysToLeave: [way: string, go: () => Promise<unknown>][] = [
  ['leaves the page', () => program.go('/settings').then(() => page.goBack())],
  ['loads it again', () => Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())])],
];

/** Opens a scene with a beat whose second version is being written. */
async function openDuringRetry(...content: DocumentNode[]) {
  const scene = await open(...content);
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  Object.assign(models.setting, { ...slowly, play: () => ({ text: 'Fog came. '.repeat(500) }) });
  onTestFinished(() => void Object.assign(models.setting, quickly));
  await click('Retry');
  await expect.poll(() => shown(scene), patience).toContain('came. Fog');
  return scene;
}

test.each(waysToLeave)(
  'the text of a beat is stored until the next one is whole, also if the writer %s',
  async (_, go) => {
    const scene = await openDuringRetry(beat('part'));
    await putCaretAfter(scene, 'take the boat.');
    await page.keyboard.type('!');
    // The letter is saved together with the scene.
    const isSaved = async () => JSON.stringify(await call('scenes.getOne', scene)).includes('boat.!');
    await expect.poll(isSaved, patience).toBe(true);
    expect(await stored(scene)).toBe('The river rose.|Nobody slept.');
    await go();
    await page.waitForSelector(textIn(scene));
    expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
  },
);

test.each(waysToLeave)(
  'a text that the writer has stopped takes the place of the one before when the writer %s',
  async (_, go) => {
    const scene = await openDuringRetry(beat('stopped'), paragraph('Morning.', 'b'));
    await click('Stop');
    await page.locator('.scene button::-p-text(Apply)').wait();
    await putCaretAfter(scene, 'Morning.');
    await page.keyboard.type(' Light came.');
    const read = await shown(scene);
    expect(read).toMatch(/^Fog came\. Fog.*\|Morning\. Light came\.$/);
    await go();
    await page.waitForSelector(textIn(scene));
    expect(await shown(scene)).toBe(read);
    await expect.poll(() => stored(scene), patience).toBe(read);
  },
);

test.each(['a beat', 'a rewriting'])(
  'undo and redo lead from one version to the next after Retry of changed text: %s',
  async (kind) => {
    const isBeat = kind === 'a beat';
    const scene = await open(...(isBeat ? [beat('versions')] : []), paragraph('Morning.', 'm'));
    const button = (name: string) =>
      isBeat ? page.locator(`.scene button::-p-text(${name})`) : rewriteButton(name);
    await (isBeat ? generate() : rewriteScene());
    await button('Apply').wait();
    await putCaretAfter(scene, 'The');
    await page.keyboard.type(' old');
    const first = await shown(scene);
    Object.assign(models.setting, { pace: 50, play: () => ({ text: 'The river fell. Ann slept.' }) });
    onTestFinished(() => void Object.assign(models.setting, quickly));
    await button('Retry').click();
    await expect.poll(() => shown(scene), patience).toMatch(/^The river/);
    await page.keyboard.type('!');
    await button('Apply').wait();
    const second = await shown(scene);
    // The writer goes on behind the new text, since they were in the old one.
    expect(second).toContain('!');
    await pressUntil(undo, scene, first);
    await pressUntil(redo, scene, second);
    await expect.poll(() => stored(scene), patience).toBe(second);
  },
);

test('reasoning that began in the prompt leaves the text when it ends', async () => {
  const scene = await open(beat('mused'));
  Object.assign(models.setting, {
    pace: 100,
    play: () => ({ text: `${'I plan. '.repeat(20)}</think>${answer}` }),
  });
  await generate();
  await expect.poll(() => shown(scene), patience).toContain('I plan.');
  // The writer takes it for prose, and is typing in it when it goes.
  await putCaretAfter(scene, 'I plan.');
  await page.keyboard.type('By d');
  Object.assign(models.setting, { pace: 20 });
  await page.locator('.scene button::-p-text(Apply)').wait();
  await page.keyboard.type('awn.');
  await click('Apply');
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.|By dawn.');
  // The same model may also answer without reasoning.
  Object.assign(models.setting, quickly);
  await generate();
  await click('Apply');
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.|The river rose.|Nobody slept.|By dawn.');
});

test('the old text of a beat comes back if all new words turn out to be reasoning', async () => {
  // The program does not know yet that the model of a new connection thinks.
  const { id: connectionId } = await call<{ id: string }>('llmProviders.create', models.connection('ollama'));
  await call('llmProviders.test', connectionId);
  const model = { connectionId, modelId: 'model-b' };
  const scene = await open(
    { ...beat('planned'), attrs: { id: 'planned', model } },
    paragraph('Morning.', 'm'),
  );
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  Object.assign(models.setting, { pace: 100, play: () => ({ text: `${'I plan. '.repeat(9)}</think>` }) });
  await click('Retry');
  await expect.poll(() => shown(scene), patience).toMatch(/^I plan\./);
  await expect.poll(() => shown(scene), patience).toBe('The river rose.|Nobody slept.|Morning.');
  await page.locator('.scene [role=alert]').wait();
  Object.assign(models.setting, quickly);
  await click('Discard');
  expect(await shown(scene)).toBe('Morning.');
  await call('llmProviders.remove', connectionId);
});

test('a section around all of a text is discarded with it, unless it has a name', async () => {
  const scene = await open(beat('wrapped'), paragraph('It was late.', 'a'));
  const sections = () => page.$$eval(`${textIn(scene)} [aria-label="Section title"]`, (all) => all.length);
  for (const name of ['', 'The weir']) {
    await generate();
    await page.locator('.scene button::-p-text(Apply)').wait();
    await putCaretAfter(scene, 'Nobody slept.');
    await page.keyboard.down('Shift');
    await page.keyboard.press('ArrowUp');
    await page.keyboard.press('Home');
    await page.keyboard.up('Shift');
    await page.locator('[aria-label="Wrap in a section"]').click();
    await page.waitForSelector('.scene-text input:focus');
    await page.keyboard.type(name);
    await click('Discard');
    await expect.poll(sections, patience).toBe(name ? 1 : 0);
    expect(await shown(scene)).toBe('It was late.');
  }
});

test('the button that closes the error of a beat has a Ukrainian name in the Ukrainian interface', async () => {
  await useUkrainian(page);
  await open(beat('foreign'));
  models.setting.fault = 'nonsense';
  await generate();
  await page.locator('.scene [data-testid=ai-guidance] button[aria-label=Закрити]').click();
  await page.waitForSelector('.scene [data-testid=ai-guidance]', { hidden: true });
  models.setting.fault = null;
});

test('a beat offers context in Ukrainian with a stored prompt of the library, but under the name that the writer gave it', async () => {
  const prompts = await call<Prompt[]>('prompts.getList', { page: 1, perPage: 200 });
  const { id } = prompts.find(({ name }) => name === 'General Prose Generation')!;
  const { inputs } = await call<Prompt>('prompts.getOne', id);
  const input = inputs!.find(({ type }) => type === 'content_selection')!;
  const name = (displayName?: string) =>
    call<void>('promptInputs.update', input.id, { settings: { ...(input.settings as object), displayName } });
  onTestFinished(() => name());
  await name('Add context');
  await useUkrainian(page);
  await open(beat('foreign'));
  await page.locator('.scene button::-p-text(Контекст)').wait();
  await name('People');
  await page.locator('.scene button::-p-text(People)').wait();
});

test('stopping a request before its first word leaves nothing to accept', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('still'));
  models.setting.fault = 'silent';
  await generate();
  await click('Stop');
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

test('a beat can be used again after its request was cancelled in the list of jobs', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('silent'));
  models.setting.fault = 'silent';
  await generate();
  await page.locator('[data-testid=app-state-indicator]').click();
  await page.locator('[data-ai-job-status=running] button::-p-text(Cancel)').click();
  await page.waitForSelector('[data-ai-job-status=cancelled]');
  // The focused button has disappeared. The list gets the focus a moment later.
  await page.waitForFunction(() => document.activeElement !== document.body);
  await page.keyboard.press('Escape');
  await page.waitForSelector('[data-ai-job-status]', { hidden: true });
  models.setting.fault = null;
  await generate();
  await click('Apply');
  expect(await shown(scene)).toBe('It was late.|The river rose.|Nobody slept.');
});

test('a new beat at the bottom of the window scrolls its buttons into view', async () => {
  const scene = await openLongScene();
  await page.$eval(`${textIn(scene)} > :nth-child(20)`, (line) => line.scrollIntoView({ block: 'end' }));
  await putCaretAfter(scene, 'rose 19.');
  await page.keyboard.press('Enter');
  await page.keyboard.type('| Ann rows.', { delay: 20 });
  const spaceBelow = () =>
    page.$eval('.scene button::-p-text(General Prose Generation)', (button) => {
      const { bottom } = button.getBoundingClientRect();
      return innerHeight - bottom;
    });
  await expect.poll(spaceBelow, patience).toBeGreaterThan(0);
});

test('a very long answer in one piece is inserted bit by bit, and can be stopped', async () => {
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
  await click('Discard');
  await call('llmProviders.update', connection!.id, { enableStreaming: true });
  models.setting.play = () => ({ text: answer });
});

test('entries hidden from models cannot be chosen for a beat, and are marked if they were chosen before', async () => {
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
  await click('Context');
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

test('a requested summary shows its progress on every page, and undo restores the old one', async () => {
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

test('a sentence during which a waiting job begins is one undo step', async () => {
  const sceneId = await open(paragraph('Low tide.', 'tide'), beat('one'), beat('two'));
  Object.assign(models.setting, slowly);
  await generate();
  await page.locator('.scene button::-p-text(Stop)').wait();
  await generate();
  await putCaretAfter(sceneId, 'tide.');
  await page.keyboard.type(' Fog came');
  const [first] = models.answering.keys();
  first!.destroy();
  await expect.poll(() => [...models.answering.keys()].some((other) => other !== first), patience).toBe(true);
  await page.keyboard.type(' in.');
  await page.focus('[aria-label="Chapter title"]');
  const firstLines = async () => {
    const revisions = await call<SceneRevision[]>('sceneRevisions.getList', { filter: { sceneId } });
    return revisions.map(({ contentText }) => contentText.split('\n')[0]);
  };
  await expect.poll(firstLines, patience).toContain('Low tide. Fog came in.');
  expect(await firstLines()).not.toContain('Low tide. Fog came');
  Object.assign(models.setting, quickly);
});
