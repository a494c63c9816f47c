import {
  childNodes,
  type DocumentNode,
  type FilledDocument,
  isDocumentNode,
  isLeftOut,
  type PlainTextOptions,
} from './document';
import { parseJson } from './nesting-limit';

const BLOCKS_OF_TEXT = new Set(['paragraph', 'heading', 'beat', 'blockquote', 'listItem']);

/** The text of a document, with a blank line between blocks. A string that is not JSON is returned unchanged. */
export function docToPlainText(value: unknown, options: PlainTextOptions = {}): string {
  const node = typeof value === 'string' ? parseJson(value) : value;
  if (node === undefined) return typeof value === 'string' ? value : '';
  if (!isDocumentNode(node) || !Array.isArray(node.content)) return '';

  const pieces: string[] = [];
  const endsInBreak = () => pieces.at(-1)?.endsWith('\n') ?? false;
  const read = (child: DocumentNode) => {
    if (isLeftOut(child, options)) return;
    if (child.type === 'text') {
      if (child.text) pieces.push(String(child.text));
    } else if (child.type === 'hardBreak') pieces.push('\n');
    else childNodes(child).forEach(read);
    if (BLOCKS_OF_TEXT.has(child.type) && !endsInBreak()) pieces.push('\n\n');
  };
  childNodes(node).forEach(read);
  return pieces.join('').trim();
}

/** Converts plain text to paragraphs, which are separated by blank lines. Markdown is not interpreted. */
export function plainTextToDoc(text: string): FilledDocument {
  const parts = normalizeLineBreaks(text).split(/\n{2,}/);
  return { type: 'doc', content: parts.map((part) => paragraph(linesToInline(part.split('\n')))) };
}

/** Converts lines to text nodes with hard breaks between them. */
export function linesToInline(lines: string[], read = plainLine): DocumentNode[] {
  return lines.flatMap((line, index) => (index ? [{ type: 'hardBreak' }, ...read(line)] : read(line)));
}

function plainLine(line: string): DocumentNode[] {
  return line ? [{ type: 'text', text: line }] : [];
}

export function paragraph(content: DocumentNode[]): DocumentNode {
  return content.length ? { type: 'paragraph', content } : { type: 'paragraph' };
}

/**
 * Replaces line breaks with spaces. The pattern is simple because a model that repeats itself may write endless spaces,
 * on which a more exact one would take very long.
 */
export const inOneLine = (text: string) =>
  text.replace(/\s+/g, (blank) => (blank.includes('\n') ? ' ' : blank));

/** Writes all line ends in one way. Word processors copy a line break as a vertical tab, and a page break as a form feed. */
export function normalizeLineBreaks(text: string): string {
  return text.replace(/\r\n?|[\v\f\u2028\u2029]/g, '\n');
}
