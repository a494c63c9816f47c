import type { Page } from 'puppeteer-core';
import { expect, vi } from 'vitest';

/** The timeout for a single wait, in milliseconds. It is shorter than the timeout of a whole test. */
export const patience = 60_000;

/** Repeats a check until it passes, however busy the machine is. */
export function eventually<Result>(check: () => Result | Promise<Result>): Promise<Result> {
  return vi.waitFor(check, { timeout: patience });
}

/** A promise and the function that resolves it, for delaying a request until the test has come to a certain point. */
export function deferred(): [promise: Promise<void>, resolve: () => void] {
  let resolve = () => {};
  const promise = new Promise<void>((done) => {
    resolve = done;
  });
  return [promise, resolve];
}

/**
 * Waits for the text of a field in which somebody types. A wait for `::-p-text` looks again only when an element or an
 * attribute changes, and so misses letters that change in the same element.
 */
export const holdsText = (page: Page, field: string, text: string) =>
  eventually(async () => expect(await page.$eval(field, ({ textContent }) => textContent)).toBe(text));
