/*
 * Talks to an Ollama server: it generates answers, running the tools that the model calls, and
 * lists the models that can chat. `generate` hands a run to `converse`, which repeats one cycle:
 * build the body, `ask`, read the answer, run its tool calls and add their results to the
 * conversation. It ends with the first answer that calls no tool. Text, reasoning and usage go to
 * the run's report while `readAnswer` reads. The record of context lengths is shared by all runs
 * of one provider.
 */
import { toError } from '#shared/errors';
import type { LlmMessage } from '#shared/records/generation';
import { mapInParallel } from '../../../storage/slices';
import {
  ANSWER_TRUNCATED,
  CONNECTION_LOST,
  errorTextOf,
  IncompleteAnswerError,
  parseJson,
  ServiceError,
  UNKNOWN_FORMAT,
} from '../../errors/service-error';
import type { Access, ListedModel, ModelClient, Run } from '../client';
import { contextFor, estimateTokens } from '../context';
import { maxTokensOf } from '../max-tokens';
import { readLines } from '../read-lines';
import { outputFormatOf } from '../structured-output';
import { LoadedContexts } from './context';
import { contextLengthIn, describeOllamaModel, fetchOllamaModelDetails } from './details';
import { requestOllama } from './server';

interface Call {
  function: { name: string; arguments?: unknown };
}

/** The model's output in one turn. */
interface TurnResult {
  content: string;
  thinking: string;
  tool_calls: Call[];
}

/** A message in the format of Ollama. */
type Turn =
  | LlmMessage
  | ({ role: 'assistant' } & TurnResult)
  | { role: 'tool'; tool_name: string; tool_call_id: string; content: string };

/** An id of nine digits. The chat templates of some models refuse calls without an id, and any other form of it. */
const callId = (number: number) => String(number).padStart(9, '0');

export class OllamaProvider implements ModelClient {
  private readonly contexts = new LoadedContexts();

  async generate(run: Run): Promise<void> {
    await this.converse(run).catch((error) => {
      // An update may have taken the model's reasoning away since the last test.
      if (run.report.hasBegun || !/does not support thinking/i.test(toError(error).message)) throw error;
      // Tried again once, without an effort, so that `think` is left out of the body. This is
      // possible only while the report has not begun; otherwise the output of both attempts would
      // be mixed.
      return this.converse({ ...run, opts: { ...run.opts, reasoningEffort: undefined } });
    });
  }

  private async converse(run: Run): Promise<void> {
    // A copy, because the loop adds turns to it. The messages of the run stay as they were, and a
    // second attempt starts from them.
    const conversation: Turn[] = [...run.messages];
    const request = await buildRequest(run, this.contexts);
    let calls = 0;
    for (;;) {
      // Built anew for each turn, since the conversation has grown and may need a longer context.
      const { body, mayBeCut } = request(conversation);
      const answer = await readAnswer(run, await ask(run, body, mayBeCut));
      // Reached only after the answer was read to its end; a failed request records no length.
      this.contexts.record(run.runtime, body.options.num_ctx);
      run.report.endTurn();
      if (!run.tools || answer.tool_calls.length === 0) return;
      // The count runs on through the whole run, so ids do not repeat between turns: two calls in
      // the first turn get 000000001 and 000000002, and the next turn begins with 000000003.
      const tool_calls = answer.tool_calls.map((call) => ({ ...call, id: callId(++calls) }));
      // `tool_calls` has to follow the spread, to replace the calls that have no ids yet.
      conversation.push({ role: 'assistant', ...answer, tool_calls });
      // Tools run one after another, in the model's order. Each result carries the id of its call,
      // and all of them are in the conversation before the next request.
      for (const { id, function: tool } of tool_calls) {
        const call = { id: `ollama-tool-${id}`, name: tool.name, parameters: tool.arguments ?? {} };
        const { text } = await run.tools.call(call);
        conversation.push({ role: 'tool', tool_name: tool.name, tool_call_id: id, content: text });
      }
    }
  }

  async listModels(access: Access, signal: AbortSignal): Promise<ListedModel[]> {
    const answer = await requestOllama(access, '/api/tags', { signal });
    // A response that is no JSON, or has no list of models, leads to the error below instead of an
    // empty list.
    const { models } = (parseJson(await answer.text()) ?? {}) as { models?: { name: string }[] };
    if (!Array.isArray(models)) throw new ServiceError('What answers there is no Ollama server.');
    const described = await mapInParallel(models, async ({ name }) => {
      const details = await fetchOllamaModelDetails(access, name, signal);
      const can = details?.capabilities;
      // Without a list of capabilities a model is kept. One that lists only `embedding`, for
      // example, is left out.
      const canChat = !Array.isArray(can) || can.includes('completion');
      return canChat ? [describeOllamaModel(name, details)] : [];
    });
    return described.flat();
  }
}

