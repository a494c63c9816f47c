import { childNodes, type DocumentNode, docToPlainText, type EditorDocument } from '#shared/documents/index';
import { isHiddenSection } from '#shared/kept-from-ai';
import { joinStanzas, STANZA_BREAK, STANZAS, splitStanzas } from './stanzas';
import type { Part } from './text-formats';

const isTextBlock = ({ type }: DocumentNode) => type === 'paragraph' || type === 'heading';
const hasText = (node: DocumentNode) => isTextBlock(node) && docToPlainText(node) !== '';

/** Blank lines and dividers separate texts. At the start or the end of a document they have no purpose. */
const isSeparator = (node?: DocumentNode) =>
  !!node && (['horizontalRule', STANZA_BREAK].includes(node.type) || (isTextBlock(node) && !hasText(node)));

/** Containers that end with their last paragraph: text that is added after it goes after the container. */
const CLOSED_BY_LAST_PARAGRAPH = ['listItem', 'blockquote', STANZAS];
const LISTS = ['bulletList', 'orderedList'];

/** Changes a document block by block. Beats and sections that are hidden from models stay where they are. */
export class Blocks {
  /** The paragraphs and headings that a model can read, in their order. */
  readonly textBlocks: DocumentNode[];
  private readonly parents = new Map<DocumentNode, DocumentNode>();

  constructor(private readonly document: EditorDocument) {
    this.textBlocks = this.collectTextBlocks(document);
  }

  private collectTextBlocks(parent: DocumentNode): DocumentNode[] {
    parent.content = childNodes(parent).map((child) => (isTextBlock(child) ? splitStanzas(child) : child));
    return parent.content.flatMap((child) => {
      this.parents.set(child, parent);
      if (child.type === 'beat' || child.type === STANZA_BREAK || isHiddenSection(child)) return [];
      if (isTextBlock(child)) return hasText(child) ? [child] : [];
      return child.content ? this.collectTextBlocks(child) : [];
    });
  }

  isItem(block: DocumentNode): boolean {
    return this.parents.get(block)!.type === 'listItem';
  }

  /**
   * Adds a block after `previous`, or at the start. After a list item it becomes an item too, unless `list` is null. In
   * any other place, `list` is the type of the new list around it, if any. If the model does not see quotes, text that
   * comes `from` a block of the same quote stays in it.
   */
  add(
    block: DocumentNode,
    previous: DocumentNode | undefined,
    { list, isQuoted }: Pick<Part, 'list' | 'isQuoted'>,
    from?: DocumentNode,
  ): void {
    const staysInQuote = isQuoted ?? (from && this.parents.get(from) === this.parents.get(previous!));
    const previousItem = previous && this.findEnd(previous, list === null, staysInQuote);
    const item = { type: 'listItem', content: [block] };
    const isInList = previousItem?.type === 'listItem';
    // The editor cannot open a list item that begins with a heading.
    if ((isInList || list) && block.type === 'heading')
      Object.assign(block, { type: 'paragraph', attrs: { ...block.attrs, level: undefined } });
    const added = isInList ? item : list ? { type: list, content: [item] } : block;
    const parent = previousItem ? this.parents.get(previousItem)! : this.document;
    const siblings = parent.content!;
    siblings.splice(previousItem ? siblings.indexOf(previousItem) + 1 : this.findStart(), 0, added);
    this.parents.set(added, parent);
    if (added !== block) this.collectTextBlocks(added);
  }

  /** Finds the outermost container that ends with the block, or returns the block itself. */
  private findEnd(block: DocumentNode, leavesList: boolean, staysInQuote = false): DocumentNode {
    const parent = this.parents.get(block)!;
    if (staysInQuote && parent.type === 'blockquote') return block;
    const isEnded =
      CLOSED_BY_LAST_PARAGRAPH.includes(parent.type) || (leavesList && LISTS.includes(parent.type));
    return isEnded && parent.content!.at(-1) === block
      ? this.findEnd(parent, leavesList, staysInQuote)
      : block;
  }

  /** The index before the first text. A document without text first loses its separators. */
  private findStart(): number {
    const blocks = this.document.content!;
    let [first] = this.textBlocks;
    if (!first) {
      blocks.splice(0, blocks.length, ...blocks.filter((block) => !isSeparator(block)));
      return blocks.length;
    }
    while (this.parents.get(first) !== this.document) first = this.parents.get(first)!;
    return blocks.indexOf(first);
  }

  /** Removes a block, then the separators and containers that are no longer needed. */
  remove(block: DocumentNode): void {
    const parent = this.parents.get(block)!;
    const siblings = parent.content!;
    const index = siblings.indexOf(block);
    siblings.splice(index, 1);
    const [before, after] = [siblings[index - 1], siblings[index]];
    if (isSeparator(after) && (!before || isSeparator(before))) this.remove(after!);
    else if (isSeparator(before) && !after) this.remove(before!);
    else if (!siblings.length && parent !== this.document) this.remove(parent);
    else if (parent.type === 'listItem' && !index && after?.type !== 'paragraph') {
      // The editor cannot open a list item that begins with anything else than a paragraph.
      const blank = { type: 'paragraph' };
      siblings.unshift(blank);
      this.parents.set(blank, parent);
    }
  }

  finish(): EditorDocument {
    const content = childNodes(this.document).map(restoreStanzas);
    return { ...this.document, content: content.length ? content : [{ type: 'paragraph' }] };
  }
}

function restoreStanzas(node: DocumentNode): DocumentNode {
  if (node.type === STANZAS) return joinStanzas(node);
  return isTextBlock(node) || !node.content ? node : { ...node, content: node.content.map(restoreStanzas) };
}
