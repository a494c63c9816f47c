/*
 * Tests the scripted model through its callbacks, which a recorder turns into one flat list of
 * events in the order they arrive. The tests cover the repeated text, the tool commands, the
 * errors that end an answer, and cancelling. Comparing whole lists also proves the order, for
 * example that thinking ends before completion is reported.
 */
import { expect, test } from 'vitest';
import type { LlmMessage } from '#shared/records/generation';
import type { ProviderConnection } from '#shared/records/models';
import type { GenerationCallbacks, ToolProvider } from '../llm/generation';
import { MockLlmService } from './mock-llm-service';

/**
 * The cast skips the other fields of a connection; these tests set just the enabled flag.
 */
const connection = { enabled: true } as ProviderConnection;
/**
 * The mixed case is deliberate: it shows that the delay directives are matched without regard to
 * case.
 */
const NO_DELAY = '[e2e-chat:First-Chunk-Delay=0][e2e-chat:CHUNK-DELAY=0]';
const user = (content: string): LlmMessage => ({ role: 'user', content });

/** Records every callback in order. */
function listen() {
  const events: unknown[] = [];
  // A callback without a value is recorded as its bare name and one with a value as a pair, hence
  // 'complete' but ['thinking', false].
  const record = (name: string) => (value?: unknown) =>
    void events.push(value === undefined ? name : [name, value]);
  const callbacks: GenerationCallbacks = {
    onData: ({ text }) => events.push(text),
    onThinking: record('thinking'),
    // A tool event becomes a string such as "e2e-update-note running"; an event of another type is
    // recorded as false.
    onTool: (event) => events.push(event.type === 'tool' && `${event.id} ${event.state}`),
    onComplete: record('complete'),
    onError: ({ message }) => events.push(['error', message]),
  };
  return { events, callbacks };
}

/**
 * Leaving out tools means that there is no provider at all, while an empty object gives a provider
 * without tools whose calls return an empty result.
 */
async function answerTo(messages: LlmMessage[], tools?: Partial<ToolProvider>, connections = [connection]) {
  const { events, callbacks } = listen();
  const plugins = tools && [{ getTools: () => [], execute: async () => ({}), ...tools }];
  const model = new MockLlmService({ list: () => connections });
  await model.generate(messages, callbacks, null, {}, { plugins });
  return events;
}

test('the answer repeats the messages word by word, without directives', async () => {
  // The double space checks that whitespace is collapsed: the pieces are 'Be ' and 'kind. ', and
  // just the last word lacks a trailing space.
  const messages: LlmMessage[] = [{ role: 'system', content: 'Be  kind.' }, user(`${NO_DELAY} Hello`)];
  expect(await answerTo(messages)).toEqual(['Be ', 'kind. ', 'Hello', ['thinking', false], 'complete']);
});

test('the command in the latest user message runs the tools', async () => {
  // The near match "Seeded Note 2" is listed first, so the expected id note-1 shows that the
  // command looks for the exact name and does not take the first result.
  const calls: unknown[] = [];
  const execute: ToolProvider['execute'] = async (_, call) => {
    calls.push(call);
    return {
      matches: [
        { id: 'other', name: 'Seeded Note 2' },
        { id: 'note-1', name: 'Seeded Note' },
      ],
    };
  };
  const events = await answerTo([user(`${NO_DELAY}[e2e-tool:rename-seeded-note]`)], { execute });
  expect(calls).toEqual([
    { tool: 'search_notes', parameters: { query: 'Seeded Note', scope: 'title', limit: 5 } },
    { tool: 'update_note', parameters: { id: 'note-1', name: 'Seeded Note Chat Renamed' } },
  ]);
  expect(events.slice(0, 5)).toEqual([
    'e2e-search-notes running',
    'e2e-search-notes completed',
    'e2e-update-note running',
    'e2e-update-note completed',
    'Updated ',
  ]);
  // The command stands in an older user message here, and the latest one has none, so no tool may
  // run.
  const older = [user('[e2e-tool:create-outline]'), user(`${NO_DELAY}go on`)];
  expect(await answerTo(older, { execute })).not.toContain('e2e-apply-outline running');
});

// The columns are the expected part of the error, the question, the connections and the tools. The
// first two cases fail before the question is looked at, the last two while the command runs.
test.each<[string, string, ProviderConnection[], Partial<ToolProvider> | undefined]>([
  ['No AI connections configured.', '', [], undefined],
  ['All AI connections are disabled.', '', [{ ...connection, enabled: false }], undefined],
  ['no tool provider is available', '[e2e-tool:create-outline]', [connection], undefined],
  ['at least two scenes', '[e2e-tool:split-scenes]', [connection], {}],
])('it ends with "%s"', async (reason, question, connections, tools) => {
  const events = await answerTo([user(question)], tools, connections);
  expect(events.at(-1)).toEqual(['error', expect.stringContaining(reason)]);
  expect(events).not.toContain('complete');
});

// The chunk delay of a minute would outlast the test, so it passes only if the abort interrupts
// the wait. Aborting inside onData makes this exact: "one " has been sent, and "two" never is.
test('a cancelled answer stops in the middle of a sentence', async () => {
  const { events, callbacks } = listen();
  const stop = new AbortController();
  const onData: GenerationCallbacks['onData'] = (piece) => {
    callbacks.onData(piece);
    stop.abort();
  };
  const model = new MockLlmService({ list: () => [connection] });
  const opts = { abortSignal: stop.signal };
  await model.generate([user('[e2e-chat:chunk-delay=60000] one two')], { ...callbacks, onData }, null, opts);
  expect(events).toEqual(['one ', ['thinking', false], ['error', 'Chat generation aborted.']]);
});
