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
 * Whether most paragraphs are followed by a blank line, as in an e-mail, where a single one is no break. Otherwise each line is a
 * paragraph, and several of them stand between two blank lines, as those of a letter or a song do in any text.
 */
export function hasSpacedParagraphs(text: string): boolean {
  const blocks = text.trim().split(/\n{2,}/);
  // A long line that goes on in small letters was broken by an e-mail program, and does not end a paragraph.
  const haveLines = blocks.map((block) => block.includes('\n') && !/.{50}\n\p{Ll}/u.test(block));
  // A title or a divider above several lines belongs to them.
  const isTitle = (block: string, index: number) =>
    haveLines[index + 1] && !/\p{L}\P{L}*\p{P}\s*$/u.test(block);
  const paragraphs = blocks.filter((block, index) => !haveLines[index] && !isTitle(block, index));
  return paragraphs.length > haveLines.filter(Boolean).length;
}
