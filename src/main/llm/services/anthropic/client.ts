/*
 * Generates answers through Anthropic's library and lists the models on offer. A generation builds
 * one request from the model's abilities and then alternates between reading a turn and running
 * the tools it calls, with the results added to the same request. It ends with the first turn that
 * yields no tool results. Text, reasoning and usage go to the run's report, while failures are
 * thrown to the caller.
 */
import Anthropic from '@anthropic-ai/sdk';
import type {
  Message,
  MessageStreamParams,
  StopReason,
  ToolResultBlockParam,
} from '@anthropic-ai/sdk/resources/messages/messages';
import { settingOf } from '#shared/models/settings';
import {
  ANSWER_TRUNCATED,
  CONNECTION_LOST,
  IncompleteAnswerError,
  ServiceError,
} from '../../errors/service-error';
import type { Access, ListedModel, ModelClient, Run } from '../client';
import { fetchWithoutTimeout, NO_TIMEOUT } from '../fetch-without-timeout';
import { abilitiesOf, findAbilities, reasoningOf } from './abilities';
import { buildRequest } from './request';

export class AnthropicProvider implements ModelClient {
  async generate(run: Run): Promise<void> {
    const service = connect(run.runtime);
    const abilities = await findAbilities(service, run.runtime.modelId, run.opts.signal);
    const request = buildRequest(run, abilities);
    for (;;) {
      const message = await readTurn(service, request, run);
      const results = await runCalls(message, run);
      if (results.length === 0) return;
      // Reasoning blocks are signed and must go back unchanged.
      const { role, content } = message;
      // The service expects the results of all calls in the message right after them. One question
      // thus grows to three messages after the first round: question, calls, results.
      request.messages = [...request.messages, { role, content }, { role: 'user', content: results }];
    }
  }

  async listModels(access: Access, signal: AbortSignal): Promise<ListedModel[]> {
    const models: ListedModel[] = [];
    // The library fetches further pages while the loop runs, so 100 is the size of a page and no
    // limit for the list.
    for await (const info of connect(access).models.list({ limit: 100 }, { signal })) {
      if (info.lifecycle === 'retired') continue;
      const { id, display_name: name, max_input_tokens: maxContextLength, capabilities } = info;
      // A service that reports no capabilities is taken to accept images.
      const vision = capabilities?.image_input.supported ?? true;
      models.push({
        id,
        name,
        capabilities: { tools: true, vision, reasoning: reasoningOf(abilitiesOf(id, info)) },
        ...(maxContextLength && { maxContextLength }),
      });
    }
    return models;
  }
}

/** Options without a value here would be taken from environment variables by the library. */
function connect({ connection, secrets }: Access): Anthropic {
  const baseURL = settingOf(connection, 'baseUrl');
  return new Anthropic({
    apiKey: secrets.apiKey ?? null,
    baseURL,
    fetch: fetchWithoutTimeout(secrets, baseURL),
    timeout: NO_TIMEOUT,
    streamIdleTimeout: null,
    logLevel: 'off',
  });
}

/**
 * Reasons missing here, such as the end of a turn or a tool call, let the turn pass.
 */
const unfinished: { [Reason in StopReason]?: string } = {
  max_tokens: ANSWER_TRUNCATED,
  model_context_window_exceeded: ANSWER_TRUNCATED,
  refusal: 'Anthropic has withheld the answer.',
};

/**
 * Reads one turn. Every request is a stream, since the service refuses long answers otherwise. Without streaming, the
 * text is reported at the end.
 */
async function readTurn(
  { messages }: Anthropic,
  request: MessageStreamParams,
  { opts, isStreaming, report }: Run,
): Promise<Message> {
  const stream = messages.stream(request, { signal: opts.signal });
  for await (const event of stream) {
    if (event.type !== 'content_block_delta') continue;
    const { delta } = event;
    // Stands before the streaming check, so parameters are counted in both modes.
    if (delta.type === 'input_json_delta') report.countParameters(delta.partial_json);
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
  // The service counts cached tokens separately from `input_tokens`: 100 new ones and 2000 read
  // from the cache make a prompt of 2100.
  const promptTokens =
    usage.input_tokens + (usage.cache_read_input_tokens ?? 0) + (usage.cache_creation_input_tokens ?? 0);
  report.usage({ promptTokens, predictedTokens: usage.output_tokens });
  // Checked after the usage report, so a cut-off turn still has its tokens counted. No stop reason
  // means that the stream ended early.
  if (!stopReason) throw new ServiceError(CONNECTION_LOST);
  const reason = unfinished[stopReason];
  if (reason) throw new IncompleteAnswerError(reason);
  return message;
}

/**
 * Runs the calls one after another, in the order of the message. Each result carries the id of its
 * call. Without tools the list is empty, which ends the loop in `generate`.
 */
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
