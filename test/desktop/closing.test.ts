/*
 * Checks that closing keeps the user's text and that a broken page cannot keep the program alive.
 * Some tests close the window through `pressClose`, which lets the page save or object, others
 * call `program.quit()` around a crash or hang, and both wait for `program.ended`. The later tests
 * crash a page that should come back, and end the program while requests are under way.
 */
import type { Page } from 'puppeteer-core';
import { describe, expect, test, vi } from 'vitest';
import type { Bridge } from '#shared/channels/index';
import { eventually } from '../support/waiting';
import { dataFolder, pressClose, startProgram, textOf } from './desktop';

describe('closing the window', () => {
  test('waits until the page has saved', async () => {
    const dataDir = dataFolder();
    const first = await startProgram({ dataDir });
    await first.page.type('textarea', 'It was a dark night.');
    await pressClose(first.page);
    await first.program.ended;

    const second = await startProgram({ dataDir });
    await expect.poll(() => textOf(second.page)).toBe('It was a dark night.');
  });

  test('is cancelled if the page cannot save, and possible again later', async () => {
    const { page, program } = await startProgram();
    await page.type('textarea', 'unsavable');
    await pressClose(page);
    // The title shows that the attempt to save has failed. Counting windows before that would
    // prove nothing, as the window is still open then anyway.
    await page.waitForFunction(() => document.title === 'Not saved');
    expect(program.desktop.windows).toHaveLength(1);

    await page.type('textarea', ' no longer');
    await pressClose(page);
    await program.ended;
  });

  // Neither breakdown answers normally: the search tests a billion empty places for a clock that
  // reads 0, and the other address makes Chromium crash the page's process.
  test.each([
    ['hangs', (page: Page) => page.evaluate(() => new Array(1e9).find(() => Date.now() === 0))],
    ['crashes while it saves', (page: Page) => page.goto('chrome://crash')],
  ])('is possible when the page %s, and the program saves its unsent changes', async (_, breakDown) => {
    const dataDir = dataFolder();
    const { page, program, call } = await startProgram({ dataDir, scripted: false });
    const { data } = (await call('series.getList')) as { data: { id: string }[] };
    const unsent = { channel: 'series:update', payload: { id: data[0]!.id, data: { title: 'Typed last' } } };
    // The change is handed over as unsent and not sent as an update, so the new title can appear
    // only if the program carries it out itself.
    await call('unsentRequests.keep', { key: 'title', ...unsent });
    await page.type('textarea', 'silent');
    program.quit();
    // Not awaited, since a hanging page may not answer. The empty `catch` takes the rejection that
    // comes when the page is gone.
    breakDown(page).catch(() => {});
    await program.ended;

    const second = await startProgram({ dataDir, scripted: false });
    expect(await second.call('series.getList')).toMatchObject({ data: [{ title: 'Typed last' }] });
  });

  test('is possible after the page has crashed', async () => {
    const { page, program } = await startProgram();
    const crashed = new Promise((resolve) => program.windows.main!.onCrashed(resolve));
    page.goto('chrome://crash').catch(() => {});
    await crashed;
    program.quit();
    await program.ended;
  });
});

test('a crashed page is reopened and works again', async () => {
  const { page, program, call } = await startProgram();
  const main = program.windows.main!;
  // Listens before the crash is caused, as the event could otherwise pass unheard.
  const crashed = new Promise((resolve) => main.onCrashed(resolve));
  page.goto('chrome://crash').catch(() => {});
  await crashed;
  await eventually(() => expect(main.isResponsive).toBe(true));
  await page.waitForSelector('textarea');
  await call('novels.getList');
});

test('a page that crashes repeatedly is replaced by an explanation with a link back', async () => {
  const { page, program, go } = await startProgram({ pageFolder: undefined });
  const main = program.windows.main!;
  await go('/chats');
  // Each round needs its own promise, and waits for the content so that the next crash hits a page
  // that has loaded.
  for (let death = 1; death <= 4; death += 1) {
    const crashed = new Promise((resolve) => main.onCrashed(resolve));
    page.goto('chrome://crash').catch(() => {});
    await crashed;
    await eventually(() => expect(main.isResponsive).toBe(true));
    await page.waitForSelector('#main-content');
  }
  await page.waitForSelector('[role=alert] h1::-p-text(has stopped several times)');
  await page.locator('[role=alert] [role=link]').click();
  await page.waitForFunction(() => location.hash === '#/chats');
});

test('a page can load data until its window has closed', async () => {
  const { page, program } = await startProgram({ scripted: false });
  const handleRequest = vi.spyOn(program.router, 'handleRequest');
  await page.evaluate(() => {
    const { series } = globalThis as unknown as Bridge;
    setInterval(() => series.getList({} as never), 1);
  });
  await vi.waitFor(() => expect(handleRequest).toHaveBeenCalled(), { timeout: 30_000 });
  await program.end();
  const answers = handleRequest.mock.results.map(({ value }) => value);
  expect(answers.length).toBeGreaterThan(0);
  // Awaits what the handler returned, so that a single rejected request fails the test. The count
  // above keeps an empty list from passing.
  await Promise.all(answers);
});
