import OpenAI from 'openai';
import type { Response, ResponseInputItem } from 'openai/resources/responses/responses';
import { settingOf } from '#shared/models/settings';
import { parseJson, SelfExplanatoryError } from '../../errors/service-error';
import type { Access, ListedModel, ModelClient, Run } from '../client';
import { fetchWithoutTimeout, NO_TIMEOUT } from '../fetch-without-timeout';
import { describeOpenAiModel } from './models';
import { buildRequest, isReasoningSummaryUnsupported, withoutSummary } from './request';
import { withoutForcedNulls } from './strict-tools';
import { readTurn } from './turn';

export class OpenAiProvider implements ModelClient {
  async generate(run: Run): Promise<void> {
    const service = connect(run.runtime);
    let request = buildRequest(run);
    try {
      let response = await readTurn(service, request, run).catch((error) => {
        if (!isReasoningSummaryUnsupported(error)) throw error;
        request = withoutSummary(request);
        return readTurn(service, request, run);
      });
      for (;;) {
        const input = await runCalls(response, run);
        if (input.length === 0) return;
        run.tools?.beginRound();
        request = { ...request, input, previous_response_id: response.id };
        response = await readTurn(service, request, run);
      }
    } catch (error) {
      throw isWithoutResponses(error) ? noResponses() : error;
    }
  }

  async listModels(access: Access, signal: AbortSignal): Promise<ListedModel[]> {
    const service = connect(access);
    const models: ListedModel[] = [];
    for await (const { id } of service.models.list({ signal })) models.push(...describeOpenAiModel(id));
    await requireResponses(service, signal);
    return models;
  }
}

/**
 * Throws when the server has no Responses API: many compatible servers only list models. An empty request shows it
 * without running a model.
 */
async function requireResponses({ responses }: OpenAI, signal: AbortSignal): Promise<void> {
  const refusal = await responses.create({}, { signal, maxRetries: 0 }).then(
    () => null,
    (error: unknown) => error,
  );
  signal.throwIfAborted();
  if (isWithoutResponses(refusal)) throw noResponses();
}

/**
 * Whether an error means that the Responses API is missing. A 404 that names a model or response comes from the API
 * itself.
 */
function isWithoutResponses(error: unknown): boolean {
  const { status, message } = (error ?? {}) as { status?: unknown; message?: unknown };
  return (status === 404 || status === 405) && !/model|previous response/i.test(String(message));
}

const noResponses = () =>
  new SelfExplanatoryError(
    'The server lists its models, but cannot answer: it has no Responses API ("/responses"). Use a server that has one, or connect this one as Ollama or LM Studio if it is one of them.',
  );

/** Options without a value here would be taken from environment variables by the library. */
function connect({ connection, secrets }: Access): OpenAI {
  if (!secrets.apiKey) throw new Error('OpenAI API key is missing. Update the connection and try again.');
  return new OpenAI({
    apiKey: secrets.apiKey,
    baseURL: settingOf(connection, 'baseUrl'),
    organization: null,
    project: null,
    fetch: fetchWithoutTimeout(secrets),
    timeout: NO_TIMEOUT,
    logLevel: 'off',
  });
}

/** Runs the tool calls in a response. The result is empty when the model has finished. */
async function runCalls({ output = [] }: Response, { tools }: Run): Promise<ResponseInputItem[]> {
  const answers: ResponseInputItem[] = [];
  if (!tools) return answers;
  for (const item of output) {
    if (item.type !== 'function_call') continue;
    const { call_id, name, arguments: text } = item;
    const schema = tools.schemas.find((tool) => tool.function.name === name)?.function.parameters;
    const parameters = parseJson(text || '{}');
    const call = { id: call_id, name, parameters: parameters ?? text };
    const answer =
      parameters === undefined
        ? tools.fail(call, 'The arguments are no valid JSON.')
        : await tools.call({ ...call, parameters: withoutForcedNulls(parameters, schema) });
    answers.push({ type: 'function_call_output', call_id, output: answer.text });
  }
  return answers;
}
