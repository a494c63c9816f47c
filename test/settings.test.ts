/*
 * Drives the settings pages of a running program through a browser page and compares what they
 * store with what the program's channels return. One program, one page and one novel are set up
 * first and shared, so what a test changes stays for the tests after it. `call` reads or prepares
 * stored state without the page, while `click`, `see` and `choose` act as the writer would. A
 * change made on the page reaches the store a little later, so checks of it are usually repeated
 * by `eventually` until they hold.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { labels } from '#shared/channels/labels';
import { novelPreferences, novels } from '#shared/channels/novels';
import type { Label } from '#shared/records/labels';
import type { ProviderConnection } from '#shared/records/models';
import type { Novel } from '#shared/records/novels';
import type { NovelPreferences } from '#shared/records/preferences';
import type { Prompt } from '#shared/records/prompts';
import type { Act, Scene } from '#shared/records/structure';
import { readEntry } from './support/archive';
import { delayRequest } from './support/delayed-requests';
import { startProgram } from './support/program';
import { paragraph } from './support/small-novel';
import { useUkrainian } from './support/ukrainian';
import { deferred, eventually } from './support/waiting';

let program: Awaited<ReturnType<typeof startProgram>>;
let page: Page;
let novelId: string;
const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-exports-'));

/**
 * Unwraps the `data` of the answer. The type argument is only a cast, so a wrong one is not
 * noticed at run time.
 */
const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;
/**
 * The locator waits for the button to appear. The text may be just a part of the button's text, so
 * a short text can match several buttons.
 */
const click = (text: string) => page.locator(`button::-p-text(${text})`).click();
const see = (text: string) => page.locator(`::-p-text(${text})`).wait();
/**
 * The label must match exactly, and the combobox is searched for inside the label's parent. The
 * option is looked up in the whole page and may match by a part of its text.
 */
const choose = async (field: string, option: string) => {
  await page.locator(`::-p-xpath(//label[.="${field}"]/..//*[@role="combobox"])`).click();
  await page.locator(`[role=option]::-p-text(${option})`).click();
};

beforeAll(async () => {
  program = await startProgram({ scripted: false });
  page = program.page;
  // In a window of this height, notices do not cover any button.
  await page.setViewport({ width: 1400, height: 1600 });
  novelId = (await call<Novel>('novels.create', { title: 'The Weir' })).id;
});
// If the start fails, `program` is still undefined; the optional call then lets the temporary
// folder be removed all the same.
afterAll(async () => {
  await program?.stop();
  rmSync(folder, { recursive: true });
});

