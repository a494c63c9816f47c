import OpenAI, { APIError } from 'openai';
import type {
  Response,
  ResponseCreateParamsBase,
  ResponseInput,
  ResponseInputItem,
} from 'openai/resources/responses/responses';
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
    const ask = (request: ResponseCreateParamsBase) => readTurn(service, request, run);
    let request = buildRequest(run);
    try {
      let response = await ask(request).catch((error) => {
        if (!isReasoningSummaryUnsupported(error)) throw error;
        request = withoutSummary(request);
        return ask(request);
      });
      const conversation = [...request.input!] as ResponseInput;
      // Many compatible servers keep no responses. Some say so, others refuse a request that refers to one.
      let isKept = (response as { store?: boolean }).store !== false;
      for (;;) {
        const answers = await runCalls(response, run);
        if (answers.length === 0) return;
        conversation.push(...callsIn(response), ...answers);
        const whole = { ...request, input: conversation };
        const next = { ...request, input: answers, previous_response_id: response.id };
        response = await ask(isKept ? next : whole).catch((error) => {
          const isRefused = error instanceof APIError && error.status !== undefined;
          if (!isKept || !isRefused) throw error;
          isKept = false;
          return ask(whole);
        });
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
  const baseURL = settingOf(connection, 'baseUrl');
  return new OpenAI({
    apiKey: secrets.apiKey,
    baseURL,
    organization: null,
    project: null,
    fetch: fetchWithoutTimeout(secrets, baseURL),
    timeout: NO_TIMEOUT,
    logLevel: 'off',
  });
}

/**
 * The tool calls of a response in the form of a request. The model's words beside them are left out: some servers would
 * make a turn of their own of them, which no chat template accepts.
 */
const callsIn = ({ output }: Response) =>
  output.flatMap((item) => {
    if (item.type !== 'function_call') return [];
    const { type, call_id, name, arguments: parameters } = item;
    return [{ type, call_id, name, arguments: parameters }];
  });

/** Runs the tool calls in a response. The result is empty when the model has finished. */
async function runCalls({ output = [] }: Response, { tools }: Run): Promise<ResponseInputItem[]> {
  const answers: ResponseInputItem[] = [];
  if (!tools) return answers;
  for (const item of output) {
    if (item.type !== 'function_call') continue;
    const { call_id, name, arguments: text } = item;
    const schema = tools.schemas.find((tool) => tool.function.name === name)?.function.parameters;
    const parameters = withoutForcedNulls(parseJson(text) ?? text, schema);
    const answer = await tools.call({ id: call_id, name, parameters });
    answers.push({ type: 'function_call_output', call_id, output: answer.text });
  }
  return answers;
}
