/*
 * Holds a conversation with a loaded model through the library's own loop of turns and tool calls.
 * The prompt's size is reported first; then callbacks pass fragments, tool calls and finished
 * turns on to the run's report. The callbacks also leave behind the last result and the last
 * unreadable tool call. Once the loop has ended, these two decide whether the run counts as
 * complete or throws.
 */
import {
  type LLM,
  type LLMPredictionFragment,
  type LLMPredictionStopReason,
  type LLMTool,
  type PredictionResult,
  rawFunctionTool,
} from '@lmstudio/sdk';
import { toError } from '#shared/errors';
import {
  ANSWER_TRUNCATED,
  IncompleteAnswerError,
  loadedWith,
  parseJson,
  ServiceError,
} from '../../errors/service-error';
import type { ToolSchema } from '../../generation';
import type { Run } from '../client';
import { maxTokensOf } from '../max-tokens';
import { outputFormatOf } from '../structured-output';
import { toLmStudioError } from './errors';

/** Runs the conversation through the library, which repeats turns until the model calls no more tools. */
export async function runConversation(model: LLM, run: Run, signal: AbortSignal): Promise<void> {
  const { messages, tools, isStreaming } = run;
  await reportPromptSize(model, run);
  // Overwritten after each turn, so that the checks at the end judge the final one.
  let last: PredictionResult | undefined;
  /** The reason why a tool call of the present turn could not run. */
  let invalidCall: string | undefined;
  // Unlike the reason above, this is not reset between turns, so each failed call gets its own id.
  let invalidCalls = 0;
  await model.act(
    messages,
    (tools?.schemas ?? []).map((schema) => describeTool(schema, run)),
    {
      ...predictionConfig(run),
      signal,
      // A bad call that the model repairs in the next turn must not fail the run at the end.
      onRoundStart: () => {
        invalidCall = undefined;
      },
      // Without streaming, fragments are dropped here, and endTurn reports the whole text instead.
      // Doing both would report it twice.
      onPredictionFragment: (fragment) => {
        if (isStreaming) reportFragment(fragment, run);
      },
      onToolCallRequestArgumentFragmentGenerated: (_round, _call, text) => run.report.countParameters(text),
      onPredictionCompleted: (result) => {
        last = result;
        endTurn(result, run);
      },
      // Reached when a call cannot be parsed or does not fit its tool. The reason is kept for the
      // check after the loop, and the failure is shown under a placeholder name when the call
      // itself is missing.
      handleInvalidToolRequest: (error, request) => {
        const { message } = toError(toLmStudioError(error));
        invalidCall = message;
        const id = `lmstudio-invalid-tool-${++invalidCalls}`;
        const { name = 'tool', arguments: parameters = null } = request ?? {};
        // A model may also call tools in a run that has none. Without an answer, the conversation ends.
        if (!tools) return;
        tools.fail({ id, name, parameters }, message);
        // This advice is part of the text the model gets as the answer to its call, so that it can
        // try again.
        const advice = 'Retry the tool call with valid JSON arguments that match the schema.';
        // The library can only answer a call that it could parse.
        return request && `Tool call failed validation: ${message}. ${advice}`;
      },
    },
  );
  // A stop reason without an entry in the table, such as a normal end of the answer, gives no
  // fault.
  const fault = last && unfinished[last.stats.stopReason];
  if (fault) throw fault(last!);
  // An unreadable call in the last turn is forgiven if the model also wrote text. Reasoning alone
  // does not count as an answer.
  if (invalidCall && !last?.nonReasoningContent.trim())
    throw new IncompleteAnswerError(
      `The model has called a tool in a way that nobody can read: ${invalidCall}`,
    );
}

/** Reports the prompt's size before the model begins. The run goes on when it cannot be counted. */
async function reportPromptSize(model: LLM, { messages, tools, report }: Run) {
  // The template gets the tool definitions too, since they take up room in the prompt.
  const toolDefinitions = tools?.schemas as LLMTool[] | undefined;
  // Each number is read independently, so one can still be reported when the other fails.
  const [contextLength, prompt] = await Promise.allSettled([
    model.getContextLength(),
    model.applyPromptTemplate(messages, { toolDefinitions }).then((text) => model.countTokens(text)),
  ]);
  const read = (outcome: PromiseSettledResult<number>) =>
    outcome.status === 'fulfilled' ? outcome.value : undefined;
  const usage = { contextLength: read(contextLength), promptTokens: read(prompt) };
  // A prompt of 9000 tokens in a context of 8192 is cut. An unknown prompt counts as 0 and an
  // unknown context as infinite, so a missing number never raises the flag.
  const isPromptCut = (usage.promptTokens ?? 0) > (usage.contextLength ?? Number.POSITIVE_INFINITY);
  report.usage({ ...usage, ...(isPromptCut && { isPromptCut }) });
}

