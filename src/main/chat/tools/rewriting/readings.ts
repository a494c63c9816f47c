import { editorSchemas } from '#shared/documents/editor-schema';
import {
  childNodes,
  type DocumentMark,
  type DocumentNode,
  docToPlainText,
  type EditorDocument,
  markdownTextToDoc,
  nodeToMarkdown,
} from '#shared/documents/index';
import { vocabularyOf, type Worded } from './pairs';
import { isInk, type Word, wordsOf } from './words';

/** A block of words as a model has read it, or as it writes it. */
export interface Part extends Worded {
  /** The same key, the same text. */
  key: string;
  words: Word[];
  /** The level of a heading, 0 for other blocks. Undefined where the text does not tell. */
  level?: number;
  /** The type of the list whose item it is, null for none. Undefined where the text does not tell. */
  list?: string | null;
}

/** The way in which a model reads a text and writes it back. */
export interface Reading {
  /** Makes the stored text one that can be changed block by block. */
  open(document: EditorDocument): EditorDocument;
  read(block: DocumentNode): Part;
  /** `items`: the known blocks that stand in lists. */
  write(text: string, known: ReadonlySet<string>, items: ReadonlySet<string>): Part[];
  /** Words that have the marks of those before them, as the model's own writing wants them. */
  settle(words: Word[], written: Word[], before: Word[]): Word[];
}

const keyOf = (text: string) =>
  text
    .replace(/[^\S\n]+/g, ' ')
    .replace(/\s*\n\s*/g, '\n')
    .trim();

const partOf = (block: DocumentNode, key = docToPlainText(block)): Part => ({
  key: keyOf(key),
  vocabulary: vocabularyOf(docToPlainText(block)),
  words: wordsOf(childNodes(block)),
});

const ITEM = /^\s*(?:([-*•])|\d+[.)])\s+/;

/** Scenes and notes: blank lines part the blocks, and nothing tells of their form. */
export const plainWords: Reading = {
  open: (document) => document,
  read: (block) => partOf(block),
  write(text, known, items) {
    const isKnown = (part: string) => known.has(keyOf(part));
    const isItem = (line: string) => ITEM.test(line) && !isKnown(line);
    const withoutMark = (line: string) => keyOf(line.replace(ITEM, ''));
    /** The model has marked the items of a list that it had read without marks. Elsewhere the marks are words. */
    const marksItems = text.split('\n').some((line) => isItem(line) && items.has(withoutMark(line)));
    const isBlock = (line: string) =>
      isKnown(line) || (isItem(line) && (marksItems || isKnown(withoutMark(line))));
    const parts = text.split(/\n\s*\n/).flatMap((part) => {
      const lines = part.split('\n');
      return !isKnown(part) && lines.some(isBlock) ? lines : [part];
    });
    return parts
      .filter((part) => part.trim())
      .map((part) => {
        const [marker = '', bullet] = (marksItems && isItem(part) && ITEM.exec(part)) || [];
        const content = [{ type: 'text', text: keyOf(part.slice(marker.length)) }];
        const list = marker ? (bullet ? 'bulletList' : 'orderedList') : undefined;
        return { ...partOf({ type: 'paragraph', content }), list };
      });
  },
  settle(words, _, before) {
    const hasLines = before.some(({ text }) => text === '\n');
    return hasLines ? words : words.map((word) => (word.text === '\n' ? { ...word, text: ' ' } : word));
  },
};

const WRITTEN_MARKS = ['bold', 'italic'];
const isWrittenMark = ({ type }: DocumentMark) => WRITTEN_MARKS.includes(type);
const MARKS = Object.keys(editorSchemas.plain.marks);

/** The texts of the codex. */
export const markdown: Reading = {
  open: (document) => ({ ...document, content: withWrittenLists(document) }),
  read(block) {
    const parts = readMarkdown(nodeToMarkdown(block));
    return { ...partOf(block), key: parts.map(({ key }) => key).join('\n'), level: parts[0]?.level };
  },
  write: readMarkdown,
  settle: (words, written) =>
    words.map(({ text, marks }, index) => {
      const own = written[index]!.marks.filter(isWrittenMark);
      const all = [...marks.filter((mark) => !isWrittenMark(mark)), ...own];
      return { text, marks: all.sort((one, other) => MARKS.indexOf(one.type) - MARKS.indexOf(other.type)) };
    }),
};

function readMarkdown(text: string): Part[] {
  return readBlocks(markdownTextToDoc(text), null);
}

function readBlocks(holder: DocumentNode, list: string | null): Part[] {
  return childNodes(holder).flatMap((block, index) => {
    if (block.type === 'listItem') return readBlocks(block, holder.type);
    if (block.type !== 'paragraph' && block.type !== 'heading') return readBlocks(block, null);
    if (docToPlainText(block) === '') return [];
    const level = block.type === 'heading' ? Number(block.attrs?.level) : 0;
    const part = partOf(block, nodeToMarkdown(block));
    // Blanks at the start are those of the XML in which the model has read the text.
    const words = part.words.slice(part.words.findIndex(isInk));
    return [{ ...part, words, level, list: index ? null : list }];
  });
}

/** A list that stands in one paragraph, as signs and line breaks, is one for the model. So it becomes one. */
function withWrittenLists(holder: DocumentNode): DocumentNode[] {
  return childNodes(holder).flatMap((block) => {
    if (block.type !== 'paragraph')
      return block.content ? { ...block, content: withWrittenLists(block) } : block;
    const text = nodeToMarkdown(block);
    const parts = readMarkdown(text);
    return parts.length > 1 && parts.some(({ list }) => list) ? markdownTextToDoc(text).content : block;
  });
}
