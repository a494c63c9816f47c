import type { Editor } from '@tiptap/core';
import { redoDepth, undoDepth } from '@tiptap/pm/history';
import type { Node } from '@tiptap/pm/model';
import type { EditorState } from '@tiptap/pm/state';
import {
  type EditorHistory,
  hasSameLastStep,
  historyOf,
  setUndrawnState,
  withHistory,
} from '../kit/library-internals';
import { withoutMarks } from './pending-marks';

/*
 * An editor's undo history loses the steps in words that others replace, such as a model that rewrites a passage. So the text is
 * put aside before, together with its history. When an undo or a redo brings the text back, it has all its steps again.
 */

interface FormerText {
  doc: Node;
  history: EditorHistory;
}

/** The number of texts that are kept for each editor. The editor's own history has as many steps. */
const longestList = 100;

const formerTexts = new WeakMap<Editor, FormerText[]>();

/** Keeps the steps of a text. Call it before others change the text. */
export function putAside(editor: Editor, state: EditorState = editor.state) {
  if (!undoDepth(state) && !redoDepth(state)) return;
  const history = historyOf(state);
  const former = { doc: withoutMarks(state.doc), history };
  formerTexts.set(editor, [...(formerTexts.get(editor) ?? []), former].slice(-longestList));
  editor.emit('putAside', { editor, history });
}

/** Removes the last text that is as the present one from the list, and returns its history. Each text returns only once. */
function take(
  editor: Editor,
  state: EditorState,
  isMeant: (history: EditorHistory) => boolean = () => true,
): EditorHistory | undefined {
  const texts = formerTexts.get(editor) ?? [];
  const doc = withoutMarks(state.doc);
  const former = texts.findLast((each) => each.doc.eq(doc) && isMeant(each.history));
  if (former) texts.splice(texts.indexOf(former), 1);
  return former?.history;
}

/** Gives a text that an undo or a redo has brought back its steps. Returns false if it was not put aside. */
export function returnSteps(editor: Editor): boolean {
  const { state, view } = editor;
  const history = take(editor, state);
  if (!history) return false;
  setUndrawnState(view, withHistory(state, history));
  editor.emit('returnSteps', { editor, history });
  return true;
}

/** Repairs the last step of a text if it was made in words that have gone and returned since. */
export function withRepairedStep(editor: Editor, state: EditorState): EditorState {
  const now = historyOf(state);
  const former = take(editor, state, (history) => hasSameLastStep(history, now));
  return former ? withHistory(state, { ...now, done: former.done }) : state;
}

export const repairStep = (editor: Editor) =>
  setUndrawnState(editor.view, withRepairedStep(editor, editor.state));
