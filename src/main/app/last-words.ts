import type { Page } from '#host';
import { lastWords, type UnsentRequest } from '#shared/channels/last-words';
import type { DocumentNode } from '#shared/documents/index';
import { logger } from '../storage/logging';
import type { Router } from './router';

const log = logger.child('MAIN');

type Held = Map<string, UnsentRequest>;

/**
 * Sends for a page what it can send no more: it died, or the writer has logged out in the middle of a word. Returns what
 * does so for all pages before the program ends.
 */
export function serveLastWords(router: Router): () => Promise<unknown> {
  const pages = new Map<Page, Held>();
  let isOver = false;

  const heldFor = (page: Page): Held => {
    const known = pages.get(page);
    if (known) return known;
    const held: Held = new Map();
    pages.set(page, held);
    page.onGone(() => {
      send(page);
      pages.delete(page);
    });
    return held;
  };

  const send = (page: Page) => {
    const held = pages.get(page);
    const unsent = isOver ? [] : [...(held?.values() ?? [])];
    held?.clear();
    return Promise.all(
      unsent.map(({ channel, payload }) =>
        router
          .ask(channel, payload, page)
          .catch((error) => log.error(`What was typed last could not be saved: ${channel}`, error)),
      ),
    );
  };

  router.hear(lastWords.begin, (_, page) => send(page));
  router.hear(lastWords.keep, ({ key, ...request }, page) => heldFor(page).set(key, request));
  router.hear(lastWords.change, ({ key, from, to, blocks }, page) => {
    const payload = heldFor(page).get(key)?.payload as { data: { content: { content: DocumentNode[] } } };
    payload?.data.content.content.splice(from, to - from, ...blocks);
  });
  router.hear(lastWords.forget, (key, page) => heldFor(page).delete(key));
  return () => {
    const sent = Promise.all([...pages.keys()].map(send));
    isOver = true;
    return sent;
  };
}
