import { builtInFunctions } from '#shared/prompts/language/built-in-functions';
import type { TamberPromptCompletionItem, Translate } from './schema';

/** Functions that every template can use. */
export const knownTamberPromptFunctions: ReadonlySet<string> = new Set([
  ...builtInFunctions.keys(),
  'local',
  'include',
]);

const builtIn = {
  local: '(key: string, value?: any)',
  include: '(promptName: string)',
  wordCount: '(text: string)',
  removeWhitespace: '(...texts)',
  and: '(...args)',
  or: '(...args)',
  not: '(arg)',
  isEqual: '(a, b)',
  ifs: '(condition, value, ...pairs, fallback?)',
};

/** Completions for the functions of the language. Their signature is shown in the panel. */
export const builtInFunctionCompletions = (translate: Translate): TamberPromptCompletionItem[] =>
  Object.entries(builtIn).map(([label, info]) => ({
    label,
    type: 'function',
    info,
    detail: translate(`promptLanguage.functions.${label}`),
  }));

const extra = {
  input: '(inputName: string)',
  formatLoreAsXml: '(entries: LoreEntry[] | PromptLoreList)',
  asXml: '(value: any, tagName?: string)',
  without: '(source: string, removal: string)',
  firstWords: '(text: string, count: number)',
  lastWords: '(text: string, count: number)',
};

/** Completions for the functions that only prompts have. Their signature is shown beside the name. */
export const extraFunctionCompletions = (translate: Translate): TamberPromptCompletionItem[] =>
  Object.entries(extra).map(([label, detail]) => ({
    label,
    type: 'function',
    detail,
    info: translate(`promptLanguage.functions.${label}`),
  }));
