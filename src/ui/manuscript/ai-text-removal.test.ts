/*
 * Checks which paragraphs remain after a marked range is deleted. Each case is written as plain
 * strings with brackets around the doomed part; the helper turns them into a document, deletes the
 * range and then whatever findEmptiedParagraph reports.
 */
import { Schema } from '@tiptap/pm/model';
import { EditorState } from '@tiptap/pm/state';
import { expect, test } from 'vitest';
import { findEmptiedParagraph } from './ai-text-removal';

const schema = new Schema({
  nodes: { doc: { content: 'paragraph+' }, paragraph: { content: 'text*' }, text: {} },
});

/** What is left of a text of paragraphs when the part between the brackets goes with the paragraph it empties. */
function withoutBracketed(...paragraphs: string[]): string[] {
  // An empty string becomes a paragraph without children, since ProseMirror allows no empty text
  // nodes.
  const doc = (texts: string[]) =>
    schema.node(
      'doc',
      null,
      texts.map((text) => schema.node('paragraph', null, text ? schema.text(text) : undefined)),
    );
  const marked = doc(paragraphs);
  // In the first case 'Before.' fills positions 0 to 9 with its paragraph's borders, so the
  // bracketed text runs from 10 to 20.
  let from = 0;
  let to = 0;
  marked.descendants((node, position) => {
    if (node.text?.includes('[')) from = position + node.text.indexOf('[');
    if (node.text?.includes(']')) to = position + node.text.indexOf(']') + 1;
  });
  // The old document is kept because tr.doc changes with the deletion, while the block's former
  // bounds are still needed.
  const { tr, doc: before } = EditorState.create({ doc: marked });
  tr.delete(from, to);
  const emptied = findEmptiedParagraph(before, tr, { from, to });
  if (emptied) tr.delete(emptied.from, emptied.to);
  return tr.doc.content.content.map((paragraph) => paragraph.textContent);
}

// The schema demands at least one paragraph, so the last case leaves an empty one.
test.each([
  ['alone in its paragraph', ['Before.', '[streamed]', 'After.'], ['Before.', 'After.']],
  ['beside the writer’s own words', ['Before. [streamed]', 'After.'], ['Before. ', 'After.']],
  ['as the whole text', ['[streamed]'], ['']],
])('a discarded text %s', (_, text, left) => expect(withoutBracketed(...text)).toEqual(left));
