import { Fragment, type Node } from '@tiptap/pm/model';
import type { Transform } from '@tiptap/pm/transform';
import { acceptEdits, isOwnSentence, isSentence } from './merge-conflicts';
import { replaceChangedParts } from './replace-changed-parts';
import { buildDocument, type Token, tokenize } from './text-tokens';
import { compareWithKnown, type Edit, type Version } from './text-version';
import { idOf, isBlockEnd, isSentenceStart, isWord } from './token-diff';

/*
 * A three-way merge of texts, as lists of words. Both authors started from the known text. The merged text is that of the other
 * author, in which the writer's changes are made again, each beside the words where it was made:
 *
 *     known   It rained       all night.
 *     writer  It rained again all night.
 *     other   It snowed       all night.
 *     merged  It snowed again all night.
 *
 * 1. `acceptEdits` leaves out what the writer has changed too.
 * 2. `placeTheirs` puts down the other author's text with the rest of their changes.
 * 3. `repeat` makes the writer's changes there. This comes last, because only the new text tells where its sentences begin: one that
 *    the writer has added stands between two of them, never inside one, whatever has become of those around it.
 *
 * `from` and `to` count the words of the known text, and `place` those of the merged one.
 */

/** The text from which both authors have continued, the writer's text, and the other author's. */
type Texts = [known: Node, own: Node, theirs: Node];

/**
 * Merges another author's changes into a text. `known` is the version from which both have continued. Where both have
 * changed the same words, those of the writer stay. Returns whether every change could be merged.
 */
export function threeWayMerge(tr: Transform, known: Node, incoming: Node): boolean {
  const { text, isWhole } = mergeTexts([known, tr.doc, incoming]);
  if (text) replaceChangedParts(tr, text);
  return isWhole;
}

/** Like `threeWayMerge`, but returns the merged text; null if no editor could open it. */
export function mergeTexts(texts: Texts): { text: Node | null; isWhole: boolean } {
  const settled = mergeWords(settleParagraphs(texts));
  // Otherwise, words may have come from a settled paragraph or gone there.
  return settled.areApart ? settled : mergeWords(texts);
}

function mergeWords(texts: Texts) {
  const merge = new Merge(texts);
  const text = merge.write();
  return { text, isWhole: merge.isWhole, areApart: merge.areApart };
}

/**
 * Settles the paragraphs that only one author has changed: the changed words are put into all three texts. To compare them word by
 * word would take long.
 */
function settleParagraphs(texts: Texts): Texts {
  const blocks = texts.map(blocksById);
  const isMissing = (id: string) => id !== '' && !blocks.every((all) => all.get(id));
  // A paragraph that an author has joined to its neighbour is missing. Its words are in the neighbour then.
  const besideMissing = new Set(
    blocks.flatMap((all) => {
      const ids = [...all.keys()];
      return ids.filter((_, at) => ids.slice(Math.max(0, at - 1), at + 2).some(isMissing));
    }),
  );
  const settle = (block: Node): Node => {
    const { id } = block.attrs;
    if (!block.isTextblock) return block.copy(Fragment.fromArray(block.children.map(settle)));
    const [known, own, theirs] = blocks.map((all) => all.get(id)?.content);
    if (besideMissing.has(id)) return block;
    if (!known || !own || !theirs) return block;
    if (known.eq(own)) return block.copy(theirs);
    return known.eq(theirs) ? block.copy(own) : block;
  };
  return texts.map(settle) as Texts;
}

/** A word of the merged text, with what the writer has written behind it. */
interface Place {
  token?: Token;
  /** Its position in the known text, if it is from there. */
  at?: number;
  /** Whether the other author has added it between known words. */
  isAdded?: boolean;
  isRemoved?: boolean;
  written: Token[];
}

class Merge {
  /** Whether every change could be merged. */
  isWhole = true;
  /** Whether the other author has removed no words beside a change of the writer. */
  areApart = false;
  private readonly blocks: Map<string, Node | null>[];
  private readonly known: Token[];
  private readonly own: Version;
  private readonly theirs: Version;
  /** The merged text. The first place stands for its beginning. */
  private readonly places: Place[] = [{ written: [] }];
  /** The words of the places behind the first one. */
  private readonly words: Token[] = [];
  /** The place of each known word. Where it was removed, this is the place of what stands there now. */
  private readonly placeOf: number[] = [];

