/*
 * Checks when the store tells its listeners about streamed text, and how text moves from the reply
 * to the reasoning. The store keeps its chats in one map for the whole module, so each test uses a
 * conversation id of its own.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  appendChatStreamChunk,
  completeChatStream,
  getChatStreamState,
  startChatStream,
  subscribeChatStream,
} from './streaming-store';

test('listeners are notified of new text once per frame, and of the end at once', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const chat = { conversationId: 'plot' };
  const request = { ...chat, branchId: 'main', text: 'Who?' };
  startChatStream(request, null);
  const states: string[] = [];
  subscribeChatStream('plot', ({ streamingContent, isStreaming }) =>
    states.push(`${streamingContent}${isStreaming ? '…' : ''}`),
  );
  const receive = (...words: string[]) => {
    for (const text of words) appendChatStreamChunk({ ...chat, messageId: 'reply', text });
  };
  // Both pieces arrive before the timers advance, so they reach the listener together, as one
  // state.
  receive('The ', 'cook, ');
  expect(states).toEqual([]);
  vi.advanceTimersByTime(16);
  receive('at ', 'night.');
  // The end is accepted only for the same `request` object that started the stream. It is emitted
  // directly, so the listener gets the last two pieces with it, without another advance of the
  // timers.
  completeChatStream(chat, request);
  expect(states).toEqual(['The cook, …', 'The cook, at night.']);
});

test('text that turns out to be reasoning leaves the reply', () => {
  const reply = { conversationId: 'thoughts', messageId: 'reply' };
  appendChatStreamChunk({ ...reply, text: 'Hm.' });
  // `wasAnswer` cuts as many characters from the end of the reply as this text has, here three,
  // before the text is added to the reasoning.
  appendChatStreamChunk({ ...reply, text: 'Hm.', wasAnswer: true }, 'reasoning');
  expect(getChatStreamState('thoughts')).toMatchObject({ streamingContent: '', reasoning: 'Hm.' });
});
