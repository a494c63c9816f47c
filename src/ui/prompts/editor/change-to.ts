import type { EditorState } from '@codemirror/state';

/** What makes the editor's text this one, as one change, so that the caret stays where its words are. */
export function changeTo(text: string, state: EditorState) {
  const before = state.doc.toString();
  // The editor ends its lines in its own way. Half of another system's line end would be a line of its own.
  const after = state.toText(text).toString();
  if (before === after) return null;
  const shorter = Math.min(before.length, after.length);
  let from = 0;
  while (from < shorter && before[from] === after[from]) from += 1;
  let rest = 0;
  while (rest < shorter - from && before.at(-1 - rest) === after.at(-1 - rest)) rest += 1;
  return { from, to: before.length - rest, insert: after.slice(from, after.length - rest) };
}
