import type { Editor } from '@tiptap/core';
import { closeHistory } from '@tiptap/pm/history';
import type { Fragment, Node } from '@tiptap/pm/model';
import { Selection, type Transaction } from '@tiptap/pm/state';
import type { DocumentRange } from '../editor/transactions';
import { textAfter, textBefore } from './writing-check-items';

const opensText = /[([{<«‹“‘"']/;
const closesText = /[.,!?;:%)\]}>»›”’"']/;

/**
 * The range and the text for a replacement. Removing a text also removes the spaces around it, but leaves one between
 * two words.
 */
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
  /** The replacement; an empty text removes the range. */
  text: string;
}

/** Replaces findings as one undo step. The writer goes on behind a single one; several leave the caret where it is. */
export function replaceFindings({ view }: Editor, changes: readonly Change[]) {
  view.dispatch(closeHistory(view.state.tr));
  const { tr } = view.state;
  // The last finding is replaced first, so that the positions of the earlier ones stay valid. Of several that begin at
  // the same place, only the longest is replaced.
  const lastFirst = changes.toSorted((one, other) => other.from - one.from || other.to - one.to);
  for (const { from, to, text } of lastFirst) {
    const end = tr.mapping.map(to, -1);
    const isReplaced = end <= from;
    if (isReplaced) continue;
    const range = widenGrammarReplacementRange(tr.doc, from, end, text);
    const found = tr.doc.slice(range.from, range.to).content;
    tr.replaceWith(range.from, range.to, formattedWords(tr.doc, range));
    keepOwnWords(tr, range.from, range.from + range.replacement.length, found);
  }
  const [first] = changes;
  // F7 has selected a finding. The next letter must not replace it.
  const caret = changes.length === 1 ? tr.mapping.map(first!.to) : tr.selection.to;
  tr.setSelection(Selection.near(tr.doc.resolve(caret), -1));
  view.dispatch(tr);
}

/**
 * The writer's words at the edge of a finding stay theirs if the rest of it is a model's. Of "the the" in "by the the river", the
 * model's "the" goes, with its space. Otherwise the writer's would be gone when they discard the model's text.
 */
function keepOwnWords(tr: Transaction, from: number, to: number, { firstChild, lastChild }: Fragment) {
  const marks = [...firstChild!.marks, ...lastChild!.marks];
  const ofModel = marks.find(({ type }) => type.name === 'aiInteraction');
  if (!ofModel) return;
  const edges = [
    { words: firstChild!, start: from },
    { words: lastChild!, start: to - lastChild!.nodeSize },
  ];
  for (const { words, start } of edges) {
    const end = start + words.nodeSize;
    const isOwn = !ofModel.isInSet(words.marks);
    if (isOwn && tr.doc.textBetween(start, end) === words.text) tr.removeMark(start, end, ofModel);
  }
}

const wordsAndSigns = /[\p{L}\p{M}\p{N}'’]+|./gsu;

/** The words of a replacement. Those that stay keep their format, and all new ones have that of the first letter. */
function formattedWords(
  doc: Node,
  { from, to, replacement }: ReturnType<typeof widenGrammarReplacementRange>,
): Node[] {
  const words = doc.textBetween(from, to, null, '\n').matchAll(wordsAndSigns);
  const found = Array.from(words, ({ 0: word, index }) => ({ word, marks: doc.nodeAt(from + index)!.marks }));
  const newMarks = found[0]!.marks;
  return Array.from(replacement.matchAll(wordsAndSigns), ([word]) => {
    const same = found.findIndex((old) => old.word === word);
    const marks = found[same]?.marks ?? newMarks;
    // A word may stand there twice, in two formats. Spaces are no words, and may change places.
    if (same >= 0 && word.trim()) found.splice(same, 1);
    return doc.type.schema.text(word, marks);
  });
}
