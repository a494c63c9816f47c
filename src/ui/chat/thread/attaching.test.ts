/*
 * Runs `togglePin` on a chat without a novel, with the bridge calls stubbed, and checks how often
 * the writer is asked and which list is stored.
 */
import { expect, test, vi } from 'vitest';
import { togglePin } from './attaching';

const novel = { type: 'novel', entityId: 'ferry' } as const;
const scene = { type: 'scene', entityId: 'arrival' } as const;

test.each([
  ['is asked about when it is pinned', [scene], 1, [scene, novel]],
  ['goes without a question when it is no longer pinned', [novel, scene], 0, [scene]],
])('a novel in a chat without one %s', async (_, permanentAttachments, questions, kept) => {
  const updateConversation = vi.fn();
  const chat = { id: 'plot', novelId: null, permanentAttachments };
  vi.stubGlobal('chat', { getConversation: async () => ({ data: chat }), updateConversation });
  vi.stubGlobal('novels', { getOne: async () => ({ data: { title: 'The ferry' } }) });
  // The writer declines, so no update with a `novelId` is made and the single expected call is the
  // one that stores the pinned list.
  const ask = vi.fn(async () => false);
  const talk = { ask, translate: (text: string) => text, attempt: <T>(work: () => Promise<T>) => work() };

  await togglePin(talk, chat, novel);
  expect(ask).toHaveBeenCalledTimes(questions);
  expect(updateConversation.mock.calls).toEqual([
    [{ conversationId: 'plot', data: { permanentAttachments: kept } }],
  ]);
});
