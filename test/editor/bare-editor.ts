/*
 * Builds an editor with plain paragraphs only, from the plain text of a document, so headings,
 * marks and other blocks lose their form.
 */
import { baseKeymap } from '@tiptap/pm/commands';
import { history } from '@tiptap/pm/history';
import { keymap } from '@tiptap/pm/keymap';
import { Schema } from '@tiptap/pm/model';
import { EditorState } from '@tiptap/pm/state';
import { EditorView } from '@tiptap/pm/view';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';

/** Opens a minimal editor with the same text, an undo history and basic keys, for comparison in benchmarks. */
export function openBareEditor(text: EditorDocument, element: HTMLElement): EditorView {
  const schema = new Schema({
    nodes: {
      doc: { content: 'paragraph+' },
      paragraph: { content: 'text*', toDOM: () => ['p', 0] },
      text: {},
    },
  });
  // A blank line separates paragraphs. ProseMirror allows no empty text nodes, so an empty part
  // becomes a paragraph without content: `a\n\n\n\nb` gives three, the middle one empty.
  const paragraphs = docToPlainText(text)
    .split('\n\n')
    .map((words) => schema.node('paragraph', null, words ? schema.text(words) : undefined));
  const state = EditorState.create({
    doc: schema.node('doc', null, paragraphs),
    plugins: [history(), keymap(baseKeymap)],
  });
  return new EditorView(element, { state });
}
