import { isTooDeep } from '#shared/documents/index';

/** What is changed in the text of a message between its reading and its drawing. */

interface TreeNode {
  type: string;
  value?: string;
  tagName?: string;
  properties?: Record<string, unknown>;
  children?: TreeNode[];
}

/** A match of the search, by its place in the text as it is shown. */
export interface SearchMark {
  id: string;
  from: number;
  to: number;
  isActive: boolean;
}

/** Puts others in the place of every node for which there are some. */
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

/**
 * A model that repeats itself opens thousands of lists or links in one line, and reading them would take the page a
 * minute.
 */
const TANGLED = /^(?:[ \t]*(?:>|[-+*](?=[ \t])|\d{1,9}[.)](?=[ \t]))){50}|([^\p{L}\p{N}\s].{0,11}?)\1{299}/mu;

export const isTangled = (text: string) => TANGLED.test(text);

/** In levels of the tree; each quote and each list takes two. The page breaks off at some thousands. */
const DEEPEST_TEXT = 400;

export const refuseDeepText = () => (tree: TreeNode) => {
  if (isTooDeep(tree, DEEPEST_TEXT)) throw new Error('The text is nested too deeply to be drawn.');
};

/** One paragraph with every character of the text. */
export function readAsWritten(this: { parser?: unknown }) {
  this.parser = (text: string): TreeNode => ({
    type: 'root',
    children: [{ type: 'paragraph', children: [{ type: 'text', value: text }] }],
  });
}

/** A writer's line ends where it was ended. */
export const keepLineBreaks = () => (tree: TreeNode) =>
  replaceNodes(tree, ({ type, value = '' }) => {
    if (type !== 'text' || !value.includes('\n')) return undefined;
    const lines = value.split('\n').map((line) => ({ type: 'text', value: line }));
    return lines.flatMap((line, index) => (index > 0 ? [{ type: 'break' }, line] : [line]));
  });

/** A picture from elsewhere would tell its server that the message is read: a link leads there instead. */
export const linkPictures = () => (tree: TreeNode) =>
  replaceNodes(tree, ({ tagName, properties: { src, alt } = {} }) => {
    if (tagName !== 'img' || String(src).startsWith('data:')) return undefined;
    const name = { type: 'text', value: String(alt || src) };
    return [{ type: 'element', tagName: 'a', properties: { href: src }, children: [name] }];
  });

const tableParts = ['table', 'thead', 'tbody', 'tr'];

export const drawMarks = (marks: readonly SearchMark[]) => (tree: TreeNode) => {
  let start = 0;
  replaceNodes(tree, ({ type, value: text = '' }, { tagName = '' }) => {
    // Markup is shown as the text that it is.
    if (type !== 'text' && type !== 'raw') return undefined;
    // The page has no text between cells.
    if (tableParts.includes(tagName)) return [];
    const from = start;
    start += text.length;
    return cut(text, from, marks);
  });
};

function cut(text: string, start: number, marks: readonly SearchMark[]): TreeNode[] {
  const pieces: TreeNode[] = [];
  let done = 0;
  const take = (to: number) => {
    const piece = { type: 'text', value: text.slice(done, to) };
    done = to;
    return piece;
  };
  for (const { id, from, to, isActive } of marks) {
    const begin = Math.max(from - start, 0);
    const end = Math.min(to - start, text.length);
    if (begin >= end) continue;
    if (begin > done) pieces.push(take(begin));
    const properties = { dataChatSearchMatchId: id, dataChatSearchActive: String(isActive) };
    pieces.push({ type: 'element', tagName: 'mark', properties, children: [take(end)] });
  }
  return done < text.length ? [...pieces, take(text.length)] : pieces;
}
