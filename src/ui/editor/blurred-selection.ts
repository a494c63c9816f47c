import { Extension } from '@tiptap/core';
import { Plugin, PluginKey } from '@tiptap/pm/state';
import { Decoration, DecorationSet } from '@tiptap/pm/view';

/** Keeps a selection visible while the writer is in a menu, a popover or another field. */
export const BlurredSelection = Extension.create({
  name: 'selection',

  addProseMirrorPlugins() {
    const { editor } = this;
    return [
      new Plugin({
        key: new PluginKey('selection'),
        props: {
          decorations({ doc, selection: { empty, from, to } }) {
            if (empty || editor.isFocused) return null;
            return DecorationSet.create(doc, [Decoration.inline(from, to, { class: 'selection' })]);
          },
        },
      }),
    ];
  },
});
