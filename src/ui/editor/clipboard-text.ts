import { Fragment, type ResolvedPos, Slice } from '@tiptap/pm/model';
import { WRITTEN_DIVIDER } from '#shared/documents/index';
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
  const text = pasted
    .replace(/\r\n?/g, '\n')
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

/** Whether most paragraphs are followed by a blank line, as in an e-mail, where a single one is no break. */
function hasSpacedParagraphs(text: string): boolean {
  const count = (pattern: RegExp) => text.match(pattern)?.length ?? 0;
  // A long line that goes on in small letters was broken by an e-mail program, and does not end a paragraph.
  const brokenLines = count(/(?<=.{50}\n)\p{Ll}/gu);
  return count(/\n{2,}/g) + brokenLines > count(/[^\n]\n(?=[^\n])/g) - brokenLines;
}
