import { addMarkToNodes, childNodes, type DocumentMark, type DocumentNode } from './document';
import { markdownTextToDoc } from './markdown-reader';
import { linesToInline, normalizeLineBreaks, plainTextToDoc } from './plain-text';

/** Whether text becomes blocks of its own or goes inside a paragraph. */
export type InsertionKind = 'block' | 'inline';

/**
 * Text that a model wrote, as content that carries a mark everywhere. There is always some text to hold the mark:
 * an empty answer becomes one marked space.
 */
export function textToMarkedContent(text: string, kind: InsertionKind, mark: DocumentMark): DocumentNode[] {
  const read = markdownToNodes(text, kind);
  const plain = hasTextContent(read) ? read : plainTextToNodes(text, kind);
  return addMarkToNodes(hasTextContent(plain) ? plain : plainTextToNodes(' ', kind), mark);
}

/** Inside a paragraph only Markdown of a single paragraph is read; any other text keeps its lines. */
export function markdownToNodes(text: string, kind: InsertionKind): DocumentNode[] {
  const blocks = markdownTextToDoc(text).content;
  if (kind === 'block') return blocks;
  const [only, ...others] = blocks;
  const isOneParagraph = only?.type === 'paragraph' && !others.length;
  return (isOneParagraph && only.content) || plainTextToNodes(text, kind);
}

function plainTextToNodes(text: string, kind: InsertionKind): DocumentNode[] {
  return kind === 'block'
    ? plainTextToDoc(text).content
    : linesToInline(normalizeLineBreaks(text).split('\n'));
}

export function hasTextContent(nodes: DocumentNode[]): boolean {
  return nodes.some((node) => (node.type === 'text' && !!node.text) || hasTextContent(childNodes(node)));
}
