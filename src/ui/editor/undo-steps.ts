import { Extension } from '@tiptap/core';
import { closeHistory } from '@tiptap/pm/history';
import { type EditorState, Plugin, PluginKey } from '@tiptap/pm/state';

const sentenceEnd = /[.!?…]["'”’»)]*$/;
const longestEnd = 4;

const isDeleting = new PluginKey<boolean>('undoSteps');

/**
 * However quickly one writes, undo takes back a sentence at most. What is deleted, and what replaces marked text, is a
 * step of its own: the words before it stay.
 */
export const UndoSteps = Extension.create({
  name: 'undoSteps',

  addProseMirrorPlugins: () => [
    new Plugin<boolean>({
      key: isDeleting,
      state: {
        init: () => false,
        apply: ({ docChanged, doc, before }, was) =>
          docChanged ? doc.content.size < before.content.size : was,
      },
      props: {
        handleKeyDown(view, { key }) {
          if (beginsStep(view.state, key)) view.dispatch(closeHistory(view.state.tr));
          return false;
        },
      },
      appendTransaction: (_, before, { selection, tr }) =>
        before.selection.empty && !selection.empty ? closeHistory(tr) : null,
    }),
  ],
});

function beginsStep(state: EditorState, key: string): boolean {
  if (key === 'Backspace' || key === 'Delete') return !isDeleting.getState(state);
  const { parent, parentOffset } = state.selection.$from;
  const textBefore = () => parent.textBetween(Math.max(parentOffset - longestEnd, 0), parentOffset);
  return key === 'Enter' || (key === ' ' && sentenceEnd.test(textBefore()));
}
