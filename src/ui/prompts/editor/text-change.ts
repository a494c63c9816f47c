import type { EditorState } from '@codemirror/state';

/** The smallest change that turns the editor's text into `text`. A larger one would move the caret. */
export function textChange(text: string, state: EditorState) {
  const before = state.doc.toString();
  // The editor normalizes line breaks. Without this, every Windows line break would count as a change.
  const after = state.toText(text).toString();
  if (before === after) return null;
  const shorter = Math.min(before.length, after.length);
  let from = 0;
  while (from < shorter && before[from] === after[from]) from += 1;
  let sameEnd = 0;
  while (sameEnd < shorter - from && before.at(-1 - sameEnd) === after.at(-1 - sameEnd)) sameEnd += 1;
  return { from, to: before.length - sameEnd, insert: after.slice(from, after.length - sameEnd) };
}
