/*
 * Tests how requests that a page has left with the main process are saved. A real router carries
 * the messages, while the pages are stubs with only the methods needed. `keep` deposits a request,
 * `saveAll` saves what is deposited, and `savePages` first asks the open pages to save.
 */
import { expect, test, vi } from 'vitest';
import type { Page } from '#host';
import type { Member } from '#shared/channels/define';
import { loreEntries, notes, scenes } from '#shared/channels/index';
import { unsentRequests } from '#shared/channels/unsent-requests';
import { GoneError } from '#shared/errors';
import { Signal } from '#shared/signal';
import { Router } from './router';
import { UnsentRequests } from './unsent-requests';

test('the program ends only when the last words of a closed page are saved, even at the second attempt', async () => {
  const router = new Router();
  const saved: string[] = [];
  // Only the first call is refused, so the title can reach `saved` only through a second attempt.
  let isRefused = true;
  router.answer(notes.update, ({ data }) => {
    if (isRefused) {
      isRefused = false;
      throw new Error('Another program holds the file.');
    }
    saved.push(data.name!);
    return {} as never;
  });
  const { saveAll } = new UnsentRequests(router);
  const gone = new Signal();
  const page = { onGone: gone.subscribe } as Page;
  const payload = { id: 'note', data: { name: 'Typed last' } };
  router.handleMessage(
    unsentRequests.keep.channel,
    { key: 'name', channel: notes.update.channel, payload },
    page,
  );
  // Plays the closing of the page, after which only the deposited copy of the title is left.
  gone.emit();
  await saveAll();
  expect(saved).toEqual(['Typed last']);
});

// Both errors are thrown at every attempt. Text counts as lost for the full disk, but not when its
// note no longer exists.
test.each([
  ['is lost if it cannot be saved', new Error('There is no room left on the disk.'), true],
  [
    'is not missed if its note was deleted',
    new GoneError('What this belongs to was deleted meanwhile.'),
    false,
  ],
])('what was typed last on a closed page %s', async (_, refusal, isLost) => {
  const router = new Router();
  router.answer(notes.update, () => {
    throw refusal;
  });
  const requests = new UnsentRequests(router);
  // Never reports that it has gone; the returned function stands for the unsubscribe.
  const page = { onGone: () => () => {} } as unknown as Page;
  const request = { channel: notes.update.channel, payload: { id: 'note', data: { name: 'Typed last' } } };
  router.handleMessage(unsentRequests.keep.channel, { key: 'name', ...request }, page);
  await requests.saveAll();
  expect(requests.hasLostText).toBe(isLost);
});

const hiddenSection = { type: 'collapsible', attrs: { hideFromAi: true } };
/**
 * A description is stored as a JSON string, a scene's content as an array, so the hidden section
 * must be found in both forms.
 */
const description = JSON.stringify({ type: 'doc', content: [hiddenSection] });

test.each<[string, { channel: string; payload: object }, boolean]>([
  ['a title', { channel: notes.update.channel, payload: { data: { name: 'Ideas' } } }, true],
  ['a scene', { channel: scenes.update.channel, payload: { data: { content: [hiddenSection] } } }, false],
  ['a lore entry', { channel: loreEntries.update.channel, payload: { data: { description } } }, false],
])(
  'when %s cannot be saved, a model is asked only if nothing there is hidden',
  async (_, request, isAsked) => {
    const router = new Router();
    const { savePages } = new UnsentRequests(router);
    const tell = (member: Member, payload: unknown) => router.handleMessage(member.channel, payload, page);
    // The answer repeats the id it was asked with and comes in a microtask, after `send` has
    // returned, as a real page could not answer sooner.
    const send = vi.fn((_channel: string, id: unknown) => {
      queueMicrotask(() => tell(unsentRequests.answer, { id, isSaved: false }));
      return true;
    });
    const page = { onGone: () => () => {}, send } as unknown as Page;
    // No page has sent a message yet, so this asks none. The single call of `send` expected at the
    // end belongs to the second round.
    await savePages();
    tell(unsentRequests.keep, { key: 'text', ...request });
    const saving = savePages();
    // The title lets the save resolve although the page answered `isSaved: false`; the two hidden
    // sections make it reject.
    if (isAsked) await saving;
    else await expect(saving).rejects.toThrow('What you have hidden from the AI could not be saved');
    expect(send).toHaveBeenCalledOnce();
  },
);
