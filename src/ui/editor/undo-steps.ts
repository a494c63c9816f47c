import { Extension } from '@tiptap/core';
import { closeHistory } from '@tiptap/pm/history';
import { type EditorState, Plugin, PluginKey } from '@tiptap/pm/state';

/** With the space behind it, which goes with the sentence that it ends. */
const sentenceEnd = /[.!?…]["'”’»)]*\s$/;
const longestEnd = 5;
/** In milliseconds. After a longer pause the history begins a step by itself. */
const pause = 500;

interface Typing {
  isDeleting: boolean;
  /** Typed in one place without a pause. */
  length: number;
  time: number;
}
const typingKey = new PluginKey<Typing>('undoSteps');

/**
 * However quickly one writes, undo takes back a sentence at most. What is deleted, and what replaces marked text, is a
 * step of its own: the words before it stay.
 */
export const UndoSteps = Extension.create({
  name: 'undoSteps',

  addProseMirrorPlugins: () => [
    new Plugin<Typing>({
      key: typingKey,
      state: {
        init: () => ({ isDeleting: false, length: 0, time: 0 }),
        apply(change, last) {
          const { docChanged, selectionSet, doc, before, time } = change;
          if (!docChanged) return selectionSet ? { ...last, length: 0 } : last;
          if (change.getMeta('addToHistory') === false) return last;
          const grown = doc.content.size - before.content.size;
          return {
            isDeleting: grown < 0,
            length: time - last.time < pause ? last.length + grown : grown,
            time,
          };
        },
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
  const { isDeleting, length } = typingKey.getState(state)!;
  if (key === 'Backspace' || key === 'Delete') return !isDeleting;
  if (key === 'Enter') return true;
  const { parent, parentOffset } = state.selection.$from;
  const textBefore = () => parent.textBetween(Math.max(parentOffset - longestEnd, 0), parentOffset);
  // A space alone is no step: it would seem that nothing was undone.
  return length > 1 && /^\S$/u.test(key) && sentenceEnd.test(textBefore());
}
