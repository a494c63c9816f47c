import type { Page } from 'puppeteer-core';
import { onTestFinished } from 'vitest';

/** Loads the page anew in Ukrainian until the test ends. */
export async function useUkrainian(page: Page) {
  const load = async (locale: string) => {
    await page.evaluate((name) => {
      localStorage.setItem('RaStore.locale', JSON.stringify(name));
      setTimeout(() => location.reload());
    }, locale);
    await page.waitForSelector(`html[lang=${locale}] #main-content`);
  };
  await load('uk');
  onTestFinished(() => load('en'));
}
