import { Fragment, type Mark, type Node } from '@tiptap/pm/model';

/*
 * Texts as lists of words and punctuation, with a token for the beginning of each block. Splitting or joining a block
 * then only adds or removes one token, and its words stay where they are.
 */

/** A word, a punctuation mark, the space between words, or the beginning of a block. */
export interface Token {
  text: string;
  /** Equal for equal words, and for the beginnings of blocks that match. */
  key: string;
  marks: readonly Mark[];
  /** The block that begins here, preceded by the blocks around it. */
  path?: readonly Node[];
  /** The number of blocks around this one that also contain the block before it. */
  sharedDepth: number;
  /** The content of a block that is the same in all compared texts. Such a block has no tokens for its words. */
  content?: Fragment;
  /** The positions of the text in the document. The beginning of a block has the position of its first word. */
  from: number;
  to: number;
}

/** Words begin at each capital letter, so that a sentence keeps its words while another one is typed right before it. */
const WORD =
  /[^\S\n]|(?:\p{Lu}{2,}(?!\p{Ll})|[\p{L}\p{M}\p{N}_])[\p{Ll}\p{Lm}\p{Lo}\p{M}\p{N}_]*|[^\s\p{L}\p{M}\p{N}_]|\n/gu;

/** The words, punctuation marks and spaces of a text. */
export const wordsIn = (text: string): { text: string }[] =>
  Array.from(text.matchAll(WORD), ([word]) => ({ text: word }));

/** Splits texts that will be compared into tokens. `formOf` returns the same key for blocks that match. */
export function tokenize(texts: readonly Node[], formOf: (block: Node) => string): Token[][] {
  const all = texts.map((text) => linesOf(text, formOf));
  const lineKeys = all.map((lines) => lines.map(({ key, text }) => key + text));
  const keySets = lineKeys.map((keys) => new Set(keys));
  return all.map((lines, index) =>
    lines.flatMap((line, at) => {
      const content = line.path!.at(-1)!.content;
      // A block that is the same in all texts stays whole. There is nothing to compare in it.
      const key = lineKeys[index]![at]!;
      if (content.size && keySets.every((keys) => keys.has(key)))
        return { ...line, content, key, to: line.from + content.size };
      const tokens = [{ ...line, text: '\n' }];
      content.forEach(({ text = '\n', marks }, offset) => {
        for (const { 0: word, index: start } of text.matchAll(WORD)) {
          const from = line.from + offset + start;
          tokens.push({ text: word, key: word, marks, sharedDepth: 0, from, to: from + word.length });
        }
      });
      return tokens;
    }),
  );
}

/** A token for each block with text, which has the block's whole content as JSON in place of a word. */
function linesOf(text: Node, formOf: (block: Node) => string): Token[] {
  const lines: Token[] = [];
  const enter = (block: Node, position: number, ancestors: readonly Node[], sharedDepth: number) => {
    const [path, from] = [[...ancestors, block], position + 1];
    if (block.isTextblock || block.isLeaf)
      lines.push({
        text: `\n${JSON.stringify(block.content)}`,
        key: `<${path.map(formOf).join('>')}`,
        marks: [],
        path,
        sharedDepth,
        from,
        to: from,
      });
    else
      block.forEach((child, offset, index) => {
        enter(child, from + offset, path, index ? path.length : sharedDepth);
      });
  };
  text.forEach((block, position) => void enter(block, position, [], 0));
  return lines;
}

/** A block of the new document, with the blocks around it. */
interface Line {
  path: readonly Node[];
  sharedDepth: number;
  inline: Node[];
}

/**
 * Builds a document from tokens. `attrsOf` returns the attributes of each block. Throws an error if a block cannot
 * contain what was merged into it.
 */
export function buildDocument(tokens: Token[], doc: Node, attrsOf: (block: Node) => Node['attrs']): Node {
  const { schema } = doc.type;
  const lines: Line[] = [];
  for (const { text, marks, path, sharedDepth, content } of tokens) {
    // The beginning of a block may have been removed, and a divider cannot contain words.
    if (path || !lines.at(-1)?.path.at(-1)?.isTextblock)
      lines.push({
        path: path ?? [schema.node('paragraph')],
        sharedDepth,
        inline: [...(content?.content ?? [])],
      });
    if (path) continue;
    const isBreak = text === '\n';
    const inline = isBreak ? schema.node('hardBreak', null, undefined, marks) : schema.text(text, marks);
    lines.at(-1)!.inline.push(inline);
  }
  return buildBlock(doc, lines, 0, attrsOf);
}

/** Builds a block from the lines inside it. `depth` is the number of blocks around those that it holds. */
function buildBlock(
  holder: Node,
  lines: Line[],
  depth: number,
  attrsOf: (block: Node) => Node['attrs'],
): Node {
  const blocks: Node[] = [];
  let at = 0;
  while (at < lines.length) {
    const { path, inline } = lines[at]!;
    const block = path[depth]!;
    let end = at + 1;
    if (path.length === depth + 1) blocks.push(block.type.create(attrsOf(block), inline));
    else {
      while (end < lines.length && isWithin(block, lines[end]!, depth)) end += 1;
      blocks.push(buildBlock(block, lines.slice(at, end), depth + 1, attrsOf));
    }
    at = end;
  }
  const filled = holder.type.createAndFill(attrsOf(holder), Fragment.fromArray(blocks));
  if (!filled) throw new RangeError(`No ${holder.type.name} can contain this`);
  return filled;
}

/**
 * Whether a line belongs to the same holder, such as a list, as the line before it. Holders without ids are the same if
 * the line did not begin a new one.
 */
function isWithin(holder: Node, { path, sharedDepth }: Line, depth: number): boolean {
  const other = path[depth]!;
  if (path.length === depth + 1 || other.type !== holder.type) return false;
  return holder.attrs.id && other.attrs.id ? holder.attrs.id === other.attrs.id : sharedDepth > depth;
}