/**
 * The tags only switch the thinking state; their own text is not shown. Other structural fragments
 * are dropped as well, so that markup does not end up in the answer.
 */
function reportFragment({ content, reasoningType, isStructural }: LLMPredictionFragment, { report }: Run) {
  if (reasoningType === 'reasoningStartTag') report.thinking(true);
  else if (reasoningType === 'reasoningEndTag') report.thinking(false);
  else if (reasoningType === 'reasoning') report.reasoning(content);
  else if (!isStructural) report.text(content);
}

function endTurn({ stats, modelInfo, reasoningContent, nonReasoningContent }: PredictionResult, run: Run) {
  const { report, isStreaming } = run;
  if (!isStreaming) {
    report.reasoning(reasoningContent);
    report.text(nonReasoningContent);
  }
  report.endTurn();
  // These are the numbers of the finished turn, reported after the count made before the start.
  report.usage({
    contextLength: modelInfo.contextLength,
    promptTokens: stats.promptTokensCount,
    predictedTokens: stats.predictedTokensCount,
    totalTokens: stats.totalTokensCount,
    tokensPerSecond: stats.tokensPerSecond,
    stopReason: stats.stopReason,
  });
}

/**
 * Functions, because one message needs the result and an error should only be created when it is
 * thrown.
 */
const unfinished: { [Reason in LLMPredictionStopReason]?: (result: PredictionResult) => Error } = {
  userStopped: () => new IncompleteAnswerError('The answer was stopped in LM Studio.'),
  modelUnloaded: () => new ServiceError('The model has been unloaded while it was writing.'),
  failed: () => new ServiceError('LM Studio has failed to complete the answer.'),
  maxPredictedTokensReached: () => new IncompleteAnswerError(ANSWER_TRUNCATED),
  contextLengthReached: ({ modelInfo }) =>
    new IncompleteAnswerError(`${ANSWER_TRUNCATED} ${loadedWith(modelInfo.contextLength)}`),
};

function predictionConfig(run: Run) {
  const { opts } = run;
  const { temperature, top_p, top_k, reasoningEffort } = opts;
  const maxTokens = maxTokensOf(run);
  const outputFormat = outputFormatOf(opts);
  // Unset options are left out altogether. The numbers are compared with undefined, so that a
  // temperature of 0 is still sent.
  return {
    ...(maxTokens !== undefined && { maxTokens }),
    ...(temperature !== undefined && { temperature }),
    ...(top_p !== undefined && { topPSampling: top_p }),
    ...(top_k !== undefined && { topKSampling: top_k }),
    ...(reasoningEffort && { raw: { fields: [{ key: 'reasoning', value: reasoningEffort }] } }),
    ...(outputFormat?.type === 'json' && {
      structured: { type: 'json' as const, jsonSchema: outputFormat.schema },
    }),
    ...(outputFormat?.type === 'gbnf' && {
      structured: { type: 'gbnf' as const, gbnfGrammar: outputFormat.grammar },
    }),
  };
}

/** Describes a tool to the library. Results are parsed, because the library converts them to JSON itself. */
function describeTool({ function: tool }: ToolSchema, { tools }: Run) {
  // A tool without a description is described by its name, and one without parameters takes an
  // empty object.
  const { name, description = name, parameters = { type: 'object', properties: {} } } = tool;
  return rawFunctionTool({
    name,
    description,
    parametersJsonSchema: parameters,
    // The library's call id is turned into a string for the run's tools. Only the text is used, so
    // a failed call reaches the model as its message.
    implementation: async (callParameters, { callId }) => {
      const { text } = await tools!.call({ id: String(callId), name, parameters: callParameters });
      // The text {"seen":"fog"} becomes an object, while fog is no JSON and stays a string.
      // Without parsing, the object would be encoded twice.
      return parseJson(text) ?? text;
    },
  });
}
