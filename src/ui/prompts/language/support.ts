import { LanguageSupport } from '@codemirror/language';
import { linter } from '@codemirror/lint';
import { tamberPromptCompletionSource } from './completion';
import { findProblems } from './lint';
import type { TamberPromptEditorSchema, Translate } from './schema';
import { tamberPromptLanguage } from './template-language';

const nothing: TamberPromptEditorSchema = { variables: {}, functions: [] };

/** Colours, completion and checks of a template whose names the schema knows. */
export function tamberPromptLanguageSupport(translate: Translate, schema = nothing): LanguageSupport {
  return new LanguageSupport(tamberPromptLanguage, [
    tamberPromptLanguage.data.of({ autocomplete: tamberPromptCompletionSource(schema, translate) }),
    linter(({ state }) => findProblems(state, schema, translate), { delay: 0 }),
  ]);
}
