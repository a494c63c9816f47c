/*
 * Sends a question to LM Studio in one HTTP request and tells the run's report what comes back.
 * `sendPlainRequest` builds the body and checks the status; then `follow` reports a stream piece
 * by piece, or `tell` reports a complete answer. Both ways end in a `Result`, from which the token
 * counts are taken once the turn has ended. `eventsOf` turns the lines of a stream into the events
 * that `follow` reads.
 */
import { settingOf } from '#shared/models/settings';
import { normalizeEndpoint } from '../../connecting/addresses';
import { endless, errorTextOf, parseJson, ServiceFault, STRANGE } from '../../errors/fault';
import type { Access, Run } from '../client';
import { linesOf } from '../lines';
import { patientFetch } from '../patient-fetch';

/** Only over plain requests the server takes an effort of reasoning; and only for questions without a history or tools. */
export function isPlainRequest({ opts, tools, messages }: Run): boolean {
  // True as well when there are only system and user messages, however many.
  const isQuestion = messages.every(({ role }) => role !== 'assistant');
  return Boolean(opts.reasoningEffort) && isQuestion && !tools && !opts.structuredOutput?.structure;
}

export function askLmStudio(
  { connection, secrets }: Access,
  path: string,
  request: RequestInit = {},
): Promise<Response> {
  // The paths used here start with a slash, so they replace any path in the endpoint and keep only
  // its host and port.
  const base = normalizeEndpoint(settingOf(connection, 'endpoint'), 'http');
  return patientFetch(secrets)(new URL(path, base), request);
}

/** What the server says of an answer, at its end or as all of it. */
interface Result {
  output?: { type: string; content?: string }[];
  stats?: { input_tokens?: number; total_output_tokens?: number; tokens_per_second?: number };
}

export async function sendPlainRequest(run: Run): Promise<void> {
  const { isStreaming, opts, report, runtime } = run;
  const answer = await askLmStudio(runtime, '/api/v1/chat', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(buildRequest(run)),
    signal: opts.signal,
  });
  if (!answer.ok) {
    // The body of a refusal is read as text first, because it may hold the server's own
    // explanation. The status line is used only when no message is found in it.
    const words = errorTextOf(await answer.text());
    throw new ServiceFault(words ?? `LM Studio returned HTTP ${answer.status} ${answer.statusText}`.trim());
  }
  const result = isStreaming
    ? await follow(answer, run)
    : (parseJson(await answer.text()) as Result | undefined);
  // This also catches a stream whose last event had no result: `follow` returns an empty object
  // then, which has no `output`.
  if (!result?.output) throw new ServiceFault(STRANGE);
  // A streamed answer has already been reported by `follow`, so telling it here would repeat it.
  if (!isStreaming) tell(result, run);
  report.endTurn();
  const {
    input_tokens: promptTokens,
    total_output_tokens: predictedTokens,
    tokens_per_second,
  } = result.stats ?? {};
  // The `&&` chain avoids NaN when a count is missing: 120 and 30 give 150, but 120 and undefined
  // give undefined.
  const totalTokens = promptTokens && predictedTokens && promptTokens + predictedTokens;
  report.usage({ promptTokens, predictedTokens, totalTokens, tokensPerSecond: tokens_per_second });
}

function buildRequest({ messages, runtime, opts, isStreaming }: Run) {
  // System messages travel apart from the turns, joined by line breaks. If nothing but white space
  // remains, the value is undefined and `JSON.stringify` leaves the field out.
  const system = messages.filter(({ role }) => role === 'system').map(({ content }) => content);
  // A single turn is sent as a plain string, several as a list of message items, and none as an
  // empty string.
  const turns = messages.filter(({ role }) => role !== 'system').map(({ content }) => content);
  return {
    model: runtime.modelId,
    input: turns.length > 1 ? turns.map((content) => ({ type: 'message', content })) : (turns[0] ?? ''),
    system_prompt: system.join('\n').trim() || undefined,
    stream: isStreaming,
    store: false,
    temperature: opts.temperature,
    top_p: opts.top_p,
    top_k: opts.top_k,
    max_output_tokens: opts.maxTokens,
    reasoning: opts.reasoningEffort,
  };
}

/** Answers the result that ends the stream. */
async function follow(answer: Response, run: Run): Promise<Result> {
  const { report } = run;
  let hasBegun = false;
  // Remembers whether the text came in pieces, which decides whether the final result still has to
  // be told.
  let hasText = false;
  for await (const { event, data } of eventsOf(answer)) {
    const { content = '', result } = data;
    hasBegun = true;
    if (event === 'reasoning.delta') report.reasoning(content);
    if (event === 'message.delta') {
      report.text(content);
      hasText = true;
    }
    if (event === 'error') throw new ServiceFault(errorTextOf(data) ?? 'LM Studio streaming request failed.');
    if (event !== 'chat.end') continue;
    // After pieces of text, telling the result would report the same text twice.
    if (!hasText && result) tell(result, run);
    return result ?? {};
  }
  // Reached only when the events run out before `chat.end`. `hasBegun` tells a stream that broke
  // off from one that never brought an event.
  throw endless(hasBegun);
}

function tell({ output = [] }: Result, { report }: Run) {
  for (const { type, content = '' } of output) {
    if (type === 'reasoning') report.reasoning(content);
    if (type === 'message') report.text(content);
  }
}

interface ServerEvent {
  event: string;
  data: { content?: string; result?: Result; error?: unknown };
}

async function* eventsOf(answer: Response): AsyncGenerator<ServerEvent> {
  let event = '';
  for await (const line of linesOf(answer)) {
    // Lines that are neither `event` nor `data` match nothing, so `field` is undefined and they
    // are skipped.
    const [, field, value = ''] = /^(event|data):\s*(.*)$/.exec(line) ?? [];
    if (field === 'event') event = value;
    // Each data line is parsed by itself and takes the name of the latest event line. One that
    // does not yield a value is dropped.
    const data = field === 'data' && parseJson(value);
    if (data) yield { event, data: data as ServerEvent['data'] };
  }
}