test('labels can be added, named, coloured, sorted, moved and removed, and undo restores them', async () => {
  // Puts each label into one string, in stored order: a green "calm" becomes "calm green", and
  // "storm" without a colour stays "storm" because the trailing space is trimmed.
  const stored = async () => {
    const labels = await call<Label[]>('labels.getList', { sort: { field: 'position', order: 'ASC' } });
    return labels.map(({ label, color }) => [label, color ?? ''].join(' ').trim());
  };
  const isStored = (labels: string[]) => eventually(async () => expect(await stored()).toEqual(labels));
  // The expectations below compare the complete list, so labels that exist already have to go
  // first.
  for (const { id } of await call<Label[]>('labels.getList')) await call('labels.delete', id);
  await program.go(`/novels/${novelId}/settings/labels`);
  await click('Add Label');
  for (const name of ['storm', 'calm', 'Dawn']) {
    // Enter adds the next label.
    await page.keyboard.type(name);
    // Enter is pressed only when the focused field holds the whole name, so that it cannot confirm
    // a half-typed one.
    await page.waitForFunction(
      (typed) => (document.activeElement as HTMLInputElement).value === typed,
      {},
      name,
    );
    await page.keyboard.press('Enter');
    await page.waitForSelector(`input[aria-label="${name}"]`);
  }
  await page.locator('[aria-label=calm] [aria-label="Select color: Green"]').click();
  await isStored(['storm', 'calm green', 'Dawn']);
  // The sort ignores case. By character codes, "Dawn" would come before "calm".
  await click('Sort Labels');
  await isStored(['calm green', 'Dawn', 'storm']);

  // Moves the label by keyboard: Space picks it up, the arrow moves it one place, and Space drops
  // it. So "storm" goes from third to second place.
  await page.focus('[aria-label=storm] .label-drag-handle');
  for (const key of ['Space', 'ArrowUp', 'Space'] as const) await page.keyboard.press(key);
  await isStored(['calm green', 'storm', 'Dawn']);
  await page.locator('[aria-label="Remove Label storm"]').click();
  await page.locator('[role=dialog] button::-p-text(Remove Label)').click();
  await isStored(['calm green', 'Dawn']);
  // The focus moves to the next label, where the undo key restores labels.
  await page.waitForSelector('[aria-label=Dawn] .label-drag-handle:focus');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  // The label must return to its old place between the other two, not to the end of the list.
  await isStored(['calm green', 'storm', 'Dawn']);

  for (const name of ['calm', 'storm']) {
    await page.locator(`[aria-label="Remove Label ${name}"]`).click();
    await page.locator('[role=dialog] button::-p-text(Remove Label)').click();
    // Waits until the row is gone, so that the next round does not work on a list that is about to
    // change.
    await page.waitForSelector(`[aria-label=${name}]`, { hidden: true });
  }
  await click('Add Label');
  // No Enter follows here: a name has to be stored even if the writer only types it.
  await page.keyboard.type('fog');
  await isStored(['Dawn', 'fog']);
});

test('an undo right after choosing a colour for a label keeps the name that was just typed', async () => {
  const { id } = await call<Label>('labels.create', { label: 'Rain' });
  const isStored = (label: string, color: string | null) =>
    eventually(async () => expect(await call<Label>('labels.getOne', id)).toMatchObject({ label, color }));
  // The previous test ends on the page for labels. Leaving it first means that the page is opened
  // again after the label was created behind its back.
  await program.go('/novels');
  await program.go(`/novels/${novelId}/settings/labels`);
  await page.locator('input[aria-label=Rain]').click();
  // The click puts the caret somewhere in the word; End makes sure that the new text follows
  // "Rain".
  await page.keyboard.press('End');
  await page.keyboard.type(' and fog');
  // Nothing waits between the typing and this click, so the colour is chosen while the new name
  // may still be unsaved.
  await page.locator(`[data-label-id="${id}"] [aria-label="Select color: Green"]`).click();
  await isStored('Rain and fog', 'green');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  // Only the colour is taken back. If the undo restored the label as it was before both changes,
  // the name would be "Rain" again.
  await isStored('Rain and fog', null);
});

test('an outdated list that arrives late does not reset the order of labels', async () => {
  await program.go('/novels');
  for (const { id } of await call<Label[]>('labels.getList')) await call('labels.delete', id);
  for (const label of ['Rain', 'Fog']) await call('labels.create', { label });
  await program.go(`/novels/${novelId}/settings/labels`);
  await page.waitForSelector('input[aria-label=Fog]');
  // Returns the names in document order, which is the order that the writer sees.
  const shown = () =>
    page.$$eval('input[aria-label=Rain], input[aria-label=Fog]', (all) =>
      all.map(({ ariaLabel }) => ariaLabel),
    );
  const { router } = program.program;
  // Taken before the spy replaces the method. Without this reference, the replacement could not
  // pass requests on to the real router.
  const answer = router.handleRequest.bind(router);
  const [released, release] = deferred();
  // Builds the race. A list is read at once but delivered a second later, and `isRead` tells the
  // test that the old order has been read. Reordering waits for `release`, so until then the store
  // keeps Rain before Fog.
  const isRead = new Promise<void>((resolve) => {
    vi.spyOn(router, 'handleRequest').mockImplementation(async (channel, ...rest) => {
      if (channel === labels.reorder.channel) await released;
      const result = await answer(channel, ...rest);
      if (channel === labels.getList.channel) {
        resolve();
        await new Promise((wait) => setTimeout(wait, 1000));
      }
      return result;
    });
  });
  // Registered as a cleanup instead of written at the end, so the router is restored even if an
  // expectation fails.
  onTestFinished(() => void vi.restoreAllMocks());
  await page.locator('[aria-label=Rain] [aria-label="Select color: Green"]').click();
  await isRead;
  // Clicked after the old list was read and before it is delivered. That list says Rain, Fog; the
  // page must keep showing Fog, Rain.
  await click('Sort Labels');
  await page.waitForSelector('[aria-label=Rain] [aria-pressed=true]');
  expect(await shown()).toEqual(['Fog', 'Rain']);
  release();
});

