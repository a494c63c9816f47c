import { buildInputAliases } from '#shared/prompts/input-aliases';
import type { PromptInput } from '#shared/records/prompts';
import { extraFunctionCompletions } from './functions';
import { promptContextDocs } from './story-docs';

export type Translate = (key: string, options?: Record<string, unknown>) => string;

/** A name that templates can use. An unlisted one is valid, but not offered for completion. */
export type Variable = 'value' | 'function' | 'unlisted' | Variables;

export interface Variables {
  readonly [name: string]: Variable;
}

export interface TamberPromptCompletionItem {
  label: string;
  type: 'function' | 'keyword' | 'variable' | 'property';
  /** The text beside the label. */
  detail?: string;
  /** The text in the panel next to the list. */
  info?: string;
}

/** The names that the editor knows. */
export interface TamberPromptEditorSchema {
  variables: Variables;
  /** Whether to complete the names of variables, without a description. */
  listsVariables?: boolean;
  /** The completions for functions, and for variables with a description. */
  functions: TamberPromptCompletionItem[];
}

export const isVariables = (variable: Variable | undefined): variable is Variables =>
  typeof variable === 'object';

/** Looks up a variable. Inherited names such as "constructor" do not count. */
export const variableOf = (variables: Variables, name: string): Variable | undefined =>
  Object.hasOwn(variables, name) ? variables[name] : undefined;

/** The names that the messages of a prompt with these inputs can use. */
export function buildPromptEditorContext(
  inputs: readonly PromptInput[],
  translate: Translate,
): TamberPromptEditorSchema {
  const { aliases } = buildInputAliases(inputs);
  const documented = Object.keys(promptContextDocs.documented).map((label) => ({
    label,
    type: 'variable' as const,
    detail: translate(`promptLanguage.story.${label}.detail`),
    // `_` is the result for a name without such a text.
    info: translate(`promptLanguage.story.${label}.info`, { _: '' }) || undefined,
  }));
  const named = aliases.map(({ alias, input }) => ({
    label: alias,
    type: 'variable' as const,
    detail: translate('promptLanguage.input.detail'),
    info: input.description || translate('promptLanguage.input.value', { name: input.name || alias }),
  }));
  return {
    variables: {
      ...promptContextDocs.requestSpecific,
      ...promptContextDocs.documented,
      ...Object.fromEntries(aliases.map(({ alias }) => [alias, 'value'])),
    },
    functions: [...extraFunctionCompletions(translate), ...documented, ...named],
  };
}
