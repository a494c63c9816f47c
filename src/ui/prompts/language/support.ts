import { LanguageSupport } from '@codemirror/language';
import { type Diagnostic, linter } from '@codemirror/lint';
import { EditorState } from '@codemirror/state';
import type { ViewUpdate } from '@codemirror/view';
import { tamberPromptCompletionSource } from './completion';
import { findProblems } from './lint';
import type { TamberPromptEditorSchema, Translate } from './schema';
import { tamberPromptLanguage, tamberPromptLanguageData } from './template-language';

const follow = {
  delay: 0,
  needsRefresh: ({ selectionSet, focusChanged }: ViewUpdate) => selectionSet || focusChanged,
};
const nothing: TamberPromptEditorSchema = { variables: {}, functions: [] };

/** What the editor itself says, by the key of its text. */
const phrases = {
  foldLine: 'Fold line',
  unfoldLine: 'Unfold line',
  foldedCode: 'folded code',
  unfold: 'unfold',
  completions: 'Completions',
  diagnostics: 'Diagnostics',
  noDiagnostics: 'No diagnostics',
  close: 'close',
  selectionDeleted: 'Selection deleted',
  controlCharacter: 'Control character',
};

/** Colours, completion and checks of a template whose names the schema knows. */
export function tamberPromptLanguageSupport(translate: Translate, schema = nothing): LanguageSupport {
  const data = [
    { ...tamberPromptLanguageData, autocomplete: tamberPromptCompletionSource(schema, translate) },
  ];
  return new LanguageSupport(tamberPromptLanguage, [
    EditorState.languageData.of(() => data),
    EditorState.phrases.of(
      Object.fromEntries(
        Object.entries(phrases).map(([key, phrase]) => [phrase, translate(`promptLanguage.editor.${key}`)]),
      ),
    ),
    linter(({ state, hasFocus }) => {
      const { head } = state.selection.main;
      // What the writer is in the middle of is no mistake yet.
      const isBeingWritten = ({ from, to }: Diagnostic) => hasFocus && from <= head && head <= to;
      return findProblems(state, schema, translate).filter((problem) => !isBeingWritten(problem));
    }, follow),
  ]);
}
