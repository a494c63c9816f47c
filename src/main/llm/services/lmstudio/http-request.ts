/*
 * Sends a run to LM Studio over HTTP and passes the answer to the run's report. A caller asks
 * `needsHttp` first, because the request body has no place for tools or a structure for the
 * answer. `generateOverHttp` then builds the body, sends it through `requestLmStudio`, lets a
 * reader from `http-answer` report the text, and finally reports the end of the turn and the token
 * counts.
 */
import { settingOf } from '#shared/models/settings';
import { normalizeEndpoint } from '../../connecting/addresses';
import { errorTextOf, ServiceError } from '../../errors/service-error';
import { splitSystem } from '../../roles';
import type { Access, Run } from '../client';
import { fetchWithoutTimeout } from '../fetch-without-timeout';
import { maxTokensOf } from '../max-tokens';
import { readStream, readWholeAnswer } from './http-answer';

/**
 * Whether a run must use HTTP. Only there does the server accept a reasoning effort, but no earlier answers, no tools and
 * no form for the answer.
 */
export function needsHttp({ opts, tools, messages }: Run): boolean {
  // System messages do not count against a question; a single assistant message does.
  const isQuestion = messages.every(({ role }) => role !== 'assistant');
  return Boolean(opts.reasoningEffort) && isQuestion && !tools && !opts.structuredOutput?.structure;
}

export function requestLmStudio(
  { connection, secrets }: Access,
  path: string,
  request: RequestInit = {},
): Promise<Response> {
  const base = normalizeEndpoint(settingOf(connection, 'endpoint'), 'http');
  return fetchWithoutTimeout(secrets)(new URL(path, base), request);
}

export async function generateOverHttp(run: Run): Promise<void> {
  const { isStreaming, opts, report, runtime } = run;
  const answer = await requestLmStudio(runtime, '/api/v1/chat', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(buildRequest(run)),
    signal: opts.signal,
  });
  // The status has to be tested before the body is read as an answer, since fetch does not reject
  // on an HTTP error. Without a status text, `trim` removes the space left at the end.
  if (!answer.ok) {
    const message = errorTextOf(await answer.text());
    throw new ServiceError(message ?? `LM Studio returned HTTP ${answer.status} ${answer.statusText}`.trim());
  }
  // Both readers report the text while they read and return the same kind of result, so only the
  // counts are left to report here. Without `stats` they are undefined.
  const { stats = {} } = await (isStreaming ? readStream : readWholeAnswer)(answer, report);
  report.endTurn();
  const { input_tokens: promptTokens, total_output_tokens: predictedTokens, tokens_per_second } = stats;
  report.usage({ promptTokens, predictedTokens, tokensPerSecond: tokens_per_second });
}

function buildRequest(run: Run) {
  const { messages, runtime, opts, isStreaming } = run;
  const { system, turns } = splitSystem(messages);
  return {
    model: runtime.modelId,
    input: turns[0]!.content,
    system_prompt: system,
    stream: isStreaming,
    store: false,
    temperature: opts.temperature,
    top_p: opts.top_p,
    top_k: opts.top_k,
    max_output_tokens: maxTokensOf(run),
    reasoning: opts.reasoningEffort,
  };
}
