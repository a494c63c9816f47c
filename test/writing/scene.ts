import { afterAll, beforeAll, expect } from 'vitest';
import { type DocumentNode, docToPlainText } from '#shared/documents/index';
import type { ModelConfig } from '#shared/records/models';
import type { Prompt } from '#shared/records/prompts';
import type { Act, Scene } from '#shared/records/structure';
import {
  page,
  pressWithControl,
  program,
  putCaretAfter as putCaretIn,
  startOnce as startProgramOnce,
  textIn,
} from '../manuscript/novel';
import { startModels } from '../support/models';
import { patience as timeout } from '../support/waiting';

export { page, program, textIn };

/** The simulated model service. */
export let models: Awaited<ReturnType<typeof startModels>>;

export const patience = { timeout };
export const answer = 'The river rose.\n\nNobody slept.';
/** Settings of the service: an answer that does not end during a test, and a short one. */
export const slowly = { pace: 150, play: () => ({ text: 'The river rose. '.repeat(500) }) };
export const quickly = { pace: 20, play: () => ({ text: answer }) };

export const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;

/** Starts the program and the service for all tests of a file. */
export function startOnce() {
  startProgramOnce();
  beforeAll(async () => {
    models = await startModels(quickly);
    await page.setViewport({ width: 1300, height: 900 });
    const { id } = await call<{ id: string }>('llmProviders.create', models.connection('ollama'));
    await call('llmProviders.test', id);
  });
  afterAll(() => models?.stop());
}

export const paragraph = (text: string, id: string): DocumentNode => ({
  type: 'paragraph',
  attrs: { id },
  content: [{ type: 'text', text }],
});
export const beat = (id: string): DocumentNode => ({
  type: 'beat',
  attrs: { id },
  content: [paragraph('Ann wakes her brother and they take the boat.', `${id} text`)],
});

/** Opens a new novel with one scene in the manuscript. Returns the id of the scene. */
export async function open(...content: DocumentNode[]) {
  const novel = await call<{ id: string }>('novels.create', { title: 'The Weir' });
  const [act] = await call<Act[]>('acts.getOutline', novel.id);
  const { id } = act!.chapters![0]!.scenes![0]!;
  await call('scenes.update', id, { content: { type: 'doc', content } });
  await page.evaluate((hash) => {
    location.hash = hash;
  }, `#/novels/${novel.id}/manuscript/all`);
  await page.waitForSelector(textIn(id));
  return id;
}

/** Opens a scene that is longer than the window. */
export const openLongScene = () =>
  open(...Array.from({ length: 30 }, (_, index) => paragraph(`The river rose ${index}.`, `line ${index}`)));

/** The text of the scene on the page, without the beats. */
export const shown = (sceneId: string) =>
  page.$eval(textIn(sceneId), (text) =>
    [...text.children]
      .filter((block) => block.tagName === 'P')
      .map((block) => block.textContent)
      .join('|'),
  );
export async function stored(sceneId: string) {
  const { content } = await call<Scene>('scenes.getOne', sceneId);
  return docToPlainText(content, { excludeNodeTypes: ['beat'] }).replaceAll('\n\n', '|');
}

export const openNovelId = () => page.evaluate(() => location.hash.split('/')[2]);
export const click = (name: string) => page.locator(`.scene button::-p-text(${name})`).click();
/** Discards a text when it is complete. Until then the button moves down with each new paragraph. */
export const discard = async () => {
  await page.locator('.scene button::-p-text(Apply)').wait();
  await click('Discard');
};
export const generate = () => click('General Prose Generation');
export const undo = () => pressWithControl(page, 'z');
export const redo = () => pressWithControl(page, 'y');
/** Presses a key until the scene is as expected. A slow machine divides what was typed into several undo steps. */
export const pressUntil = (press: () => Promise<unknown>, sceneId: string, expected: string) =>
  expect
    .poll(async () => {
      await press();
      return shown(sceneId);
    }, patience)
    .toBe(expected);
export const putCaretAfter = (sceneId: string, words: string) => putCaretIn(page, sceneId, words);

export const rewriteScene = async () => {
  await page.locator('[aria-label="Act 1 Chapter 1 Scene 1 Actions"]').click();
  await page.locator('[role=menuitem]::-p-text(Rewrite scene text)').click();
  await page.locator('[role=menuitem]::-p-text(Make longer)').click();
};

export const summarizeScene = async () => {
  await page.locator('[aria-label="Act 1 Chapter 1 Scene 1 Actions"]').click();
  await page.locator('[role=menuitem]::-p-text(Summarize the Scene)').click();
  await page.locator('[role=menuitem]::-p-text(Scene Summary)').click();
};

export const rewriteSelection = async () => {
  await page.locator('[aria-label="Rewrite selected text"]').click();
  await page.locator('[role=menuitem]::-p-text(Make longer)').click();
};

/** A button in the panel of a rewrite. */
export const rewriteButton = (name: string) =>
  page.locator(`[data-testid=scene-rewrite-panel] button::-p-text(${name})`);

/** Turns on automatic summaries, which are written again after each accepted text. */
export const letSummariesFollow = async (
  mode: 'regenerate' | 'smart' = 'regenerate',
  model: ModelConfig | null = null,
) => {
  const prompts = await call<Prompt[]>('prompts.getList', { page: 1, perPage: 200 });
  const { id } = prompts.find(({ type }) => type === 'scene_summarization')!;
  const prompt = { regeneratePromptId: id, updatePromptId: id, model };
  const autoSummarySettings = { ...prompt, mode, includeRewriteApply: true };
  await call('novelPreferences.save', { novelId: await openNovelId(), autoSummarySettings });
};
