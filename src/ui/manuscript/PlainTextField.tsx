/*
 * Wraps a Tiptap editor as a controlled plain-text field, in which a line of the string is a
 * paragraph of the document. Typing runs through `onUpdate` to `onChange`, and the parent's
 * `value` comes back through an effect that touches the document only if the text differs. The
 * editor is created once per component, so its callbacks read the current props through the
 * `latest` ref, while layout effects bring in attributes, editability and search matches.
 */
import { Editor, Node } from '@tiptap/core';
import { UndoRedo } from '@tiptap/extensions';
import { useLayoutEffect, useRef, useState } from 'react';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { useConfiguration } from '../editor/configuration';
import { forgetHistory } from '../editor/hosted-document';
import { historyStep } from '../editor/library-insides';
import { MarkedText } from '../editor/marked-text';
import { Placeholder } from '../editor/placeholder';
import { SearchHighlight, type SearchMatch, searchHighlightKey } from '../editor/search-highlight';
import { StyleAutocorrect } from '../editor/style-autocorrect';

export interface PlainTextFieldProps {
  value: string;
  /** `step` tells of a change that is an undo or redo in the field. */
  onChange: (text: string, step?: 'undo' | 'redo') => void;
  label: string;
  placeholder?: string;
  disabled?: boolean;
  /** See `data-undo-scope` in the undo history. */
  undoScope?: string;
  spellcheckSettings?: SpellcheckSettings | null;
  searchHighlights?: readonly SearchMatch[];
  onEditorReady?: (editor: Editor | null) => void;
  onFocus?: () => void;
  onBlur?: () => void;
}

const searchFields = ['id', 'from', 'to', 'isActive'] as const;
/**
 * One shared array, so that a field without matches passes the same reference at each render.
 */
const noMatches: readonly SearchMatch[] = [];

const Lines = Node.create({ name: 'doc', topNode: true, content: 'paragraph+' });
const Line = Node.create({
  name: 'paragraph',
  content: 'text*',
  parseHTML: () => [{ tag: 'p' }],
  renderHTML: () => ['p', 0],
});
const Text = Node.create({ name: 'text' });

/**
 * An empty line becomes a paragraph without children, because ProseMirror rejects empty text
 * nodes. "a\n\nb" gives three paragraphs with an empty one in the middle, and `textOf` joins them
 * to the same string. Even '' gives one paragraph, as `paragraph+` demands.
 */
const toDocument = (text: string) => ({
  type: 'doc',
  content: text
    .split('\n')
    .map((line) => ({ type: 'paragraph', content: line ? [{ type: 'text', text: line }] : [] })),
});
const textOf = (editor: Editor) => editor.getText({ blockSeparator: '\n' });

/** A short text without formatting, in which matches of a search can be shown. */
export function PlainTextField(props: PlainTextFieldProps) {
  const { value, label, undoScope, disabled = false, searchHighlights = noMatches, onEditorReady } = props;
  const latest = useRef(props);
  latest.current = props;
  const place = useRef<HTMLDivElement>(null);
  const [editor] = useState(() => createEditor(latest));

  useLayoutEffect(() => {
    editor.mount(place.current!);
    return () => {
      editor.unmount();
      // The final destruction waits a microtask. An editor that was mounted again in the meantime,
      // as in React's strict mode, no longer counts as destroyed and is kept.
      queueMicrotask(() => editor.isDestroyed && editor.destroy());
    };
  }, [editor]);
  // Runs after the effect that mounts, so the parent receives an editor that is already in the
  // page. A new `onEditorReady` function makes the old one receive null first, so callers should
  // keep it stable.
  useLayoutEffect(() => {
    onEditorReady?.(editor);
    return () => onEditorReady?.(null);
  }, [editor, onEditorReady]);
  useLayoutEffect(() => {
    editor.setOptions({
      editorProps: {
        attributes: {
          role: 'textbox',
          'aria-multiline': 'true',
          'aria-label': label,
          'aria-disabled': String(disabled),
          ...(undoScope && { 'data-undo-scope': undoScope }),
          spellcheck: 'false',
        },
      },
    });
    // The `false` suppresses the update event, which would otherwise call `onChange` although no
    // text changed.
    editor.setEditable(!disabled, false);
  }, [editor, label, disabled, undoScope]);
  useLayoutEffect(() => {
    // After typing, the parent returns the text the editor already holds. Setting it again would
    // disturb the caret and drop the undo history.
    if (value === textOf(editor)) return;
    editor.commands.setContent(toDocument(value), { emitUpdate: false });
    forgetHistory(editor);
  }, [editor, value]);
  useConfiguration(editor, searchHighlightKey, 'matches', searchHighlights, searchFields);
  return <div ref={place} />;
}

function createEditor(latest: { current: PlainTextFieldProps }): Editor {
  return new Editor({
    element: null,
    content: toDocument(latest.current.value),
    extensions: [
      Lines,
      Line,
      Text,
      UndoRedo,
      MarkedText,
      SearchHighlight,
      StyleAutocorrect.configure({
        getSettings: () => latest.current.spellcheckSettings ?? null,
        enablePasteAutocorrect: true,
      }),
      Placeholder.configure({ text: latest.current.placeholder ?? '' }),
    ],
    enableInputRules: false,
    enablePasteRules: false,
    onUpdate: ({ editor, transaction }) => latest.current.onChange(textOf(editor), historyStep(transaction)),
    onFocus: () => latest.current.onFocus?.(),
    onBlur: () => latest.current.onBlur?.(),
  });
}
