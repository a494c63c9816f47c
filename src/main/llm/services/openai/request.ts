/*
 * Turns a run into the body of a Responses API request, and provides the second attempt for
 * accounts that are refused reasoning summaries. The caller sends what `buildRequest` returns,
 * tests a failure with `isReasoningSummaryUnsupported`, and then repeats the request through
 * `withoutSummary`.
 */
import type { ResponseCreateParamsBase } from 'openai/resources/responses/responses';
import type { LlmMessage } from '#shared/records/generation';
import { definedFields } from '../../../records/patches';
import type { CompletionOpts } from '../../generation';
import { splitSystem } from '../../roles';
import type { Run } from '../client';
import { maxTokensOf } from '../max-tokens';
import { describeTool } from './strict-tools';

/** Builds the request. The instructions are sent with every turn, since the service does not keep them. */
export function buildRequest(run: Run): ResponseCreateParamsBase {
  const { messages, runtime, opts, tools } = run;
  const { temperature, top_p, verbosity, customOpts = {} } = opts;
  // Custom fields are spread last and win over the fields before them. `reasoning` is taken out
  // first, as it would otherwise replace the whole object: a custom `{ effort: 'low' }` changes
  // the effort and keeps `summary: 'auto'`.
  const { reasoning = {}, ...customFields } = customOpts;
  const { supportsReasoningEffort: canReason } = runtime.traits;
  const { system, turns } = splitSystem(messages);
  return {
    model: runtime.modelId,
    instructions: system,
    input: turns.map(asItem),
    max_output_tokens: maxTokensOf(run),
    // Reasoning models refuse a temperature.
    ...(canReason
      ? { reasoning: { summary: 'auto', effort: effortOf(opts), ...definedFields(reasoning) } }
      : { temperature, top_p }),
    ...(verbosity && { text: { verbosity } }),
    ...(tools && { tools: tools.schemas.map(describeTool), tool_choice: mapToolChoice(opts.toolChoice) }),
    ...definedFields(customFields),
  };
}

/**
 * Earlier answers must go back as `output_text`; the other roles send `input_text`.
 */
function asItem({ role, content }: LlmMessage) {
  const type = role === 'assistant' ? 'output_text' : 'input_text';
  return { type: 'message', role, content: [{ type, text: content }] } as never;
}

/**
 * `on` and `off` are no levels of effort. Undefined is left out of the JSON, so the service
 * applies its default.
 */
function effortOf({ reasoningEffort: effort }: Run['opts']) {
  return effort === 'on' || effort === 'off' ? undefined : effort;
}

function mapToolChoice(choice: CompletionOpts['toolChoice']) {
  if (choice?.type === 'tool') return { type: 'function', name: choice.name } as const;
  return choice?.type;
}

/** Whether the account may use reasoning models but not read their summaries. */
export function isReasoningSummaryUnsupported(error: unknown): boolean {
  const { code, param, message } = (error ?? {}) as { code?: unknown; param?: unknown; message?: unknown };
  // A missing message becomes the text "undefined", which matches neither phrase.
  const reason = String(message).toLowerCase();
  return (
    param === 'reasoning.summary' ||
    (code === 'unsupported_value' && reason.includes('reasoning summary')) ||
    reason.includes('organization must be verified')
  );
}

/**
 * Returns a copy that keeps the effort and all other fields.
 */
export function withoutSummary(request: ResponseCreateParamsBase): ResponseCreateParamsBase {
  const { summary: _, ...reasoning } = request.reasoning ?? {};
  return { ...request, reasoning: definedFields(reasoning) };
}