test('the writer can leave while they rename a label that was deleted elsewhere', async () => {
  const { id } = await call<Label>('labels.create', { label: 'Fog' });
  await program.go(`/novels/${novelId}/settings/labels`);
  await page.locator(`[data-label-id="${id}"] input`).click();
  // The field still has the focus, so the letters typed next belong to a label that no longer
  // exists.
  await call('labels.delete', id);
  await page.keyboard.type('gy');
  // There is no expectation: the test passes if this navigation succeeds.
  await program.go('/novels');
});

test('tense and point of view are saved even if the writer leaves at once', async () => {
  await program.go(`/novels/${novelId}/settings/writing`);
  await click('Present Tense');
  await click('1st Person');
  await program.go(`/novels/${novelId}/settings/labels`);
  // Read once, without `eventually`: both choices must be stored by the time the other page has
  // opened.
  expect(await call('novels.getOne', novelId)).toMatchObject({
    tense: 'present',
    pov: { type: 'first_person' },
  });
});

test('settings that are only opened do not seem to be saved', async () => {
  await program.go(`/novels/${novelId}/settings/labels`);
  const indicator = await page.waitForSelector('[data-saving-status=saved]');
  // The array lives in the page, and the handle refers to it. The observer goes on adding to it
  // while the test opens other pages, and `jsonValue` fetches the entries at the end. An empty
  // array means that the status never left "saved".
  const changes = await indicator!.evaluateHandle((element) => {
    const statuses: unknown[] = [];
    new MutationObserver(() => statuses.push(element.getAttribute('data-saving-status'))).observe(element, {
      attributeFilter: ['data-saving-status'],
    });
    return statuses;
  });
  await program.go(`/novels/${novelId}/settings/meta`);
  // Waiting for a text of each page ensures that it was really shown before the test moves on.
  await see('Remove novel');
  await program.go(`/novels/${novelId}/settings/writing`);
  await see('Present Tense');
  expect(await changes.jsonValue()).toEqual([]);
});

test('a check setting that is changed right after the language of the novel leaves the checks in the new one', async () => {
  await call('novels.update', novelId, { language: 'en-US' });
  await program.go(`/novels/${novelId}/settings/labels`);
  await program.go(`/novels/${novelId}/settings/writing`);
  await page.locator('[role=combobox]::-p-text(English (United States))').click();
  // Holds back reads of the preferences for three seconds, so that the check setting below is
  // changed before the page can receive preferences with the new language.
  delayRequest(program, novelPreferences.get.channel, () => new Promise((wait) => setTimeout(wait, 3000)));
  await page.locator('[role=option]::-p-text(English (United Kingdom))').click();
  await program.go(`/novels/${novelId}/settings/spellcheck`);
  await page.locator('label::-p-text(Plain English suggestions)').click();
  await eventually(async () => {
    const { spellcheckSettings } = await call<NovelPreferences>('novelPreferences.get', novelId);
    // The array has to match completely, so "en-US" may not remain beside "en-GB".
    expect(spellcheckSettings).toMatchObject({ plainEnglishReplaceRuleEnabled: true, locales: ['en-GB'] });
  });
});

