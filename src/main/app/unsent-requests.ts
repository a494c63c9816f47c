import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from '#host';
import { type UnsentRequest, unsentRequests } from '#shared/channels/unsent-requests';
import { replaceBlocks, withKnownText } from '#shared/documents/changed-blocks';
import type { DocumentNode } from '#shared/documents/index';
import { isGone } from '#shared/errors';
import type { TextSave } from '#shared/records/common';
import { logger } from '../storage/logging';
import type { Router } from './router';

const log = logger.child('MAIN');

interface TextUpdate {
  id?: string;
  data: TextSave & { content: { content: DocumentNode[] } };
}

type UnsentRequests = Map<string, UnsentRequest>;

/** Pauses between attempts, in milliseconds. They are short, because the next page may soon write a newer text. */
const RETRY_DELAYS_MS = [50, 100, 200];

export interface UnsentSaves {
  /** Saves the changes of all pages before the program ends. */
  saveAll: () => Promise<unknown>;
  /** Saves the changes of a record before it is deleted, so that an undo also restores the last words. */
  saveRecord: (id: string) => void;
}

/**
 * Saves the last changes of a page that can no longer do so itself, for example after a crash. Each page reports its
 * unsent requests in advance.
 */
export function serveUnsentRequests(router: Router): UnsentSaves {
  const pages = new Map<Page, UnsentRequests>();
  /** All saves so far. The last page may have closed just before the program ends, with a save that is tried again. */
  let saves: Promise<unknown> = Promise.resolve();
  let hasEnded = false;

  const requestsOf = (page: Page): UnsentRequests => {
    const existing = pages.get(page);
    if (existing) return existing;
    const requests: UnsentRequests = new Map();
    pages.set(page, requests);
    page.onGone(() => {
      send(page);
      pages.delete(page);
    });
    return requests;
  };

  const save = async (request: UnsentRequest, page: Page, pauses = RETRY_DELAYS_MS): Promise<void> => {
    const { channel, payload } = request;
    try {
      await router.handleRequest(channel, payload, page);
    } catch (error) {
      const [pause, ...others] = isGone(error) ? [] : pauses;
      if (!pause) return log.error(`What was typed last could not be saved: ${channel}`, error);
      const { data } = payload as Partial<TextUpdate>;
      // The save before this one was refused too, so there is nothing to merge.
      if (data?.__isAhead) data.__known = undefined;
      await wait(pause);
      await save(request, page, others);
    }
  };

  const send = (page: Page) => {
    const requests = pages.get(page);
    const unsent = hasEnded ? [] : [...(requests?.values() ?? [])];
    requests?.clear();
    saves = Promise.all([saves, ...unsent.map((request) => save(request, page))]);
  };

  router.onMessage(unsentRequests.begin, (_, page) => send(page));
  router.onMessage(unsentRequests.keep, ({ key, channel, payload }, page) => {
    const update = payload as Partial<TextUpdate>;
    const data = update.data && withKnownText(update.data);
    requestsOf(page).set(key, { channel, payload: data ? { ...update, data } : payload });
  });
  router.onMessage(unsentRequests.change, ({ key, ...change }, page) => {
    const data = (requestsOf(page).get(key)?.payload as TextUpdate | undefined)?.data;
    // The program is about to end, and has already taken the request.
    if (!data) return;
    const { content } = data;
    data.content = { ...content, content: replaceBlocks(content.content, change) };
  });
  router.onMessage(unsentRequests.forget, (key, page) => requestsOf(page).delete(key));
  return {
    saveAll() {
      for (const page of pages.keys()) send(page);
      // The database closes soon.
      hasEnded = true;
      return saves;
    },
    saveRecord(id) {
      for (const [page, requests] of pages)
        for (const request of requests.values())
          if ((request.payload as Partial<TextUpdate>).id === id) void save(request, page, []);
    },
  };
}
