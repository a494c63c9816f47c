/*
 * Checks that LM Studio's answers over HTTP become the same kinds of events whether they arrive as
 * a stream or in one piece. A real RunReport stands between the reader and a list of recorded
 * events, so the tests cover both together. The streamed answer is cut into tiny pieces, which
 * makes the reader join lines again.
 */
import { ReadableStream } from 'node:stream/web';
import { expect, test } from 'vitest';
import { RunReport } from '../../run-report';
import { readStream, readWholeAnswer } from './http-answer';

/** Records the events that the caller of a run gets. */
function listen() {
  // One list for all callbacks, so that the order between text, reasoning and tools is checked
  // too. Plain strings are text, strings in parentheses are reasoning, and booleans switch
  // thinking on or off.
  const events: unknown[] = [];
  const callbacks = {
    onData: ({ text }: { text: string }) => events.push(text),
    onReasoning: ({ text }: { text: string }) => events.push(`(${text})`),
    onThinking: (isThinking: boolean) => events.push(isThinking),
    onTool: (event: object) => events.push(event),
    onComplete: () => {},
    onError: () => {},
  };
  const report = new RunReport(
    callbacks,
    { reasoningWrapper: 'none' },
    () => {},
    new AbortController().signal,
  );
  return { events, report };
}

/** A stream of events in pieces of seven bytes. */
function streamed(events: [string, unknown][]) {
  const text = events.map(([event, data]) => `event: ${event}\r\ndata: ${JSON.stringify(data)}`);
  // The blank line stands only between events. The last event has none after it, so the reader
  // must also handle what is left when the stream ends.
  const bytes = new TextEncoder().encode(text.join('\r\n\r\n'));
  // Twenty bytes would give three pieces of 7, 7 and 6. The cuts ignore line ends and characters,
  // and a Cyrillic letter takes two bytes.
  const pieces = Array.from({ length: Math.ceil(bytes.length / 7) }, (_, i) => bytes.slice(i * 7, i * 7 + 7));
  return new Response(ReadableStream.from(pieces) as unknown as BodyInit);
}

// Three events must leave no trace: arguments before any tool has started, a success after the
// same call has failed, and the message that chat.end repeats.
test('the tool calls of the server itself are reported, and its answer only once', async () => {
  const { events, report } = listen();
  const stats = { input_tokens: 3 };
  const result = await readStream(
    streamed([
      ['reasoning.start', {}],
      ['reasoning.delta', { content: 'Гм' }],
      ['reasoning.end', {}],
      ['tool_call.arguments', { arguments: { nobody: 1 } }],
      ['tool_call.start', { tool: 'look' }],
      ['tool_call.arguments', { arguments: { at: 'sea' } }],
      ['tool_call.success', { arguments: { at: 'sea' }, output: '{"seen":"fog"}' }],
      ['tool_call.start', { tool: 'row' }],
      ['tool_call.failure', { error: 'No boat.' }],
      ['tool_call.success', { output: 'late' }],
      ['message.delta', { delta: { text: 'Туман.' } }],
      ['chat.end', { result: { output: [{ type: 'message', content: 'Туман.' }], stats } }],
    ]),
    report,
  );
  const toolEvent = { type: 'tool', id: 'lmstudio-native-tool-1', name: 'look' };
  const params = { at: 'sea' };
  // The first call is reported three times as it fills up: without parameters, with them, and with
  // its result, which is parsed from JSON text.
  expect(events).toEqual([
    true,
    '(Гм)',
    false,
    { ...toolEvent, state: 'running', call: { params: null, result: null }, done: false },
    { ...toolEvent, state: 'running', call: { params, result: null }, done: false },
    { ...toolEvent, state: 'completed', call: { params, result: { seen: 'fog' } }, done: true },
    expect.objectContaining({ id: 'lmstudio-native-tool-2', name: 'row', state: 'running' }),
    expect.objectContaining({ id: 'lmstudio-native-tool-2', state: 'error', status: 'No boat.', done: true }),
    'Туман.',
  ]);
  // The statistics are not among the events; they come back as the return value.
  expect(result).toMatchObject({ stats });
});

test('an answer in one piece gives the same events', async () => {
  const { events, report } = listen();
  const output = [
    { type: 'reasoning', content: 'Hm' },
    { type: 'invalid_tool_call', tool: 'row' },
    { type: 'tool_call', tool: 'look', arguments: {}, output: 'fog' },
    { type: 'message', content: 'Fog.' },
  ];
  await readWholeAnswer(Response.json({ output }), report);
  // There are no start or end events here, so thinking begins with the reasoning item and ends
  // only before the message, after both tool events. The completed call is the third item of the
  // output, and its id ends in 3 although it is only the second tool entry. Its output is not JSON
  // and stays a string.
  expect(events).toEqual([
    true,
    '(Hm)',
    expect.objectContaining({ state: 'error', status: 'Invalid tool call.' }),
    expect.objectContaining({
      id: 'lmstudio-native-tool-3',
      state: 'completed',
      call: { params: {}, result: 'fog' },
    }),
    false,
    'Fog.',
  ]);
});
