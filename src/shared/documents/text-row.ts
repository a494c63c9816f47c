import { Fragment, type Mark, type Node } from '@tiptap/pm/model';

/*
 * Texts as rows of words and signs, before them where their block begins. A block that is parted or joined is then one
 * token that comes or goes, and its words stay where they are.
 */

/** A word, a sign, the blank between them, or the beginning of a block. */
export interface Token {
  text: string;
  /** The same key, the same word, or a beginning of the same form. */
  key: string;
  marks: readonly Mark[];
  /** The block that begins here, behind those that hold it. */
  path?: readonly Node[];
  /** How many of its holders have begun before. */
  entered: number;
  /** All that stands in the block, where it is the same in all the texts. Nobody needs its words then. */
  content?: Fragment;
  /** Places before and behind the letters. A block has them where its words are. */
  from: number;
  to: number;
}

const WORD = /[^\S\n]+|[\p{L}\p{M}\p{N}_]+|[^\s\p{L}\p{M}\p{N}_]|\n/gu;

/** Rows of texts that are compared. `formOf` tells which blocks are of one form. */
export function rowsOf(texts: readonly Node[], formOf: (block: Node) => string): Token[][] {
  const all = texts.map((text) => linesOf(text, formOf));
  const keys = all.map((lines) => new Set(lines.map(({ key, text }) => key + text)));
  return all.map((lines) =>
    lines.flatMap((line) => {
      const content = line.path!.at(-1)!.content;
      if (content.size && keys.every((known) => known.has(line.key + line.text)))
        return { ...line, content, key: line.key + line.text, to: line.from + content.size };
      const row = [{ ...line, text: '\n' }];
      content.forEach(({ text = '\n', marks }, offset) => {
        for (const { 0: word, index } of text.matchAll(WORD)) {
          const from = line.from + offset + index;
          row.push({ text: word, key: word, marks, entered: 0, from, to: from + word.length });
        }
      });
      return row;
    }),
  );
}

function linesOf(text: Node, formOf: (block: Node) => string): Token[] {
  const lines: Token[] = [];
  const enter = (block: Node, place: number, holders: readonly Node[], entered: number) => {
    const [path, from] = [[...holders, block], place + 1];
    if (block.isTextblock || block.isLeaf)
      lines.push({
        text: `\n${JSON.stringify(block.content)}`,
        key: `<${path.map(formOf).join('>')}`,
        marks: [],
        path,
        entered,
        from,
        to: from,
      });
    else
      block.forEach((child, offset, index) => {
        enter(child, from + offset, path, index ? path.length : entered);
      });
  };
  text.forEach((block, place) => void enter(block, place, [], 0));
  return lines;
}

interface Line {
  path: readonly Node[];
  entered: number;
  inline: Node[];
}

/** The text that a row tells, its blocks as `attrsOf` says. Fails where a holder cannot hold what has come into it. */
export function textOf(row: Token[], doc: Node, attrsOf: (block: Node) => Node['attrs']): Node {
  const { schema } = doc.type;
  const lines: Line[] = [];
  for (const { text, marks, path, entered, content } of row) {
    // Words may have lost their beginning, and a divider holds none.
    if (path || !lines.at(-1)?.path.at(-1)?.isTextblock)
      lines.push({
        path: path ?? [schema.node('paragraph')],
        entered,
        inline: [...(content?.content ?? [])],
      });
    if (path) continue;
    const isBreak = text === '\n';
    const inline = isBreak ? schema.node('hardBreak', null, undefined, marks) : schema.text(text, marks);
    lines.at(-1)!.inline.push(inline);
  }
  return hold(doc, lines, 0, attrsOf);
}

function hold(holder: Node, lines: Line[], depth: number, attrsOf: (block: Node) => Node['attrs']): Node {
  const blocks: Node[] = [];
  for (let at = 0, end = 1; at < lines.length; at = end, end += 1) {
    const { path, inline } = lines[at]!;
    const block = path[depth]!;
    if (path.length === depth + 1) blocks.push(block.type.create(attrsOf(block), inline));
    else {
      while (end < lines.length && isWithin(block, lines[end]!, depth)) end += 1;
      blocks.push(hold(block, lines.slice(at, end), depth + 1, attrsOf));
    }
  }
  const filled = holder.type.createAndFill(attrsOf(holder), Fragment.fromArray(blocks));
  if (!filled) throw new RangeError(`No ${holder.type.name} can hold this`);
  return filled;
}

function isWithin(holder: Node, { path, entered }: Line, depth: number): boolean {
  const other = path[depth]!;
  if (path.length === depth + 1 || other.type !== holder.type) return false;
  return holder.attrs.id && other.attrs.id ? holder.attrs.id === other.attrs.id : entered > depth;
}
