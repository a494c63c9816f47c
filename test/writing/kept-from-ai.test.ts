import { expect, test } from 'vitest';
import { floaterOverlay } from '#shared/channels/index';
import type { DocumentNode } from '#shared/documents/index';
import { sendToWindow } from '../../src/main/app/broadcast';
import type { Asked } from '../support/models';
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
  rewriteButton,
  rewriteScene,
  startOnce,
} from './scene';

startOnce();

const hidden = (id: string): DocumentNode => ({
  type: 'collapsible',
  attrs: { id, title: 'Hemlock', hideFromAi: true },
  content: [paragraph('It was the hemlock.', `${id} text`)],
});
const document = (...content: DocumentNode[]) => ({ type: 'doc', content });

/** Plays a model that calls all reading tools, and then answers. */
const readEverything =
  (ids: Record<'scene' | 'note' | 'entry', string>) =>
  ({ messages, tools }: Asked) => {
    if (!tools.length || messages.at(-1)!.role === 'tool') return { text: answer };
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
  const ann = { novelId, name: 'Ann', type: 'character', notes: 'Buys hemlock.' };
  const entry = await call<{ id: string }>('loreEntries.create', {
    ...ann,
    description: JSON.stringify(text),
  });
  const other = { novelId, name: 'Hemlock', type: 'object', aiVisibility: 'hidden' };
  await call('loreEntries.create', other);

  // A part of the pending text is hidden before it is accepted.
  await generate();
  await page.locator('.scene button::-p-text(Apply)').wait();
  const [line] = await page.$$('.scene p ::-p-text(Nobody slept.)');
  await line!.click({ count: 3 });
  await page.locator('[aria-label="Wrap in a section"]').click();
  await page.locator('[aria-label="Exclude from AI"]').click();
  await putCaretAfter(scene, 'Nobody');
  await page.keyboard.type(' but hemlock');
  const summary = async () => (await call<{ summary: string }>('scenes.getOne', scene)).summary;
  await click('Apply');
  await expect.poll(summary, patience).toBe(answer);

  // The scene has three parts beside the beat and the hidden sections.
  await rewriteScene();
  for (let part = 0; part < 3; part += 1) await rewriteButton('Apply').click();
  sendToWindow(program.program.windows.main, floaterOverlay.onDialogueRequest, { sourceId: entry.id });
  await page.locator('.MuiPopper-root button::-p-text(Apply)').click();

  for (const [tab, { id }] of Object.entries({ 'Note Book': note, 'Lore Book': entry })) {
    await page.locator(`aside [role=tab][aria-label="${tab}"]`).click();
    await page.locator(`[data-stop="${id}"]`).click();
    await page.locator('[role=dialog] .ProseMirror ::-p-text(It was Ann.)').click({ count: 3 });
    // In the lore, this opens the toolbar.
    await page.keyboard.down('Alt');
    await page.keyboard.press('F10');
    await page.keyboard.up('Alt');
    await page.locator('[aria-label="Rewrite selected text"]:not(:disabled)').click();
    await page.locator('[role=menuitem]::-p-text(Make longer)').click();
    await rewriteButton('Apply').click();
    await page.keyboard.press('Escape');
    await page.waitForSelector('[role=dialog]', { hidden: true });
  }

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
  await page.waitForSelector('[role=feed] ::-p-text(Nobody slept.)');

  const requests = models.requests.map(({ body }) => JSON.stringify(body));
  expect(requests.filter((request) => request.includes('Morning came slowly.'))).not.toEqual([]);
  expect(requests.filter((request) => /hemlock/i.test(request))).toEqual([]);
});
