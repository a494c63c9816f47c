import { addMarkToNodes, childNodes, type DocumentMark, type DocumentNode } from './document';
import { markdownTextToDoc } from './markdown-reader';
import { linesToInline, normalizeLineBreaks, plainTextToDoc } from './plain-text';

/** Whether text becomes blocks of its own or goes inside a paragraph. */
type InsertionKind = 'block' | 'inline';

/**
 * Converts a model's text to content that has a mark everywhere. An empty answer becomes one marked space, because a
 * mark needs text.
 */
export function textToMarkedContent(text: string, kind: InsertionKind, mark: DocumentMark): DocumentNode[] {
  const read = markdownToNodes(text, kind);
  const plain = hasTextContent(read) ? read : plainTextToNodes(text, kind);
  return addMarkToNodes(hasTextContent(plain) ? plain : plainTextToNodes(' ', kind), mark);
}

/**
 * Converts Markdown to nodes. For use inside a paragraph, it must be a single paragraph; any other text keeps its lines
 * as plain text.
 */
function markdownToNodes(text: string, kind: InsertionKind): DocumentNode[] {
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

function hasTextContent(nodes: DocumentNode[]): boolean {
  return nodes.some((node) => (node.type === 'text' && !!node.text) || hasTextContent(childNodes(node)));
}
