import type { ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { type LoadedModels, objectionToLength } from './lm-studio';
import { answerTo, endsEarly, inPieces, type Setting } from './play';

interface ChatRequest {
  model: string;
  input: string | { content: string }[];
  system_prompt?: string;
  stream: boolean;
}

/** Answers requests to the HTTP interface of LM Studio's chat. */
export async function answerLmStudioChat(
  { model, input, system_prompt: system, stream }: ChatRequest,
  response: ServerResponse,
  setting: Setting,
  loaded: LoadedModels,
) {
  const turns = typeof input === 'string' ? [{ content: input }] : input;
  const messages = turns.map(({ content }) => ({ role: 'user', content }));
  if (system) messages.unshift({ role: 'system', content: system });
  const tooLong = objectionToLength(messages, [], loaded.contextOf(model) ?? setting.contextLength);
  if (tooLong) {
    const message = `The number of tokens to keep from the initial prompt is greater than the context length (n_keep: ${tooLong.length}>= n_ctx: ${tooLong.context}). Try to load the model with a larger context length, or provide a shorter input.`;
    return response.writeHead(400).end(JSON.stringify({ error: { message } }));
  }
  const { text = '', reasoning = '', refusal } = answerTo({ model, messages, tools: [] }, setting);
  if (refusal)
    return response.writeHead(refusal.status).end(JSON.stringify({ error: { message: refusal.message } }));

  const output = [
    ...(reasoning ? [{ type: 'reasoning', content: reasoning }] : []),
    { type: 'message', content: text },
  ];
  const result = { output, stats: { input_tokens: 7, total_output_tokens: 5, tokens_per_second: 9 } };
  if (!stream) return response.end(JSON.stringify(result));

  const send = async (event: string, data: object = {}) => {
    await wait(setting.pace);
    response.write(`event: ${event}\r\ndata: ${JSON.stringify({ type: event, ...data })}\r\n\r\n`);
  };
  response.writeHead(200, { 'Content-Type': 'text/event-stream' });
  if (reasoning) await send('reasoning.start');
  for (const content of inPieces(reasoning)) await send('reasoning.delta', { content });
  if (reasoning) await send('reasoning.end');
  for (const content of inPieces(text)) {
    await send('message.delta', { content });
    if (endsEarly(response, setting.fault, `event: data: ${content}`)) return;
  }
  await send('chat.end', { result });
  response.end();
}
