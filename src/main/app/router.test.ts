/*
 * Checks how the router turns a database error into a readable one, and how it treats requests
 * that come before their handlers.
 */
import { expect, test } from 'vitest';
import type { Page } from '#host';
import { loreEntries } from '#shared/channels/index';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel } from '../../../test/support/small-novel';
import { answerData } from './channels/records';
import { Router } from './router';
import { buildStory } from './story';

test('writing to a deleted record fails with a clear message', async () => {
  const handles = createTestDatabase();
  insertSmallNovel(handles.db, {});
  const story = buildStory(handles);
  const router = new Router();
  answerData(router, loreEntries.create, (entry) => story.loreEntries.create(entry));
  const create = (novelId: string) =>
    router.handleRequest(loreEntries.create.channel, { novelId, name: 'Ann' }, {} as Page);
  await expect(create('novel')).resolves.toMatchObject({ data: { name: 'Ann' } });
  // No novel has this id, so the insert breaks a foreign key, which the router turns into the
  // error with the code 'gone'.
  await expect(create('deleted')).rejects.toMatchObject({
    message: 'What this belongs to was deleted meanwhile.',
    code: 'gone',
  });
});

test('a request that comes before its handler waits for it, and fails once the program has no such handler', async () => {
  const router = new Router();
  const ask = (channel: string) => router.handleRequest(channel, 'ann', {} as Page);
  // Neither request is awaited here, as both stay pending until a handler is registered or the
  // router is complete.
  const early = ask(loreEntries.getOne.channel);
  const unknown = ask('unknown');
  answerData(router, loreEntries.getOne, (id) => ({ id }) as never);
  await expect(early).resolves.toMatchObject({ data: { id: 'ann' } });
  // This wakes the request that is still waiting. It looks for its handler once more, finds none
  // and fails.
  router.complete();
  await expect(unknown).rejects.toThrow("No handler serves 'unknown'.");
});
