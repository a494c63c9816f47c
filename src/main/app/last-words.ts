import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from '#host';
import { type UnsentRequest, unsentRequests } from '#shared/channels/unsent-requests';
import type { DocumentNode } from '#shared/documents/index';
import { isGone } from '#shared/errors';
import { logger } from '../storage/logging';
import type { Router } from './router';

const log = logger.child('MAIN');

interface TextUpdate {
  data: { content: { content: DocumentNode[] }; __known?: unknown };
}

type Held = Map<string, UnsentRequest>;

/** In milliseconds. By the end of them nobody can have written anything newer in the next page. */
const beforeNextTry = [50, 100, 200];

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

  const save = async (request: UnsentRequest, page: Page, pauses = beforeNextTry): Promise<void> => {
    const { channel, payload } = request;
    try {
      await router.ask(channel, payload, page);
    } catch (error) {
      const [pause, ...others] = isGone(error) ? [] : pauses;
      if (!pause) return log.error(`What was typed last could not be saved: ${channel}`, error);
      await wait(pause);
      await save(request, page, others);
    }
  };

  const send = (page: Page) => {
    const held = pages.get(page);
    const unsent = isOver ? [] : [...(held?.values() ?? [])];
    held?.clear();
    return Promise.all(unsent.map((request) => save(request, page)));
  };

  router.hear(unsentRequests.begin, (_, page) => send(page));
  router.hear(unsentRequests.keep, ({ key, ...request }, page) => heldFor(page).set(key, request));
  router.hear(unsentRequests.change, ({ key, from, to, blocks, isBasedOnLast }, page) => {
    const data = (heldFor(page).get(key)?.payload as TextUpdate | undefined)?.data;
    if (!data) return;
    const { content } = data;
    if (isBasedOnLast) data.__known = content;
    data.content = { ...content, content: content.content.toSpliced(from, to - from, ...blocks) };
  });
  router.hear(unsentRequests.forget, (key, page) => heldFor(page).delete(key));
  return () => {
    const sent = Promise.all([...pages.keys()].map(send));
    isOver = true;
    return sent;
  };
}
