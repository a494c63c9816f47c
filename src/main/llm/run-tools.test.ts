import { expect, test, vi } from 'vitest';
import { RunReport } from './run-report';
import { RunTools } from './run-tools';

/** Calls tools for ever, each time with the next parameters. Returns how many calls have run, and why the last did not. */
async function callForEver(parametersOf: (count: number) => object) {
  const callbacks = { onData: vi.fn(), onComplete: vi.fn(), onError: vi.fn() };
  const { signal } = new AbortController();
  const report = new RunReport(callbacks, {}, () => {}, signal);
  const schema = { type: 'function', function: { name: 'edit', description: '', parameters: {} } } as const;
  let count = 0;
  const provider = { getTools: () => [schema], execute: async () => ({ id: crypto.randomUUID(), count }) };
  const tools = (await RunTools.open(provider, report, signal))!;
  for (;;) {
    const parameters = parametersOf(count++);
    const error = await tools.call({ id: 'call', name: 'edit', parameters }).catch((reason: Error) => reason);
    if (error instanceof Error) return { count, message: error.message };
  }
}

/** Another word for each number, without a digit. */
const word = (count: number) => String.fromCodePoint(0x4e00 + count);

test.each<[string, (count: number) => object, number, string]>([
  ['makes the same thing', () => ({}), 101, 'made the same calls again and again'],
  ['counts', (count) => ({ name: `Note ${count}` }), 101, 'made the same calls again and again'],
  [
    'counts, and reads the story in between',
    (count) => (count % 2 ? { read: 'all' } : { name: `Note ${count}` }),
    202,
    'made the same calls again and again',
  ],
  [
    'finds new words for the same scene',
    (count) => ({ summary: word(count) }),
    1001,
    'has called tools a thousand times',
  ],
])('a model that %s for ever is stopped', async (_, parametersOf, calls, reason) => {
  const { count, message } = await callForEver(parametersOf);
  expect(message).toContain(`The model ${reason}`);
  expect(count).toBe(calls);
});

test('a model may write to each scene of a long novel, whose ids differ in more than digits', async () => {
  const { count } = await callForEver((number) => ({
    scene: crypto.randomUUID(),
    summary: `Chapter ${number}`,
  }));
  expect(count).toBe(1001);
});
