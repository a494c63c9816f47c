import { Extension } from '@tiptap/core';
import { closeHistory, undo } from '@tiptap/pm/history';
import type { EditorState, Transaction } from '@tiptap/pm/state';
import { ReplaceStep } from '@tiptap/pm/transform';
import { joinLastStep } from './library-internals';
import { slashCommandKey } from './slash-command';

/** The end of a sentence with the space after it. */
const sentenceEnd = /[.!?…]["'”’»)]*\s$/;
const longestEnd = 5;

type Kind = 'typing' | 'deleting' | 'other';

/**
 * Makes undo take back one sentence at most, however fast the writer types. Deleting text, replacing a selection, pasting
 * and formatting are steps of their own, so that the words before and after them stay.
 */
export const UndoSteps = Extension.create<object, { lastKind: Kind }>({
  name: 'undoSteps',
  addStorage: () => ({ lastKind: 'other' }),

  dispatchTransaction({ transaction, next }) {
    const { state } = this.editor;
    const { lastKind } = this.storage;
    if (transaction.docChanged && transaction.getMeta('addToHistory') !== false) {
      const kind = kindOf(transaction);
      // One undo takes back the "/", what was typed after it, and the chosen command.
      if (slashCommandKey.getState(state)) joinLastStep(transaction);
      // Typing after deleting corrects a word, and belongs to the same step.
      else if (kind === 'typing' ? lastKind === 'other' || beginsStep(state, transaction) : kind !== lastKind)
        closeHistory(transaction);
      this.storage.lastKind = kind;
    }
    next(transaction);
  },
});

function kindOf(transaction: Transaction): Kind {
  const { steps } = transaction;
  if (transaction.getMeta('uiEvent') || !steps.every((step) => step instanceof ReplaceStep)) return 'other';
  return steps.some(({ slice }) => slice.size) ? 'typing' : 'deleting';
}

function beginsStep(state: EditorState, { steps }: Transaction): boolean {
  const { $from, empty } = state.selection;
  const typed = (steps[0] as ReplaceStep).slice.content.firstChild?.text;
  // The writer has selected text, or has begun a new line.
  if (!empty || !typed) return true;
  const { parent, parentOffset } = $from;
  const textBefore = () => parent.textBetween(Math.max(parentOffset - longestEnd, 0), parentOffset);
  // A step of only a space is avoided, because its undo would seem to do nothing.
  return /^\S/.test(typed) && sentenceEnd.test(textBefore()) && lastGrowth(state) > 1;
}

/** The number of characters that the last step has added. */
function lastGrowth(state: EditorState): number {
  let growth = 0;
  undo(state, ({ doc, before }) => {
    growth = before.content.size - doc.content.size;
  });
  return growth;
}
