/*
 * Turns document nodes into simple Markdown by recursion. `docToMarkdown` accepts values of
 * several shapes and hands nodes to `nodeToMarkdown`, which chooses the form by type. Quotes and
 * lists put their markers before the lines of children that are already written, so nesting needs
 * no depth counter. The options go down with each call, so that parts are left out at deeper
 * levels too.
 */
import {
  childNodes,
  type DocumentNode,
  isDocumentNode,
  isLeftOut,
  type MarkdownOptions,
  wrapRuns,
} from './document';

/** Converts a document, a node or a list of nodes to simple Markdown. */
export function docToMarkdown(value: unknown, options: MarkdownOptions = {}): string {
  if (Array.isArray(value)) return blocksToMarkdown(wrapInline(value.filter(isDocumentNode)), options).trim();
  if (!isDocumentNode(value)) return '';
  // The detour through the list branch puts loose text between the blocks into paragraphs.
  if (value.type === 'doc') return docToMarkdown(childNodes(value), options);
  return nodeToMarkdown(value, options).trim();
}

export function nodeToMarkdown(node: DocumentNode, options: MarkdownOptions = {}): string {
  if (isLeftOut(node, options)) return '';
  const blocks = () => blocksToMarkdown(childNodes(node), options);
  // Other children are filtered out before numbering, so they leave no gaps in the numbers.
  const items = (marker: (index: number) => string) =>
    childNodes(node)
      .filter((child) => child.type === 'listItem')
      .map((item, index) => writeItem(marker(index), blocksToMarkdown(childNodes(item), options)))
      .join('\n');

  switch (node.type) {
    case 'doc':
      return blocks();
    case 'paragraph':
      return inlineToMarkdown(node, options).trim();
    case 'heading':
      return writeHeading(Number(node.attrs?.level ?? 1), inlineToMarkdown(node, options));
    case 'blockquote':
      return writeQuote(blocks());
    case 'bulletList':
      return items(() => '- ');
    case 'orderedList':
      return items((index) => `${index + 1}. `);
    case 'listItem':
      return writeItem('1. ', blocks());
    default:
      // Unknown types count as containers. Without the wrapping, a bare text node would end up
      // here itself, have no children and vanish.
      return blocksToMarkdown(wrapInline(childNodes(node)), options);
  }
}

function blocksToMarkdown(nodes: DocumentNode[], options: MarkdownOptions): string {
  return joinBlocks(nodes.map((node) => nodeToMarkdown(node, options)));
}

/** Puts text that stands directly between blocks into paragraphs. */
const wrapInline = (nodes: DocumentNode[]): DocumentNode[] =>
  wrapRuns(
    nodes,
    ({ type }) => type === 'text' || type === 'hardBreak',
    (content) => ({ type: 'paragraph', content }),
  );

const EMPHASIS: Record<string, string> = { bold: '**', italic: '*' };

function inlineToMarkdown(node: DocumentNode, options: MarkdownOptions): string {
  return childNodes(node)
    .map((child) => {
      if (isLeftOut(child, options)) return '';
      if (child.type === 'hardBreak') return '\n';
      if (child.type !== 'text') return inlineToMarkdown(child, options);
      const marks = Array.isArray(child.marks) ? child.marks : [];
      // The first mark ends up innermost: italic, then bold turns "b" into "*b*" and then
      // "***b***". Marks without a marker change nothing.
      return marks.reduce((text, mark) => emphasize(text, EMPHASIS[mark?.type]), String(child.text ?? ''));
    })
    .join('');
}

function joinBlocks(texts: string[]): string {
  // Blank blocks are dropped, so empty paragraphs do not widen the gap.
  return texts.filter((text) => text.trim()).join('\n\n');
}

export function emphasize(text: string, marker = ''): string {
  return text && marker + text + marker;
}

function writeHeading(level: number, text: string): string {
  // A level of 0 or NaN becomes 1, and 5 becomes 3.
  const marker = '#'.repeat(Math.min(3, Math.max(1, level || 1)));
  return text ? `${marker} ${text}` : marker;
}

function writeQuote(text: string): string {
  return mapLines(text, (line) => (line ? `> ${line}` : '>'));
}

function writeItem(marker: string, text: string): string {
  // Later lines are indented by two spaces, which the reader removes again; empty lines get none.
  // "A\nB" becomes "- A\n  B".
  return mapLines(text, (line, index) => (index ? line && `  ${line}` : marker + line));
}

function mapLines(text: string, write: (line: string, index: number) => string): string {
  return text.split('\n').map(write).join('\n');
}
