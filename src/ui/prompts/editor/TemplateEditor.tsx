import {
  acceptCompletion,
  autocompletion,
  closeBrackets,
  closeBracketsKeymap,
  completionKeymap,
  startCompletion,
} from '@codemirror/autocomplete';
import { defaultKeymap, history, historyKeymap } from '@codemirror/commands';
import { foldGutter, foldKeymap } from '@codemirror/language';
import { type Diagnostic, forEachDiagnostic, lintKeymap } from '@codemirror/lint';
import { Annotation, Compartment, EditorState, Transaction } from '@codemirror/state';
import {
  drawSelection,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  keymap,
  lineNumbers,
  placeholder as placeholderText,
  type ViewUpdate,
} from '@codemirror/view';
import { Box, useTheme } from '@mui/material';
import { useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import type { TamberPromptEditorSchema } from '../language/schema';
import { tamberPromptLanguageSupport } from '../language/support';
import { tamberPromptEditorTheme } from '../language/theme';
import { textChange } from './text-change';

interface TemplateEditorProps {
  value: string;
  onChange?: (text: string) => void;
  /** Called with all problems whenever they may have changed. */
  onProblems?: (problems: Diagnostic[]) => void;
  onFocus?: () => void;
  onBlur?: () => void;
  schema: TamberPromptEditorSchema;
  label: string;
  placeholder?: string;
  isReadOnly?: boolean;
  height: { height?: string; minHeight: string; maxHeight?: string };
}

/** Marks changes that were not typed in this editor. They must not be reported to `onChange`. */
const isExternalChange = Annotation.define<boolean>();

const keys = keymap.of([
  { key: 'Tab', run: acceptCompletion },
  ...[closeBracketsKeymap, completionKeymap, defaultKeymap, historyKeymap, foldKeymap, lintKeymap].flat(),
]);

/** The extensions that never change. */
const baseExtensions = [
  lineNumbers(),
  foldGutter(),
  highlightActiveLine(),
  highlightActiveLineGutter(),
  history(),
  drawSelection(),
  closeBrackets(),
  // With a delay, a quick writer's Tab would come before the list is ready and leave the editor. The list opens only in
  // tags, so it catches no key that is meant for the text.
  autocompletion({ icons: false, interactionDelay: 0, activateOnTypingDelay: 0 }),
  keys,
  EditorView.lineWrapping,
];

/** A code editor for templates. It colours them, completes names and marks problems. */
export function TemplateEditor(props: TemplateEditorProps) {
  const { value, schema, label, placeholder = '', isReadOnly = false, height } = props;
  const translate = useTexts();
  const theme = useTheme();
  const container = useRef<HTMLDivElement>(null);
  const latest = useRef(props);
  latest.current = props;
  const settings = useMemo(
    () => [
      tamberPromptEditorTheme(theme),
      tamberPromptLanguageSupport(translate, schema),
      placeholderText(placeholder),
      EditorView.contentAttributes.of({ 'aria-label': label }),
      EditorView.editable.of(!isReadOnly),
      EditorState.readOnly.of(isReadOnly),
    ],
    [theme, translate, schema, placeholder, label, isReadOnly],
  );
  const { current: editor } = useRef<{ view?: EditorView; compartment: Compartment }>({
    compartment: new Compartment(),
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: creates the editor once
  useEffect(() => {
    const onUpdate = (update: ViewUpdate) => {
      const { onChange, onProblems } = latest.current;
      const isTyped =
        update.docChanged && !update.transactions.some((one) => one.annotation(isExternalChange));
      if (isTyped) onChange?.(update.state.doc.toString());
      // New problems arrive as an effect, without a change of the text.
      if (update.transactions.some(({ effects }) => effects.length)) onProblems?.(problemsOf(update.state));
    };
    const view = new EditorView({
      parent: container.current!,
      doc: latest.current.value,
      extensions: [editor.compartment.of(settings), baseExtensions, EditorView.updateListener.of(onUpdate)],
    });
    editor.view = view;
    exposeToTests(container.current!, view);
    return () => view.destroy();
  }, []);
  useLayoutEffect(() => {
    editor.view?.dispatch({ effects: editor.compartment.reconfigure(settings) });
  }, [editor, settings]);
  useLayoutEffect(() => {
    const changes = editor.view && textChange(value, editor.view.state);
    // The undo key must not take such a change back, since the writer has not made it here.
    const annotations = [isExternalChange.of(true), Transaction.addToHistory.of(false)];
    if (changes) editor.view?.dispatch({ changes, annotations });
  }, [editor, value]);

  return (
    <Box
      ref={container}
      onFocus={props.onFocus}
      onBlur={props.onBlur}
      onKeyDown={(event) => {
        // Escape closes only the completion list, not the dialog around the editor.
        if (event.key === 'Escape' && event.isDefaultPrevented()) event.stopPropagation();
      }}
      sx={{
        minWidth: 0,
        '& .cm-editor': height,
        '& .cm-scroller': { overflow: 'auto' },
        // The editor has a border of one pixel, and would scroll if its text were as high.
        '& .cm-content': { minHeight: `calc(${height.minHeight} - 2px) !important` },
        // The editor makes the line numbers as high as the text. Here they reach to the end of the field.
        '& .cm-gutters': { height: 'auto !important', alignSelf: 'stretch' },
      }}
    />
  );
}

function problemsOf(state: EditorState): Diagnostic[] {
  const problems: Diagnostic[] = [];
  forEachDiagnostic(state, (problem, from, to) => problems.push({ ...problem, from, to }));
  return problems;
}

function exposeToTests(container: HTMLElement, view: EditorView) {
  if (!bridge.e2e) return;
  Object.assign(container, {
    __tamberPromptView: view,
    __tamberPromptStartCompletion: () => startCompletion(view),
  });
}
