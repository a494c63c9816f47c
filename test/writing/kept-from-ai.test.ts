/*
 * Drives the running program through its window and its calls, and checks that text marked as kept
 * from the AI is in no request recorded by the fake model. The word "hemlock" is planted in the
 * places that must stay private, and "Morning came slowly." in a scene the model may read. The
 * tests share the `models` object: `models.setting` decides how the model plays, and
 * `models.requests` collects what was sent. A test empties that list once earlier requests may
 * rightly hold the word, and it hides text before it lets the question go out. `askers` and
 * `prepareQuestion` split asking into a preparation and a sending, so that the hiding can fall
 * between the two.
 */
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { floaterOverlay } from '#shared/channels/index';
import type { DocumentNode } from '#shared/documents/index';
import { sendToWindow } from '../../src/main/app/broadcast';
import { delayTimers, pressWithControl } from '../manuscript/novel';
import type { Asked } from '../support/models';
import { eventually } from '../support/waiting';
import {
  answer,
  beat,
  call,
  click,
  generate,
  letSummariesFollow,
  models,
  open,
  openNovelId,
  page,
  paragraph,
  patience,
  program,
  putCaretAfter,
  quickly,
  rewriteButton,
  rewriteScene,
  slowly,
  startOnce,
} from './scene';

startOnce();

/**
 * The word is both in the title and in the text of the section, so a leak of either one is caught.
 */
const hidden = (id: string): DocumentNode => ({
  type: 'collapsible',
  attrs: { id, title: 'Hemlock', hideFromAi: true },
  content: [paragraph('It was the hemlock.', `${id} text`)],
});
/**
 * The spread is shallow and `attrs` is replaced as a whole, so the id and the title have to be
 * repeated. The section starts out readable, and the tests hide it later with the button.
 */
const visible = (id: string) => ({ ...hidden(id), attrs: { id, title: 'Hemlock', hideFromAi: false } });
const document = (...content: DocumentNode[]) => ({ type: 'doc', content });

/** Waits until a model has read the scene, and expects that no request has the hidden word. */
async function expectNoHemlock() {
  // Searches the whole request as JSON, so a word in a system prompt, a message or a tool result
  // counts alike.
  const requestsWith = (words: RegExp) =>
    models.requests.map(({ body }) => JSON.stringify(body)).filter((request) => words.test(request));
  // Without this wait the next check would pass on an empty list. The readable sentence proves
  // that the scene did reach a model.
  await expect.poll(() => requestsWith(/Morning came slowly\./), patience).not.toEqual([]);
  // Looks at all requests since the list was last emptied, not just the one with the scene. Case
  // is ignored, because the titles and names have "Hemlock" and the sentences "hemlock".
  expect(requestsWith(/hemlock/i)).toEqual([]);
}

/** Plays a model that calls all reading tools, and then answers. */
const readEverything =
  (ids: Record<'scene' | 'note' | 'entry', string>) =>
  ({ messages, tools }: Asked) => {
    // Requests without tools get plain text at once. In a chat the first turn makes the calls, and
    // the next one ends with a tool's result and gets the answer, so the exchange stops after one
    // round.
    if (!tools.length || messages.at(-1)!.role === 'tool') return { text: answer };
    // What a tool returns is sent back to the model in the next request, and so a leak in any of
    // these tools shows up in `models.requests`. The words "it was" begin the readable and the
    // hidden sentences alike, so the searches have a reason to find both.
    const parameters: Record<string, object> = {
      get_story_structure: {},
      get_novel_outline_snapshot: { includeManuscriptPreview: true },
      analyze_scene_summary_alignment: {},
      search_scenes_by_phrase: { query: 'it was' },
      get_scenes: { ids: [ids.scene] },
      search_notes: { query: 'it was' },
      get_notes: { ids: [ids.note] },
      search_lore_entries: { query: 'it was' },
      list_lore_entries: {},
      get_lore_entry: { id: ids.entry },
      list_lore_fields: {},
    };
    return { calls: Object.entries(parameters).map(([name, args]) => ({ name, arguments: args })) };
  };

