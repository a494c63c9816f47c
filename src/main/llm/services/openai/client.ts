import OpenAI from 'openai';
import type { Response, ResponseInputItem } from 'openai/resources/responses/responses';
import { settingOf } from '#shared/models/settings';
import { faultOf, parseJson } from '../../errors/fault';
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
      throw faultOf(error);
    }
  }

  async listModels(access: Access, signal: AbortSignal): Promise<ListedModel[]> {
    const models: ListedModel[] = [];
    try {
      for await (const { id } of connect(access).models.list({ signal }))
        models.push(...describeOpenAiModel(id));
    } catch (error) {
      throw faultOf(error);
    }
    return models;
  }
}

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
