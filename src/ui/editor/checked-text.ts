import type { Node } from '@tiptap/pm/model';
import { binarySearch } from './binary-search';
import type { DocumentRange } from './transactions';

/** A piece of the text: its offsets, and its position in the document. */
interface Piece {
  at: number;
  end: number;
  position: number;
}

/** The text of an editor for the writing checks, with the positions of its pieces in the document. */
export interface CheckedText {
  text: string;
  pieces: Piece[];
}

/** The blocks that are followed by a blank line, as in `docToPlainText`. */
const blocksOfText = new Set(['paragraph', 'heading', 'beat', 'blockquote', 'listItem']);

/** Reads formatted text exactly as `docToPlainText` reads the stored document. */
export function readFormattedText(doc: Node): CheckedText {
  let text = '';
  // A flag, because `text.endsWith` would copy the whole text for every block.
  let endsInBreak = false;
  const pieces: Piece[] = [];
  const add = (part: string) => {
    text += part;
    endsInBreak = part.endsWith('\n');
  };
  const take = (part: string, position: number) => {
    pieces.push({ at: text.length, end: text.length + part.length, position });
    add(part);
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

/** Reads plain text, in which every paragraph is a line. */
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

/** Finds the range between two offsets in the document; undefined if it covers only the gap between two blocks. */
export function placeInDocument(
  { pieces }: CheckedText,
  start: number,
  end: number,
): DocumentRange | undefined {
  const first = pieces[binarySearch(pieces, (piece) => piece.end > start)];
  const last = pieces[binarySearch(pieces, (piece) => piece.at >= end) - 1];
  if (!first || !last || first.at >= end) return undefined;
  return {
    from: first.position + Math.max(start - first.at, 0),
    to: last.position + Math.min(end, last.end) - last.at,
  };
}
