import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterEach } from 'vitest';
import { startProgram as start } from '../support/program';

export const pageFolder = join(import.meta.dirname, '../support/plain-page');

export const endings: (() => unknown)[] = [];

afterEach(async () => {
  for (const end of endings.splice(0).reverse()) await end();
});

export async function startProgram(options: Parameters<typeof start>[0] = {}) {
  const running = await start({ pageFolder, ...options });
  endings.push(running.stop);
  return running;
}

/** A folder that outlives one run of the program. */
export function dataFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-data-'));
  endings.push(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Closes a window as its own button does. */
export const pressClose = (page: Page) => page.close({ runBeforeUnload: true });

export const textOf = (page: Page) => page.$eval('textarea', (element) => element.value);
