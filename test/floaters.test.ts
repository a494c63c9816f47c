/*
 * Checks how an overlay frame with floaters shares the mouse with the page below it, in one
 * started program that all tests use. State goes in through bridge calls, and its effects are read
 * from the frame's button, the style of the iframe and the focused element. The tests depend on
 * their order, because each begins with the overlay state and mouse position that the last one
 * left: the second sends no state and needs the floater added by the first.
 */
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Bridge } from '#shared/channels/index';
import { startProgram } from './support/program';
import { eventually } from './support/waiting';

let running: Awaited<ReturnType<typeof startProgram>>;

beforeAll(async () => {
  running = await startProgram({ pageFolder: join(import.meta.dirname, 'support/plain-page') });
});
afterAll(() => running.stop());

/** Waits for the page of the floaters. */
const overlay = async () => {
  const frame = await running.page.waitForFrame((candidate) =>
    candidate.url().endsWith('#/floaters-overlay'),
  );
  // The button is there even before any floater is sent, since the first test waits for it with an
  // empty overlay.
  await frame.waitForSelector('button');
  return frame;
};
const labelOf = async () => (await overlay()).$eval('button', (button) => button.textContent);
/**
 * Sees only the focus of the outer page: BODY means that nothing has it, and a focus inside the
 * overlay would show as IFRAME.
 */
const focused = () => running.page.evaluate(() => document.activeElement?.tagName);

test('clicks go to the floaters, and beside them to the page below', async () => {
  const { page, call } = running;
  const state = { enabled: true, novelId: 'novel', safeTop: 100 };
  await call('floaterOverlay.updateState', state);
  await overlay();
  // An overlay without floaters is hidden, so that Tab skips it.
  const visibility = () => page.$eval('body > iframe', (layer) => (layer as HTMLElement).style.visibility);
  expect(await visibility()).toBe('hidden');
  const floaterSettings = { loreFloaters: [{ sourceId: 'ada' }] };
  await call('floaterOverlay.updateState', { ...state, floaterSettings });
  await eventually(async () => expect(await visibility()).toBe('visible'));

  await page.mouse.move(230, 330);
  await eventually(async () => {
    // The click is part of the retry, because one that comes before the layer takes the pointer
    // lands on the page below.
    await page.mouse.click(230, 330);
    expect(await labelOf()).toBe('clicked');
  });

  await page.mouse.move(30, 20);
  await eventually(async () => {
    await page.mouse.click(30, 20);
    expect(await focused()).toBe('TEXTAREA');
  });
});

test('one movement of the pointer onto a floater is enough for a click', async () => {
  const { page } = running;
  const pointerEvents = () =>
    page.$eval('body > iframe', (layer) => (layer as HTMLElement).style.pointerEvents);
  for (let round = 0; round < 8; round += 1) {
    // Each move stands outside the retry, so a layer that needs a second movement to react fails
    // here.
    await page.mouse.move(230, 330);
    await eventually(async () => expect(await pointerEvents()).toBe('auto'));
    await page.mouse.move(30, 20 + round);
    await eventually(async () => expect(await pointerEvents()).toBe('none'));
  }
});

test('a suspended overlay ignores clicks, and a disabled one refuses new entries', async () => {
  const { page, call } = running;
  // The repeated 'ada' must collapse into one entry, and the spaces around ' eve ' below are
  // trimmed before it is stored.
  const floaterSettings = { loreFloaters: [{ sourceId: 'ada' }, { sourceId: 'ada' }, { sourceId: 'ben' }] };
  const state = { enabled: true, novelId: 'novel', safeTop: 100, floaterSettings };
  const pinned = () => call('floaterOverlay.getPinnedSources');

  await call('floaterOverlay.updateState', state);
  expect(await pinned()).toEqual({ sourceIds: ['ada', 'ben'] });
  expect(await call('floaterOverlay.setPinnedSource', { sourceId: ' eve ', pinned: true })).toEqual({
    success: true,
    pinned: true,
  });

  // The overlay has sent this list before it received the newest entry.
  await (await overlay()).evaluate(() =>
    (globalThis as unknown as Bridge).floaterOverlay.syncPinnedSources({ sourceIds: ['ada', 'ben'] }),
  );
  await call('floaterOverlay.updateState', { ...state, suspended: true });
  await page.mouse.move(230, 330);
  await page.mouse.click(230, 330);
  // The click must not reach the frame, which would make the focused element IFRAME.
  expect(await focused()).toBe('BODY');
  // The outdated list must not remove 'eve', and suspending keeps the entries. Disabling, in
  // contrast, empties the list.
  expect(await pinned()).toEqual({ sourceIds: ['ada', 'ben', 'eve'] });

  await call('floaterOverlay.updateState', { enabled: false });
  expect(await pinned()).toEqual({ sourceIds: [] });
  expect(await call('floaterOverlay.setPinnedSource', { sourceId: 'eve', pinned: true })).toEqual({
    success: false,
    pinned: false,
  });
});

test('only the overlay can move its floaters or request a line of dialogue', async () => {
  const { call, page } = running;
  await call('floaterOverlay.updateState', { enabled: true, novelId: 'novel' });
  for (const [member, payload] of [
    ['updateHitTargets', { safeTop: 0, floaters: [] }],
    ['setMousePassthrough', { ignore: false, lock: true }],
    ['syncPinnedSources', { sourceIds: ['a'] }],
    ['requestDialogueLine', { sourceId: 'a' }],
  ] as const)
    expect(await call(`floaterOverlay.${member}`, payload)).toEqual({ success: false });

  // Not awaited yet, because it resolves only when a request arrives: the listener has to be
  // registered before the overlay sends one.
  const request = page.evaluate(
    () =>
      new Promise((resolve) => (globalThis as unknown as Bridge).floaterOverlay.onDialogueRequest(resolve)),
  );
  const frame = await overlay();
  await frame.evaluate(() =>
    (globalThis as unknown as Bridge).floaterOverlay.requestDialogueLine({ sourceId: ' ada ' }),
  );
  expect(await request).toEqual({ sourceId: 'ada' });
});
