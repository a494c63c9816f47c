import {
  type DocumentNode,
  type EditorDocument,
  markdownTextToDoc,
  richTextToMarkdown,
  toEditorDocument,
} from '#shared/documents/index';
import { stripAiHiddenSections } from '#shared/kept-from-ai';
import { keepHiddenSections } from '../hidden-sections';
import { arrange, type NewText } from './arrange';
import { splitIntoLines } from './blocks';
import { diffRuns } from './diff-runs';
import { withEscapedLiterals } from './escape-literals';
import { matchBlocks } from './match-blocks';
import { plainQuotes, quoteNormalizer } from './quotes';
import { markdown, type Part, plainWords, type StoredPart, type TextFormat } from './text-formats';
import { isNotBlank, sharedMarks, splitLike, toInlineNodes, transferMarks } from './words';

/**
 * Applies the text that a model has written to the document that it had read. Unchanged text keeps its formatting, and
 * parts that the model did not see stay.
 */
export function rewriteText(
  stored: unknown,
  text: string,
  format: 'plainWords' | 'markdown',
): EditorDocument {
  const document = structuredClone(toEditorDocument(stored));
  if (format === 'plainWords') return rewrite(document, text, plainWords);
  if (readsLike(document, text)) return document;
  return withEscapedLiterals(document, text, (escaped, escapedText) => {
    const rewritten = rewrite(structuredClone(escaped), escapedText, markdown);
    if (readsLike(rewritten, escapedText)) return rewritten;
    return keepHiddenSections(escaped, markdownTextToDoc(escapedText))!;
  });
}

/**
 * Whether a model reads a lore text as it has written it. Many models write only plain quotes, which then stand for
 * typographic ones.
 */
function readsLike(document: EditorDocument, text: string): boolean {
  const normalize = plainQuotes(text) === text ? plainQuotes : (read: string) => read;
  const [one, other] = [richTextToMarkdown(stripAiHiddenSections(document)), text].map((markdownText) =>
    normalize(richTextToMarkdown(markdownTextToDoc(markdownText))),
  );
  return one === other;
}

/**
 * Rewrites a document in four steps: its texts are taken out of their lists, quotes and sections (`blocks.ts`), each new text
 * finds the stored one that it continues (`match-blocks.ts`) and is written into it, all of them get containers in their new
 * order (`arrange.ts`), and what the model does not see comes back between them (`gaps.ts`).
 */
function rewrite(stored: EditorDocument, text: string, format: TextFormat): EditorDocument {
  const document = format.prepare(stored, text);
  const { texts, gaps } = splitIntoLines(document);
  const present = texts.map(
    (line, number): StoredPart => ({ ...format.readBlock(line.block), ...line, number }),
  );
  const seenLists = format.readLists(document);
  const normalize = quoteNormalizer(present.map(({ key }) => key).join('\n'), text);
  const normalizeKey = <One extends Part>(part: One): One => ({ ...part, key: normalize(part.key) });
  const before = present.map(normalizeKey);
  const knownKeys = new Set(before.map(({ key }) => key));
  const items = new Set(
    before.flatMap(({ key, containers }) => (containers.at(-1)?.type === 'listItem' ? key : [])),
  );
  const after = format.parseText(text.replace(/\r\n?/g, '\n'), knownKeys, items).map(normalizeKey);
  // Without any text, even the blank lines stay.
  if (!before.length && !after.length) return document;

  const runs = diffRuns<StoredPart, Part>(before, after, ({ key }) => key);
  const { origins, places, findSources } = matchBlocks(runs);
  const newTexts = after.map((part): NewText => {
    const origin = origins.get(part);
    const isSame = origin !== undefined && String(part.lists) === String(seenLists[origin.number]);
    const block: DocumentNode = { type: 'paragraph', ...origin?.block };
    if (origin?.key !== part.key) write(block, part, origin, findSources(part), { ...format, normalize });
    const { number } = origin ?? places.get(part) ?? {};
    return { block, number, isSame, lists: part.lists, newList: part.newList };
  });
  const content = arrange(texts, gaps, newTexts);
  return { ...document, content: content.length ? content : [{ type: 'paragraph' }] };
}

/** Replaces the text of a block. `sources` are the stored blocks that the new text was taken from. */
function write(
  block: DocumentNode,
  { words: written, level }: Part,
  oldPart: StoredPart | undefined,
  sources: StoredPart[],
  { adjustWords, normalize }: Pick<TextFormat, 'adjustWords'> & { normalize: (text: string) => string },
): void {
  const before = sources.flatMap((source) => [...source.words, { text: ' ', marks: [] }]).slice(0, -1);
  const words = splitLike(before, written);
  const marks = sharedMarks((oldPart?.words ?? []).filter(isNotBlank));
  const formatted = before.length
    ? transferMarks(before, words, normalize)
    : words.map(({ text }) => ({ text, marks }));
  const last = oldPart?.words.at(-1);
  // The trailing space stays: the writer may be about to continue typing there.
  const space = last && !isNotBlank(last) ? [last] : [];
  block.content = toInlineNodes([...adjustWords(formatted, words, before), ...space]);
  if (level === undefined || level === oldPart?.level) return;
  const { level: _, ...attrs } = block.attrs ?? {};
  block.type = level ? 'heading' : 'paragraph';
  block.attrs = level ? { ...attrs, level } : attrs;
}
