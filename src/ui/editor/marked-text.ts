import { Extension } from '@tiptap/core';
import { closeHistory } from '@tiptap/pm/history';
import { Plugin, PluginKey } from '@tiptap/pm/state';

/** What replaces marked text is an undo step of its own, however quickly it follows the words before it. */
export const MarkedText = Extension.create({
  name: 'markedText',

  addProseMirrorPlugins: () => [
    new Plugin({
      key: new PluginKey('markedText'),
      appendTransaction: (_, before, { selection, tr }) =>
        before.selection.empty && !selection.empty ? closeHistory(tr) : null,
    }),
  ],
});
