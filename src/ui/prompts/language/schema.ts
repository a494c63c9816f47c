import { buildInputAliases } from '#shared/prompts/input-aliases';
import type { PromptInput } from '#shared/records/prompts';
import { extraFunctionCompletions } from './functions';
import { promptContextDocs } from './story-docs';

export type Translate = (key: string, options?: Record<string, unknown>) => string;

/** A name that a template knows. An unlisted one is right where it is used, but is not offered. */
export type Variable = 'value' | 'function' | 'unlisted' | Variables;

export interface Variables {
  readonly [name: string]: Variable;
}

export interface TamberPromptCompletionItem {
  label: string;
  type: 'function' | 'keyword' | 'variable' | 'property';
  /** Beside the label. */
  detail?: string;
  /** In a panel of its own. */
  info?: string;
}

/** What the editor knows of the names that a template can use. */
export interface TamberPromptEditorSchema {
  variables: Variables;
  /** Offers the variables by their names; otherwise `functions` documents them. */
  listsVariables?: boolean;
  functions: TamberPromptCompletionItem[];
}

export const isVariables = (variable: Variable | undefined): variable is Variables =>
  typeof variable === 'object';

/** The variable of that name, never anything that every object has. */
export const variableOf = (variables: Variables, name: string): Variable | undefined =>
  Object.hasOwn(variables, name) ? variables[name] : undefined;

/** What the messages of a prompt with these inputs can say. */
export function buildPromptEditorContext(
  inputs: readonly PromptInput[],
  translate: Translate,
): TamberPromptEditorSchema {
  const { aliases } = buildInputAliases(inputs);
  const documented = Object.keys(promptContextDocs.documented).map((label) => ({
    label,
    type: 'variable' as const,
    detail: translate(`promptLanguage.story.${label}.detail`),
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
      ...promptContextDocs.ofSomeRequests,
      ...promptContextDocs.documented,
      ...Object.fromEntries(aliases.map(({ alias }) => [alias, 'value'])),
    },
    functions: [...extraFunctionCompletions(translate), ...documented, ...named],
  };
}
