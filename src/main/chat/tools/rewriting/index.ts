import {
  type DocumentNode,
  type EditorDocument,
  markdownTextToDoc,
  richTextToMarkdown,
  toEditorDocument,
} from '#shared/documents/index';
import { stripAiHiddenSections } from '#shared/kept-from-ai';
import { keepHiddenSections } from '../hidden-sections';
import { Blocks } from './blocks';
import { diffRuns } from './diff-runs';
import { withEscapedLiterals } from './escape-literals';
import { findPlaces, isContained, isExchange, isSimilar, matchBlocks } from './match-blocks';
import { quoteNormalizer } from './quotes';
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
  return withEscapedLiterals(document, text, (escaped, escapedText) => {
    const expected = markdownTextToDoc(escapedText);
    const rewritten = rewrite(structuredClone(escaped), escapedText, markdown);
    return readsLike(rewritten, expected) ? rewritten : keepHiddenSections(escaped, expected)!;
  });
}

/**
 * Checks that the result reads like the model's own Markdown. If lists or quotes went to the wrong place, the caller
 * uses the model's document instead.
 */
function readsLike(rewritten: EditorDocument, expected: EditorDocument): boolean {
  const [one, other] = [stripAiHiddenSections(rewritten), expected].map((text) => richTextToMarkdown(text));
  const normalize = quoteNormalizer(one!, other!);
  return normalize(one!) === normalize(other!);
}

function rewrite(stored: EditorDocument, text: string, format: TextFormat): EditorDocument {
  const blocks = new Blocks(format.prepare(stored));
  const present = blocks.textBlocks.map((block) => ({ ...format.readBlock(block), block }));
  const normalize = quoteNormalizer(present.map(({ key }) => key).join(' '), text);
  const normalizeKey = <One extends Part>(part: One): One => ({ ...part, key: normalize(part.key) });
  const before = present.map(normalizeKey);
  const knownKeys = new Set(before.map(({ key }) => key));
  const items = new Set(before.flatMap(({ key, block }) => (blocks.isItem(block) ? key : [])));
  const after = format.parseText(text.replace(/\r\n?/g, '\n'), knownKeys, items).map(normalizeKey);

  const runs = diffRuns<StoredPart, Part>(before, after, ({ key }) => key);
  const { origins, wholes } = matchBlocks(runs.filter(({ isSame }) => !isSame));
  const removed: DocumentNode[] = [];
  let previous: DocumentNode | undefined;
  for (const run of runs) {
    if (run.isSame) {
      previous = run.before.at(-1)!.block;
      continue;
    }
    const versionOf = (part: Part) => {
      const old = origins.get(part);
      return old && isSimilar(old, part) ? old : undefined;
    };
    /** Old texts with a new version. Parts of the others may have moved to other blocks, with their formatting. */
    const versions = new Set(run.after.map(versionOf));
    const sourcesOf = (part: Part) => {
      const own = versionOf(part);
      return run.before.filter(
        (one) => one === own || (!(own && versions.has(one)) && isContained(one, part)),
      );
    };
    for (const place of findPlaces(run, origins)) {
      const { isSame, before, after } = place;
      const isExchanged = isExchange(place, origins);
      if (!isSame) {
        removed.push(...before.map(({ block }) => block));
        // New text comes after the text that was removed there, but the rest of a split block stays beside it.
        if (!after[0] || !wholes.has(after[0])) previous = before.at(-1)?.block ?? previous;
      }
      for (const [at, part] of after.entries()) {
        const origin = origins.get(part);
        const sources = origin && !isSame ? [origin] : sourcesOf(part);
        const block: DocumentNode = isSame ? origin!.block : { type: 'paragraph', ...origin?.block };
        write(block, part, origin, sources, { ...format, normalize });
        if (isExchanged) previous = before[at]!.block;
        const from = isExchanged ? previous : (origin ?? wholes.get(part))?.block;
        if (!isSame) blocks.add(block, previous, part, from);
        previous = block;
      }
    }
  }
  for (const block of removed) blocks.remove(block);
  return blocks.finish();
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
