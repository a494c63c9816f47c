/*
 * Fills the inputs of a prompt with the passage, the instruction and the scope. It begins with the
 * prompt's default values and overwrites those it can match, so unmatched inputs keep their
 * defaults.
 */
import type { Prompt, PromptInput } from '#shared/records/prompts';
import { collectPromptInputs, defaultPromptInputValues } from '../../prompts/collect-inputs';

interface Asked {
  source: string;
  instruction: string;
  scope: 'selection' | 'scene';
}

const names = {
  source: /passage|text|selection|excerpt|snippet/i,
  instruction: /goal|instruction|message|direction|guidance|rewrite|revision/i,
  scope: /scope|target/i,
};

/** The input values for any prompt that rewrites. Its inputs are recognised by their names, or else by their order. */
export function mapRewriteInputs(prompt: Prompt, prompts: Prompt[], { source, instruction, scope }: Asked) {
  const texts = collectPromptInputs(prompt, prompts).filter(({ type }) => type === 'custom_content');
  const named = (name: RegExp): PromptInput | undefined => texts.find((input) => name.test(input.name ?? ''));
  const forSource = named(names.source) ?? texts[0];
  const forInstruction = named(names.instruction) ?? texts[1];
  const forScope = named(names.scope);
  const values: Record<string, unknown> = defaultPromptInputValues(prompt, prompts);
  if (forSource) values[forSource.id] = source;
  // One input can match both patterns: `Text to rewrite` matches `text` and `rewrite`. The passage
  // wins then, and the instruction is not written over it. A blank instruction leaves the default
  // in place.
  if (forInstruction && forInstruction !== forSource && instruction.trim())
    values[forInstruction.id] = instruction.trim();
  if (forScope) values[forScope.id] = scope;
  return values;
}
