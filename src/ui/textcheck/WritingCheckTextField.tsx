import { Editor, Extension, Node } from '@tiptap/core';
import { UndoRedo } from '@tiptap/extensions';
import { undoDepth } from '@tiptap/pm/history';
import { type Node as DocumentNode, Slice } from '@tiptap/pm/model';
import { type EditorState, TextSelection, type Transaction } from '@tiptap/pm/state';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import type { UndoDirection } from '#shared/records/undo';
import { changesBetween } from '#shared/sequence-diff';
import { CaretAfterDrop } from '../editor/caret-after-drop';
import { forgetHistory } from '../editor/editor-value';
import { GrammarCheck } from '../editor/grammar-marks';
import { PastedHtml } from '../editor/pasted-html';
import { PastedLetters } from '../editor/pasted-letters';
import { placeholder } from '../editor/placeholder';
import { usePluginData } from '../editor/plugin-data';
import { pluginExtension } from '../editor/plugin-extension';
import { SearchHighlight, type SearchMatch, searchHighlightKey } from '../editor/search-highlight';
import { Spellcheck } from '../editor/spelling-marks';
import { styleAutocorrect } from '../editor/style-autocorrect';
import { useEditorReadyCallback, useMountedEditor } from '../editor/transactions';
import { UndoSteps } from '../editor/undo-steps';
import { historyStep } from '../kit/library-internals';
import { useNovelPreferences } from '../kit/records/novel-preferences';
import { type CheckContext, clearMarks, useTextChecker } from './text-checker';

interface WritingCheckTextFieldProps extends Omit<CheckContext, 'isPlain'> {
  value: string;
  /** `step` is set when the change is an undo or a redo in the field. */
  onChange: (text: string, step?: UndoDirection) => void;
  label: string;
  placeholder?: string;
  disabled?: boolean;
  /** The kind of record whose history undo uses here. `kit/undo/focus-scope.ts` reads it. */
  undoScope?: string;
  searchHighlights?: readonly SearchMatch[];
  onEditorReady?: (editor: Editor | null) => void;
  onFocus?: () => void;
  onBlur?: () => void;
}

const searchFields = ['id', 'from', 'to', 'isActive'] as const;
const noMatches: readonly SearchMatch[] = [];

const Lines = Node.create({ name: 'doc', topNode: true, content: 'paragraph+' });
const Line = Node.create({
  name: 'paragraph',
  content: 'text*',
  parseHTML: () => [{ tag: 'p' }],
  renderHTML: () => ['p', 0],
});
const Text = Node.create({ name: 'text' });

const toDocument = (text: string) => ({
  type: 'doc',
  content: text
    .split('\n')
    .map((line) => ({ type: 'paragraph', content: line ? [{ type: 'text', text: line }] : [] })),
});
const textOf = (editor: Editor) => editor.getText({ blockSeparator: '\n' });

/** The words of a text, its spaces and its end. Two positions lie between two lines: the end of one and the start of the next. */
const wordsOf = (doc: DocumentNode) => [
  ...doc.textBetween(0, doc.content.size, '\n\n').matchAll(/\n\n|\S+|.|$/gs),
];

/** Replaces only the words that differ, so that the caret stays beside the others. */
function replaceWords(state: EditorState, text: string): Transaction {
  const { tr, selection } = state;
  const next = tr.doc.type.schema.nodeFromJSON(toDocument(text));
  const [old, now] = [wordsOf(tr.doc), wordsOf(next)];
  for (const { from, to, newFrom, newTo } of changesBetween(old.map(String), now.map(String)).toReversed()) {
    const words = next.slice(now[newFrom]!.index + 1, now[newTo]!.index + 1);
    tr.replace(old[from]!.index + 1, old[to]!.index + 1, words);
  }
  // New words right behind the caret stay behind it if the writer has typed, because they may be in the middle of a word.
  const { pos, deletedBefore } = tr.mapping.mapResult(selection.head, -1);
  if (undoDepth(state) && selection.empty && !deletedBefore)
    tr.setSelection(TextSelection.create(tr.doc, pos));
  return tr;
}

