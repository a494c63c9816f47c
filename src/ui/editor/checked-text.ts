import type { Node } from '@tiptap/pm/model';
import { firstIndex } from './first-index';
import type { DocumentRange } from './transactions';

/** A stretch of the text, and where it stands in the document. */
interface Piece {
  at: number;
  end: number;
  position: number;
}

/** An editor's text as the writing checks read it, and the way back from their offsets into the document. */
export interface CheckedText {
  text: string;
  pieces: Piece[];
}

/** After these a formatted text has a blank line, as in `docToPlainText`. */
const blocksOfText = new Set(['paragraph', 'heading', 'beat', 'blockquote', 'listItem']);

/** A formatted text. It reads as the program reads the stored document. */
export function readFormattedText(doc: Node): CheckedText {
  let text = '';
  // To ask the text itself would copy all of it, for every block.
  let endsInBreak = false;
  const pieces: Piece[] = [];
  const add = (words: string) => {
    text += words;
    endsInBreak = words.endsWith('\n');
  };
  const take = (words: string, position: number) => {
    pieces.push({ at: text.length, end: text.length + words.length, position });
    add(words);
  };
  const read = (parent: Node, start: number) =>
    parent.forEach((node, offset) => {
      const position = start + offset;
      if (node.isText) take(node.text!, position);
      else if (node.type.name === 'hardBreak') take('\n', position);
      else read(node, position + 1);
      if (blocksOfText.has(node.type.name) && !endsInBreak) add('\n\n');
    });
  read(doc, 0);
  const cut = text.length - text.trimStart().length;
  return {
    text: text.trim(),
    pieces: cut ? pieces.map((piece) => ({ ...piece, at: piece.at - cut, end: piece.end - cut })) : pieces,
  };
}

/** A plain text, whose paragraphs are its lines. */
export function readLines(doc: Node): CheckedText {
  const lines: string[] = [];
  const pieces: Piece[] = [];
  let at = 0;
  doc.forEach(({ textContent: line }, position) => {
    if (line) pieces.push({ at, end: at + line.length, position: position + 1 });
    lines.push(line);
    at += line.length + 1;
  });
  return { text: lines.join('\n'), pieces };
}

/** Where the text between two offsets stands; undefined when it is nothing but the gap between two blocks. */
export function placeInDocument(
  { pieces }: CheckedText,
  start: number,
  end: number,
): DocumentRange | undefined {
  const first = pieces[firstIndex(pieces, (piece) => piece.end > start)];
  const last = pieces[firstIndex(pieces, (piece) => piece.at >= end) - 1];
  if (!first || !last || first.at >= end) return undefined;
  return {
    from: first.position + Math.max(start - first.at, 0),
    to: last.position + Math.min(end, last.end) - last.at,
  };
}
