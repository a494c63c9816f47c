import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from '#host';
import { type UnsentRequest, unsentRequests } from '#shared/channels/unsent-requests';
import { replaceBlocks, unpackKnownText } from '#shared/documents/changed-blocks';
import { isGone } from '#shared/errors';
import { hidesFromAi } from '#shared/kept-from-ai';
import { logger } from '../storage/logging';
import { sendToWindow } from './broadcast';
import type { Router } from './router';

const log = logger.child('MAIN');

/** The pause before another attempt, in milliseconds. It is short, because the next page may soon write a newer text. */
const RETRY_DELAY_MS = 100;

/** The time in which a page can save before a model is asked. */
const SAVING_TIMEOUT_MS = 5000;

/**
 * The last changes of pages that can no longer save them, for example after a crash. Each page gives the program a copy
 * of every save that it is going to send. The program sends those that are left when the page has gone.
 */
export class UnsentRequests {
  private readonly requests = new Map<Page, Map<string, UnsentRequest>>();
  /** The last text that a page has sent with each key. The next one is sent as its difference to it. */
  private readonly texts = new WeakMap<Page, Map<string, unknown>>();
  private readonly answers = new Map<string, (isSaved: boolean) => void>();
  private saves: Promise<unknown> = Promise.resolve();
  /** Whether a text could not be saved after its page had gone. What was typed in a deleted record does not count. */
  hasLostText = false;

  constructor(private readonly router: Router) {
    // A page that has loaded again can no longer send what it had to save before.
    router.onMessage(unsentRequests.begin, (_, page) => this.saveAllOf(page));
    router.onMessage(unsentRequests.keep, ({ key, channel, payload, change }, page) => {
      const texts = this.texts.get(page) ?? new Map<string, unknown>();
      const content = change ? replaceBlocks(texts.get(key), change) : payload.data?.content;
      this.texts.set(page, texts.set(key, content));
      // The text that the writer started from is sent as its difference to the new one.
      const data = payload.data && unpackKnownText({ ...payload.data, ...(change && { content }) });
      this.requestsOf(page).set(key, { channel, payload: { ...payload, ...(data && { data }) } });
    });
    router.onMessage(unsentRequests.forget, (key, page) => this.requestsOf(page).delete(key));
    router.onMessage(unsentRequests.answer, ({ id, isSaved }) => this.answers.get(id)?.(isSaved));
  }

  /** Saves the changes of all pages before the program ends. */
  readonly saveAll = () => {
    for (const page of this.requests.keys()) this.saveAllOf(page);
    return this.saves;
  };

  /** Whether a page has changes that are not stored. */
  readonly hasAny = () => [...this.requests.values()].some(({ size }) => size > 0);

  /**
   * Has all pages save their changes. Call it before a model, or a tool that it uses, reads the story: the writer may
   * just have hidden something there. If that cannot be saved, the model must not be asked. The pages also close the
   * records that the tool is about to delete, because what is typed there after the deletion could not be saved.
   */
  readonly savePages = async (deletedIds: string[] = []) => {
    await Promise.all(
      [...this.requests].map(async ([page, requests]) => {
        const isConcerned = requests.size || (deletedIds.length && this.texts.has(page));
        if (!isConcerned || (await this.askToSave(page, deletedIds))) return;
        if ([...requests.values()].some(({ payload }) => hidesFromAi(payload)))
          throw new Error('What you have hidden from the AI could not be saved, so no model was asked.');
      }),
    );
  };

  private async askToSave(page: Page, deletedIds: string[]): Promise<boolean> {
    const id = randomUUID();
    const answer = new Promise<boolean>((resolve) => this.answers.set(id, resolve));
    sendToWindow(page, unsentRequests.onWanted, { id, deletedIds });
    const isSaved = await Promise.race([answer, wait(SAVING_TIMEOUT_MS, false, { ref: false })]);
    this.answers.delete(id);
    return isSaved;
  }

  private requestsOf(page: Page) {
    const existing = this.requests.get(page);
    if (existing) return existing;
    const requests = new Map<string, UnsentRequest>();
    this.requests.set(page, requests);
    page.onGone(() => {
      this.saveAllOf(page);
      this.requests.delete(page);
    });
    return requests;
  }

  private saveAllOf(page: Page) {
    const requests = this.requestsOf(page);
    this.saves = Promise.all([
      this.saves,
      ...[...requests.values()].map((request) => this.save(request, page)),
    ]);
    requests.clear();
  }

  private async save(request: UnsentRequest, page: Page, retries = 3): Promise<void> {
    const { channel, payload } = request;
    try {
      await this.router.handleRequest(channel, payload, page);
    } catch (error) {
      if (isGone(error) || !retries) {
        this.hasLostText ||= !isGone(error);
        return log.error(`What was typed last could not be saved: ${channel}`, error);
      }
      // This text continues one that was refused too. Without a known text it is stored whole instead of merged.
      const edit = payload.data?.edit;
      if (edit?.isAhead) edit.known = undefined;
      await wait(RETRY_DELAY_MS);
      await this.save(request, page, retries - 1);
    }
  }
}
