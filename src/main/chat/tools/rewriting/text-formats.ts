import { editorSchemas } from '#shared/documents/editor-schema';
import {
  childNodes,
  type DocumentMark,
  type DocumentNode,
  docToPlainText,
  type EditorDocument,
  markdownTextToDoc,
  nodeToMarkdown,
  richTextToMarkdown,
} from '#shared/documents/index';
import { isHiddenSection, stripAiHiddenSections } from '#shared/kept-from-ai';
import { LISTS, type Line } from './blocks';
import { vocabularyOf, type WithVocabulary } from './match-blocks';
import { isNotBlank, type Word, wordsOf } from './words';

/** A paragraph or heading, as the model read it or wrote it. */
export interface Part extends WithVocabulary {
  /** The normalized text, to recognise unchanged blocks. */
  key: string;
  words: Word[];
  /** The level of a heading, or 0 for a paragraph. Undefined if the format does not show it. */
  level?: number;
  /**
   * The types of the lists and quotes around the block, from the outside. For the first text of a list item, the item does
   * not count. Undefined if the format does not show them.
   */
  lists?: string[];
  /** The type of the list to which plain words belong that the model has put behind a bullet or a number. */
  newList?: string;
}

/** A block of the stored text. */
export interface StoredPart extends Part, Line {
  number: number;
}

/** A format in which models read and write texts. */
export interface TextFormat {
  /** Prepares the stored document, so that its blocks match those that the model sees. `text` is the model's new one. */
  prepare(document: EditorDocument, text: string): EditorDocument;
  readBlock(block: DocumentNode): Part;
  /** The lists and quotes around each text, as the model has read them. */
  readLists(document: EditorDocument): string[][];
  /** Splits the model's text into blocks. `knownKeys` are the keys of the stored blocks, `itemKeys` of those in lists. */
  parseText(text: string, knownKeys: ReadonlySet<string>, itemKeys: ReadonlySet<string>): Part[];
  /** Corrects the marks that the new words took over from the old ones, or line breaks that those did not have. */
  adjustWords(words: Word[], written: Word[], before: Word[]): Word[];
}

const normalize = (text: string) =>
  text
    .replace(/[^\S\n]+/g, ' ')
    .replace(/\s*\n\s*/g, '\n')
    .trim();

const toPart = (block: DocumentNode, key = docToPlainText(block)): Part => ({
  key: normalize(key),
  vocabulary: vocabularyOf(docToPlainText(block)),
  words: wordsOf(childNodes(block)),
});

const ITEM = /^\s*(?:([-*•])|\d+[.)])\s+/;

/** The format of scenes and notes: paragraphs with blank lines between them, without any formatting. */
export const plainWords: TextFormat = {
  prepare: (document) => document,
  readBlock: (block) => toPart(block),
  readLists: () => [],
  parseText(text, knownKeys, itemKeys) {
    const isKnown = (part: string) => knownKeys.has(normalize(part));
    const isItem = (line: string) => ITEM.test(line) && !isKnown(line);
    const withoutMarker = (line: string) => normalize(line.replace(ITEM, ''));
    /**
     * Whether the model has added bullets or numbers to the items of an existing list. Otherwise they are part of the
     * text.
     */
    const addsMarkers = text.split('\n').some((line) => isItem(line) && itemKeys.has(withoutMarker(line)));
    // Many models leave out the blank lines between blocks.
    const isBlock = (line: string) =>
      isKnown(line) || (isItem(line) && (addsMarkers || isKnown(withoutMarker(line))));
    const parts = text.split(/\n\s*\n/).flatMap((part) => {
      const lines = part.split('\n');
      return !isKnown(part) && lines.some(isBlock) ? lines : [part];
    });
    return parts
      .filter((part) => part.trim())
      .map((part) => {
        const [marker = '', bullet] = addsMarkers && isItem(part) ? ITEM.exec(part)! : [];
        const content = [{ type: 'text', text: normalize(part.slice(marker.length)) }];
        const newList = marker ? (bullet ? 'bulletList' : 'orderedList') : undefined;
        return { ...toPart({ type: 'paragraph', content }), newList };
      });
  },
  adjustWords(words, _, before) {
    const hasLines = before.some(({ text }) => text === '\n');
    return hasLines ? words : words.map((word) => (word.text === '\n' ? { ...word, text: ' ' } : word));
  },
};

const MARKDOWN_MARKS = ['bold', 'italic'];
const isMarkdownMark = ({ type }: DocumentMark) => MARKDOWN_MARKS.includes(type);
const MARKS = Object.keys(editorSchemas.plain.marks);

/** The format of lore entries. */
export const markdown: TextFormat = {
  prepare: (document, text) => ({ ...document, content: withSeenLists(document, EMPTY_ITEM.test(text)) }),
  readBlock(block) {
    const parts = readMarkdown(nodeToMarkdown(block));
    return { ...toPart(block), key: parts.map(({ key }) => key).join('\n'), level: parts[0]?.level };
  },
  readLists: (document) =>
    readMarkdown(richTextToMarkdown(stripAiHiddenSections(document))).map(({ lists }) => lists!),
  parseText: readMarkdown,
  adjustWords: (words, written) =>
    words.map(({ text, marks }, index) => {
      const own = written[index]!.marks.filter(isMarkdownMark);
      const all = [...marks.filter((mark) => !isMarkdownMark(mark)), ...own];
      return { text, marks: all.sort((one, other) => MARKS.indexOf(one.type) - MARKS.indexOf(other.type)) };
    }),
};

const EMPTY_ITEM = /^[> ]*(?:-|\d+\.)[^\S\n]*$/m;

/** Reads the texts of Markdown. Empty list items and quotes have none, while a marker alone would count as text. */
function readMarkdown(text: string): Part[] {
  return readBlocks(markdownTextToDoc(text.replace(/^[> ]*(?:-|\d+\.)?[^\S\n]*$/gm, '')));
}

function readBlocks(parent: DocumentNode, lists: string[] = []): Part[] {
  const texts = childNodes(parent).filter((block) => docToPlainText(block) !== '');
  return texts.flatMap((block, index) => {
    if (block.type !== 'paragraph' && block.type !== 'heading')
      return readBlocks(block, [...lists, block.type]);
    const level = block.type === 'heading' ? Number(block.attrs?.level) : 0;
    const part = toPart(block, nodeToMarkdown(block));
    // Leading spaces come from the indented XML in which the model has read the text.
    const words = part.words.slice(part.words.findIndex(isNotBlank));
    const isItem = parent.type === 'listItem' && index === 0;
    return [{ ...part, words, level, lists: isItem ? lists.slice(0, -1) : lists }];
  });
}

/**
 * Turns a paragraph whose lines look like list items into a real list, because the model sees it as one. It also sees
 * empty list items, and has filled or removed them if its text has none.
 */
function withSeenLists(parent: DocumentNode, hasEmptyItems: boolean): DocumentNode[] {
  return childNodes(parent).flatMap((block) => {
    if (isHiddenSection(block)) return block;
    if (block.type !== 'paragraph') {
      const content = withSeenLists(block, hasEmptyItems);
      const isGone =
        block.type === 'listItem' ? !docToPlainText(block) : LISTS.includes(block.type) && !content.length;
      if (isGone && !hasEmptyItems) return [];
      return block.content
        ? { ...block, content: content.length ? content : [{ type: 'paragraph' }] }
        : block;
    }
    const text = nodeToMarkdown(block);
    const parts = readMarkdown(text);
    return parts.length > 1 && parts.some(({ lists }) => lists!.length)
      ? markdownTextToDoc(text).content
      : block;
  });
}