test('a writer who asks for language data learns that none is published yet', async () => {
  await program.go(`/novels/${novelId}/settings/spellcheck`);
  await choose('Spellcheck languages', 'Ukrainian');
  await see('No language data is published yet.');
  await page.keyboard.press('Escape');
});

test('a setting that is changed back during its save stays changed back', async () => {
  await call('novels.update', novelId, { tense: 'past' });
  await program.go(`/novels/${novelId}/settings/writing`);
  // The click on "Present Tense" is a change only if the page already shows the past tense that
  // was stored above.
  await page.waitForSelector('button[aria-pressed=true]::-p-text(Past Tense)');
  const [delayed, release] = deferred();
  const line = delayRequest(program, novels.update.channel, () => delayed);
  await click('Present Tense');
  // The first save must be under way before the writer changes back. Otherwise the second click
  // could come before any request was sent, and nothing would overlap.
  await eventually(() =>
    expect(line.mock.calls.map(([channel]) => channel)).toContain(novels.update.channel),
  );
  await click('Past Tense');
  release();
  await page.waitForSelector('[data-saving-status=saved]');
  expect(await call('novels.getOne', novelId)).toMatchObject({ tense: 'past' });
});

test('a setting that could not be saved is sent again', async () => {
  await call('novels.update', novelId, { tense: 'past' });
  await program.go(`/novels/${novelId}/settings/writing`);
  await page.waitForSelector('button[aria-pressed=true]::-p-text(Past Tense)');
  let failures = 0;
  delayRequest(program, novels.update.channel, () => {
    failures += 1;
    // Only the first attempt fails. The test clicks just once, so the present tense can be stored
    // only if the page sends the change again by itself.
    if (failures === 1) throw new Error('The disk is full.');
  });
  await click('Present Tense');
  await eventually(async () =>
    expect(await call('novels.getOne', novelId)).toMatchObject({ tense: 'present' }),
  );
});

test('the popover of an automatic correction tells why it is not available', async () => {
  const spellcheckSettings = { dashPunctuationPolicy: 'off', apostrophePolicy: 'off' };
  await call('novelPreferences.save', { novelId, spellcheckSettings });
  await program.go(`/novels/${novelId}/settings/spellcheck`);
  for (const [field, condition] of [
    ['Apostrophe style', 'when Apostrophe style is set to Typographic or Typewriter'],
    ['Dash punctuation', 'when Dash punctuation is set to Editorial dashes'],
  ]) {
    // Both fields have a button with the same name, so the search starts at the label and stays
    // within the block two levels above it.
    const button = `//label[.="${field}"]/../..//button[@aria-label="Autocorrect"]`;
    await page.locator(`::-p-xpath(${button})`).click();
    await see(condition!);
    await page.keyboard.press('Escape');
    // The popover must be gone before the next round, which looks for another text and clicks
    // another button.
    await page.waitForFunction(() => !document.querySelector('.MuiPopover-root'));
  }
});

test('a double click on "Remove" removes one ignored finding, and the next one gets the focus; all name their scene', async () => {
  const [act] = await call<Act[]>('acts.getOutline', novelId);
  const finding = { novelId, sceneId: act!.chapters![0]!.scenes![0]!.id, surface: 'default', ruleId: 'rule' };
  // The findings differ only in their matched text, which is enough for them to count as three.
  for (const matchedText of ['one', 'two', 'three'])
    await call('ignoredGrammarOccurrences.create', { ...finding, matchedText, prefix: '', suffix: '' });
  const left = () => call<unknown[]>('ignoredGrammarOccurrences.list', { novelId });
  await program.go(`/novels/${novelId}/settings/writing`);
  await program.go(`/novels/${novelId}/settings/spellcheck`);
  // After the first click, the next finding may move under the pointer. The second click must not
  // remove it: of three findings, two have to remain.
  await page.locator('button::-p-text(Remove)').click({ count: 2, delay: 100 });
  await page.waitForFunction(() => document.activeElement?.textContent === 'Remove');
  await eventually(async () => expect(await left()).toHaveLength(2));
  expect(await page.$$('button::-p-text(Remove)')).toHaveLength(2);
  await useUkrainian(page);
  await see('Сцена 1');
});

