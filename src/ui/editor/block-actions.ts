import type { Editor } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { TextSelection } from '@tiptap/pm/state';

/** What can be done to a whole block, given its position. None of it moves the writer's selection needlessly. */
const blockAt = (editor: Editor, position: number | undefined): Node | null =>
  position === undefined || position < 0 ? null : editor.state.doc.nodeAt(position);

export function deleteBlock(editor: Editor, position: number | undefined) {
  const block = blockAt(editor, position);
  if (!block) return;
  editor.chain().focus().setNodeSelection(position!).deleteSelection().run();
}

/** Puts a section's blocks in its place. */
export function dissolveBlock(editor: Editor, position: number | undefined) {
  const block = blockAt(editor, position);
  if (!block) return;
  editor.view.dispatch(editor.state.tr.replaceWith(position!, position! + block.nodeSize, block.content));
}

export function duplicateBlock(editor: Editor, position: number | undefined) {
  const block = blockAt(editor, position);
  if (!block) return;
  editor.view.dispatch(editor.state.tr.insert(position! + block.nodeSize, block));
}

export function clearBlockFormatting(editor: Editor, position: number | undefined) {
  const block = blockAt(editor, position);
  if (!block) return;
  const { tr, schema } = editor.state;
  const end = position! + block.nodeSize;
  for (const mark of Object.values(schema.marks)) {
    if (mark.name !== 'aiInteraction') tr.removeMark(position!, end, mark);
  }
  editor.view.dispatch(tr.setBlockType(position!, end, schema.nodes.paragraph!));
}

export function blockText(block: Node): string {
  return block.textBetween(0, block.content.size, '\n', (leaf) =>
    leaf.type.name === 'hardBreak' ? '\n' : '',
  );
}

export function copyBlockText(editor: Editor, position: number | undefined) {
  const block = blockAt(editor, position);
  const text = block && blockText(block);
  if (!text) return;
  if (navigator.clipboard) void navigator.clipboard.writeText(text);
  else window.alert('The Clipboard API is not available.');
}

/** Starts a slash command: in the block itself when it is an empty paragraph, else in a new one below it. */
export function addBlockBelow(editor: Editor, position: number | undefined) {
  const block = blockAt(editor, position);
  if (!block) return;
  const { tr, schema } = editor.state;
  const isEmptyParagraph = block.type.name === 'paragraph' && !block.content.size;
  const start = isEmptyParagraph ? position! : position! + block.nodeSize;
  if (isEmptyParagraph) tr.insertText('/', start + 1);
  else tr.insert(start, schema.node('paragraph', null, schema.text('/')));
  editor.view.dispatch(tr.setSelection(TextSelection.create(tr.doc, start + 2)).scrollIntoView());
  editor.view.focus();
}