/** Splits the line on Shift+Enter. The browser would insert a line break, which a paragraph here cannot contain. */
const NewLine = Extension.create({
  name: 'newLine',
  addKeyboardShortcuts() {
    return { 'Shift-Enter': () => this.editor.commands.splitBlock() };
  },
});

/** A text field without formatting that checks its text and highlights search matches. */
export function WritingCheckTextField(props: WritingCheckTextFieldProps) {
  const { value, label, undoScope, disabled = false, searchHighlights = noMatches, onEditorReady } = props;
  const { novelId, surface, targetRef } = props;
  const { preferences } = useNovelPreferences(novelId);
  const current = { ...props, settings: preferences?.spellcheckSettings };
  const latest = useRef(current);
  latest.current = current;
  const [editor] = useState(() => createEditor(latest));
  const container = useMountedEditor(editor);
  useEditorReadyCallback(editor, onEditorReady);
  useLayoutEffect(() => {
    editor.setOptions({
      editorProps: {
        attributes: {
          role: 'textbox',
          'aria-multiline': 'true',
          'aria-label': label,
          'aria-disabled': String(disabled),
          // A disabled field keeps the focus, so that the writer is still in it when it is enabled again.
          tabindex: '0',
          ...(undoScope && { 'data-undo-scope': undoScope }),
          spellcheck: 'false',
        },
      },
    });
    // `false`: no update event, because the text stays the same.
    editor.setEditable(!disabled, false);
  }, [editor, label, disabled, undoScope]);
  useTextChecker(disabled ? null : editor, { novelId, surface, targetRef, isPlain: true });
  useEffect(() => {
    if (disabled) clearMarks(editor);
  }, [editor, disabled]);
  useLayoutEffect(() => {
    if (value === textOf(editor)) return;
    const tr = replaceWords(editor.state, value);
    // A text from outside is no step of the writer. After a new step, nothing could be redone.
    editor.view.dispatch(tr.setMeta('addToHistory', false).setMeta('preventUpdate', true));
    forgetHistory(editor);
  }, [editor, value]);
  usePluginData(editor, searchHighlightKey, searchHighlights, searchFields);
  return <div ref={container} />;
}

/** Starts a new line for each pasted line break, which a paragraph here cannot contain. Empty lines stay. */
const PastedLines = pluginExtension('pastedLines', () => ({
  props: {
    transformPastedHTML: (html) => html.replace(/<br\b[^>]*>/gi, '<p>'),
    clipboardTextParser: (text, { doc }) =>
      Slice.maxOpen(doc.type.schema.nodeFromJSON(toDocument(text.replace(/\r\n?/g, '\n'))).content),
  },
}));

interface Latest extends WritingCheckTextFieldProps {
  settings: SpellcheckSettings | null | undefined;
}

function createEditor(latest: { current: Latest }): Editor {
  return new Editor({
    element: null,
    content: toDocument(latest.current.value),
    extensions: [
      Lines,
      Line,
      Text,
      UndoRedo,
      NewLine,
      PastedLetters,
      PastedLines,
      PastedHtml,
      UndoSteps,
      CaretAfterDrop,
      Spellcheck,
      GrammarCheck,
      SearchHighlight,
      styleAutocorrect({
        getSettings: () => latest.current.settings ?? null,
        // A question to a model is no part of the novel.
        enablePasteAutocorrect: latest.current.surface === 'summary',
      }),
      placeholder(() => latest.current.placeholder ?? ''),
    ],
    coreExtensionOptions: { clipboardTextSerializer: { blockSeparator: '\n' } },
    enableInputRules: false,
    enablePasteRules: false,
    onUpdate: ({ editor, transaction }) => latest.current.onChange(textOf(editor), historyStep(transaction)),
    onFocus: () => latest.current.onFocus?.(),
    onBlur: () => latest.current.onBlur?.(),
  });
}
