import { closeHistory, undo } from '@tiptap/pm/history';
import { type EditorState, PluginKey } from '@tiptap/pm/state';
import { pluginExtension } from './plugin-extension';

/** The end of a sentence with the space after it. */
const sentenceEnd = /[.!?…]["'”’»)]*\s$/;
const longestEnd = 5;

/** Whether the last change has made the text shorter. */
const isDeleting = new PluginKey<boolean>('undoSteps');

/**
 * Makes undo take back one sentence at most, however fast the writer types. Deleting text and replacing a selection are
 * steps of their own, so that the words before them stay.
 */
export const UndoSteps = pluginExtension<boolean>('undoSteps', () => ({
  key: isDeleting,
  state: {
    init: () => false,
    apply: (change, last) =>
      change.docChanged && change.getMeta('addToHistory') !== false
        ? change.doc.content.size < change.before.content.size
        : last,
  },
  props: {
    handleKeyDown(view, { key }) {
      if (beginsStep(view.state, key)) view.dispatch(closeHistory(view.state.tr));
      return false;
    },
  },
  appendTransaction: (_, before, { selection, tr }) =>
    before.selection.empty && !selection.empty ? closeHistory(tr) : null,
}));

function beginsStep(state: EditorState, key: string): boolean {
  if (key === 'Backspace' || key === 'Delete') return !isDeleting.getState(state);
  if (key === 'Enter') return true;
  const { parent, parentOffset } = state.selection.$from;
  const textBefore = () => parent.textBetween(Math.max(parentOffset - longestEnd, 0), parentOffset);
  // A step of only a space is avoided, because its undo would seem to do nothing.
  return /^\S$/u.test(key) && sentenceEnd.test(textBefore()) && lastGrowth(state) !== 1;
}

/** The number of characters that the last step has added. */
function lastGrowth(state: EditorState): number {
  let growth = 0;
  undo(state, ({ doc, before }) => {
    growth = before.content.size - doc.content.size;
  });
  return growth;
}
