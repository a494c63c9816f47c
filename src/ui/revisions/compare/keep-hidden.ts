import { wrapRuns } from '#shared/documents/document';
import { childNodes, type DocumentNode, docToPlainText, type EditorDocument } from '#shared/documents/index';
import { hiddenSectionsIn, isHiddenSection } from '#shared/kept-from-ai';

/**
 * The number of words in a row by which text is recognised in another paragraph. Fewer, such as "for the first time", also stand
 * in text that has nothing to do with it.
 */
const PASSAGE_LENGTH = 8;
/** The least length of a line that is recognised with fewer words. Notes such as "Tom" are shorter, and so is "I don't know." */
const LEAST_LINE_LENGTH = 20;

/**
 * Hides in an older version of a text what the writer has hidden from models since. Its words stay as they were. A hidden
 * paragraph is recognised by its id, and by its words if they stood in another one.
 */
export function keepHidden(
  older: EditorDocument | null,
  present: EditorDocument | null,
): EditorDocument | null {
  // Words may be shown if they are visible now, or were visible in the older version although it also had them hidden.
  const visible = [
    wordsOf(present, { excludeAiHiddenSections: true }),
    ...hiddenSectionsIn(older).map((section) => wordsOf(section)),
  ].join('\n');
  const onlyHidden = (passage: string) => !visible.includes(passage);
  const hideLike = (text: EditorDocument | null, section: DocumentNode) => {
    const [ids, hidden] = [new Set(idsIn(section)), wordsOf(section)];
    const passages = passagesIn(hidden).filter(onlyHidden);
    const isHidden = (block: DocumentNode) => {
      const words = wordsOf(block);
      return (
        idsIn(block).some((id) => ids.has(id)) ||
        passages.some((passage) => words.includes(passage)) ||
        passagesIn(words).some((passage) => hidden.includes(passage) && onlyHidden(passage))
      );
    };
    return text && hideBlocks(text, section, isHidden);
  };
  return hiddenSectionsIn(present).reduce(hideLike, older);
}

const blocksWithSections = ['collapsible', 'blockquote', 'loreAddition'];

/** Puts the blocks that pass the test into sections like the given one. */
function hideBlocks<Holder extends DocumentNode>(
  holder: Holder,
  section: DocumentNode,
  isHidden: (block: DocumentNode) => boolean,
): Holder {
  if (isHiddenSection(holder)) return holder;
  const { id, ...attrs } = section.attrs!;
  if (id && holder.attrs?.id === id) return { ...holder, attrs: { ...holder.attrs, hideFromAi: true } };
  const holdsSections = ({ type }: DocumentNode) => blocksWithSections.includes(type);
  const blocks = childNodes(holder).map((block) =>
    holdsSections(block) ? hideBlocks(block, section, isHidden) : block,
  );
  const isWrapped = (block: DocumentNode) => !holdsSections(block) && isHidden(block);
  return { ...holder, content: wrapRuns(blocks, isWrapped, (content) => ({ ...section, attrs, content })) };
}

const idsIn = (block: DocumentNode): unknown[] => [
  ...(block.attrs?.id ? [block.attrs.id] : []),
  ...childNodes(block).flatMap(idsIn),
];

/** The words of a text, each between spaces. The lines stay separate. */
const wordsOf = (...text: Parameters<typeof docToPlainText>): string =>
  docToPlainText(...text)
    .split('\n')
    .map((line) => ` ${line.match(/[\p{L}\p{M}\p{N}]+/gu)?.join(' ') ?? ''} `)
    .join('\n');

/** The runs of words by which a text is recognised. A line with fewer has only itself. */
const passagesIn = (text: string): string[] =>
  text.split('\n').flatMap((line) => {
    const words = line.trim().split(' ');
    if (words.length < PASSAGE_LENGTH && line.trim().length < LEAST_LINE_LENGTH) return [];
    const count = Math.max(words.length - PASSAGE_LENGTH, 0) + 1;
    return Array.from({ length: count }, (_, at) => ` ${words.slice(at, at + PASSAGE_LENGTH).join(' ')} `);
  });