  constructor(private readonly texts: Texts) {
    this.blocks = texts.map(blocksById);
    const isShared = (id?: string | null) => !!id && this.blocks.every((all) => all.get(id));
    const formOf = ({ type, attrs: { id, ...attrs } }: Node) =>
      type.name + (isShared(id) ? id : JSON.stringify(attrs));
    const passages = this.alignBlocks(tokenize(texts, formOf), isShared);
    this.known = passages.flatMap(([known]) => known!);
    this.own = compareWithKnown(passages.map(([known, own]) => [known!, own!]));
    this.theirs = compareWithKnown(passages.map(([known, , theirs]) => [known!, theirs!]));
  }

  /**
   * Splits the texts into passages: each block that all three texts share, with the new blocks behind it. They are put into the same
   * order. Otherwise the words of a moved block would count as removed and added.
   */
  private alignBlocks(texts: Token[][], isShared: (id?: string) => boolean): Token[][][] {
    const tokensByBlock = texts.map((tokens) => {
      const blocks = new Map<string, Token[]>([['', []]]);
      let sharedId = '';
      for (const token of tokens) {
        const id = token.path?.at(-1)?.attrs.id;
        if (isShared(id)) sharedId = id;
        if (!blocks.has(sharedId)) blocks.set(sharedId, []);
        blocks.get(sharedId)!.push(token);
      }
      return blocks;
    });
    const [knownOrder, ownOrder, theirOrder] = tokensByBlock.map((blocks) => [...blocks.keys()].join());
    if (ownOrder !== knownOrder && theirOrder !== knownOrder && theirOrder !== ownOrder) this.isWhole = false;
    // The order of the author who has moved blocks counts. If both have, it is the writer's.
    const order = [...tokensByBlock[ownOrder === knownOrder ? 2 : 1]!.keys()];
    return order.map((id) => tokensByBlock.map((blocks) => blocks.get(id)!));
  }

  /** The merged text; null if no editor could open it. */
  write(): Node | null {
    const { own, theirs } = this;
    const { accepted, isWhole } = acceptEdits(this.known, own, theirs);
    this.isWhole &&= isWhole;
    const isBesideOwn = ({ from, to }: Edit) => own.edits.some((edit) => edit.from <= to && from <= edit.to);
    this.areApart = isWhole && !accepted.some((edit) => edit.removed.length && isBesideOwn(edit));
    this.placeTheirs(
      accepted.map((edit) => this.behindSentence(edit)).sort((one, edit) => one.from - edit.from),
    );
    for (const edit of own.edits) this.repeat(edit, accepted);
    try {
      return buildDocument(this.readPlaces(), this.texts[1], (block) => this.attrsOf(block));
    } catch {
      this.isWhole = false;
      return null;
    }
  }

  /** Moves a new sentence out of one that the writer has now where two stood. */
  private behindSentence(edit: Edit): Edit {
    const { known, own } = this;
    const around = own.edits.find(({ from, to }) => from < edit.from && edit.from < to);
    if (!around || !isSentence(known, edit)) return edit;
    let at = around.to;
    while (!isSentenceStart(known, at) && !isBlockEnd(known, at)) at += 1;
    return { ...edit, from: at, to: at };
  }

  private placeTheirs(edits: Edit[]): void {
    const { known, own, theirs, places, placeOf } = this;
    const put = (token: Token, details: Partial<Place>) => {
      this.words.push(token);
      places.push({ token, written: [], ...details });
    };
    const keep = (at: number) => {
      const word = own.kept[at] ?? known[at]!;
      const sharedDepth = Math.max(word.sharedDepth, theirs.kept[at]?.sharedDepth ?? 0);
      placeOf[at] = places.length;
      put({ ...this.mergeMarks(word, theirs, at), sharedDepth }, { at });
    };
    let end = 0;
    for (const { from, to, written } of edits) {
      while (end < from) keep(end++);
      const isAdded = from === to;
      const isInEmptyBlock = isAdded && isBlock(known[from - 1]) && isBlockEnd(known, from);
      // If both have begun to write in the same empty block, it stays the writer's.
      const isTaken = own.edits.some((other) => other.to === from && !isBlock(other.written[0]));
      if (isInEmptyBlock && isTaken && !isBlock(written[0])) put(withoutId(known[from - 1]!), { isAdded });
      for (const token of written) {
        const at = theirs.moved.get(token);
        if (at !== undefined) keep(at);
        else put(this.mergeMarks(token, own, from), { isAdded });
      }
      for (; end < to; end += 1) placeOf[end] ??= places.length - 1;
    }
    while (end < known.length) keep(end++);
  }

