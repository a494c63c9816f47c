import { expect, test } from 'vitest';
import type { Page } from '#host';
import { notes } from '#shared/channels/index';
import { unsentRequests } from '#shared/channels/unsent-requests';
import { Signal } from '#shared/signal';
import { Router } from './router';
import { UnsentRequests } from './unsent-requests';

test('the program ends only when the last words of a closed page are saved, even at the second attempt', async () => {
  const router = new Router();
  const saved: string[] = [];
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
  gone.emit();
  await saveAll();
  expect(saved).toEqual(['Typed last']);
});
