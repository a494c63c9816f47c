import { childNodes, type DocumentNode, docToPlainText, type EditorDocument } from '#shared/documents/index';
import { isHiddenSection } from '#shared/kept-from-ai';
import { joinStanzas, partStanzas, STANZA_BREAK, STANZAS } from './stanzas';

const isOfWords = ({ type }: DocumentNode) => type === 'paragraph' || type === 'heading';
const isWritten = (node: DocumentNode) => isOfWords(node) && docToPlainText(node) !== '';

/** A blank line or a divider parts what stands around it, and has no sense at an end. */
const isSpace = (node?: DocumentNode) =>
  !!node && (['horizontalRule', STANZA_BREAK].includes(node.type) || (isOfWords(node) && !isWritten(node)));

/** Text that follows their last words stands outside. */
const ENDED_BY_THEIR_WORDS = ['listItem', 'blockquote', STANZAS];
const LISTS = ['bulletList', 'orderedList'];

/** A document that is changed block by block. Beats and what is hidden from models stay where they are. */
export class Blocks {
  /** The blocks of words that a model has read, in their order. */
  readonly written: DocumentNode[];
  private readonly holders = new Map<DocumentNode, DocumentNode>();

  constructor(private readonly document: EditorDocument) {
    this.written = this.enter(document);
  }

  private enter(holder: DocumentNode): DocumentNode[] {
    holder.content = childNodes(holder).map((child) => (isOfWords(child) ? partStanzas(child) : child));
    return holder.content.flatMap((child) => {
      this.holders.set(child, holder);
      if (child.type === 'beat' || child.type === STANZA_BREAK || isHiddenSection(child)) return [];
      if (isOfWords(child)) return isWritten(child) ? [child] : [];
      return child.content ? this.enter(child) : [];
    });
  }

  isItem(block: DocumentNode): boolean {
    return this.holders.get(block)!.type === 'listItem';
  }

  /**
   * Adds a block behind another one, or at the start. Behind an item of a list it becomes an item, unless `list` says
   * that it is none (null). Otherwise `list` is the type of the list in which it stands.
   */
  add(block: DocumentNode, previous: DocumentNode | undefined, list?: string | null): void {
    const place = previous && this.endOf(previous, list === null);
    const item = { type: 'listItem', content: [block] };
    const isInList = place?.type === 'listItem';
    const added = isInList ? item : list ? { type: list, content: [item] } : block;
    const holder = place ? this.holders.get(place)! : this.document;
    const siblings = holder.content!;
    siblings.splice(place ? siblings.indexOf(place) + 1 : this.start(), 0, added);
    this.holders.set(added, holder);
    if (added !== block) this.enter(added);
  }

  /** What ends with the block, if anything does. */
  private endOf(block: DocumentNode, leavesLists: boolean): DocumentNode {
    const holder = this.holders.get(block)!;
    const isEnded =
      ENDED_BY_THEIR_WORDS.includes(holder.type) || (leavesLists && LISTS.includes(holder.type));
    return isEnded && holder.content!.at(-1) === block ? this.endOf(holder, leavesLists) : block;
  }

  /** The place before the first words; behind everything while there are none. */
  private start(): number {
    const blocks = this.document.content!;
    let [first] = this.written;
    if (!first) {
      blocks.splice(0, blocks.length, ...blocks.filter((block) => !isSpace(block)));
      return blocks.length;
    }
    while (this.holders.get(first) !== this.document) first = this.holders.get(first)!;
    return blocks.indexOf(first);
  }

  /** Takes a block out, and what is nothing without it. */
  remove(block: DocumentNode): void {
    const holder = this.holders.get(block)!;
    const siblings = holder.content!;
    const index = siblings.indexOf(block);
    siblings.splice(index, 1);
    const [before, behind] = [siblings[index - 1], siblings[index]];
    if (isSpace(behind) && (!before || isSpace(before))) this.remove(behind!);
    else if (isSpace(before) && !behind) this.remove(before!);
    else if (!siblings.length && holder !== this.document) this.remove(holder);
    else if (holder.type === 'listItem' && !index && behind?.type !== 'paragraph') {
      const blank = { type: 'paragraph' };
      siblings.unshift(blank);
      this.holders.set(blank, holder);
    }
  }

  finish(): EditorDocument {
    const content = childNodes(this.document).map(finished);
    return { ...this.document, content: content.length ? content : [{ type: 'paragraph' }] };
  }
}

function finished(node: DocumentNode): DocumentNode {
  if (node.type === STANZAS) return joinStanzas(node);
  return isOfWords(node) || !node.content ? node : { ...node, content: node.content.map(finished) };
}
