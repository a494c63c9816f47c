import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { onTestFinished } from 'vitest';
import { unlockProfile } from '#host';
import { startForTest } from '../support/program';

export const pageFolder = join(import.meta.dirname, '../support/plain-page');

/** Starts the program with a plain page until the end of the test. */
export const startProgram = (options: Parameters<typeof startForTest>[0] = {}) =>
  startForTest({ pageFolder, ...options });

/** Creates a data folder that is kept when the program stops, and deleted after the test. */
export function dataFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-data-'));
  onTestFinished(async () => {
    // A browser that has crashed left its socket elsewhere among the temporary files.
    await unlockProfile(join(folder, 'browser'));
    rmSync(folder, { recursive: true, force: true });
  });
  return folder;
}

/** Closes a window like its close button, so that the page can save first. */
export const pressClose = (page: Page) => page.close({ runBeforeUnload: true });

export const textOf = (page: Page) => page.$eval('textarea', (element) => element.value);