test('no request of a day of writing has a word that is kept from the AI', async () => {
  const scene = await open(
    paragraph('It was late.', 'a'),
    hidden('b'),
    beat('first'),
    paragraph('Morning came slowly.', 'c'),
  );
  const novelId = await openNovelId();
  await letSummariesFollow('smart');
  await call('scenes.update', scene, { summary: 'It rains.' });
  const text = document(paragraph('It was Ann.', 'd'), hidden('e'));
  const note = await call<{ id: string }>('notes.create', { novelId, name: 'Ideas', content: text });
  // The entry itself may be read, but its `notes` hold the word, so this field must stay out even
  // when Ann is sent.
  const ann = { novelId, name: 'Ann', type: 'character', notes: 'Buys hemlock.' };
  const entry = await call<{ id: string }>('loreEntries.create', {
    ...ann,
    description: JSON.stringify(text),
  });
  // Here the name is the secret, so even a list of entry names would give it away.
  const other = { novelId, name: 'Hemlock', type: 'object', aiVisibility: 'hidden' };
  await call('loreEntries.create', other);

  // A part of the pending text is hidden before it is accepted.
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  // `$$` does not wait for elements, so the Apply button is awaited first. The triple click then
  // selects the paragraph that is to be wrapped.
  const [line] = await page.$$('.scene p ::-p-text(Nobody slept.)');
  await line!.click({ count: 3 });
  await page.locator('[aria-label="Wrap in a section"]').click();
  await page.locator('[aria-label="Exclude from AI"]').click();
  // The word is typed only after the section is excluded, so no request before this point could
  // rightly contain it.
  await putCaretAfter(scene, 'Nobody');
  await page.keyboard.type(' but hemlock');
  const summary = async () => (await call<{ summary: string }>('scenes.getOne', scene)).summary;
  await click('Apply');
  // The summary was "It rains." until now. Once it equals the answer, the automatic request that
  // follows the accepted text has been made.
  await expect.poll(summary, patience).toBe(answer);

  // The scene has three parts beside the beat and the hidden sections.
  await rewriteScene();
  for (let part = 0; part < 3; part += 1) await rewriteButton('Apply').click();
  sendToWindow(program.program.windows.main, floaterOverlay.onDialogueRequest, { sourceId: entry.id });
  // The line may be below the edge of the window, and its buttons with it.
  await page.waitForSelector('.MuiPopper-root button::-p-text(Apply)');
  await page.$eval('.scene [data-ai-call]', (line) => line.scrollIntoView({ block: 'center' }));
  await page.locator('.MuiPopper-root button::-p-text(Apply)').click();

  // The keys are the labels of the tabs, and the values are the records whose dialogs are opened.
  for (const [tab, { id }] of Object.entries({ 'Note Book': note, 'Lore Book': entry })) {
    await page.locator(`aside [role=tab][aria-label="${tab}"]`).click();
    await page.locator(`[data-stop="${id}"]`).click();
    // Selects just the readable paragraph. The hidden section comes right after it in the same
    // document, where it could slip in as context.
    await page.locator('[role=dialog] .ProseMirror ::-p-text(It was Ann.)').click({ count: 3 });
    // In the lore, this opens the toolbar.
    await page.keyboard.down('Alt');
    await page.keyboard.press('F10');
    await page.keyboard.up('Alt');
    await page.locator('[aria-label="Rewrite selected text"]:not(:disabled)').click();
    await page.locator('[role=menuitem]::-p-text(Make longer)').click();
    await rewriteButton('Apply').click();
    await page.keyboard.press('Escape');
    // The dialog has to be gone before the next round clicks a tab in the sidebar.
    await page.waitForSelector('[role=dialog]', { hidden: true });
  }

  // Set after the rewritings, so the earlier steps ran with the model's previous setting and the
  // chat now uses the tools.
  models.setting.play = readEverything({ scene, note: note.id, entry: entry.id });
  await page.locator('aside [role=tab][aria-label="Chat"]').click();
  // A notice may cover the button.
  await page.locator('aside [aria-label="Attach story context"]').wait();
  await page.focus('aside [aria-label="Attach story context"]');
  await page.keyboard.press('Enter');
  for (const [tab, name] of Object.entries({ Lore: 'Ann', Notes: 'Ideas', Scenes: 'Scene 1' })) {
    await page.locator(`[role=dialog] [role=tab]::-p-text(${tab})`).click();
    await page.locator(`[role=dialog] li ::-p-text(${name})`).click();
  }
  await page.keyboard.press('Escape');
  await page.locator('aside:has([aria-label="Send chat message"]) [role=textbox]').click();
  await page.keyboard.type('What was it?');
  await page.keyboard.press('Enter');
  // With tools on offer, this text comes only after their results were sent, so the requests that
  // carry them are already recorded.
  await page.waitForSelector('[role=feed] ::-p-text(Nobody slept.)');

  // This test never empties the list, so the check covers the beat, the summaries, the rewritings,
  // the dialogue and the chat together.
  await expectNoHemlock();
});

