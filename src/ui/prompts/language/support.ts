/*
 * Bundles the template language with what depends on one schema and one translator: the completion
 * source, the translated texts of the editor's controls, and a linter that filters the result of
 * `findProblems`. The language is shared, while the rest is made anew on each call.
 */
import { LanguageSupport } from '@codemirror/language';
import { type Diagnostic, linter } from '@codemirror/lint';
import { EditorState } from '@codemirror/state';
import type { ViewUpdate } from '@codemirror/view';
import { tamberPromptCompletionSource } from './completion';
import { findProblems } from './lint';
import type { TamberPromptEditorSchema, Translate } from './schema';
import { tamberPromptLanguage, tamberPromptLanguageData } from './template-language';

const lintOptions = {
  delay: 0,
  // The linter's result depends on the caret and the focus, not just on the text. Without this, a
  // problem hidden at the caret would stay hidden after the caret has left, until the next edit.
  needsRefresh: ({ selectionSet, focusChanged }: ViewUpdate) => selectionSet || focusChanged,
};

/** The built-in texts of the code editor, by translation key. */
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

/** Highlighting, completion and checks for a template. */
export function tamberPromptLanguageSupport(
  translate: Translate,
  schema: TamberPromptEditorSchema,
): LanguageSupport {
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
      // Both ends count as touching: a problem from 4 to 9 is hidden while the caret is at 4 to 9,
      // and shows at 10 or once the editor loses the focus.
      const { head } = state.selection.main;
      // The part at the caret is not checked, because the writer has not finished it.
      const isBeingWritten = ({ from, to }: Diagnostic) => hasFocus && from <= head && head <= to;
      return findProblems(state, schema, translate).filter((problem) => !isBeingWritten(problem));
    }, lintOptions),
  ]);
}