test('a word for the dictionary is kept when the writer goes back before they complete it', async () => {
  // Gives the browser history an entry to go back to, and makes the page for spelling open afresh.
  await program.go(`/novels/${novelId}/settings/writing`);
  await program.go(`/novels/${novelId}/settings/spellcheck`);
  await page.locator('[placeholder="+ Add Words"]').click();
  // The word is not confirmed with Enter, so leaving the page has to store it.
  await page.keyboard.type('Zorvath');
  await page.goBack();
  await eventually(async () => {
    const { spellcheckSettings } = await call<NovelPreferences>('novelPreferences.get', novelId);
    expect(spellcheckSettings).toMatchObject({ customWords: ['Zorvath'] });
  });
});

test('a word is typed without delay into a dictionary with thousands of words', async () => {
  const customWords = Array.from({ length: 3000 }, (_, number) => `Zorvath${number}`);
  // A separate novel keeps the 3000 words out of the dictionary that the other tests use.
  const { id } = await call<Novel>('novels.create', { title: 'The Tongues' });
  await call('novelPreferences.save', { novelId: id, spellcheckSettings: { customWords } });
  await program.go(`/novels/${id}/settings/spellcheck`);
  await page.locator('[placeholder="+ Add Words"]').click();
  // The clock starts once the field is clicked, so opening the page does not count. With ten
  // letters, the limit allows 0.4 s for each key.
  const start = performance.now();
  await page.keyboard.type('Quenzelisk');
  // The word takes 0.4 s, but 9 s if each key renders the whole dictionary.
  expect(performance.now() - start).toBeLessThan(4000);
});

test('the settings for automatic summaries are stored, and drop a model that becomes unavailable', async () => {
  const settings = async () =>
    (await call<NovelPreferences>('novelPreferences.get', novelId)).autoSummarySettings;
  const connection = await call<ProviderConnection>('llmProviders.create', {
    providerKey: 'ollama',
    name: 'Study',
    settings: { model: 'model-a' },
  });
  await program.go(`/novels/${novelId}/settings/writing`);
  await choose('Mode', 'Smart');
  // Counts the hints about missing prompts. Smart mode needs two prompts, so the count starts at 2
  // and drops to 1 when the prompt for regenerating is chosen.
  const lacks = () =>
    page.$$eval('p', (all) => all.filter((p) => p.textContent?.includes('needs a prompt')).length);
  expect(await lacks()).toBe(2);
  await choose('Regenerate prompt', 'Scene Summary');
  expect(await lacks()).toBe(1);
  // The writer picks the connection by its name; what is stored is its id together with the model
  // from its settings.
  await choose('Model override', 'Study');
  await eventually(async () =>
    expect(await settings()).toMatchObject({
      mode: 'smart',
      regeneratePromptId: expect.any(String),
      updatePromptId: null,
      model: { connectionId: connection.id, modelId: 'model-a' },
    }),
  );
  // The connection is disabled while the page is open. The page has to notice this without being
  // reloaded, and clear the model but keep the mode.
  await call('llmProviders.update', connection.id, { enabled: false });
  await see('Selected auto-summary model is no longer available.');
  await eventually(async () => expect(await settings()).toMatchObject({ mode: 'smart', model: null }));
});

