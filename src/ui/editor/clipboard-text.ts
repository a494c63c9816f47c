import { Fragment, type ResolvedPos, Slice } from '@tiptap/pm/model';
import { WRITTEN_DIVIDER } from '#shared/documents/index';
import { normalizeLineBreaks } from '#shared/documents/plain-text';
import { blockText } from './block-actions';

/** The plain text of a copy for other programs, with one blank line between blocks at any depth. */
export function clipboardText({ content }: Slice): string {
  const blocks: string[] = [];
  content.descendants((node) => {
    if (node.isTextblock) blocks.push(blockText(node));
    else if (node.type.name === 'horizontalRule') blocks.push(WRITTEN_DIVIDER);
    return !node.isTextblock;
  });
  return blocks.join('\n\n');
}

/**
 * The paragraphs of plain text from the clipboard. Each line becomes one, also an empty line between scenes. Blank lines at the
 * ends only begin a new paragraph.
 */
export function pastedParagraphs(pasted: string, position: ResolvedPos): Slice {
  const text = normalizeLineBreaks(pasted)
    .replace(/\n[^\S\n]+(?=\n)/g, '\n')
    .replace(/^\n+|\n+$/g, '\n');
  // Two blank lines are then a break. A copy from this program has three: the empty paragraph and one on each side of it.
  const lines = hasSpacedParagraphs(text)
    ? text.replace(/\n+/g, ({ length }) => '\n'.repeat(Math.ceil(length / 2)))
    : text;
  const { schema } = position.doc.type;
  const paragraphs = lines
    .split('\n')
    .map((line) => schema.node('paragraph', null, line ? schema.text(line, position.marks()) : []));
  return Slice.maxOpen(Fragment.from(paragraphs));
}

/**
 * Whether a blank line follows each paragraph, as in an e-mail, where a single one is no break. In other texts each line is a
 * paragraph, and many stand between two blank lines. A letter or a song has such lines in any text, and so most blocks decide.
 */
export function hasSpacedParagraphs(text: string): boolean {
  const blocks = text.trim().split(/\n{2,}/);
  const lineEnds = blocks.map((block) => {
    // The long lines of one paragraph, broken by an e-mail program, go on in small letters.
    const isParagraph = /^(.{50,}\n)+.*$/.test(block) && /\n\p{Ll}/u.test(block);
    return isParagraph ? 0 : block.split('\n').length - 1;
  });
  // A title ends without a full stop, and stands alone in any text too.
  const paragraphs = blocks.filter((block, index) => !lineEnds[index] && /\p{P}\s*$/u.test(block));
  const sum = lineEnds.reduce((total, count) => total + count, 0);
  return blocks.length - 1 > sum || paragraphs.length > lineEnds.filter(Boolean).length;
}
