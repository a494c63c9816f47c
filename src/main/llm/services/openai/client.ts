import OpenAI from 'openai';
import type { Response, ResponseInputItem } from 'openai/resources/responses/responses';
import { settingOf } from '#shared/models/settings';
import { ExplainedFault, faultOf, parseJson } from '../../errors/fault';
import type { Access, ListedModel, ModelClient, Run } from '../client';
import { FOREVER, patientFetch } from '../patient-fetch';
import { describeOpenAiModel } from './models';
import { buildRequest, isReasoningSummaryUnsupported, withoutSummary } from './request';
import { withoutForcedNulls } from './strict-tools';
import { hearTurn } from './turn';

export class OpenAiProvider implements ModelClient {
  async generate(run: Run): Promise<void> {
    const service = connect(run.runtime);
    let request = buildRequest(run);
    try {
      let response = await hearTurn(service, request, run).catch((error) => {
        if (!isReasoningSummaryUnsupported(error)) throw error;
        request = withoutSummary(request);
        return hearTurn(service, request, run);
      });
      for (;;) {
        const input = await runCalls(response, run);
        if (input.length === 0) return;
        request = { ...request, input, previous_response_id: response.id };
        response = await hearTurn(service, request, run);
      }
    } catch (error) {
      throw isWithoutResponses(error) ? noResponses() : faultOf(error);
    }
  }

  async listModels(access: Access, signal: AbortSignal): Promise<ListedModel[]> {
    const service = connect(access);
    const models: ListedModel[] = [];
    try {
      for await (const { id } of service.models.list({ signal })) models.push(...describeOpenAiModel(id));
    } catch (error) {
      throw faultOf(error);
    }
    await requireResponses(service, signal);
    return models;
  }
}

/** Many servers list their models as OpenAI does, and answer nothing in its way. A request without a word tells. */
async function requireResponses({ responses }: OpenAI, signal: AbortSignal): Promise<void> {
  const refusal = await responses.create({}, { signal, maxRetries: 0 }).then(
    () => null,
    (error: unknown) => error,
  );
  signal.throwIfAborted();
  if (isWithoutResponses(refusal)) throw noResponses();
}

/** A service that has them names what it does not find. */
function isWithoutResponses(error: unknown): boolean {
  const { status, message } = (error ?? {}) as { status?: unknown; message?: unknown };
  return (status === 404 || status === 405) && !/model|previous response/i.test(String(message));
}

const noResponses = () =>
  new ExplainedFault(
    'The server lists its models, but cannot answer: it has no Responses API ("/responses"). Use a server that has one, or connect this one as Ollama or LM Studio if it is one of them.',
  );

/** What is not given here the library would take from the environment. */
function connect({ connection, secrets }: Access): OpenAI {
  if (!secrets.apiKey) throw new Error('OpenAI API key is missing. Update the connection and try again.');
  return new OpenAI({
    apiKey: secrets.apiKey,
    baseURL: settingOf(connection, 'baseUrl'),
    organization: null,
    project: null,
    fetch: patientFetch(secrets),
    timeout: FOREVER,
    logLevel: 'off',
  });
}

/** What the model wants to know before it goes on; nothing when it has finished. */
async function runCalls({ output }: Response, { tools }: Run): Promise<ResponseInputItem[]> {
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
        ? tools.refuse(call, 'The arguments are no valid JSON.')
        : await tools.call({ ...call, parameters: withoutForcedNulls(parameters, schema) });
    answers.push({ type: 'function_call_output', call_id, output: answer.text });
  }
  return answers;
}
