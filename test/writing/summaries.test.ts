/*
 * Scene summaries are written here by a simulated model, and the tests watch what the page, the
 * store and the undo history make of them while they are under way and afterwards. A summary
 * starts in two ways: by accepting prose once `letSummariesFollow` has run, or through the scene's
 * menu with `summarizeScene`. Tests open novels of their own but share one page and one model
 * service, so what a test writes to `models.setting` stays for the next. That is why later tests
 * assign `quickly` again before they ask for anything.
 */
import { expect, test } from 'vitest';
import { ai } from '#shared/channels/index';
import type { ProviderConnection } from '#shared/records/models';
import type { Scene } from '#shared/records/structure';
import type { UndoHistoryEntry } from '#shared/records/undo';
import { labelsOf, setLabels } from '../manuscript/novel';
import { delayRequest } from '../support/delayed-requests';
import { deferred } from '../support/waiting';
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
  redo,
  rewriteButton,
  rewriteScene,
  shown,
  startOnce,
  summarizeScene,
  undo,
} from './scene';

startOnce();

test('letters typed into a summary that is being written go nowhere, and into it when it is complete', async () => {
  const scene = await open(paragraph('It was late.', 'a'), beat('first'));
  const novelId = await openNovelId();
  const { chapterId } = await call<Scene>('scenes.getOne', scene);
  // The second scene gives the caret a place outside the locked summary once the storyboard is
  // open.
  const other = await call<Scene>('scenes.create', { chapterId, summary: 'Rain.' });
  await call('scenes.update', scene, { summary: 'Ann waits.' });
  await letSummariesFollow();
  // The summary request is held back until `release` is called, so the lock lasts through both
  // views.
  const [released, release] = deferred();
  delayRequest(program, ai.generateSceneSummary.channel, () => released);
  await generate();
  await click('Apply');
  const parts = ['.scene-summary.locked', '.scene-summary-progress'];
  for (const part of parts) {
    await page.locator(part).wait();
    // The caret goes into the prose first. If the click on the locked part left it there, the
    // letters would turn up in the manuscript and the comparison below would fail.
    await putCaretAfter(scene, 'late.');
    await page.click(part);
    await page.keyboard.type(' Ann stood still.');
  }
  expect(await shown(scene)).toBe('It was late.|The river rose.|Nobody slept.');

  await program.go(`/novels/${novelId}/storyboard`);
  const otherCard = `.scene-card[data-scene-id="${other.id}"]`;
  for (const part of parts) {
    await page.locator(`${otherCard} .scene-summary [role=textbox]`).click();
    await page.click(part);
    await page.keyboard.type(' Ann stood still.');
  }
  expect(await page.$eval(`${otherCard} .scene-summary`, (text) => text.textContent)).toBe('Rain.');
  release();
  await page.waitForSelector('.locked', { hidden: true });
  // No click comes in between: the letters must reach the summary through the click made while it
  // was locked, and land behind the answer.
  await page.keyboard.type(' Ann left.');
  const summary = async () => (await call<Scene>('scenes.getOne', scene)).summary;
  await expect.poll(summary, patience).toBe(`${answer} Ann left.`);
});

test('the notice about a new summary covers no line of a long question to a chat', async () => {
  await open(paragraph('It was late.', 'a'), beat('first'));
  await letSummariesFollow();
  await page.locator('aside [role=tab][aria-label="Chat"]').click();
  await page.locator('aside [data-chat] .ProseMirror').click();
  // Twelve repetitions of 34 characters make 408, enough to wrap the question over several lines.
  await page.keyboard.type('Who has told Ann about the boats? '.repeat(12));
  await generate();
  await click('Apply');
  await page.locator('[role=alert] ::-p-text(Scene summary synced)').wait();
  const edge = (selector: string, side: 'top' | 'bottom') =>
    page.$eval(selector, (element, name) => element.getBoundingClientRect()[name], side);
  // Page coordinates grow downwards, so the notice has to end at a smaller value than the one at
  // which the chat field begins.
  expect(await edge('[role=alert]', 'bottom')).toBeLessThan(
    await edge('aside [data-chat] .ProseMirror', 'top'),
  );
});

test('a scene that is deleted while its summary is written gets none, and the deletion is the next step to undo', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  // The later source wins in `Object.assign`: the pace becomes 200 instead of 20, which leaves
  // time to delete the scene during the answer.
  Object.assign(models.setting, quickly, { pace: 200 });
  await summarizeScene();
  await expect.poll(() => models.answering.size, patience).toBe(1);
  await call('scenes.delete', scene);
  await page.locator('[data-testid=app-state-indicator]').click();
  // The history is read after the job has ended, because a step added by a late summary would be
  // missed before that.
  await page.locator('[data-ai-job-status=completed]:first-child').wait();
  await page.keyboard.press('Escape');
  const [step] = await call<UndoHistoryEntry[]>('undoHistory.list', { status: 'undo', limit: 1 });
  expect(step!.actionType).toBe('scene.delete');
});

test('a change that was undone can still be redone when a summary has arrived since', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  Object.assign(models.setting, quickly);
  await call('labels.create', { label: 'Fog', color: 'blue' });
  await putCaretAfter(scene, 'late.');
  await setLabels(page, scene, 'Fog');
  await undo();
  // The undo must have reached the page before the summary is requested, or the summary would not
  // arrive between undo and redo.
  await expect.poll(() => labelsOf(page, scene), patience).toEqual([]);
  await summarizeScene();
  await expect.poll(async () => (await call<Scene>('scenes.getOne', scene)).summary, patience).toBe(answer);
  await redo();
  await expect.poll(() => labelsOf(page, scene), patience).toEqual(['Fog']);
});

test('a summary without an answer ends when it is cancelled, and with its connection or page; a rewriting that waits says so', async () => {
  const scene = await open(paragraph('It was late.', 'a'));
  const summarize = async () => {
    models.setting.fault = 'silent';
    const before = models.answering.size;
    await summarizeScene();
    // The count is compared with the one before, so that a request still open from earlier is not
    // taken for the new one.
    await expect.poll(() => models.answering.size, patience).toBeGreaterThan(before);
    // With the fault cleared, the pending request stays silent while the next one, such as the
    // rewriting, gets its answer.
    models.setting.fault = null;
  };
  Object.assign(models.setting, quickly);
  await summarize();
  await rewriteScene();
  await page.locator('[data-testid=scene-rewrite-panel] ::-p-text(Queue #1)').wait();
  await page.locator('[data-testid=app-state-indicator]').click();
  await page.locator('[data-ai-job-type=scene_summary_generation] ::-p-text(Cancel)').click();
  await page.keyboard.press('Escape');
  // The button can be pressed once the rewriting has its text, which shows that cancelling the
  // summary let the queue move on.
  await rewriteButton('Apply').click();
  expect(await shown(scene)).toBe('The river rose.|Nobody slept.');
  expect(models.answering.size).toBe(0);

  await summarize();
  const [connection] = await call<ProviderConnection[]>('llmProviders.list');
  await call('llmProviders.update', connection!.id, { enabled: false });
  await page.locator('::-p-text(no longer available)').wait();
  await page.waitForSelector('.scene-summary.locked', { hidden: true });
  await call('llmProviders.update', connection!.id, { enabled: true });

  await summarize();
  // The timer lets `evaluate` return first; a reload inside the call would destroy the context it
  // is waiting on.
  await page.evaluate(() => void setTimeout(() => location.reload()));
  await expect.poll(() => models.answering.size, patience).toBe(0);
});
