import { DEFAULT_LABEL_COLOR, isLabelColor } from '../records/labels';

/** Rich text as the editor writes it and as it is stored. */
export interface EditorDocument extends DocumentNode {
  type: 'doc';
}

export interface DocumentNode {
  type: string;
  attrs?: Record<string, unknown>;
  content?: DocumentNode[];
  marks?: DocumentMark[];
  /** The characters of a text node. */
  text?: string;
}

export interface DocumentMark {
  type: string;
  attrs?: Record<string, unknown>;
}

/** A document made here always has blocks; one that was stored may lack them. */
export type FilledDocument = EditorDocument & { content: DocumentNode[] };

/** What a reading of a document leaves out, with everything inside it. */
export interface MarkdownOptions {
  excludeNodeTypes?: readonly string[];
  excludeAiHiddenSections?: boolean;
}

export interface PlainTextOptions extends MarkdownOptions {
  excludeWordCountExcludedSections?: boolean;
  /** When given, sections of the palette's other colours are left out. */
  includedSectionColors?: readonly string[];
}

export function isDocumentNode(value: unknown): value is DocumentNode {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The children that can be read, whatever a damaged document holds among them. */
export function childNodes(node: DocumentNode): DocumentNode[] {
  return Array.isArray(node.content) ? node.content.filter(isDocumentNode) : [];
}

export function isLeftOut(node: DocumentNode, options: PlainTextOptions): boolean {
  if (options.excludeNodeTypes?.includes(node.type)) return true;
  if (node.type !== 'collapsible') return false;
  if (options.excludeAiHiddenSections && node.attrs?.hideFromAi === true) return true;
  if (options.excludeWordCountExcludedSections && node.attrs?.excludeFromWordCount === true) return true;
  if (!options.includedSectionColors) return false;
  const color = sectionColor(node);
  return isLabelColor(color) && !options.includedSectionColors.includes(color);
}

export function sectionColor(section: DocumentNode): string {
  const color = section.attrs?.color;
  return (typeof color === 'string' && color.trim()) || DEFAULT_LABEL_COLOR;
}

/** The nodes of a type in reading order. What such a node holds is not searched. */
export function findNodes(node: DocumentNode, type: string): DocumentNode[] {
  return childNodes(node).flatMap((child) => (child.type === type ? [child] : findNodes(child, type)));
}

/** A copy in which every text node carries the mark, after those it has. */
export function addMarkToNodes(nodes: DocumentNode[], mark: DocumentMark): DocumentNode[] {
  return nodes.map((node) => {
    if (node.type === 'text') return { ...node, marks: [...(node.marks ?? []), mark] };
    return node.content ? { ...node, content: addMarkToNodes(node.content, mark) } : { ...node };
  });
}
