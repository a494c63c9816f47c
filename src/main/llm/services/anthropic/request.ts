/*
 * Translates a run into the parameters of an Anthropic request. The token limit and the reasoning
 * settings are worked out together, because reasoning uses up the same limit as the answer.
 */
import type { MessageStreamParams, ThinkingConfigParam } from '@anthropic-ai/sdk/resources/messages/messages';
import type { ReasoningEffort } from '#shared/records/models';
import type { CompletionOpts, ToolSchema } from '../../generation';
import { splitSystem } from '../../roles';
import type { Run } from '../client';
import { REASONING_TOKENS } from '../max-tokens';
import type { Abilities } from './abilities';

/** Reasoning budgets in tokens, for models that need one. */
const budgets: Record<ReasoningEffort, number> = {
  off: 0,
  low: 4096,
  on: 12_000,
  medium: 12_000,
  high: 32_000,
};

/** Builds the request. Temperature and similar options are left out: newer models refuse them. */
export function buildRequest(
  { messages, runtime, opts, tools }: Run,
  abilities: Abilities,
): MessageStreamParams {
  const { system, turns } = splitSystem(messages);
  const { toolChoice } = opts;
  const reasoning = reasoningOptions(opts, abilities);
  const { thinking } = reasoning;
  // An absent setting counts as not reasoning, just like 'disabled'.
  const isThinking = thinking !== undefined && thinking.type !== 'disabled';
  return {
    model: runtime.modelId,
    messages: turns,
    ...(system && { system }),
    ...reasoning,
    ...(tools && { tools: tools.schemas.map(describeTool) }),
    // The service refuses a choice of tools for a model that reasons.
    ...(tools && toolChoice && !isThinking && { tool_choice: mapToolChoice(toolChoice) }),
  };
}

type ReasoningOptions = Pick<MessageStreamParams, 'max_tokens' | 'output_config'> & {
  thinking?: ThinkingConfigParam;
};

function reasoningOptions(
  { reasoningEffort: effort, maxTokens }: Run['opts'],
  abilities: Abilities,
): ReasoningOptions {
  const { thinking, maxTokens: limit } = abilities;
  // The service counts reasoning as part of the answer, so it gets tokens of its own.
  const limitWith = (thinkingTokens: number) => Math.min((maxTokens ?? limit) + thinkingTokens, limit);
  // Without an effort or a way to reason, the request does not mention reasoning at all.
  if (!effort || !thinking) return { max_tokens: limitWith(0) };
  if (effort === 'off') return { max_tokens: limitWith(0), thinking: { type: 'disabled' } };
  if (thinking === 'adaptive') {
    // 'on' is no level of the service, so it becomes 'medium', which also has the same budget in
    // the table above.
    const level = effort === 'on' ? 'medium' : effort;
    return {
      max_tokens: limitWith(REASONING_TOKENS),
      thinking: { type: 'adaptive', display: 'summarized' },
      output_config: { effort: level },
    };
  }
  // Half the limit at most, so that room for the answer remains. With 'high' and a limit of
  // 32,000, the budget is 16,000; a requested answer of 2000 then gives a `max_tokens` of 18,000.
  const budget_tokens = Math.min(budgets[effort], Math.floor(limit / 2));
  return { max_tokens: limitWith(budget_tokens), thinking: { type: 'enabled', budget_tokens } };
}

/**
 * A tool without a description gets its name as one. A `type` within the parameters would replace
 * 'object'.
 */
function describeTool({ function: { name, description = name, parameters } }: ToolSchema) {
  return { name, description, input_schema: { type: 'object' as const, ...parameters } };
}

/**
 * Only 'required' has another name here: 'any'.
 */
function mapToolChoice(choice: NonNullable<CompletionOpts['toolChoice']>) {
  if (choice.type === 'tool') return choice;
  return { type: choice.type === 'required' ? 'any' : choice.type } as const;
}
