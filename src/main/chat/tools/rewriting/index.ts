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
import { isAlike, isContained, pairUp } from './pairs';
import { comparing } from './quotes';
import { markdown, type Part, plainWords, type Reading } from './readings';
import { stretchesOf } from './stretches';
import { withTypedSigns } from './typed-signs';
import { inlineOf, isInk, partedAs, sharedMarks, withMarksOf } from './words';

interface StoredPart extends Part {
  block: DocumentNode;
}

/**
 * Brings a text that a model has read, changed and written back into the document from which it was read. What the
 * model has not changed stays as it was, with its marks; so does what it has not seen.
 */
export function rewriteText(stored: unknown, text: string, reads: 'plainWords' | 'markdown'): EditorDocument {
  const document = structuredClone(toEditorDocument(stored));
  if (reads === 'plainWords') return rewrite(document, text, plainWords);
  return withTypedSigns(document, text, (covered, heard) => {
    const asked = markdownTextToDoc(heard);
    const rewritten = rewrite(structuredClone(covered), heard, markdown);
    return readsAlike(rewritten, asked) ? rewritten : keepHiddenSections(covered, asked)!;
  });
}

/** Lists, quotes and the like stand where the model has put them. If not, its own document takes the place. */
function readsAlike(rewritten: EditorDocument, asked: EditorDocument): boolean {
  const [one, other] = [stripAiHiddenSections(rewritten), asked].map((text) => richTextToMarkdown(text));
  const compared = comparing(one!, other!);
  return compared(one!) === compared(other!);
}

function rewrite(stored: EditorDocument, text: string, reading: Reading): EditorDocument {
  const blocks = new Blocks(reading.open(stored));
  const before = blocks.written.map((block) => ({ ...reading.read(block), block }));
  const compared = comparing(before.map(({ key }) => key).join(' '), text);
  const known = new Set(before.map(({ key }) => compared(key)));
  const items = new Set(before.flatMap(({ key, block }) => (blocks.isItem(block) ? compared(key) : [])));
  const after = reading.write(text.replace(/\r\n?/g, '\n'), known, items);

  const gone: DocumentNode[] = [];
  let previous: DocumentNode | undefined;
  for (const stretch of stretchesOf<StoredPart, Part>(before, after, ({ key }) => compared(key))) {
    if (stretch.isSame) {
      previous = stretch.before.at(-1)!.block;
      continue;
    }
    const changes = pairUp(stretch.before, stretch.after);
    const homeless = changes.flatMap(([was, part]) => (was && !(part && isAlike(was, part)) ? [was] : []));
    for (const [was, part] of changes) {
      const block: DocumentNode = was?.block ?? { type: 'paragraph' };
      if (part) {
        const own = was && isAlike(was, part) ? was : undefined;
        const others = own ? homeless : stretch.before;
        const isSource = (one: StoredPart) => one === own || (others.includes(one) && isContained(one, part));
        write(block, part, was, stretch.before.filter(isSource), { settle: reading.settle, compared });
      } else gone.push(block);
      if (!was) blocks.add(block, previous, part!.list);
      previous = block;
    }
  }
  for (const block of gone) blocks.remove(block);
  return blocks.finish();
}

/** Gives a block its new words. The sources are the stored blocks in which they stood. */
function write(
  block: DocumentNode,
  { words: written, level }: Part,
  was: StoredPart | undefined,
  sources: StoredPart[],
  { settle, compared }: Pick<Reading, 'settle'> & { compared: (text: string) => string },
): void {
  const before = sources.flatMap((source) => [...source.words, { text: ' ', marks: [] }]).slice(0, -1);
  const words = partedAs(before, written);
  const marks = sharedMarks((was?.words ?? []).filter(isInk));
  const dressed = before.length
    ? withMarksOf(before, words, compared)
    : words.map(({ text }) => ({ text, marks }));
  const last = was?.words.at(-1);
  // Behind it the writer may be about to write on.
  const space = last && !isInk(last) ? [last] : [];
  block.content = inlineOf([...settle(dressed, words, before), ...space]);
  if (level === undefined || level === was?.level) return;
  const { level: _, ...attrs } = block.attrs ?? {};
  block.type = level ? 'heading' : 'paragraph';
  block.attrs = level ? { ...attrs, level } : attrs;
}