  private readonly isKept = (at: number) => this.places[this.placeOf[at] ?? 0]!.at === at;
  private readonly isLastInBlock = (place: number) => {
    const next = this.places[place + 1];
    return !next || isBlock(next.token);
  };

  /** Makes a change of the writer again. */
  private repeat(edit: Edit, accepted: Edit[]): void {
    const { known, own, theirs, places, placeOf } = this;
    const { from, to, written } = edit;
    for (let at = from; at < to; at += 1)
      if (this.isKept(at) && !own.movedFrom.has(at)) places[placeOf[at]!]!.isRemoved = true;
    const { words, blocks } = splitAtBlock(written);
    const add = (place: number, tokens: Token[]) => {
      places[place]!.written = places[place]!.written.concat(tokens);
    };
    let place = (from < to && !own.movedFrom.has(from) ? placeOf[from] : placeOf[from - 1]) ?? 0;
    if (words.length) {
      const marked = this.takeMoved(words).map((token) => this.mergeMarks(token, theirs, from));
      if (isOwnSentence(known, edit)) {
        place = this.findSentencePlace(from, accepted);
        add(place, this.withSpaces(marked, from, place));
      } else add(place, marked);
    }
    if (!blocks.length) return;
    while (isBlockEnd(known, to) && !this.isLastInBlock(place)) place += 1;
    add(place, this.takeMoved(blocks));
  }

  /** Finds the place behind which a sentence of the writer stands: where it was typed, or where the next sentence ends. */
  private findSentencePlace(from: number, accepted: Edit[]): number {
    const { known, own, places, placeOf, isKept, isLastInBlock } = this;
    const isBehindKept = isKept(from - 1) && !isBlock(known[from - 1]);
    const isNextThere = isKept(from) && !isBlock(known[from]) && !this.theirs.movedFrom.has(from);
    const isBesideNext = !isBehindKept && isNextThere && isSentenceStart(this.words, placeOf[from]! - 1);
    let place = isBesideNext ? placeOf[from]! - 1 : (placeOf[from - 1] ?? 0);
    let start = from - 1;
    while (start >= 0 && !isBlock(known[start])) start -= 1;
    const isLost = (edit: Edit) =>
      edit.from <= start + 1 &&
      from <= edit.to &&
      isBlockEnd(known, edit.to) &&
      (edit.written.length ? from < edit.to : edit.from <= start);
    if (!isKept(from - 1) && accepted.some(isLost)) {
      // Its block is gone or was written anew. It gets one of its own, with the same id, so that the caret stays in it.
      if (isKept(start)) places[placeOf[start]!]!.token = withoutId(known[start]!);
      places[place]!.written.push(presentBlock(own, known[start]!));
      return place;
    }
    const isBetween = (at: number) => isLastInBlock(at) || isSentenceStart(this.words, at);
    while (!isBetween(place)) place += 1;
    // Words that the other author has added there come first, because the writer may go on typing.
    let end = place;
    while (!isLastInBlock(end) && places[end + 1]!.isAdded) end += 1;
    if (isBetween(end)) place = end;
    return place;
  }

  /** The words of a new sentence with the spaces that they need at a place. The one behind them stays, because the writer may go on there. */
  private withSpaces(words: Token[], from: number, place: number): Token[] {
    const { known, places } = this;
    const [before, next] = [places[place]!.written.at(-1) ?? places[place]!.token, places[place + 1]?.token];
    const space = { ...words[0]!, text: ' ', key: ' ' };
    const isMissingBehind = isSpace(known[from])
      ? !isSpace(next)
      : isBlockEnd(known, from) && next && isWord(next);
    const isBehindWord = before && isWord(before);
    return [
      ...(isBehindWord && !isWord(known[from - 1]!) ? [space] : []),
      ...words.slice(!isBehindWord && isSpace(words[0]) ? 1 : 0),
      ...(isMissingBehind ? [space] : []),
    ];
  }

