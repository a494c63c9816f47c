import { addMarkToNodes, type DocumentNode, type FilledDocument } from './document';
import { linesToInline, normalizeLineBreaks, paragraph } from './plain-text';

/**
 * The limit for quotes and lists inside each other. Deeper ones stay text, because a model that repeats itself may
 * write thousands.
 */
const MAX_NESTING = 50;

/** Reads headings, quotes, lists, bold, italic and line breaks; everything else stays text. */
export function markdownTextToDoc(text: string): FilledDocument {
  const blocks = parseMarkdownLines(normalizeLineBreaks(text).split('\n'));
  return { type: 'doc', content: blocks.length ? blocks : [paragraph([])] };
}

interface Reading {
  node: DocumentNode;
  /** The first line that does not belong to the node. */
  end: number;
}

function parseMarkdownLines(lines: string[], depth = 0): DocumentNode[] {
  const blocks: DocumentNode[] = [];
  let at = 0;
  while (at < lines.length) {
    const line = lines[at]!;
    if (isBlank(line)) {
      at += 1;
      continue;
    }
    const { node, end } = readBlock(lines, at, depth);
    blocks.push(node);
    at = end;
  }
  return blocks;
}

function readBlock(lines: string[], start: number, depth: number): Reading {
  const line = lines[start]!;
  if (depth < MAX_NESTING) {
    if (isQuote(line)) return readQuote(lines, start, depth);
    const list = LISTS.find(({ item }) => item.test(line));
    if (list) return readList(lines, start, depth, list);
  }
  const heading = parseHeading(line);
  return heading ? { node: heading, end: start + 1 } : readParagraph(lines, start);
}

const isBlank = (line: string) => !line.trim();
const isQuote = (line: string) => /^\s{0,3}>/.test(line);

/** Empty lines do not end a quote. A ">" without a text stays text. */
function readQuote(lines: string[], start: number, depth: number): Reading {
  let end = start;
  while (end < lines.length && (isQuote(lines[end]!) || isBlank(lines[end]!))) end += 1;
  const quoted = lines.slice(start, end).map((line) => line.replace(/^\s{0,3}>\s?/, ''));
  const blocks = parseMarkdownLines(quoted, depth + 1);
  if (!blocks.length) return { node: paragraph([{ type: 'text', text: '>' }]), end };
  return { node: { type: 'blockquote', content: blocks }, end };
}

/**
 * The text of a heading has at least two characters, so "# I" stays a paragraph. In "#  I", the second space counts as
 * one of them.
 */
function parseHeading(line: string): DocumentNode | undefined {
  const [, marker, text] = /^\s{0,3}(#{1,3})(?=\s*\S)\s+(.\s*\S.*)$/s.exec(line) ?? [];
  if (!marker || !text) return undefined;
  return { type: 'heading', attrs: { level: marker.length }, content: parseInlineMarkdown(text) };
}

const LISTS = [
  { type: 'bulletList', item: /^(\s*)[-*]\s+(.*)$/s },
  { type: 'orderedList', item: /^(\s*)\d+\.\s+(.*)$/s },
];
type ListKind = (typeof LISTS)[number];

function readList(lines: string[], start: number, depth: number, list: ListKind): Reading {
  const items: DocumentNode[] = [];
  let at = start;
  while (at < lines.length) {
    const item = list.item.exec(lines[at]!);
    if (!item) break;
    const indent = item[1]!.length;
    const itemLines = [item[2]!];
    at += 1;
    while (at < lines.length && !isBlank(lines[at]!) && !startsNextItem(lines[at]!, indent, list)) {
      itemLines.push(lines[at]!.replace(new RegExp(`^ {0,${indent + 2}}`), ''));
      at += 1;
    }
    if (at < lines.length && isBlank(lines[at]!)) at += 1;
    const blocks = parseMarkdownLines(itemLines, depth + 1);
    // An item must begin with a paragraph, while a model may write "- # Title" or "- > quotation".
    const content = blocks[0]?.type === 'paragraph' ? blocks : [paragraph([]), ...blocks];
    items.push({ type: 'listItem', content });
  }
  return { node: { type: list.type, content: items }, end: at };
}

function startsNextItem(line: string, indent: number, list: ListKind): boolean {
  const next = list.item.exec(line);
  return next !== null && next[1]!.length <= indent;
}

function readParagraph(lines: string[], start: number): Reading {
  let end = start + 1;
  while (end < lines.length && !endsParagraph(lines[end]!)) end += 1;
  return { node: paragraph(linesToInline(lines.slice(start, end), parseInlineMarkdown)), end };
}

function endsParagraph(line: string): boolean {
  return (
    isBlank(line) ||
    isQuote(line) ||
    LISTS.some(({ item }) => item.test(line)) ||
    parseHeading(line) !== undefined
  );
}

const EMPHASIS = [
  { marker: '**', mark: 'bold' },
  { marker: '*', mark: 'italic' },
];

/** Reads the bold and italic words of a line. */
export function parseInlineMarkdown(text: string): DocumentNode[] {
  const nodes: DocumentNode[] = [];
  const unclosed = new Set<string>();
  let at = 0;
  while (at < text.length) {
    const emphasis = findEmphasis(text, at, unclosed);
    if (emphasis) {
      const inner = parseInlineMarkdown(text.slice(emphasis.from, emphasis.to));
      nodes.push(...addMarkToNodes(inner, { type: emphasis.mark }));
      at = emphasis.end;
    } else {
      const next = text.indexOf('*', at + 1);
      const end = next < 0 ? text.length : next;
      appendText(nodes, text.slice(at, end));
      at = end;
    }
  }
  return nodes;
}

/**
 * Finds emphasis that begins here. `unclosed` collects the markers that have no end in the rest of the text. Without
 * it, a text with thousands of asterisks would be searched to its end for each of them.
 */
function findEmphasis(text: string, at: number, unclosed: Set<string>) {
  for (const { marker, mark } of EMPHASIS) {
    if (unclosed.has(marker) || !text.startsWith(marker, at)) continue;
    const from = at + marker.length;
    let to = findClosing(text, marker, from);
    // The first of three asterisks ends the italics inside bold text, as in "**the *Heron***".
    const hasOpenItalics = to > from && text.slice(from, to).split('*').length % 2 === 0;
    if (hasOpenItalics && text[to + marker.length] === '*') to += 1;
    if (to > from) return { mark, from, to, end: to + marker.length };
    if (to < 0) unclosed.add(marker);
  }
  return undefined;
}

function findClosing(text: string, marker: string, from: number): number {
  let end = text.indexOf(marker, from);
  while (end > 0 && text[end - 1] === '\\') end = text.indexOf(marker, end + 1);
  return end;
}

function appendText(nodes: DocumentNode[], text: string) {
  const last = nodes.at(-1);
  if (last?.type === 'text' && !last.marks) last.text += text;
  else nodes.push({ type: 'text', text });
}