test('only the chosen scenes are exported, and a notice shows the result', async () => {
  const [act] = await call<Act[]>('acts.getOutline', novelId);
  const chapter = act!.chapters![0]!;
  await call('scenes.update', chapter.scenes![0]!.id, { content: paragraph('The river rose.') });
  const other = await call<Scene>('scenes.create', { chapterId: chapter.id, subtitle: 'Left out' });
  await call('scenes.update', other.id, { content: paragraph('Nobody reads this.') });
  await program.go('/novels');
  await program.go(`/novels/${novelId}/settings/export`);
  // The scenes were changed without the page, so it is loaded anew. The wait for the navigation
  // starts before the reload, or it could miss it.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
  // Replaces the save dialog of the system. Each answer below serves one export: null stands for a
  // cancelled dialog, and "nowhere" is a folder that was never created.
  const dialog = vi.spyOn(program.program.desktop, 'askWhereToSave');

  dialog.mockResolvedValueOnce(null);
  await click('Export “The Weir”');
  await see('Export cancelled.');
  dialog.mockResolvedValueOnce(join(folder, 'nowhere', 'weir.docx'));
  await click('Export “The Weir”');
  await see(`its folder does not exist: ${join(folder, 'nowhere', 'weir.docx')}`);

  const path = join(folder, 'weir.docx');
  dialog.mockResolvedValueOnce(path);
  await page.locator('label::-p-text(Left out)').click();
  await page.locator('label::-p-text(Headings)').click();
  await click('Export “The Weir”');
  await see(`Novel exported to ${path}`);
  // A docx file is a zip archive, and its main text is in this entry.
  const text = readEntry(readFileSync(path), 'word/document.xml');
  expect(text).toContain('Scene 1');
  expect(text).toContain('The river rose.');
  expect(text).not.toContain('Nobody reads this.');

  // On a machine without a save dialog, the page asks for the path.
  dialog.mockRestore();
  // Puts other content at the path, so that a changed file proves the second export.
  writeFileSync(path, 'An older export.');
  await click('Export “The Weir”');
  await page.waitForSelector('[role=dialog] input:focus');
  // The path is entered without an extension. The export still meets the existing "weir.docx", so
  // the page asks whether to replace it.
  await page.locator('[role=dialog] input').fill(join(folder, 'weir'));
  await click('Save');
  await click('Replace');
  await eventually(async () => expect(readFileSync(path, 'utf8')).not.toBe('An older export.'));
});

test('a notice names the deleted prompt that the sample novel needs', async () => {
  // A large page, so that the prompt is found in a single request.
  const prompts = await call<Prompt[]>('prompts.getList', { page: 1, perPage: 500 });
  await call('prompts.delete', prompts.find(({ name }) => name === 'General Prose Generation')!.id);
  await program.go('/novels');
  await click('See Sample Novel');
  await see('uses the prompt "General Prose Generation", which you have deleted');
  expect(await page.evaluate(() => document.activeElement!.textContent)).toBe('See Sample Novel');
});

test('the language of the program can be changed repeatedly by keyboard', async () => {
  await program.go('/settings');
  await (await page.waitForSelector('#locale'))!.focus();
  // Hides the outer `choose`. Enter opens the list, the arrow moves by one language, and Enter
  // confirms it. The focus must be back on the field before the next round, because the keys go to
  // whatever has it.
  const choose = async (arrowKey: 'ArrowDown' | 'ArrowUp', heading: string) => {
    for (const key of ['Enter', arrowKey, 'Enter'] as const) await page.keyboard.press(key);
    await see(heading);
    await page.waitForSelector('#locale:focus');
  };
  await choose('ArrowDown', 'Мова програми');
  // Also returns the program to English, which the next test needs to find the menu by its label.
  await choose('ArrowUp', 'App language');
});

test('a switch in a menu reacts to the mouse', async () => {
  await page.locator('[aria-label="AI & Support"]').click();
  const isOn = () => page.$eval('[role=menuitemcheckbox]', (item) => item.ariaChecked);
  // The switch lies inside the menu item. If both reacted to one click, the state would change
  // twice and seem unchanged.
  await page.locator('[role=menuitemcheckbox] .MuiSwitch-root').click();
  await eventually(async () => expect(await isOn()).toBe('true'));
  await page.locator('[role=menuitemcheckbox] .MuiSwitch-root').click();
  await eventually(async () => expect(await isOn()).toBe('false'));
  await page.keyboard.press('Escape');
});
