import { type CommandProps, type Editor, Extension } from '@tiptap/core';
import { closeHistory, redo, undo } from '@tiptap/pm/history';
import type { Command, EditorState, Transaction } from '@tiptap/pm/state';
import { ReplaceStep, type StepMap } from '@tiptap/pm/transform';
import { historyStep, joinLastStep, keepEmptiedBlocks, recordedChanges } from '../kit/library-internals';
import { forgetHistory } from './editor-value';
import { repairStep } from './former-texts';
import { holdsRest } from './pending-text-plugin';
import { slashCommandKey } from './slash-command';

/** The end of a sentence with the space after it. */
const sentenceEnd = /[.!?…]["'”’»)]*\s$/;
const longestEnd = 5;

type Kind = 'typing' | 'deleting' | 'cut' | 'paste' | 'drop' | 'other';

/**
 * Makes undo take back one sentence at most, however fast the writer types. Deleting text, replacing a selection, pasting
 * and formatting are steps of their own, so that the words before and after them stay.
 */
export const UndoSteps = Extension.create<object, { lastKind: Kind }>({
  name: 'undoSteps',
  addStorage: () => ({ lastKind: 'other' }),

  dispatchTransaction({ transaction, next }) {
    const { editor, storage } = this;
    if (isBroken(transaction, editor.state)) return forgetHistory(editor);
    if (transaction.docChanged) keepEmptiedBlocks(transaction);
    if (transaction.docChanged && transaction.getMeta('addToHistory') !== false) {
      const kind = kindOf(transaction);
      // One undo takes back the "/", what was typed after it, and the chosen command.
      if (slashCommandKey.getState(editor.state)) joinLastStep(transaction);
      else if (beginsStep(editor, transaction, kind, storage.lastKind)) closeHistory(transaction);
      storage.lastKind = kind;
    }
    next(transaction);
    if (historyStep(transaction) === 'undo') repairStep(editor);
  },
});

/** Lets the words that an undo brings back stand before those that a model is adding behind them. */
const beforeRest =
  (command: Command) =>
  ({ state, dispatch }: CommandProps): boolean => {
    // The setting counts for all editors, so it must not stay.
    ReplaceStep.MAP_BIAS = holdsRest(state) ? -1 : 1;
    try {
      return command(state, dispatch);
    } finally {
      ReplaceStep.MAP_BIAS = 1;
    }
  };

export const UndoCommands = Extension.create({
  name: 'undoCommands',
  addCommands: () => ({ undo: () => beforeRest(undo), redo: () => beforeRest(redo) }),
});

/**
 * Whether an undo or redo lacks a part of its step, because others have replaced the words there. Half of a move would
 * double what was moved. The program then takes the step, from a text that it has stored. Only an undo of words that are all
 * gone is no fault: it has nothing to do.
 */
function isBroken(transaction: Transaction, state: EditorState): boolean {
  const direction = historyStep(transaction);
  if (!direction) return false;
  const size = sizeOf(transaction.mapping.maps);
  return size < sizeOf(recordedChanges(state, direction)) && (size > 0 || direction === 'redo');
}

/** The length of all that is removed or added. */
function sizeOf(changes: readonly StepMap[]): number {
  let size = 0;
  const add = (from: number, to: number, newFrom: number, newTo: number) => {
    size += to - from + newTo - newFrom;
  };
  for (const change of changes) change.forEach(add);
  return size;
}

function kindOf(transaction: Transaction): Kind {
  const { steps } = transaction;
  const event = transaction.getMeta('uiEvent');
  if (event) return event;
  if (!steps.every((step) => step instanceof ReplaceStep)) return 'other';
  return steps.some(({ slice }) => slice.size) ? 'typing' : 'deleting';
}

function beginsStep({ state, view }: Editor, { steps }: Transaction, kind: Kind, lastKind: Kind): boolean {
  // Typing after deleting corrects a word.
  if (kind !== lastKind && !(kind === 'typing' && lastKind === 'deleting')) return true;
  // The letters of a field within the text, such as the title of a section, belong together.
  if (kind === 'other') return view.hasFocus();
  const { $from, empty } = state.selection;
  if (!empty) return true;
  if (kind !== 'typing') return false;
  const typed = (steps[0] as ReplaceStep).slice.content.firstChild?.text;
  // A new line has no text.
  if (!typed) return true;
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
