import { randomUUID } from 'node:crypto';
import type { Page, PathAsker } from '#host';
import { saveDialog } from '#shared/channels/windows';
import { sendToWindow } from './broadcast';
import type { Router } from './router';

/** Lets a page ask the writer where to save a file. The answer is null when the page closes. */
export function serveSaveDialog(router: Router): (page: Page) => PathAsker {
  const waiting = new Map<string, (path: string | null) => void>();
  router.onMessage(saveDialog.answer, ({ id, path }) => waiting.get(id)?.(path));

  return (page) => (suggestion) =>
    new Promise((resolve) => {
      const id = randomUUID();
      const settle = (path: string | null) => {
        waiting.delete(id);
        forget();
        resolve(path);
      };
      const forget = page.onLeft(() => settle(null));
      waiting.set(id, settle);
      if (!sendToWindow(page, saveDialog.onQuestion, { id, ...suggestion })) settle(null);
    });
}
