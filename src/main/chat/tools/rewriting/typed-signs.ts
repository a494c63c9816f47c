import {
  childNodes,
  type DocumentNode,
  type EditorDocument,
  richTextToMarkdown,
} from '#shared/documents/index';
import { stretchesOf } from './stretches';
import { WORD } from './words';

/** Characters that no text has, one for each sign. */
const FIRST = 0xf700;
const cover = (sign: string) => String.fromCharCode(FIRST + sign.charCodeAt(0));
const uncover = (text: string) =>
  text.replace(/[\uf700-\uf77f]/g, (covered) => String.fromCharCode(covered.charCodeAt(0) - FIRST));

/**
 * “3 * 4 * 5” and “1990. Born in May” are the writer's own words, and Markdown cannot say so: a model reads and writes them
 * as they are. So they are covered while its text is read.
 */
export function withTypedSigns(
  stored: EditorDocument,
  text: string,
  rewrite: (stored: EditorDocument, text: string) => EditorDocument,
): EditorDocument {
  const covered = { ...stored, content: childNodes(stored).map(coverSigns) };
  const known = richTextToMarkdown(covered);
  if (uncover(known) === known) return rewrite(stored, text);
  const wordsOf = (markdown: string): string[] => markdown.match(WORD) ?? [];
  const stretches = stretchesOf(wordsOf(known), wordsOf(text), uncover);
  const heard = stretches.flatMap((stretch) => (stretch.isSame ? stretch.before : stretch.after)).join('');
  const written = rewrite(covered, heard);
  return { ...written, content: childNodes(written).map((block) => mapTexts(block, uncover)) };
}

function coverSigns(block: DocumentNode): DocumentNode {
  const inner = childNodes(block);
  if (!inner.some(({ type }) => type === 'text'))
    return { ...block, ...(inner.length && { content: inner.map(coverSigns) }) };
  const withoutStars = mapTexts(block, (text) => text.replaceAll('*', cover));
  const [first, ...others] = childNodes(withoutStars);
  // Lines that begin with signs are a list, also for the writer.
  if (first!.type !== 'text' || others.some(({ type }) => type === 'hardBreak')) return withoutStars;
  const text = first!.text!.replace(/^(\s*\d*)([-#>.])/, (_, start, sign) => start + cover(sign));
  return { ...withoutStars, content: [{ ...first!, text }, ...others] };
}

function mapTexts(node: DocumentNode, change: (text: string) => string): DocumentNode {
  if (node.type === 'text') return { ...node, text: change(node.text!) };
  return node.content ? { ...node, content: childNodes(node).map((child) => mapTexts(child, change)) } : node;
}
