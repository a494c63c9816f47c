import type { MessageStreamParams, ThinkingConfigParam } from '@anthropic-ai/sdk/resources/messages/messages';
import type { ReasoningEffort } from '#shared/records/models';
import type { CompletionOpts, ToolSchema } from '../../generation';
import type { Run } from '../client';
import { splitConversation } from '../turns';
import type { Abilities } from './abilities';

/** How many tokens a model may think that does not decide it itself. */
const budgets: Record<ReasoningEffort, number> = {
  off: 0,
  low: 4096,
  on: 12_000,
  medium: 12_000,
  high: 32_000,
};

export function buildRequest(
  { messages, runtime, opts, tools }: Run,
  abilities: Abilities,
): MessageStreamParams {
  const { system, turns } = splitConversation(messages);
  const { temperature, top_p, top_k, toolChoice } = opts;
  const effort = think(opts, abilities);
  const isThinking = effort.thinking !== undefined && effort.thinking.type !== 'disabled';
  return {
    model: runtime.modelId,
    messages: turns,
    ...(system && { system }),
    // Whoever thinks chooses its words itself.
    ...(!isThinking && { temperature, top_p, top_k }),
    ...effort,
    ...(tools && { tools: tools.schemas.map(describeTool) }),
    ...(tools && toolChoice && !isThinking && { tool_choice: mapToolChoice(toolChoice) }),
  };
}

type Effort = Pick<MessageStreamParams, 'max_tokens' | 'output_config'> & { thinking?: ThinkingConfigParam };

function think({ reasoningEffort: effort, maxTokens }: Run['opts'], abilities: Abilities): Effort {
  const { thinking, maxTokens: limit } = abilities;
  const max_tokens = Math.min(maxTokens ?? limit, limit);
  if (!effort || !thinking) return { max_tokens };
  if (effort === 'off') return { max_tokens, thinking: { type: 'disabled' } };
  if (thinking === 'adaptive') {
    const level = effort === 'on' ? 'medium' : effort;
    return {
      max_tokens,
      thinking: { type: 'adaptive', display: 'summarized' },
      output_config: { effort: level },
    };
  }
  // Thoughts count as part of the answer: what was asked for is left for the answer itself.
  const budget_tokens = Math.min(budgets[effort], Math.floor(limit / 2));
  return {
    max_tokens: Math.min((maxTokens ?? limit) + budget_tokens, limit),
    thinking: { type: 'enabled', budget_tokens },
  };
}

function describeTool({ function: { name, description = name, parameters } }: ToolSchema) {
  return { name, description, input_schema: { type: 'object' as const, ...parameters } };
}

function mapToolChoice(choice: NonNullable<CompletionOpts['toolChoice']>) {
  if (choice.type === 'tool') return choice;
  return { type: choice.type === 'required' ? 'any' : choice.type } as const;
}
