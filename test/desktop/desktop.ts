import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { onTestFinished } from 'vitest';
import { unlockProfile } from '#host';
import { startProgram as start } from '../support/program';

export const pageFolder = join(import.meta.dirname, '../support/plain-page');

/** Starts the program until the end of the test. */
export async function startProgram(options: Parameters<typeof start>[0] = {}) {
  const running = await start({ pageFolder, ...options });
  onTestFinished(running.stop);
  return running;
}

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
