import { Decoration, DecorationSet } from '@tiptap/pm/view';
import { pluginExtension } from './plugin-extension';

/** A hint in the empty paragraph of an empty document, and in the one where the caret stands. */
export const placeholder = (getText: () => string) =>
  pluginExtension('placeholder', (editor) => ({
    props: {
      decorations({ doc, selection: { $from } }) {
        const position = doc.childCount === 1 ? 0 : $from.depth === 1 ? $from.before() : -1;
        const paragraph = position < 0 ? null : doc.nodeAt(position);
        if (paragraph?.type.name !== 'paragraph' || paragraph.content.size || !editor.isEditable) return null;
        const hint = { class: 'is-empty', 'data-placeholder': getText() };
        return DecorationSet.create(doc, [Decoration.node(position, position + 2, hint)]);
      },
    },
  }));