test('the menu for rewriting follows the settings that keep lore from the AI', async () => {
  await open(paragraph('It was late.', 'a'));
  const novelId = await openNovelId();
  const create = async (member: string, input: object) =>
    (await call<{ id: string }>(`${member}.create`, { novelId, ...input })).id;
  const detail = await create('loreFields', { name: 'Guilt', type: 'text' });
  const contents = JSON.stringify(document(paragraph('It was Ann.', 'd')));
  // The field's value is stored under the id of the detail, and its document is a JSON string.
  const ann = await create('loreEntries', { name: 'Ann', fields: { [detail]: { textarea: { contents } } } });
  await page.locator('aside [role=tab][aria-label="Lore Book"]').click();
  await page.locator(`[data-stop="${ann}"]`).click();
  await page.locator('[role=dialog] .ProseMirror ::-p-text(It was Ann.)').click({ count: 3 });
  await page.keyboard.down('Alt');
  await page.keyboard.press('F10');
  await page.keyboard.up('Alt');
  // Both helpers wait for a button in the toolbar, which stays open while the settings change
  // below. They fail by timing out if the change does not reach the open dialog.
  const isOffered = () => page.waitForSelector('[aria-label="Rewrite selected text"]:not(:disabled)');
  const isRefused = (reason: string) =>
    page.waitForSelector(`[aria-label^="Never sent to the AI: ${reason}"]`);
  await isOffered();
  await call('loreFields.update', detail, { aiContext: 'never' });
  await isRefused('the settings of this detail');
  // Allows the detail again, so that the next refusal can come only from the entry's own
  // visibility.
  await call('loreFields.update', detail, { aiContext: 'always' });
  await isOffered();
  await call('loreEntries.update', ann, { aiVisibility: 'hidden' });
  await isRefused('it is hidden');
});