  /** Takes the words that the writer has moved from their old places, as the other author has them now. */
  private takeMoved(words: Token[]): Token[] {
    const { own, places, placeOf, isKept } = this;
    return words.map((token) => {
      const at = own.moved.get(token);
      const place = at !== undefined && isKept(at) && places[placeOf[at]!]!;
      if (!place) return token;
      place.isRemoved = true;
      return place.token!;
    });
  }

  private readPlaces(): Token[] {
    const { places, own, theirs } = this;
    return places.flatMap(({ token, at, isRemoved, written }, place) => {
      if (!token || (isRemoved && !token.path)) return written;
      if (!isRemoved) return [token, ...written];
      // A block that the writer has removed with its words stays if the other author has added some.
      let end = place;
      while (!this.isLastInBlock(end)) end += 1;
      const rest = places.slice(place + 1, end + 1).filter((other) => !other.isRemoved);
      const next = own.kept[(at ?? 0) + 1];
      const isJoined = (next && !next.path) || rest.some((other) => other.at !== undefined);
      if (!rest.length || isJoined) return written;
      if (isSpace(rest[0]!.token)) rest[0]!.isRemoved = true;
      return [withoutId(presentBlock(theirs, token)), ...written];
    });
  }

  /** Applies the formatting that an author has added to a known word, or removed from it, to the other author's version. */
  private mergeMarks(token: Token, author: Version, at: number): Token {
    const [before, after] = [this.known[at]?.marks, author.kept[at]?.marks];
    if (!before || !after || before === after) return token;
    let { marks } = token;
    for (const mark of before) if (!mark.isInSet(after)) marks = mark.removeFromSet(marks);
    for (const mark of after) {
      if (mark.isInSet(before) || mark.isInSet(marks)) continue;
      if (mark.type.isInSet(marks)) this.isWhole = false;
      else marks = mark.addToSet(marks);
    }
    return { ...token, marks };
  }

  /** The merged attributes of a block. Where both authors have changed one, the writer's stays. */
  private attrsOf(block: Node): Node['attrs'] {
    const [known, own, theirs] = this.blocks.map((all) => all.get(block.attrs.id));
    // A new block has only its own attributes.
    if (!known || !own || !theirs) return block.attrs;
    const isEqual = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
    const attrs = { ...own.attrs };
    for (const [name, value] of Object.entries(theirs.attrs)) {
      if (isEqual(value, known.attrs[name]) || isEqual(value, attrs[name])) continue;
      if (isEqual(attrs[name], known.attrs[name])) attrs[name] = value;
      else this.isWhole = false;
    }
    return attrs;
  }
}

const isBlock = (token?: Token) => Boolean(token?.path);
const isSpace = (token?: Token) => Boolean(token && !token.path && !isWord(token));

function withoutId(block: Token): Token {
  const [path, { type, attrs }] = [block.path!.slice(0, -1), block.path!.at(-1)!];
  return { ...block, path: [...path, type.create({ ...attrs, id: null })], sharedDepth: path.length };
}

/** A known block as an author has it now. They may have put it into a section meanwhile, such as one that is hidden from models. */
const presentBlock = ({ blocks }: Version, block: Token): Token => blocks.get(idOf(block)) ?? block;

/** The words before the first new block, and the rest. */
function splitAtBlock(tokens: Token[]) {
  const firstBlock = tokens.findIndex(({ path }) => path);
  const end = firstBlock < 0 ? tokens.length : firstBlock;
  return { words: tokens.slice(0, end), blocks: tokens.slice(end) };
}

/** The blocks of a text by their id. An id that occurs twice has the value null. */
function blocksById(text: Node): Map<string, Node | null> {
  const blocks = new Map<string, Node | null>();
  text.descendants((block) => {
    const id = block.attrs.id ?? '';
    if (!block.isInline) blocks.set(id, blocks.has(id) ? null : block);
    return !block.isTextblock;
  });
  return blocks;
}
