/*
 * Plays a chat model over HTTP for tests. A request is first checked against the abilities, ids
 * and context length of the setting, then `answerTo` supplies reasoning, text and calls. They go
 * out as one JSON object or, when streaming, as one line per piece and a last line with the
 * counts. Each refusal returns at once, so nothing follows it.
 */
import type { ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { answerTo, endsEarly, inPieces, type Setting } from './play';

interface ChatRequest {
  model: string;
  messages: { role: string; content: string; tool_call_id?: string; tool_calls?: { id?: string }[] }[];
  tools?: { function: { name: string } }[];
  stream: boolean;
  truncate?: boolean;
  think?: boolean | string;
}

/** Whether the calls and their results have the ids on which the strictest chat templates insist. */
const hasStrictIds = (messages: ChatRequest['messages']) =>
  messages
    .flatMap(({ role, tool_call_id, tool_calls = [] }) =>
      role === 'tool' ? [tool_call_id] : tool_calls.map(({ id }) => id),
    )
    .every((id = '') => /^[a-z\d]{9}$/i.test(id));

/** Answers chat requests like Ollama, with one line of JSON per piece. */
export async function answerOllamaChat(
  { model, messages, tools = [], stream, truncate = true, think }: ChatRequest,
  response: ServerResponse,
  setting: Setting,
) {
  // These values stay fixed for the whole answer. `pace` is read from `setting` before each piece
  // instead, because its change counts for running answers too.
  const { fault, abilities, contextLength, isCompatible } = setting;
  if (tools.length && !abilities.includes('tools')) {
    const error = `registry.ollama.ai/library/${model} does not support tools`;
    return response.writeHead(400).end(JSON.stringify({ error }));
  }
  if (think && !abilities.includes('thinking')) {
    const error = `"${model}" does not support thinking`;
    return response.writeHead(400).end(JSON.stringify({ error }));
  }
  if (!hasStrictIds(messages)) {
    const error = 'Tool call IDs should be alphanumeric strings with length 9!';
    return response.writeHead(500).end(JSON.stringify({ error }));
  }
  // Two characters count as one token, rounded up: 7 characters make 4 tokens, 9 make 5. With a
  // context length of 4 the latter are refused, but only if the request turns `truncate` off.
  const promptTokens = Math.ceil(messages.map(({ content }) => content).join('').length / 2);
  if (!truncate && promptTokens > contextLength)
    return response.writeHead(400).end('{ "error": "the input length exceeds the context length" }');
  const question = { model, messages, tools: tools.map((tool) => tool.function.name) };
  const { text = '', reasoning = '', calls = [], refusal } = answerTo(question, setting);
  if (refusal) return response.writeHead(refusal.status).end(JSON.stringify({ error: refusal.message }));

  const tool_calls = calls.map(({ name, arguments: parameters }) => ({
    function: { name, arguments: isCompatible ? JSON.stringify(parameters) : parameters },
  }));
  const none = isCompatible ? null : '';
  const counts = { done: true, done_reason: 'stop', prompt_eval_count: 7, eval_count: 5 };
  if (!stream) {
    const message = { role: 'assistant', content: text, thinking: reasoning, tool_calls };
    return response.end(JSON.stringify({ model, message, ...counts }));
  }
  // Pieces start at every fourth character, so "Once upon" becomes "Once", " upo" and "n". The
  // opening word stays whole, which `endsEarly` needs to find it in a single line.
  const pieces = [
    ...(isCompatible ? [{ content: '' }] : []),
    ...inPieces(reasoning).map((thinking) => ({ content: '', thinking })),
    ...inPieces(text).map((content) => ({ content })),
    // Each tool call has its own line.
    ...tool_calls.map((call) => ({ content: none, tool_calls: [call] })),
  ];
  for (const piece of pieces) {
    await wait(setting.pace);
    const line = JSON.stringify({ model, message: { role: 'assistant', ...piece }, done: false });
    response.write(`${line}\n`);
    // Checked after the write, so that the first words still arrive. The 'error' fault has already
    // ended the response here, and nothing may be written after that.
    if (endsEarly(response, fault, line)) return;
  }
  // `JSON.stringify` leaves out a key whose value is undefined.
  const message = isCompatible ? undefined : { role: 'assistant', content: '' };
  response.end(`${JSON.stringify({ model, message, ...counts })}\n`);
}
