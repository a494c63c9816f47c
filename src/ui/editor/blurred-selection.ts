import { Decoration, DecorationSet } from '@tiptap/pm/view';
import { pluginExtension } from './plugin-extension';

/** Keeps a selection visible while the writer is in a menu, a popover or another field. */
export const BlurredSelection = pluginExtension('selection', (editor) => ({
  props: {
    decorations({ doc, selection: { empty, from, to } }) {
      if (empty || editor.isFocused) return null;
      return DecorationSet.create(doc, [Decoration.inline(from, to, { class: 'selection' })]);
    },
  },
}));
