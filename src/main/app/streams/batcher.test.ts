/*
 * Tests the stream batcher with fake timers, which also control `Date.now`, so delays are exact.
 * Every callback adds its kind and piece to one shared list, which therefore shows the order
 * across kinds as well as the content.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStreamBatcher } from './batcher';

let pieces: unknown[];
const record = (kind: string) => (piece: unknown) => void pieces.push([kind, piece]);

function batcher() {
  return createStreamBatcher({
    onData: record('data'),
    onReasoning: record('reasoning'),
    onUsage: record('usage'),
    onThinking: record('thinking'),
    onTool: record('tool'),
    onComplete: record('complete'),
    onError: record('error'),
  });
}
/**
 * Without `wasAnswer`, so only the message id and the kind decide whether texts are joined.
 */
const chunk = (messageId: string, text: string) => ({ messageId, text });

beforeEach(() => {
  pieces = [];
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

// The empty text is dropped. The piece for `b` pushes out the joined text of `a` at once, then
// waits its own 16 ms.
test('texts of one message are joined, those of another one are sent separately', () => {
  const stream = batcher();
  stream.onData(chunk('a', ''));
  stream.onData(chunk('a', 'It was '));
  stream.onData(chunk('a', 'night.'));
  expect(pieces).toEqual([]);
  stream.onData(chunk('b', 'Then '));
  expect(pieces).toEqual([['data', chunk('a', 'It was night.')]]);
  vi.advanceTimersByTime(16);
  expect(pieces).toHaveLength(2);
});

// The 10 arrives at 10 ms and starts a timer for the remaining 90. 20 and 30 replace the value but
// not the timer, so 30 is sent at 100 ms.
test('the first usage is sent at once, then the newest one every 100 ms', () => {
  const stream = batcher();
  for (const tokens of [0, 10, 20, 30]) {
    stream.onUsage(tokens);
    vi.advanceTimersByTime(10);
  }
  expect(pieces).toEqual([['usage', 0]]);
  vi.advanceTimersByTime(60);
  expect(pieces).toEqual([
    ['usage', 0],
    ['usage', 30],
  ]);
});

// Usage 2 is still waiting when the end comes, so it goes out after the last text and before
// `complete`.
test('waiting events are sent in order before the end, and nothing after it', () => {
  const stream = batcher();
  stream.onUsage(1);
  stream.onUsage(2);
  stream.onThinking({ isThinking: true });
  stream.onReasoning(chunk('a', 'hm'));
  stream.onThinking({ isThinking: false });
  stream.onData(chunk('a', 'It'));
  stream.onComplete('done');
  stream.onData(chunk('a', ' was'));
  stream.onError('late');
  vi.runAllTimers();
  const kinds = pieces.map((piece) => (piece as string[])[0]);
  expect(kinds).toEqual(['usage', 'thinking', 'reasoning', 'thinking', 'data', 'usage', 'complete']);
});
