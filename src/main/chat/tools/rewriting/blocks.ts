import { childNodes, type DocumentNode, docToPlainText, type EditorDocument } from '#shared/documents/index';
import { isHiddenSection } from '#shared/kept-from-ai';
import { joinStanzas, STANZA_BREAK, STANZAS, splitStanzas } from './stanzas';

// A document is rewritten as a list of lines. Each text is a line that names the containers around it, so a text that
// moves only gets others. What a model does not see waits in gaps until all texts have their places.

/** The lists, list items, quotes and sections around a block, from the outside. */
export type Containers = readonly DocumentNode[];

export interface Line {
  block: DocumentNode;
  containers: Containers;
}

/**
 * Blocks that a model does not see: dividers, blank lines, beats and hidden sections. They stand before the text with
 * the number `at`, or at an edge of their container.
 */
export interface Gap {
  blocks: DocumentNode[];
  containers: Containers;
  at: number;
  edge?: 'start' | 'end';
}

export const LISTS = ['bulletList', 'orderedList'];

const isTextBlock = ({ type }: DocumentNode) => type === 'paragraph' || type === 'heading';
const isText = (node: DocumentNode) => isTextBlock(node) && docToPlainText(node) !== '';
const hasText = (node: DocumentNode): boolean =>
  isText(node) || (node.type !== 'beat' && !isHiddenSection(node) && childNodes(node).some(hasText));

export const isDivider = ({ type }: DocumentNode) => type === 'horizontalRule';
export const isSeparator = (node: DocumentNode): boolean =>
  isDivider(node) ||
  node.type === STANZA_BREAK ||
  (isTextBlock(node) && !isText(node)) ||
  (node.type === 'listItem' && childNodes(node).every(isSeparator));

export function splitIntoLines(document: EditorDocument): { texts: Line[]; gaps: Gap[] } {
  const texts: Line[] = [];
  const gaps: Gap[] = [];
  const open = (container: DocumentNode, containers: Containers) => {
    const start = texts.length;
    const own: Gap[] = [];
    for (const child of childNodes(container)) {
      const block = isTextBlock(child) ? splitStanzas(child) : child;
      const at = texts.length;
      if (isText(block)) texts.push({ block, containers });
      else if (hasText(block)) open(block, [...containers, block]);
      else if (own.at(-1)?.at === at) own.at(-1)!.blocks.push(block);
      else own.push({ blocks: [block], containers, at });
    }
    const end = texts.length;
    for (const gap of own)
      if (start < end && (gap.at === start || gap.at === end)) gap.edge = gap.at === start ? 'start' : 'end';
    gaps.push(...own);
  };
  open(document, []);
  return { texts, gaps };
}

/** Builds the blocks of a document from its lines. */
export function joinLines(lines: Line[]): DocumentNode[] {
  const built = new Set<DocumentNode>();
  const build = (container: DocumentNode, inner: Line[], depth: number): DocumentNode => {
    const content: DocumentNode[] = [];
    for (let from = 0, to = 0; from < inner.length; from = to) {
      const { block, containers } = inner[from]!;
      const next = containers[depth];
      to = from + 1;
      while (next && inner[to]?.containers[depth] === next) to += 1;
      content.push(next ? build(next, inner.slice(from, to), depth + 1) : block);
    }
    // A container that other lines have split goes on as a new one, without its id.
    const { id, ...attrs } = container.attrs ?? {};
    const own = built.has(container) && id ? { ...container, attrs } : container;
    built.add(container);
    return close(own, content);
  };
  return childNodes(build({ type: 'doc' }, lines, 0));
}

/** Gives a container its content, and makes it valid for the editor. */
function close(container: DocumentNode, content: DocumentNode[]): DocumentNode {
  const isItem = ({ type }: DocumentNode) => type === 'listItem';
  if (container.type === STANZAS) return joinStanzas({ ...container, content });
  if (LISTS.includes(container.type)) {
    const items = content.map((block) => (isItem(block) ? block : close({ type: 'listItem' }, [block])));
    return { ...container, content: items };
  }
  const blocks = content.flatMap((block) => (isItem(block) ? childNodes(block) : block));
  const [first, ...others] = blocks;
  if (!isItem(container) || first?.type === 'paragraph') return { ...container, content: blocks };
  // A list item begins with a paragraph.
  if (first?.type !== 'heading') return { ...container, content: [{ type: 'paragraph' }, ...blocks] };
  const { level: _, ...attrs } = first.attrs ?? {};
  return { ...container, content: [{ ...first, type: 'paragraph', attrs }, ...others] };
}
