import type { Editor } from '@tiptap/core';
import { closeHistory } from '@tiptap/pm/history';
import type { Node } from '@tiptap/pm/model';
import { Selection } from '@tiptap/pm/state';
import type { DocumentRange } from '../editor/transactions';
import { textAfter, textBefore } from './items';

const opensText = /[([{<«‹“‘"']/;
const closesText = /[.,!?;:%)\]}>»›”’"']/;

/** Takes the blanks around a removed text along, and leaves one where two words would touch. */
export function widenGrammarReplacementRange(
  doc: Node,
  from: number,
  to: number,
  replacement: string,
): DocumentRange & { replacement: string } {
  if (replacement) return { from, to, replacement };
  const [before, after] = [textBefore(doc, from), textAfter(doc, to)];
  const textUntil = before.replace(/[^\S\n]+$/, '');
  const textFrom = after.replace(/^[^\S\n]+/, '');
  const wide = {
    from: from - (before.length - textUntil.length),
    to: to + (after.length - textFrom.length),
  };
  const [previous = '\n', next = '\n'] = [textUntil.at(-1), textFrom[0]];
  const isAtEdge = previous === '\n' || next === '\n' || opensText.test(previous) || closesText.test(next);
  const hadBlanks = wide.from < from || wide.to > to;
  return { ...wide, replacement: hadBlanks && !isAtEdge ? ' ' : '' };
}

interface Change extends DocumentRange {
  /** What takes the place of the range; an empty text removes it. */
  text: string;
}

/** Writes over findings, and leaves the writer in the text. */
export function changeText(editor: Editor, changes: readonly Change[]) {
  writeOver(editor, changes);
  editor.view.focus();
}

/** A step of its own: undo takes it back alone and whole. */
export function writeOver({ view }: Editor, changes: readonly Change[]) {
  view.dispatch(closeHistory(view.state.tr));
  const { tr } = view.state;
  // From the end, so that the places of the others stay where they were found.
  for (const { from, to, text } of changes.toSorted(
    (one, other) => other.from - one.from || other.to - one.to,
  )) {
    const end = tr.mapping.map(to, -1);
    if (end <= from) continue;
    const range = widenGrammarReplacementRange(tr.doc, from, end, text);
    tr.insertText(range.replacement, range.from, range.to);
  }
  const [first] = changes;
  if (changes.length === 1) tr.setSelection(Selection.near(tr.doc.resolve(tr.mapping.map(first!.to)), -1));
  view.dispatch(tr);
}
