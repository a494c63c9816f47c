import { DOMParser, Fragment, type Node, type ParseOptions, Slice } from '@tiptap/pm/model';
import { wrapRuns } from '#shared/documents/document';
import { blockText } from './block-actions';
import { hasSpacedParagraphs } from './clipboard-text';

/**
 * Reads the paragraphs of pasted HTML. E-mail programs and many pages write no `<p>`, only lines with an empty one between two
 * paragraphs. Copies from this editor are read as they are.
 */
export class PastedTextParser extends DOMParser {
  override parseSlice(source: HTMLElement, options: ParseOptions = {}): Slice {
    if (options.preserveWhitespace) return super.parseSlice(source, options);
    // The editor's other options would leave out the line break of an empty line.
    const { content } = super.parseSlice(source, { context: options.context });
    // A `<p>` has a distance to the next one. A mail without distances may have one in its signature.
    const hasDistances = source.querySelectorAll('p').length >= content.childCount / 2;
    return new Slice(this.divide(content, hasDistances ? '\n\n' : '\n'), 0, 0);
  }

  /** Ends a paragraph at each empty line. Only those that do more than that stay, as in plain text. */
  private divide({ content }: Fragment, distance: string): Fragment {
    const newParagraph = (words: Node[] = []) => this.schema.node('paragraph', null, words);
    const blocks = wrapRuns(content, ({ isInline }) => isInline, newParagraph);
    const ownWords = blocks.map((block) => (block.isTextblock ? blockText(block).trim() : ''));
    const isSpaced = hasSpacedParagraphs(ownWords.join(distance));
    const lines = blocks.flatMap((block) => {
      if (block.isTextblock) return paragraphsIn(block);
      return block.type.createAndFill(block.attrs, this.divide(block.content, distance)) ?? block;
    });
    const text = lines.slice(lines.findIndex(Boolean), lines.findLastIndex(Boolean) + 1);
    let emptyLines = 0;
    return Fragment.from(
      text.flatMap((line) => {
        emptyLines = line ? 0 : emptyLines + 1;
        return line ?? (isSpaced && emptyLines % 2 ? [] : newParagraph());
      }),
    );
  }
}

const isLineBreak = ({ type }: Node) => type.name === 'hardBreak';
const hasWords = (line: Node[]) => line.some(({ text }) => text?.trim());

/** The paragraphs of a block with line breaks. An empty line between them is null. */
function paragraphsIn(block: Node): (Node | null)[] {
  if (!block.childCount) return [block];
  const lines: Node[][] = [[]];
  for (const node of block.children) {
    lines.at(-1)!.push(node);
    if (isLineBreak(node)) lines.push([]);
  }
  // No line follows a line break at the end.
  if (lines.length > 1 && !hasWords(lines.at(-1)!)) lines.pop();
  return wrapRuns(lines, hasWords, (run) => run.flat()).map((line) => {
    if (!hasWords(line)) return null;
    return block.copy(Fragment.from(isLineBreak(line.at(-1)!) ? line.slice(0, -1) : line));
  });
}
