import type { Editor } from '@tiptap/core';
import { Fragment, type Node, type ResolvedPos } from '@tiptap/pm/model';
import type { Selection } from '@tiptap/pm/state';
import { selectionNear } from '../keys/text-caret';

/** Whether the writer is in a text, or in a field within it. */
export const containsFocus = ({ view }: Editor) => view.dom.contains(document.activeElement);

const firstNewLetters = new WeakMap<Selection, { from: number; to: number }>();

/** The first new letter of the change behind which `goToChange` has put the caret, until the caret moves. */
export const firstNewLetter = (caret: Selection) => firstNewLetters.get(caret);

/** Puts the caret where a text has changed: behind the last new word, or where words were removed. */
export function goToChange({ view }: Editor, before: Node) {
  const { doc, tr } = view.state;
  const [old, now] = [withoutIds(before), withoutIds(doc)];
  const start = old.findDiffStart(now);
  if (start === null) return;
  const { a, b } = old.findDiffEnd(now)!;
  const overlap = start - Math.min(a, b);
  const $b = doc.resolve(b);
  // New words may end like the old ones, and added ones like those before them. The change ends behind a whole word then.
  const last = overlap < 0 && $b.parent.isTextblock ? $b.end() : b + Math.max(overlap, 0);
  let end = b;
  while (end < last && !isWordEnd(doc.resolve(end))) end += 1;
  if (!isWordEnd(doc.resolve(end))) end = b;
  const isBehindText = end > start || doc.resolve(end).nodeBefore?.isTextblock;
  const caret = selectionNear(view, end, isBehindText ? -1 : 1);
  if (b > start) firstNewLetters.set(caret, { from: start, to: start + 1 });
  view.dispatch(tr.setSelection(caret).scrollIntoView());
}

function isWordEnd({ parent, parentOffset: at }: ResolvedPos): boolean {
  const letters = (from: number, to: number) => parent.isTextblock && parent.textBetween(from, to).trim();
  return Boolean(letters(Math.max(at - 1, 0), at) && !letters(at, Math.min(at + 1, parent.content.size)));
}

/** The content of a block. Its blocks may get other ids when a text is loaded again. */
export const withoutIds = ({ content }: Node): Fragment =>
  Fragment.from(
    content.content.map((node) =>
      node.isInline ? node : node.type.create({ ...node.attrs, id: null }, withoutIds(node)),
    ),
  );
