/*
 * Carries one request through to a finished response and tells the run's report about it on the
 * way. A streamed answer is reported piece by piece as its events arrive, a whole one afterwards
 * from its output. Both then take the same path: usage is reported, the outcome is checked, and
 * only a turn that passes is ended in the report.
 */
import type OpenAI from 'openai';
import type {
  Response,
  ResponseCreateParamsBase,
  ResponseStreamEvent,
} from 'openai/resources/responses/responses';
import {
  ANSWER_TRUNCATED,
  IncompleteAnswerError,
  incompleteStream,
  ServiceError,
  UNKNOWN_FORMAT,
} from '../../errors/service-error';
import type { RunReport } from '../../run-report';
import type { Run } from '../client';

/** Reads one turn, and returns the response once the service has marked it as complete. */
export async function readTurn(
  { responses }: OpenAI,
  request: ResponseCreateParamsBase,
  { isStreaming, opts: { signal }, report }: Run,
): Promise<Response> {
  const response = isStreaming
    ? await readStream(await responses.create({ ...request, stream: true }, { signal }), report)
    : await responses.create({ ...request, stream: false }, { signal });
  if (!isStreaming) reportWhole(response, report);
  const { input_tokens, output_tokens, total_tokens } = response.usage ?? {};
  // Comes before the check, so the tokens of a truncated or refused answer are reported too.
  report.usage({ promptTokens: input_tokens, predictedTokens: output_tokens, totalTokens: total_tokens });
  assertFinished(response);
  report.endTurn();
  return response;
}

async function readStream(events: AsyncIterable<ResponseStreamEvent>, report: RunReport): Promise<Response> {
  // Lets the final error tell a stream that broke off after `response.created` from one that never
  // sent it.
  let hasBegun = false;
  for await (const event of events) {
    hasBegun ||= event.type === 'response.created';
    switch (event.type) {
      case 'response.output_text.delta':
        report.text(event.delta);
        break;
      case 'response.reasoning_summary_text.delta':
      // Servers for open models do not summarize the reasoning.
      case 'response.reasoning_text.delta':
        report.reasoning(event.delta);
        break;
      // The pieces only feed the count. The tool is run later with the full arguments from the
      // returned response.
      case 'response.function_call_arguments.delta':
        report.countParameters(event.delta);
        break;
      case 'response.output_item.added':
        if (event.item.type === 'function_call') {
          const { call_id: id, name } = event.item;
          const status = `Preparing ${name}`;
          report.tool({ type: 'tool', id, name, state: 'preparing', status, done: false });
        }
        break;
      case 'error':
        throw new ServiceError(event.message);
      // All three carry the final response. Returning it even for a failure leaves the verdict to
      // `assertFinished`, after usage is reported.
      case 'response.completed':
      case 'response.incomplete':
      case 'response.failed':
        return event.response;
    }
  }
  // Reached when the events run out before one of the closing ones.
  throw incompleteStream(hasBegun);
}

/** Reports an answer that was not streamed. A server of another kind may send one without any output. */
function reportWhole({ output = [] }: Response, report: RunReport) {
  for (const item of output) {
    if (item.type === 'reasoning')
      for (const { text } of [...item.summary, ...(item.content ?? [])]) report.reasoning(text);
    if (item.type === 'message')
      for (const part of item.content) if (part.type === 'output_text') report.text(part.text);
  }
}

/**
 * Goes from the most specific cause to the least: a failed response also lacks the status
 * `completed`, and would otherwise lose the service's message to the general one.
 */
function assertFinished({ status, error, incomplete_details: incomplete, output = [] }: Response) {
  if (error) throw new ServiceError(error.message);
  if (incomplete?.reason === 'content_filter')
    throw new IncompleteAnswerError('OpenAI has withheld the answer.');
  if (incomplete) throw new IncompleteAnswerError(ANSWER_TRUNCATED);
  if (status !== 'completed') throw new ServiceError(UNKNOWN_FORMAT);
  // A refusal can sit in a response marked `completed`, so the status alone does not show it.
  const parts = output.flatMap((item) => (item.type === 'message' ? item.content : []));
  const refused = parts.find((part) => part.type === 'refusal');
  if (refused) throw new IncompleteAnswerError(`The model has refused: ${refused.refusal}`);
}
