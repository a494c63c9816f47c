import { isTooDeep } from '#shared/documents/index';

/** Plugins that change the parsed Markdown before it is rendered. */

interface TreeNode {
  type: string;
  value?: string;
  tagName?: string;
  properties?: Record<string, unknown>;
  children?: TreeNode[];
}

/** A search match, by its position in the visible text of a block. */
export interface SearchMark {
  id: string;
  from: number;
  to: number;
  isActive: boolean;
}

/** The search matches in a message, by the index of the block that contains them. */
export type MarksByBlock = Record<number, SearchMark[]>;

/** Replaces nodes of a tree. `replace` returns undefined for a node that stays. */
function replaceNodes(
  parent: TreeNode,
  replace: (node: TreeNode, parent: TreeNode) => TreeNode[] | undefined,
): void {
  parent.children = parent.children?.flatMap((node) => {
    const others = replace(node, parent);
    if (!others) replaceNodes(node, replace);
    return others ?? [node];
  });
}

const FIFTY_NESTED_QUOTES_OR_LISTS = /^(?:[ \t]*(?:>|[-+*](?=[ \t])|\d{1,9}[.)](?=[ \t]))){50}/m;
const SAME_MARKUP_300_TIMES = /([^\p{L}\p{N}\s].{0,11}?)\1{299}/u;

/**
 * Whether a model has repeated itself, such as in thousands of nested lists or links in one line. Parsing that would
 * block the page for a minute.
 */
export const isRepetitive = (text: string) =>
  FIFTY_NESTED_QUOTES_OR_LISTS.test(text) || SAME_MARKUP_300_TIMES.test(text);

/** The maximum depth of the tree. Quotes and lists take two levels each. Rendering fails at some thousand levels. */
const MAX_DEPTH = 400;

export const refuseDeepText = () => (tree: TreeNode) => {
  if (isTooDeep(tree, MAX_DEPTH)) throw new Error('The text is nested too deeply to be drawn.');
};

/** A parser that reads the whole text as one plain paragraph. */
export function parsePlainText(this: { parser?: unknown }) {
  this.parser = (text: string): TreeNode => ({
    type: 'root',
    children: [{ type: 'paragraph', children: [{ type: 'text', value: text }] }],
  });
}

/** Keeps single line breaks, which Markdown ignores. */
export const keepLineBreaks = () => (tree: TreeNode) =>
  replaceNodes(tree, ({ type, value = '' }) => {
    if (type !== 'text' || !value.includes('\n')) return undefined;
    const lines = value.split('\n').map((line) => ({ type: 'text', value: line }));
    return lines.flatMap((line, index) => (index > 0 ? [{ type: 'break' }, line] : [line]));
  });

/** Replaces remote images by links. Loading an image would tell its server that the message is being read. */
export const linkRemoteImages = () => (tree: TreeNode) =>
  replaceNodes(tree, ({ tagName, properties: { src, alt } = {} }) => {
    if (tagName !== 'img' || String(src).startsWith('data:')) return undefined;
    const name = { type: 'text', value: String(alt || src) };
    return [{ type: 'element', tagName: 'a', properties: { href: src }, children: [name] }];
  });

const tableParts = ['table', 'thead', 'tbody', 'tr'];

export const drawMarks = (marks: readonly SearchMark[]) => (tree: TreeNode) => {
  let start = 0;
  replaceNodes(tree, ({ type, value: text = '' }, { tagName = '' }) => {
    // HTML in a message is shown as plain text, so it counts as text here.
    if (type !== 'text' && type !== 'raw') return undefined;
    // The whitespace between table cells is not part of the visible text.
    if (tableParts.includes(tagName)) return [];
    const from = start;
    start += text.length;
    return insertMarks(text, from, marks);
  });
};

function insertMarks(text: string, start: number, marks: readonly SearchMark[]): TreeNode[] {
  const pieces: TreeNode[] = [];
  let copiedTo = 0;
  const take = (to: number) => {
    const piece = { type: 'text', value: text.slice(copiedTo, to) };
    copiedTo = to;
    return piece;
  };
  for (const { id, from, to, isActive } of marks) {
    const begin = Math.max(from - start, 0);
    const end = Math.min(to - start, text.length);
    if (begin >= end) continue;
    if (begin > copiedTo) pieces.push(take(begin));
    const properties = { dataChatSearchMatchId: id, dataChatSearchActive: String(isActive) };
    pieces.push({ type: 'element', tagName: 'mark', properties, children: [take(end)] });
  }
  return copiedTo < text.length ? [...pieces, take(text.length)] : pieces;
}
