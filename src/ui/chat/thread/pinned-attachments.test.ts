/*
 * Pins or unpins a novel through stubbed bridge calls, in a chat that belongs to none. Each row
 * gives the pinned list before, the number of questions and the list stored afterwards.
 */
import { expect, test, vi } from 'vitest';
import { togglePin } from './pinned-attachments';

const novel = { type: 'novel', entityId: 'ferry' } as const;
const scene = { type: 'scene', entityId: 'arrival' } as const;

test.each([
  ['is asked when a novel is pinned', [scene], 1, [scene, novel]],
  ['is not asked when a novel is unpinned', [novel, scene], 0, [scene]],
])('in a chat without a novel the writer %s', async (_, permanentAttachments, questions, kept) => {
  const updateConversation = vi.fn();
  const chat = { id: 'plot', novelId: null, permanentAttachments };
  vi.stubGlobal('chat', { getConversation: async () => ({ data: chat }), updateConversation });
  vi.stubGlobal('novels', { getOne: async () => ({ data: { title: 'The ferry' } }) });
  // Answering no shows that the novel is pinned all the same, and that the chat is not linked to
  // it.
  const ask = vi.fn(async () => false);
  const context = { ask, translate: (text: string) => text, attempt: <T>(work: () => Promise<T>) => work() };

  await togglePin(context, chat, novel);
  expect(ask).toHaveBeenCalledTimes(questions);
  expect(updateConversation.mock.calls).toEqual([
    [{ conversationId: 'plot', data: { permanentAttachments: kept } }],
  ]);
});
