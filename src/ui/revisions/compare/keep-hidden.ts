import { wrapRuns } from '#shared/documents/document';
import { childNodes, type DocumentNode, docToPlainText, type EditorDocument } from '#shared/documents/index';
import { hiddenSectionsIn, isHiddenSection } from '#shared/kept-from-ai';

/** The number of words in a row by which a part of a sentence is recognised. Fewer, such as "for the first time", are common. */
const PASSAGE_LENGTH = 8;
/** The least letters of a whole sentence that is recognised. Shorter ones, such as "I don't know", stand in any text. */
const LEAST_LETTERS = 13;

/**
 * Hides in an older version of a text what the writer has hidden from models since. Its words stay as they were. A hidden
 * paragraph is recognised by its id, and by its words if they stood in another one.
 */
export function keepHidden(
  older: EditorDocument | null,
  present: EditorDocument | null,
): EditorDocument | null {
  // Words may be shown if they are visible now, or were visible in the older version although it also had them hidden.
  const visible = new Set([
    ...passagesIn(present, { excludeAiHiddenSections: true }),
    ...hiddenSectionsIn(older).flatMap((section) => passagesIn(section)),
  ]);
  const hideLike = (text: EditorDocument | null, section: DocumentNode) => {
    const ids = new Set(idsIn(section));
    const passages = new Set(passagesIn(section).filter((passage) => !visible.has(passage)));
    const isHidden = (block: DocumentNode) =>
      idsIn(block).some((id) => ids.has(id)) || passagesIn(block).some((passage) => passages.has(passage));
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

/** The passages by which a text is recognised: each short sentence, and all parts of the longer ones. */
const passagesIn = (...text: Parameters<typeof docToPlainText>): string[] =>
  docToPlainText(...text)
    .split(/[\n.!?…。！？]/)
    .flatMap((sentence) => {
      const words = sentence.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
      const count = Math.max(words.length - PASSAGE_LENGTH, 0) + 1;
      return Array.from({ length: count }, (_, at) => words.slice(at, at + PASSAGE_LENGTH).join(' '));
    })
    .filter((passage) => passage.length >= LEAST_LETTERS);
