import type { Editor } from '@tiptap/core';
import { closeHistory } from '@tiptap/pm/history';
import { Fragment, type Node, Slice } from '@tiptap/pm/model';
import { NodeSelection, TextSelection, type Transaction } from '@tiptap/pm/state';
import { isWriting } from '../kit/keys/last-place';
import { focusText } from '../kit/keys/text-caret';
import { asOwnWords } from './pending-marks';

/** Actions on a whole block, given its position. Each change is an undo step of its own. */

const blockAt = (editor: Editor, position: number | undefined): Node | null =>
  position === undefined || position < 0 ? null : editor.state.doc.nodeAt(position);

const newStep = (editor: Editor): Transaction => closeHistory(editor.state.tr);

/** Returns from a button to the text, unless the writer is in another one. */
export function leaveButton({ view }: Editor) {
  if (!isWriting()) view.focus();
}

/** Deletes a block. The caret goes to its place, unless the writer is in another text or elsewhere in this one. */
export function deleteBlock(editor: Editor, position: number | undefined) {
  const block = blockAt(editor, position);
  if (!block) return;
  const transaction = newStep(editor);
  const [start, end] = [position!, position! + block.nodeSize];
  const isInBlock = editor.view.nodeDOM(start)?.contains(getSelection()!.focusNode);
  if (isWriting() && !isInBlock) transaction.deleteRange(start, end);
  else transaction.setSelection(NodeSelection.create(transaction.doc, start)).deleteSelection();
  editor.view.dispatch(transaction);
  leaveButton(editor);
}

/** Moves the caret to the start of an open block, or below a folded one. */
export function enterBlock(editor: Editor, position: number | undefined) {
  const block = blockAt(editor, position);
  if (!block) return;
  const start = block.attrs.collapsed ? position! + block.nodeSize : position! + 1;
  focusText(editor, start);
  editor.commands.scrollIntoView();
}

/** Replaces a section with its blocks. */
export function dissolveBlock(editor: Editor, position: number | undefined) {
  const block = blockAt(editor, position);
  if (!block) return;
  editor.view.dispatch(newStep(editor).replaceWith(position!, position! + block.nodeSize, block.content));
  leaveButton(editor);
}

export function duplicateBlock(editor: Editor, position: number | undefined) {
  const block = blockAt(editor, position);
  if (!block) return;
  const { content } = asOwnWords(new Slice(Fragment.from(block), 0, 0));
  editor.view.dispatch(newStep(editor).insert(position! + block.nodeSize, content));
}

export function clearBlockFormatting(editor: Editor, position: number | undefined) {
  const block = blockAt(editor, position);
  if (!block) return;
  const { schema } = editor.state;
  const tr = newStep(editor);
  const end = position! + block.nodeSize;
  for (const mark of Object.values(schema.marks)) {
    if (mark.name !== 'aiInteraction') tr.removeMark(position!, end, mark);
  }
  const asPlain = ({ attrs }: Node) => ({ ...attrs, textAlign: null });
  editor.view.dispatch(tr.setBlockType(position!, end, schema.nodes.paragraph!, asPlain));
}

export function blockText(block: Node): string {
  return block.textBetween(0, block.content.size, '\n', (leaf) =>
    leaf.type.name === 'hardBreak' ? '\n' : '',
  );
}

/** The browser refuses when another window has the focus, for example. */
export function copyBlockText(editor: Editor, position: number | undefined, onRefused: () => void) {
  const block = blockAt(editor, position);
  const text = block && blockText(block);
  if (!text) return;
  if (navigator.clipboard) navigator.clipboard.writeText(text).catch(onRefused);
  else window.alert('The Clipboard API is not available.');
}

/** Types a "/" to open the slash menu: in the block itself if it is an empty paragraph, else in a new one below it. */
export function addBlockBelow(editor: Editor, position: number | undefined) {
  const block = blockAt(editor, position);
  if (!block) return;
  const { schema } = editor.state;
  const tr = newStep(editor);
  const isEmptyParagraph = block.type.name === 'paragraph' && !block.content.size;
  const paragraphPosition = isEmptyParagraph ? position! : position! + block.nodeSize;
  if (isEmptyParagraph) tr.insertText('/', paragraphPosition + 1);
  else tr.insert(paragraphPosition, schema.node('paragraph', null, schema.text('/')));
  const afterSlash = paragraphPosition + 2;
  editor.view.dispatch(tr.setSelection(TextSelection.create(tr.doc, afterSlash)).scrollIntoView());
  editor.view.focus();
}
