import type { Page } from 'puppeteer-core';
import { expect, vi } from 'vitest';

/** In milliseconds. Longer than a test ever needs, and shorter than it may take. */
export const patience = 60_000;

/** Waits for what a test expects, however busy the machine is. */
export function eventually<Result>(check: () => Result | Promise<Result>): Promise<Result> {
  return vi.waitFor(check, { timeout: patience });
}

/**
 * Waits for the text of a field in which somebody types. `::-p-text` looks only when the page changes, and may then still
 * remember the text without the last letter.
 */
export const holdsText = (page: Page, field: string, text: string) =>
  eventually(async () => expect(await page.$eval(field, ({ textContent }) => textContent)).toBe(text));
