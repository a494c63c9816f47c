import Anthropic from '@anthropic-ai/sdk';
import type {
  Message,
  MessageStreamParams,
  StopReason,
  ToolResultBlockParam,
} from '@anthropic-ai/sdk/resources/messages/messages';
import { settingOf } from '#shared/models/settings';
import { BROKEN_OFF, CUT_OFF, faultOf, ServiceFault, UnfinishedAnswer } from '../../errors/fault';
import type { Access, ListedModel, ModelClient, Run } from '../client';
import { FOREVER, patientFetch } from '../patient-fetch';
import { abilitiesOf, findAbilities, reasoningOf } from './abilities';
import { buildRequest } from './request';

export class AnthropicProvider implements ModelClient {
  async generate(run: Run): Promise<void> {
    const service = connect(run.runtime);
    const abilities = await findAbilities(service, run.runtime.modelId, run.opts.signal);
    const request = buildRequest(run, abilities);
    try {
      for (;;) {
        const message = await hearTurn(service, request, run);
        const results = await runCalls(message, run);
        if (results.length === 0) return;
        // The model's signed thoughts go back as they came.
        const { role, content } = message;
        request.messages = [...request.messages, { role, content }, { role: 'user', content: results }];
      }
    } catch (error) {
      throw faultOf(error);
    }
  }

  async listModels(access: Access, signal: AbortSignal): Promise<ListedModel[]> {
    const models: ListedModel[] = [];
    try {
      for await (const info of connect(access).models.list({ limit: 100 }, { signal })) {
        if (info.lifecycle === 'retired') continue;
        const { id, display_name: name, max_input_tokens: maxContextLength, capabilities } = info;
        const vision = capabilities?.image_input.supported ?? true;
        models.push({
          id,
          name,
          capabilities: { tools: true, vision, reasoning: reasoningOf(abilitiesOf(id, info)) },
          ...(maxContextLength && { maxContextLength }),
        });
      }
    } catch (error) {
      throw faultOf(error);
    }
    return models;
  }
}

/** What is not given here the library would take from the environment. */
function connect({ connection, secrets }: Access): Anthropic {
  return new Anthropic({
    apiKey: secrets.apiKey ?? null,
    baseURL: settingOf(connection, 'baseUrl'),
    fetch: patientFetch(secrets),
    timeout: FOREVER,
    streamIdleTimeout: null,
    logLevel: 'off',
  });
}

const unfinished: { [Reason in StopReason]?: string } = {
  max_tokens: CUT_OFF,
  model_context_window_exceeded: CUT_OFF,
  refusal: 'Anthropic has withheld the answer.',
};

/** Long answers only come as streams, so every answer does. One that is wanted in one piece is told at the end. */
async function hearTurn(
  { messages }: Anthropic,
  request: MessageStreamParams,
  { opts, isStreaming, report }: Run,
): Promise<Message> {
  const stream = messages.stream(request, { signal: opts.signal });
  for await (const event of stream) {
    if (event.type !== 'content_block_delta') continue;
    const { delta } = event;
    if (delta.type === 'input_json_delta') report.parameters(delta.partial_json);
    if (!isStreaming) continue;
    if (delta.type === 'text_delta') report.text(delta.text);
    if (delta.type === 'thinking_delta') report.reasoning(delta.thinking);
  }
  const message = await stream.finalMessage();
  if (!isStreaming)
    for (const block of message.content) {
      if (block.type === 'thinking') report.reasoning(block.thinking);
      if (block.type === 'text') report.text(block.text);
    }
  report.endTurn();
  const { usage, stop_reason: stopReason } = message;
  const promptTokens =
    usage.input_tokens + (usage.cache_read_input_tokens ?? 0) + (usage.cache_creation_input_tokens ?? 0);
  const { output_tokens: predictedTokens } = usage;
  report.usage({ promptTokens, predictedTokens, totalTokens: promptTokens + predictedTokens });
  if (!stopReason) throw new ServiceFault(BROKEN_OFF);
  const words = unfinished[stopReason];
  if (words) throw new UnfinishedAnswer(words);
  return message;
}

async function runCalls({ content }: Message, { tools }: Run): Promise<ToolResultBlockParam[]> {
  const results: ToolResultBlockParam[] = [];
  if (!tools) return results;
  for (const block of content) {
    if (block.type !== 'tool_use') continue;
    const { id, name, input: parameters } = block;
    const { text, isError } = await tools.call({ id, name, parameters });
    results.push({ type: 'tool_result', tool_use_id: id, content: text, is_error: isError });
  }
  return results;
}
