import { randomUUID } from 'node:crypto';
import type { Page, PathAsker } from '#host';
import { saveDialog } from '#shared/channels/windows';
import { sendToWindow } from './broadcast';
import type { Router } from './router';

/** Lets a page ask the writer where to save a file. The answer is null when the page closes. */
export function serveSaveDialog(router: Router): (page: Page) => PathAsker {
  const openQuestions = new Map<string, (path: string | null) => void>();
  router.onMessage(saveDialog.answer, ({ id, path }) => openQuestions.get(id)?.(path));

  return (page) => (suggestion) =>
    new Promise((resolve) => {
      const id = randomUUID();
      const settle = (path: string | null) => {
        openQuestions.delete(id);
        unsubscribe();
        resolve(path);
      };
      const unsubscribe = page.onLeft(() => settle(null));
      openQuestions.set(id, settle);
      if (!sendToWindow(page, saveDialog.onQuestion, { id, ...suggestion })) settle(null);
    });
}
