import { Extension } from '@tiptap/core';
import type { Selection } from '@tiptap/pm/state';
import { Plugin, PluginKey } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';

/** The editor from which the page's current drag comes. */
let source: EditorView | null = null;

export function startDragFrom(view: EditorView) {
  source = view;
}

/** Text that is dragged into another editor moves there, as it does within one. With Ctrl or Alt it is copied. */
export const DragBetweenEditors = Extension.create({
  name: 'dragBetweenEditors',

  addProseMirrorPlugins: () => [
    new Plugin({
      key: new PluginKey('dragBetweenEditors'),
      props: {
        handleDOMEvents: { dragstart: startDragFrom },
        handleDrop(target, event) {
          const from = source;
          source = null;
          if (!from?.dragging || from === target || event.ctrlKey || event.altKey) return false;
          const { node } = from.dragging as { node?: Selection };
          const dragged = node ?? from.state.selection;
          const before = target.state.doc;
          // By then the text has arrived, or was refused.
          queueMicrotask(() => {
            if (target.state.doc === before) return;
            const { tr } = from.state;
            dragged.replace(tr);
            from.dispatch(tr);
          });
          return false;
        },
      },
    }),
  ],
});
