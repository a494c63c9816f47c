import { Extension } from '@tiptap/core';
import { Plugin, PluginKey } from '@tiptap/pm/state';
import { Decoration, DecorationSet } from '@tiptap/pm/view';

/** A hint in the empty paragraph of an empty document, and in the one where the caret stands. */
export const Placeholder = Extension.create<{ text: string }>({
  name: 'placeholder',

  addOptions: () => ({ text: '' }),

  addProseMirrorPlugins() {
    const { text } = this.options;
    const { editor } = this;
    return [
      new Plugin({
        key: new PluginKey('placeholder'),
        props: {
          decorations({ doc, selection: { $from } }) {
            const position = doc.childCount === 1 ? 0 : $from.depth === 1 ? $from.before() : -1;
            const paragraph = position < 0 ? null : doc.nodeAt(position);
            if (paragraph?.type.name !== 'paragraph' || paragraph.content.size || !editor.isEditable)
              return null;
            const hint = Decoration.node(position, position + 2, {
              class: 'is-empty',
              'data-placeholder': text,
            });
            return DecorationSet.create(doc, [hint]);
          },
        },
      }),
    ];
  },
});
