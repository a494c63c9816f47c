import {
  type DocumentNode,
  type EditorDocument,
  markdownTextToDoc,
  richTextToMarkdown,
  toEditorDocument,
} from '#shared/documents/index';
import { stripAiHiddenSections } from '#shared/kept-from-ai';
import { groupBy } from '../../../records/collections';
import { keepHiddenSections } from '../hidden-sections';
import { Blocks } from './blocks';
import { type DiffRun, diffRuns } from './diff-runs';
import { withEscapedLiterals } from './escape-literals';
import { isContained, isSimilar, matchBlocks } from './match-blocks';
import { quoteNormalizer } from './quotes';
import { markdown, type Part, plainWords, type TextFormat } from './text-formats';
import { isNotBlank, sharedMarks, splitLike, toInlineNodes, transferMarks } from './words';

interface StoredPart extends Part {
  block: DocumentNode;
}

type Change = [oldPart?: StoredPart, newPart?: Part];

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
  const before = blocks.textBlocks.map((block) => ({ ...format.readBlock(block), block }));
  const normalize = quoteNormalizer(before.map(({ key }) => key).join(' '), text);
  const knownKeys = new Set(before.map(({ key }) => normalize(key)));
  const items = new Set(before.flatMap(({ key, block }) => (blocks.isItem(block) ? normalize(key) : [])));
  const after = format.parseText(text.replace(/\r\n?/g, '\n'), knownKeys, items);

  const runs = diffRuns<StoredPart, Part>(before, after, ({ key }) => normalize(key));
  const movedParts = findMoved(runs, normalize);
  const oldPlaces = new Set(movedParts.values());
  const removed: DocumentNode[] = [];
  let previous: DocumentNode | undefined;
  for (const run of runs) {
    if (run.isSame) {
      previous = run.before.at(-1)!.block;
      continue;
    }
    const changes = matchBlocks(run.before, run.after).flatMap(([oldPart, newPart]): Change[] => {
      const isMove = oldPart && newPart && (oldPlaces.has(oldPart) || movedParts.has(newPart));
      return isMove ? [[oldPart], [undefined, newPart]] : [[oldPart, newPart]];
    });
    const isVersion = (oldPart?: StoredPart, newPart?: Part) =>
      Boolean(oldPart && newPart && isSimilar(oldPart, newPart));
    /** Old texts without a new version. Parts of them may have moved to other blocks, with their formatting. */
    const unmatched = changes.flatMap(([oldPart, newPart]) =>
      oldPart && !isVersion(oldPart, newPart) ? [oldPart] : [],
    );
    const sourcesOf = (newPart: Part, oldPart?: StoredPart) => {
      const own = isVersion(oldPart, newPart) ? oldPart : undefined;
      const possiblyMoved = own ? unmatched : run.before;
      return run.before.filter(
        (one) => one === own || (possiblyMoved.includes(one) && isContained(one, newPart)),
      );
    };
    for (const [oldPart, newPart] of changes) {
      const movedPart = newPart && movedParts.get(newPart);
      const block: DocumentNode = oldPart?.block ?? { type: 'paragraph', ...movedPart?.block };
      const sources = movedPart ? [movedPart] : newPart && sourcesOf(newPart, oldPart);
      if (newPart) write(block, newPart, oldPart ?? movedPart, sources!, { ...format, normalize });
      else removed.push(block);
      if (!oldPart) blocks.add(block, previous, newPart!.list);
      previous = block;
    }
  }
  for (const block of removed) blocks.remove(block);
  return blocks.finish();
}

/**
 * Finds the parts that the model has moved: they were removed in one place and added in another. Each stays the same block, with
 * its id and its formatting, so that what the writer goes on typing there moves along.
 */
function findMoved(runs: DiffRun<StoredPart, Part>[], normalize: (text: string) => string) {
  const changed = runs.filter(({ isSame }) => !isSame);
  const keyOf = ({ key }: Part) => normalize(key);
  const removed = groupBy(
    changed.flatMap(({ before }) => before),
    keyOf,
  );
  const moved = new Map<Part, StoredPart>();
  for (const part of changed.flatMap(({ after }) => after)) {
    const oldPart = removed.get(keyOf(part))?.shift();
    if (oldPart) moved.set(part, oldPart);
  }
  return moved;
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