/** The places that can ask a model. Each prepares its question and returns a function that sends it. */
const askers: Record<string, (story: { scene: string; ann: string }) => Promise<() => Promise<unknown>>> = {
  'a beat': async () => generate,
  'a rewriting': async () => rewriteScene,
  async 'a summary'() {
    return async () => {
      await page.locator('[aria-label="Act 1 Chapter 1 Scene 1 Actions"]').click();
      await page.locator('[role=menuitem]::-p-text(Summarize the Scene)').click();
      await page.locator('[role=menuitem]::-p-text(Scene Summary)').click();
    };
  },
  // Accepting the generated text is what sets off the summary, so the text is generated during
  // preparation and just the click on Apply is left for later.
  async 'an automatic summary'() {
    await letSummariesFollow();
    await generate();
    await page.locator('.scene button::-p-text(Apply)').wait();
    return () => click('Apply');
  },
  'a line of dialogue':
    async ({ ann }) =>
    async () =>
      sendToWindow(program.program.windows.main, floaterOverlay.onDialogueRequest, { sourceId: ann }),
  async 'a chat'() {
    await page.locator('aside [role=tab][aria-label="Chat"]').click();
    return prepareQuestion(page);
  },
  async 'a chat in its own window'() {
    await call('chat.createConversation', { novelId: await openNovelId(), title: 'Plot' });
    await page.locator('aside [role=tab][aria-label="Chat"]').click();
    await page.locator('[aria-label="Open chat in separate window"]').click();
    // The new window takes time to open. The failing `expect` makes `eventually` try again until a
    // second window is listed.
    const window = await eventually(async () => {
      const [, opened] = await program.windows();
      expect(opened).toBeDefined();
      return opened!;
    });
    return prepareQuestion(window);
  },
  async 'a character in its floater'({ ann }) {
    const pinned = { sourceId: ann, initials: 'A', label: 'Ann', pinned: true };
    await eventually(async () =>
      expect(await program.call('floaterOverlay.setPinnedSource', pinned)).toMatchObject({ success: true }),
    );
    const frame = await page.waitForFrame((candidate) => candidate.url().endsWith('#/floaters-overlay'));
    for (const button of ['Floater A', 'Show character chat for Ann'])
      await (await frame.waitForSelector(`[aria-label^="${button}"]`))!.evaluate((element) =>
        (element as HTMLElement).click(),
      );
    const field = 'textarea:not([disabled]):not([aria-hidden])';
    // The keyboard types into whatever has the focus, so typing has to wait until the field has
    // it.
    await frame.waitForSelector(`${field}:focus`);
    await page.keyboard.type('What was it?');
    return async () => {
      await frame.focus(field);
      await pressWithControl(page, 'Enter');
    };
  },
};

/**
 * Types the question without sending it. The returned function focuses the field again, because a
 * click on the button that hides a section may have moved the focus in the meantime.
 */
async function prepareQuestion(window: Page) {
  const field =
    'aside:has([aria-label="Send chat message"]) [role=textbox], [role=textbox][aria-label="Ask about your story…"]';
  await window.locator(field).click();
  await window.keyboard.type('What was it?');
  return async () => {
    await window.focus(field);
    await window.keyboard.press('Enter');
  };
}

// Each asker becomes a test of its own, with its key in the title. Everything starts out readable
// and is hidden only after the question is prepared.
test.each(Object.entries(askers))('what was just hidden is not sent by %s', async (_, prepare) => {
  const scene = await open(
    paragraph('It was late.', 'a'),
    visible('b'),
    beat('first'),
    paragraph('Morning came slowly.', 'c'),
  );
  const novelId = await openNovelId();
  const create = async (member: string, input: object) =>
    (await call<{ id: string }>(`${member}.create`, { novelId, ...input })).id;
  const detail = await create('loreFields', { name: 'Guilt', type: 'dropdown' });
  await call('loreFieldSelectOptions.create', { loreFieldId: detail, label: 'Hemlock' });
  const plant = await create('loreEntries', { name: 'Hemlock', type: 'object' });
  const ann = await create('loreEntries', { name: 'Ann', type: 'character' });
  const note = await create('notes', { name: 'Ideas', content: document(paragraph('It was Ann.', 'd')) });
  models.setting.play = readEverything({ scene, note, entry: ann });
  const ask = await prepare({ scene, ann });

  // The page does not save the scene by itself before the model is asked.
  await delayTimers(page, 60_000, 1500);
  // These two calls are not awaited, so the question is asked right behind the changes, without
  // waiting for their replies.
  void call('loreEntries.update', plant, { aiVisibility: 'hidden' });
  void call('loreFields.update', detail, { aiContext: 'never' });
  await page.locator('[aria-label="Exclude from AI"]').click();
  // Requests made during the preparation, such as the beat before an automatic summary, could
  // rightly contain the word while it was still readable. Setting the length keeps the same array,
  // which the model goes on filling.
  models.requests.length = 0;
  await ask();
  await expectNoHemlock();
});

