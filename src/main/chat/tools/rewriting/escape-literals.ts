import {
  childNodes,
  type DocumentNode,
  type EditorDocument,
  richTextToMarkdown,
} from '#shared/documents/index';
import { diffRuns } from './diff-runs';
import { WORD } from './words';

/** The first of the private characters that stand in for Markdown syntax. No text contains them. */
const FIRST_ESCAPED = 0xf700;
const escapeCharacter = (character: string) => String.fromCharCode(FIRST_ESCAPED + character.charCodeAt(0));
const unescapeText = (text: string) =>
  text.replace(/[\uf700-\uf77f]/g, (escaped) => String.fromCharCode(escaped.charCodeAt(0) - FIRST_ESCAPED));

/**
 * Protects text that only looks like Markdown, such as “3 * 4 * 5” or “1990. Born in May”. Its syntax characters are
 * replaced by private ones while the text is rewritten, and restored afterwards.
 */
export function withEscapedLiterals(
  stored: EditorDocument,
  text: string,
  rewrite: (stored: EditorDocument, text: string) => EditorDocument,
): EditorDocument {
  const escaped = { ...stored, content: childNodes(stored).map(escapeSyntax) };
  const storedMarkdown = richTextToMarkdown(escaped);
  if (unescapeText(storedMarkdown) === storedMarkdown) return rewrite(stored, text);
  const wordsOf = (markdown: string): string[] => markdown.match(WORD) ?? [];
  // A line that has moved is recognised as a whole.
  const lines = new Map(storedMarkdown.split('\n').map((line) => [unescapeText(line), line]));
  const written = text.replace(/[^\n]+/g, (line) => lines.get(line) ?? line);
  const runs = diffRuns(wordsOf(storedMarkdown), wordsOf(written), unescapeText);
  const escapedText = runs.flatMap((run) => (run.isSame ? run.before : run.after)).join('');
  const rewritten = rewrite(escaped, escapedText);
  return { ...rewritten, content: childNodes(rewritten).map((block) => mapTexts(block, unescapeText)) };
}

function escapeSyntax(block: DocumentNode): DocumentNode {
  const inner = childNodes(block);
  if (!inner.some(({ type }) => type === 'text'))
    return { ...block, ...(inner.length && { content: inner.map(escapeSyntax) }) };
  const withEscapedStars = mapTexts(block, (text) => text.replaceAll('*', escapeCharacter));
  const [first, ...others] = childNodes(withEscapedStars);
  // Several lines that begin with list markers are meant as a list.
  if (first!.type !== 'text' || others.some(({ type }) => type === 'hardBreak')) return withEscapedStars;
  const text = first!.text!.replace(
    /^(\s*\d*)([-#>.])/,
    (_, start, character) => start + escapeCharacter(character),
  );
  return { ...withEscapedStars, content: [{ ...first!, text }, ...others] };
}

function mapTexts(node: DocumentNode, change: (text: string) => string): DocumentNode {
  if (node.type === 'text') return { ...node, text: change(node.text!) };
  return node.content ? { ...node, content: childNodes(node).map((child) => mapTexts(child, change)) } : node;
}
