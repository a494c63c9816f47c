import { isJsonObject } from '../json-object';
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

/** A document that certainly has blocks. A stored one may lack them. */
export type FilledDocument = EditorDocument & { content: DocumentNode[] };

/** The parts of a document to leave out, with everything inside them. */
export interface MarkdownOptions {
  excludeNodeTypes?: readonly string[];
  excludeAiHiddenSections?: boolean;
}

export interface PlainTextOptions extends MarkdownOptions {
  excludeWordCountExcludedSections?: boolean;
  /** When given, sections in other colours of the palette are left out. */
  includedSectionColors?: readonly string[];
}

/** Whether a value can be read as a node. In a damaged document, a node may lack its type. */
export const isDocumentNode = (value: unknown): value is DocumentNode => isJsonObject(value);

/** The valid children of a node, since a damaged document may have others. */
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

function sectionColor(section: DocumentNode): string {
  const color = section.attrs?.color;
  return (typeof color === 'string' && color.trim()) || DEFAULT_LABEL_COLOR;
}

/** Finds the nodes of a type in reading order, without searching inside the nodes that it has found. */
export function findNodes(node: DocumentNode, type: string): DocumentNode[] {
  return childNodes(node).flatMap((child) => (child.type === type ? [child] : findNodes(child, type)));
}

/** Puts each run of neighbouring nodes that pass the test into a block of its own. */
export function wrapRuns<Node>(
  nodes: readonly Node[],
  isInRun: (node: Node) => boolean,
  wrap: (run: Node[]) => Node,
): Node[] {
  const runs: Node[][] = [];
  for (const [index, node] of nodes.entries()) {
    if (index > 0 && isInRun(node) && isInRun(nodes[index - 1]!)) runs.at(-1)!.push(node);
    else runs.push([node]);
  }
  return runs.map((run) => (isInRun(run[0]!) ? wrap(run) : run[0]!));
}

/** Copies nodes and adds a mark to every text node, after its other marks. */
export function addMarkToNodes(nodes: DocumentNode[], mark: DocumentMark): DocumentNode[] {
  return nodes.map((node) => {
    if (node.type === 'text') return { ...node, marks: [...(node.marks ?? []), mark] };
    return node.content ? { ...node, content: addMarkToNodes(node.content, mark) } : { ...node };
  });
}