test('what is hidden while a chat’s model is answering is not read by its tools', async () => {
  const scene = await open(visible('b'), paragraph('Morning came slowly.', 'c'));
  const calls = [{ name: 'get_scenes', arguments: { ids: [scene] } }];
  // The first turn is 99 times 23 characters, or 2277, before the tool is called. At the slow pace
  // this leaves time to hide the section while the answer is still coming in.
  const play = ({ messages }: Asked) =>
    messages.at(-1)!.role === 'tool'
      ? { text: answer }
      : { text: 'I look into the scene. '.repeat(99), calls };
  Object.assign(models.setting, { pace: 200, play });
  onTestFinished(() => void Object.assign(models.setting, quickly));
  await page.locator('aside [role=tab][aria-label="Chat"]').click();
  await delayTimers(page, 60_000, 1500);
  await (await prepareQuestion(page))();
  // The first words in the feed prove that the model is already answering, so the hiding truly
  // happens in the middle of its turn.
  await page.locator('[role=feed] ::-p-text(I look)').wait();
  await page.locator('[aria-label="Exclude from AI"]').click();
  models.setting.pace = 0;
  await expectNoHemlock();
});

test('what is hidden in a passage while its rewriting waits behind another job is not sent', async () => {
  const scene = await open(
    paragraph('It was late.', 'a'),
    visible('b'),
    beat('first'),
    paragraph('Morning came slowly.', 'c'),
  );
  models.requests.length = 0;
  Object.assign(models.setting, slowly);
  onTestFinished(() => void Object.assign(models.setting, quickly));
  // The summary is the job that keeps the model busy. Its asker takes no arguments, so the values
  // passed here have no effect.
  await (await askers['a summary']!({ scene, ann: '' }))();
  // The rewriting may start only when the summary's request has arrived, or it might not have to
  // wait behind it.
  await expect.poll(() => models.requests, patience).not.toEqual([]);
  await rewriteScene();
  await rewriteButton('Stop').wait();
  await page.locator('[aria-label="Exclude from AI"]').click();
  // The summary was asked while the section was readable, so its request may hold the word and
  // must not count.
  models.requests.length = 0;
  Object.assign(models.setting, { ...quickly, pace: 0 });
  // The part with the section is refused, and the next one is sent.
  await page.locator('[data-testid=scene-rewrite-panel] ::-p-text(excluded from AI)').wait();
  await rewriteButton('Discard').click();
  await expectNoHemlock();
});

test('what is hidden in a rewriting is not sent before the writer has accepted it, nor are the old words', async () => {
  const scene = await open(paragraph('It was the hemlock.', 'a'));
  models.setting.play = () => ({ text: 'Morning came slowly.\n\nHemlock, they said.' });
  onTestFinished(() => void Object.assign(models.setting, quickly));
  await rewriteScene();
  await rewriteButton('Apply').wait();
  // Shift and Home select from the caret back to the start of the line, so the wrapping starts
  // from the word in the second proposed paragraph.
  await putCaretAfter(scene, 'Hemlock');
  await page.keyboard.down('Shift');
  await page.keyboard.press('Home');
  await page.keyboard.up('Shift');
  await page.locator('[aria-label="Wrap in a section"]').click();
  await page.locator('[aria-label="Exclude from AI"]').click();
  models.requests.length = 0;
  const calls = [{ name: 'get_scenes', arguments: { ids: [scene] } }];
  models.setting.play = ({ messages }: Asked) =>
    messages.at(-1)!.role === 'tool' ? { text: answer } : { calls };
  await page.locator('aside [role=tab][aria-label="Chat"]').click();
  await (await prepareQuestion(page))();
  // "Morning came slowly." is only in the proposed text, not in the old passage. The wait inside
  // therefore also proves that the model was given the pending words.
  await expectNoHemlock();

  // The old passage is hidden too, so it is not sent again.
  models.requests.length = 0;
  await rewriteButton('Retry').click();
  await page.locator('::-p-text(Rewrite is disabled when the selection includes)').wait();
  await rewriteButton('Discard').click();
  await page.locator('.scene ::-p-text(It was the hemlock.)').wait();
  // A refused rewriting may send nothing at all, so `expectNoHemlock` could wait in vain here. The
  // list is checked directly, and an empty one passes.
  expect(JSON.stringify(models.requests)).not.toMatch(/hemlock/i);
});
