/*
 * Turns simple HTML into Markdown, and the Markdown into plain text. A regular expression cuts the
 * text into tokens, a stack of open elements makes a tree of them, and loose text in the root, in
 * list items and in quotes gets paragraphs. The tree then becomes the blocks of a document, whose
 * text is already Markdown, and nodeToMarkdown writes them out. Tags outside the list disappear,
 * while the text between them stays.
 */
import { type DocumentNode, wrapRuns } from './document';
import { emphasize, nodeToMarkdown } from './markdown-writer';
import { normalizeLineBreaks } from './plain-text';

/** The tags of simple HTML, the format of older stored texts. All others are left out. */
const TAGS = ['p', 'br', 'strong', 'b', 'em', 'i', 'ul', 'ol', 'li', 'blockquote', 'h1', 'h2', 'h3'];

type SimpleHtmlToken = { type: 'text'; text: string } | { type: 'open' | 'close' | 'self'; tag: string };

type SimpleHtmlNode = SimpleHtmlElement | { type: 'text'; text: string };
interface SimpleHtmlElement {
  type: 'element';
  tag: string;
  children: SimpleHtmlNode[];
}

/**
 * The word boundary keeps longer names out: a pre or img tag does not count as p or i. Without the
 * g flag, test() remembers no position between calls.
 */
const ANY_TAG = new RegExp(`<\\s*(?:/\\s*)?(?:${TAGS.join('|')})\\b`, 'i');

export function looksLikeSimpleHtml(text: string): boolean {
  return ANY_TAG.test(text);
}

export function decodeHtmlEntities(text: string): string {
  return text
    .replaceAll('&nbsp;', ' ')
    .replaceAll('&amp;', '&')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&quot;', '"')
    .replaceAll('&#39;', "'");
}

/** Matches a tag or the text up to the next "<". */
const TOKEN = /<(\/?)([a-z0-9]+)(?:\s[^<>]*?)?(\/?)>|[^<]+/gi;

function parseSimpleHtml(html: string): SimpleHtmlToken[] {
  return [...html.matchAll(TOKEN)].flatMap(([token, closing, name, selfClosing]): SimpleHtmlToken[] => {
    if (!name) return [{ type: 'text', text: decodeHtmlEntities(token) }];
    const tag = TAGS.find((candidate) => candidate === name.toLowerCase());
    if (!tag) return [];
    // A br never has content, so even a closing one stands for a line break. Another tag that
    // closes itself becomes an empty element.
    if (tag === 'br' || selfClosing) return [{ type: 'self', tag }];
    return [{ type: closing ? 'close' : 'open', tag }];
  });
}

/** The tree of an HTML text. An unclosed element ends with its parent, and text between blocks gets a paragraph. */
function buildSimpleHtmlTree(html: string): SimpleHtmlNode {
  const root: SimpleHtmlElement = { type: 'element', tag: 'root', children: [] };
  const open = [root];
  for (const token of parseSimpleHtml(html)) {
    if (token.type === 'close') {
      const index = open.findLastIndex((element) => element.tag === token.tag);
      // Cuts off the element with all that is still open inside it: with root, p and b open, a
      // closing p leaves only root.
      if (index >= 0) open.length = index;
      continue;
    }
    // This must come before the siblings are looked up, or the new block would land in the
    // paragraph that it has just ended.
    if (token.type === 'open') closeBefore(token.tag, open);
    const siblings = open.at(-1)!.children;
    if (token.type === 'text') {
      siblings.push(token);
      continue;
    }
    const element: SimpleHtmlElement = { type: 'element', tag: token.tag, children: [] };
    siblings.push(element);
    if (token.type === 'open') open.push(element);
  }
  return withParagraphs(root);
}

const INLINE = new Set(['br', 'strong', 'b', 'em', 'i']);
const TEXT_BLOCKS = ['p', 'h1', 'h2', 'h3'];

/**
 * Closes the elements that cannot contain the new one: a paragraph has no blocks, and a list item no other item of its
 * list.
 */
function closeBefore(tag: string, open: SimpleHtmlElement[]) {
  if (INLINE.has(tag)) return;
  const closedTags = tag === 'li' ? [...TEXT_BLOCKS, 'li'] : TEXT_BLOCKS;
  const parentTags = tag === 'li' ? ['ul', 'ol'] : ['li', 'blockquote'];
  // Nothing outside the innermost parent may be closed. With root, ul, li, ul open, a new li finds
  // its parent at 3 and nothing behind it, so the outer item stays open. With root, ul, li open,
  // the parent is at 1, and the item at 2 is closed.
  const parentIndex = open.findLastIndex((element) => parentTags.includes(element.tag));
  const index = open.findIndex(
    (element, position) => position > parentIndex && closedTags.includes(element.tag),
  );
  if (index >= 0) open.length = index;
}

function withParagraphs(node: SimpleHtmlNode): SimpleHtmlNode {
  if (node.type === 'text') return node;
  const children = node.children.map(withParagraphs);
  const holdsBlocks = ['root', 'li', 'blockquote'].includes(node.tag);
  return { ...node, children: holdsBlocks ? wrapRuns(children, isInline, toParagraph) : children };
}

const isInline = (node: SimpleHtmlNode) => node.type === 'text' || INLINE.has(node.tag);
const toParagraph = (children: SimpleHtmlNode[]): SimpleHtmlNode => ({ type: 'element', tag: 'p', children });

const HOLDERS: Record<string, string> = {
  root: 'doc',
  blockquote: 'blockquote',
  ul: 'bulletList',
  ol: 'orderedList',
  li: 'listItem',
};

/** The block of a document for an HTML element. Its text is Markdown already. */
function toBlock(node: SimpleHtmlNode): DocumentNode {
  // Only a list can still hold bare text here, for withParagraphs gives its children no
  // paragraphs.
  if (node.type === 'text') return { type: 'paragraph', content: [node] };
  const holder = HOLDERS[node.tag];
  if (holder) return { type: holder, content: node.children.map(toBlock) };
  const content = [{ type: 'text', text: inlineToMarkdown(node).trim() }];
  if (!node.tag.startsWith('h')) return { type: 'paragraph', content };
  return { type: 'heading', attrs: { level: Number(node.tag[1]) }, content };
}

const EMPHASIS: Record<string, string> = { strong: '**', b: '**', em: '*', i: '*' };

function inlineToMarkdown({ children }: SimpleHtmlElement): string {
  return children
    .map((child) => {
      if (child.type === 'text') return normalizeLineBreaks(child.text);
      return child.tag === 'br' ? '\n' : emphasize(inlineToMarkdown(child), EMPHASIS[child.tag]);
    })
    .join('');
}

export function simpleHtmlToMarkdown(html: string): string {
  return nodeToMarkdown(toBlock(buildSimpleHtmlTree(html))).trim();
}

/**
 * Quote signs go before list signs, so that "> - Rope" first becomes "- Rope" and then "Rope".
 */
export function simpleHtmlToPlainText(html: string): string {
  return simpleHtmlToMarkdown(html)
    .replace(/^#{1,3}\s+/gm, '')
    .replace(/^>\s/gm, '')
    .replace(/^[ \t]*(?:[-*]|\d+\.)\s+/gm, '')
    .replaceAll('**', '')
    .replaceAll('*', '')
    .trim();
}
