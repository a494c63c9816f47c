/*
 * Checks that the one edit from `textChange` gives the wanted text, keeps a caret at the end where
 * it was, and leaves nothing to change on a second call, even if `text` still has Windows line
 * breaks.
 */
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { textChange } from './text-change';

test.each([
  ['One voice speaks', 'Only one voice speaks', 'Only one voice speaks'],
  ['aaa', 'aa', 'aa'],
  ['!Be brief.\r\nBe kind.', 'Be brief.\r\nBe kind.', 'Be brief.\nBe kind.'],
])('%j becomes %j, and the caret stays at the end', (before, text, after) => {
  const state = EditorState.create({ doc: before });
  const atEnd = state.update({ selection: { anchor: state.doc.length } }).state;
  const changed = atEnd.update({ changes: textChange(text, atEnd)! }).state;
  expect(changed.doc.toString()).toBe(after);
  expect(changed.selection.main.head).toBe(after.length);
  expect(textChange(text, changed)).toBeNull();
});
