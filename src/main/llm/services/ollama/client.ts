import type { LlmMessage } from '#shared/records/generation';
import { inTurns } from '../../../slices';
import {
  BROKEN_OFF,
  CUT_OFF,
  ExplainedFault,
  errorTextOf,
  parseJson,
  ServiceFault,
  STRANGE,
  UnfinishedAnswer,
} from '../../errors/fault';
import { limitOf } from '../answer-limit';
import type { Access, ListedModel, ModelClient, Run } from '../client';
import { linesOf } from '../lines';
import { answerShapeOf } from '../structured-output';
import { contextFor, LoadedContexts } from './context';
import { contextLengthIn, describeOllamaModel, fetchOllamaModelDetails } from './details';
import { askOllama } from './server';

const MOST_TURNS = 8;

interface Call {
  function: { name: string; arguments?: Record<string, unknown> };
}

/** What the model has said in one turn. */
interface Said {
  content: string;
  thinking: string;
  tool_calls: Call[];
}

/** The conversation as Ollama keeps it. */
type Turn =
  LlmMessage | ({ role: 'assistant' } & Said) | { role: 'tool'; tool_name: string; content: string };

export class OllamaProvider implements ModelClient {
  private readonly contexts = new LoadedContexts();

  async generate(run: Run): Promise<void> {
    const conversation: Turn[] = [...run.messages];
    const request = await buildRequest(run, this.contexts);
    let calls = 0;
    for (let turn = 0; turn < MOST_TURNS; turn++) {
      const asked = request(conversation);
      const said = await hear(run, await askOllama(run.runtime, '/api/chat', asked));
      this.contexts.keep(run.runtime, asked.body.options.num_ctx);
      run.report.endTurn();
      if (!run.tools || said.tool_calls.length === 0) return;
      conversation.push({ role: 'assistant', ...said });
      for (const { function: tool } of said.tool_calls) {
        const call = { id: `ollama-tool-${++calls}`, name: tool.name, parameters: tool.arguments ?? {} };
        const { text } = await run.tools.call(call);
        conversation.push({ role: 'tool', tool_name: tool.name, content: text });
      }
    }
    throw new ExplainedFault(
      `Ollama exceeded the maximum number of tool-calling turns: one reply has ${MOST_TURNS} rounds. What it has changed stands, and one undo takes it back.`,
    );
  }

  async listModels(access: Access, signal: AbortSignal): Promise<ListedModel[]> {
    const answer = await askOllama(access, '/api/tags', { signal });
    const { models } = (parseJson(await answer.text()) ?? {}) as { models?: { name: string }[] };
    if (!Array.isArray(models)) throw new ServiceFault('What answers there is no Ollama server.');
    const described = await inTurns(models, async ({ name }) => {
      const details = await fetchOllamaModelDetails(access, name, signal);
      const can = details?.capabilities;
      const holdsConversations = !Array.isArray(can) || can.includes('completion');
      return holdsConversations ? [describeOllamaModel(name, details)] : [];
    });
    return described.flat();
  }
}

/** All that stays the same from turn to turn. */
async function buildRequest(run: Run, contexts: LoadedContexts) {
  const { runtime, opts, tools, isStreaming } = run;
  const { modelId: model, modelSummary } = runtime;
  const { maxTokens, temperature, top_p, top_k, reasoningEffort: effort, signal } = opts;
  const shape = answerShapeOf(opts);
  const modelLength =
    modelSummary?.maxContextLength ?? contextLengthIn(await fetchOllamaModelDetails(runtime, model, signal));
  const common = {
    model,
    stream: isStreaming,
    ...(shape?.type === 'json' && { format: shape.schema ?? 'json' }),
    ...(effort && { think: effort === 'off' ? false : effort === 'on' || effort }),
    ...(tools && { tools: tools.schemas }),
  };
  return (messages: Turn[]) => {
    const needed = contextFor({ messages, tools: common.tools }, maxTokens, modelLength);
    const num_ctx = contexts.roomFor(runtime, needed);
    const options = { temperature, top_p, top_k, num_predict: limitOf(run), num_ctx };
    return { signal, body: { ...common, messages, options } };
  };
}

/** One line of a streamed answer, or a whole one. */
interface Reply {
  error?: unknown;
  message?: Partial<Said>;
  done?: boolean;
  done_reason?: string;
  prompt_eval_count?: number;
  eval_count?: number;
}

async function hear({ isStreaming, report }: Run, answer: Response): Promise<Said> {
  const said: Said = { content: '', thinking: '', tool_calls: [] };
  for await (const line of isStreaming ? linesOf(answer) : [await answer.text()]) {
    if (!line.trim()) continue;
    const reply = readReply(line);
    const { content = '', thinking = '', tool_calls } = reply.message ?? {};
    report.reasoning(thinking);
    report.text(content);
    said.content += content;
    said.thinking += thinking;
    if (Array.isArray(tool_calls)) said.tool_calls.push(...tool_calls.filter((call) => call?.function?.name));
    if (!reply.done) continue;
    const { prompt_eval_count: promptTokens, eval_count: predictedTokens, done_reason: stopReason } = reply;
    const totalTokens = promptTokens && predictedTokens && promptTokens + predictedTokens;
    report.usage({ promptTokens, predictedTokens, totalTokens, stopReason });
    if (stopReason === 'length') throw new UnfinishedAnswer(CUT_OFF);
    return said;
  }
  throw new ServiceFault(BROKEN_OFF);
}

function readReply(line: string): Reply {
  const reply = parseJson(line) as Reply | undefined;
  if (!reply?.message && !reply?.error) throw new ServiceFault(STRANGE);
  if (reply.error) throw new ServiceFault(errorTextOf(reply) ?? 'Ollama reports an error.');
  return reply;
}