/** Prepares the part of the request that is the same in every turn. */
async function buildRequest(run: Run, contexts: LoadedContexts) {
  const { runtime, opts, tools, isStreaming } = run;
  const { modelId: model, modelSummary } = runtime;
  const { maxTokens, temperature, top_p, top_k, reasoningEffort: effort, signal } = opts;
  const outputFormat = outputFormatOf(opts);
  // The details are fetched only if the stored summary has no length. It may remain undefined
  // after that.
  const modelLength =
    modelSummary?.maxContextLength ?? contextLengthIn(await fetchOllamaModelDetails(runtime, model, signal));
  // Spreading a false or undefined value adds nothing, so a field without a setting is absent from
  // the body. The efforts `on` and `off` become true and false; another one, such as `high`, is
  // sent as it is.
  const common = {
    model,
    stream: isStreaming,
    ...(outputFormat?.type === 'json' && { format: outputFormat.schema ?? 'json' }),
    ...(effort && { think: effort === 'on' ? true : effort === 'off' ? false : effort }),
    ...(tools && { tools: tools.schemas }),
  };
  return (messages: Turn[]) => {
    const prompt = { messages, tools: common.tools };
    const num_ctx = contexts.contextToRequest(runtime, contextFor(prompt, maxTokens, modelLength));
    const options = { temperature, top_p, top_k, num_predict: maxTokensOf(run), num_ctx };
    // An estimate of 9000 tokens for a model of 8192 sets this. With an unknown length it stays
    // false, and the request is sent without the test for a cut.
    const mayBeCut = modelLength !== undefined && estimateTokens(prompt) > modelLength;
    return { body: { ...common, messages, options }, mayBeCut };
  };
}

/**
 * Asks for one turn. Ollama silently cuts a prompt that is longer than the context, unless it is told to refuse it. It is
 * told so first, to learn whether the writer has to know.
 */
async function ask({ runtime, opts: { signal }, report }: Run, body: object, mayBeCut: boolean) {
  const send = (options?: object) =>
    requestOllama(runtime, '/api/chat', { signal, body: { ...body, ...options } });
  if (!mayBeCut) return send();
  // Only a refusal that mentions the context leads to the second request, which lets Ollama cut
  // the prompt after the report has been told. Other errors go on to the caller.
  return send({ truncate: false }).catch((error) => {
    if (!/context/i.test(toError(error).message)) throw error;
    report.usage({ isPromptCut: true });
    return send();
  });
}

/** One line of a streamed answer, or a complete one. */
interface Reply {
  error?: unknown;
  message?: { [Part in keyof TurnResult]?: TurnResult[Part] | null };
  done?: boolean;
  done_reason?: string;
  prompt_eval_count?: number;
  eval_count?: number;
}

async function readAnswer({ isStreaming, report }: Run, answer: Response): Promise<TurnResult> {
  const turn: TurnResult = { content: '', thinking: '', tool_calls: [] };
  // A complete answer is treated as a stream of one line, so both kinds take the same path.
  for await (const line of isStreaming ? readLines(answer) : [await answer.text()]) {
    if (!line.trim()) continue;
    const reply = readReply(line);
    const { content, thinking, tool_calls } = reply.message ?? {};
    report.reasoning(thinking || '');
    report.text(content || '');
    turn.content += content || '';
    turn.thinking += thinking || '';
    // Calls without a function name are dropped, because no tool could be found for them.
    if (Array.isArray(tool_calls)) turn.tool_calls.push(...tool_calls.filter((call) => call?.function?.name));
    // The counts and the reason for stopping are read from the reply marked `done`, which also
    // ends the reading.
    if (!reply.done) continue;
    const { prompt_eval_count: promptTokens, eval_count: predictedTokens, done_reason: stopReason } = reply;
    report.usage({ promptTokens, predictedTokens, stopReason });
    // Thrown after the usage is reported, so the counts of a truncated answer are kept. Its tool
    // calls are not run.
    if (stopReason === 'length') throw new IncompleteAnswerError(ANSWER_TRUNCATED);
    return turn;
  }
  // The lines ended without a reply marked `done`, so even an answer with text in it counts as
  // broken off.
  throw new ServiceError(CONNECTION_LOST);
}

function readReply(line: string): Reply {
  const reply = parseJson(line) as Reply | undefined;
  // A reply needs at least one of the three parts. An empty `message` object is enough, but JSON
  // of another kind is refused here. A reply with an error passes this test and is thrown with its
  // own message below.
  if (!reply?.message && !reply?.done && !reply?.error) throw new ServiceError(UNKNOWN_FORMAT);
  if (reply.error) throw new ServiceError(errorTextOf(reply) ?? 'Ollama reports an error.');
  return reply;
}
