import { closeHistory } from '@tiptap/pm/history';
import { type EditorState, PluginKey } from '@tiptap/pm/state';
import { pluginExtension } from './plugin-extension';

/** The end of a sentence with the space after it. */
const sentenceEnd = /[.!?…]["'”’»)]*\s$/;
const longestEnd = 5;
/** The pause after which the history begins a new step by itself. */
const PAUSE_MS = 500;

interface Typing {
  isDeleting: boolean;
  /** The number of characters typed in one place without a pause. */
  length: number;
  time: number;
}
const typingKey = new PluginKey<Typing>('undoSteps');

/**
 * Makes undo take back one sentence at most, however fast the writer types. Deleting text and replacing a selection are
 * steps of their own, so that the words before them stay.
 */
export const UndoSteps = pluginExtension<Typing>('undoSteps', () => ({
  key: typingKey,
  state: {
    init: () => ({ isDeleting: false, length: 0, time: 0 }),
    apply(change, last) {
      const { docChanged, selectionSet, doc, before, time } = change;
      if (!docChanged) return selectionSet ? { ...last, length: 0 } : last;
      if (change.getMeta('addToHistory') === false) return last;
      const growth = doc.content.size - before.content.size;
      return {
        isDeleting: growth < 0,
        length: time - last.time < PAUSE_MS ? last.length + growth : growth,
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
}));

function beginsStep(state: EditorState, key: string): boolean {
  const { isDeleting, length } = typingKey.getState(state)!;
  if (key === 'Backspace' || key === 'Delete') return !isDeleting;
  if (key === 'Enter') return true;
  const { parent, parentOffset } = state.selection.$from;
  const textBefore = () => parent.textBetween(Math.max(parentOffset - longestEnd, 0), parentOffset);
  // A step of only a space is avoided, because its undo would seem to do nothing.
  return length > 1 && /^\S$/u.test(key) && sentenceEnd.test(textBefore());
}
