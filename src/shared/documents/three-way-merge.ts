import { Fragment, type Node } from '@tiptap/pm/model';
import type { Transform } from '@tiptap/pm/transform';
import { replaceChangedParts } from './replace-changed-parts';
import { buildDocument, type Token, tokenize, wordsIn } from './text-tokens';
import { diffTokens, endsSentence, idOf, isWord, textIn } from './token-diff';

/*
 * A three-way merge of texts, as lists of words. Both authors started from the known text. Each of its words keeps its
 * position, and so does everything that was inserted before it. Going through these positions in order gives the merged
 * text:
 *
 *     known   It rained       all night.
 *     writer  It rained again all night.
 *     other   It snowed       all night.
 *     merged  It snowed again all night.
 *
 * 1. `settleBlocks` takes over the paragraphs that only one author has changed.
 * 2. `diffTokens` finds each author's edits. A paragraph that has little in common with its old version is one edit.
 * 3. `Merge` puts the edits of both together. A sentence that one author has only added stands behind what the other one has
 *    written anew around it. Where both have changed the same words, or one has written them anew, the writer's stay. The other
 *    author's edits of a sentence are taken or left together, and so are the halves of a move.
 */

/** A change that an author has made to the known words. */
interface Edit {
  from: number;
  to: number;
  removed: Token[];
  written: Token[];
  /** Whether it replaces a whole paragraph by one that was written anew. */
  isRewriting?: boolean;
  /** The pairs of neighbouring words that the change has separated. */
  separatedPairs: string[];
}

interface Version {
  /** The words of the author's text. */
  tokens: Token[];
  edits: Edit[];
  /** The known words as this version has them; undefined for those that it has changed or removed. */
  kept: (Token | undefined)[];
}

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
  const comparedPairs = new Set<string>();
  for (;;) {
    const settled = settleBlocks(texts, comparedPairs);
    const merge = new Merge(settled);
    const text = merge.write();
    const newPairs = [...merge.overlap].filter((pair) => !comparedPairs.has(pair));
    if (settled === texts || !newPairs.length) return { text, isWhole: merge.isWhole };
    // A refused change may be one half of a move. The block with its other half must then be compared too.
    for (const pair of newPairs) comparedPairs.add(pair);
  }
}

/**
 * Settles the blocks that only one author has changed: the changed words are put into all three texts. Only the other
 * blocks are then compared word by word, which takes long. Blocks in which one of the pairs of words was added or removed
 * are not settled.
 */
function settleBlocks(texts: Texts, pairs: Set<string>): Texts {
  const blocks = texts.map(blocksById);
  const changesPair = (one: Node, other: Node) => {
    if (!pairs.size) return false;
    const [before, after] = [one, other].map(({ textContent }) => pairsIn(wordsIn(textContent)));
    return [...pairs].some((pair) => before!.get(pair) !== after!.get(pair));
  };
  const settled = new Map<string, Fragment>();
  const isMissing = (id: string) => id !== '' && !blocks.every((all) => all.get(id));
  // A block that an author has joined to its neighbour is missing. Its words are in the neighbour then.
  const besideMissing = blocks.flatMap((all) => {
    const ids = [...all.keys()];
    return ids.filter((_, at) => ids.slice(Math.max(0, at - 1), at + 2).some(isMissing));
  });
  const unsettled = new Set(['', ...besideMissing]);
  for (const id of blocks[0]!.keys()) {
    const [known, own, theirs] = blocks.map((all) => all.get(id));
    if (unsettled.has(id) || !known?.isTextblock || !own || !theirs) continue;
    const isOnlyTheirs = known.content.eq(own.content);
    if (!isOnlyTheirs && !known.content.eq(theirs.content)) continue;
    const changed = isOnlyTheirs ? theirs : own;
    if (!changesPair(known, changed)) settled.set(id, changed.content);
  }
  if (!settled.size) return texts;
  const settle = (block: Node): Node =>
    block.isTextblock
      ? block.copy(settled.get(block.attrs.id) ?? block.content)
      : block.copy(Fragment.fromArray(block.children.map(settle)));
  return texts.map(settle) as Texts;
}

class Merge {
  /** Whether every change could be merged. */
  isWhole = true;
  /** The pairs of words in changes that both authors have made, or that were refused. */
  readonly overlap = new Set<string>();
  private readonly blocks: Map<string, Node | null>[];
  private readonly known: Token[];
  private readonly own: Version;
  private readonly theirs: Version;

  constructor(private readonly texts: Texts) {
    this.blocks = texts.map(blocksById);
    const isShared = (id?: string | null) => !!id && this.blocks.every((all) => all.get(id));
    const formOf = ({ type, attrs: { id, ...attrs } }: Node) =>
      type.name + (isShared(id) ? id : JSON.stringify(attrs));
    const aligned = this.alignBlocks(tokenize(texts, formOf), isShared);
    const [known, own, theirs] = aligned as [Token[], Token[], Token[]];
    this.known = known;
    this.own = versionOf(known, own);
    this.theirs = versionOf(known, theirs);
  }

  /**
   * Puts the blocks that all three texts share in the same order, each with the new blocks after it. Otherwise the words
   * of a moved block would count as removed and added.
   */
  private alignBlocks(texts: Token[][], isShared: (id?: string) => boolean): Token[][] {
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
    return tokensByBlock.map((blocks) => order.flatMap((id) => blocks.get(id)!));
  }

  /** The merged text; null if no editor could open it. */
  write(): Node | null {
    const { own, theirs } = this;
    const moved = this.changeMoved(theirs.edits, own.edits, own);
    own.edits = moved.together;
    const onlyTheirs = moved.staying.flatMap((edit) => withoutOwnPart(edit, own.edits));
    const edits = onlyTheirs
      .map((edit) => withSpace(edit, own.edits))
      .map((edit) => this.behindChange(edit, own.edits))
      .map((edit) => this.withBlock(edit, own.edits, 'other author'));
    // Changes of a sentence that was moved do not stand in the way of its move.
    const { staying } = this.changeMoved(own.edits, edits, theirs);
    const sentences = this.bySentence(edits);
    const acceptWhole = (isAccepted: (edit: Edit) => boolean) =>
      sentences.filter((changes) => changes.every(isAccepted)).flat();
    let acceptedEdits = acceptWhole(
      (edit) => !staying.some((other) => areInOnePlace(this.behindChange(other, [edit]), edit)),
    );
    let tokens: Token[];
    let halfMoves: Edit[];
    do {
      tokens = this.compose(acceptedEdits);
      halfMoves = this.findHalfMoves(acceptedEdits, tokens);
      acceptedEdits = acceptWhole((edit) => acceptedEdits.includes(edit) && !halfMoves.includes(edit));
    } while (halfMoves.length);
    this.isWhole &&= acceptedEdits.length === edits.length;
    // Words that the other author has taken away right beside the writer's may stand elsewhere.
    const isBesideOwn = ({ from, to }: Edit) =>
      own.edits.some((other) => other.from <= to && from <= other.to);
    const mergedWhole = new Set(
      onlyTheirs.filter((edit, at) => acceptedEdits.includes(edits[at]!) && !isBesideOwn(edit)),
    );
    for (const { separatedPairs, written } of theirs.edits.filter((edit) => !mergedWhole.has(edit)))
      for (const pair of [...separatedPairs, ...pairsIn(written).keys()]) this.overlap.add(pair);
    try {
      return buildDocument(tokens, this.texts[1], (block) => this.attrsOf(block));
    } catch {
      this.isWhole = false;
      return null;
    }
  }

  /** The edits of each sentence. Some of them without the others would make no sense. */
  private bySentence(edits: Edit[]): Edit[][] {
    const sentences: Edit[][] = [];
    let end = 0;
    for (const edit of edits) {
      const { from, to } = edit;
      if (from >= end) sentences.push([edit]);
      else sentences.at(-1)!.push(edit);
      end = Math.max(from + 1, to);
      while (end < this.known.length && !isSentenceStart(this.known, end)) end += 1;
    }
    return sentences;
  }

  /**
   * A new sentence stands behind the passage that the other author has changed around it. Behind a whole paragraph it gets one of its
   * own, which keeps the id of the block in which it was typed, so that the caret stays in it.
   */
  private behindChange(edit: Edit, others: Edit[]): Edit {
    const { known } = this;
    const { from, removed, written } = edit;
    if (removed.some(isWord) || !written.some(isWord) || !isSentenceStart(known, from)) return edit;
    const isBlockEnd = (at: number) => known[at]?.path || at === known.length;
    const isWholeBlock = (other: Edit) =>
      other.isRewriting && known[other.from - 1]?.path && isBlockEnd(other.to);
    const around = others.find(
      (other) => from < other.to && (other.from < from || (other.from === from && isWholeBlock(other))),
    );
    if (!around) return edit;
    const first = written[0]!;
    const moved = { ...edit, from: around.to, to: around.to, removed: [] };
    if (isBlockEnd(around.to) && !first.path)
      return {
        ...moved,
        written: [known[this.findBlockStart(from)]!, ...written.slice(isWord(first) ? 0 : 1)],
      };
    const space = isWord(first) ? [{ ...first, text: ' ', key: ' ' }] : [];
    return { ...moved, written: [...space, ...written] };
  }

  /** The words of the merged text, with the writer's edits and the accepted ones of the other author. */
  private compose(acceptedEdits: Edit[]): Token[] {
    const { own, theirs } = this;
    const places = own.kept.map((word, at): Record<'before' | 'here', Token[]> => {
      const sharedDepth = Math.max(word?.sharedDepth ?? 0, theirs.kept[at]?.sharedDepth ?? 0);
      return { before: [], here: word ? [{ ...this.mergeMarks(word, theirs, at), sharedDepth }] : [] };
    });
    places.push({ before: [], here: [] });
    const put = ({ from, to, written: tokens }: Edit, other: Version) => {
      const written = tokens.map((token) => this.mergeMarks(token, other, from));
      for (let at = from; at < to; at += 1) places[at]!.here = at === from ? written : [];
      if (from < to) return;
      // Words that both have added at the end of a block come before the new blocks that both have added.
      const [earlier, added] = [places[from]!.before, written].map(splitAtBlock);
      // Those that continue a sentence come before a new one, and a whole sentence before one that is being typed.
      const isBehind =
        isBefore(added!.words, earlier!.words) ||
        (beginsSentence(earlier!.words) && !beginsSentence(added!.words));
      const words = [earlier!.words, added!.words];
      places[from]!.before = [
        ...(isBehind ? words.reverse() : words).flat(),
        ...earlier!.blocks,
        ...added!.blocks,
      ];
    };
    const { together, staying } = this.changeMoved(own.edits, acceptedEdits, theirs);
    for (const edit of staying)
      put(this.withBlock(this.behindChange(edit, acceptedEdits), acceptedEdits, 'writer'), theirs);
    for (const edit of together) put(edit, own);
    return this.withOwnIds(places.flatMap(({ before, here }) => [...before, ...here]));
  }

  /** Removes the id of a block if a sentence behind it has taken that along. */
  private withOwnIds(tokens: Token[]): Token[] {
    const lastPlaces = new Map(tokens.map((token, at) => [idOf(token), at]));
    return tokens.map((token, at) => {
      const id = idOf(token);
      if (!id || lastPlaces.get(id) === at || !this.blocks[1]!.get(String(id))) return token;
      const { type, attrs } = token.path!.at(-1)!;
      return { ...token, path: [...token.path!.slice(0, -1), type.create({ ...attrs, id: null })] };
    });
  }

  /** The beginning of the known block that ends at a position or goes on there. */
  private findBlockStart(position: number): number {
    let at = position - 1;
    while (at >= 0 && !this.known[at]!.path) at -= 1;
    return at;
  }

  /**
   * Changes of a sentence that the other author has moved are made in its new place. Returns the other author's edits together with
   * them, and the changes that stay.
   */
  private changeMoved(edits: Edit[], others: Edit[], { kept }: Version) {
    const rewritten = others.filter(({ isRewriting }) => isRewriting);
    const staying: Edit[] = [];
    let together = others;
    // The last change comes first, because the words before it are looked for as they were.
    for (const edit of edits.toReversed()) {
      const isInPlace = kept[Math.min(edit.from, edit.to - 1)];
      const stays = isInPlace || this.behindChange(edit, rewritten) !== edit;
      const joined = stays ? undefined : this.joinWithMove(edit, together);
      if (joined) together = joined;
      else staying.unshift(edit);
    }
    return { together, staying };
  }

  /** Looks for the sentence of a change in what the other author has written, and changes it there; undefined if it is not there. */
  private joinWithMove({ from, to, removed, written }: Edit, others: Edit[]): Edit[] | undefined {
    const { known } = this;
    if ([...removed, ...written].some(({ path }) => path)) return undefined;
    let start = Math.min(from, to - 1);
    while (start > 0 && !(isWord(known[start]!) && isSentenceStart(known, start))) start -= 1;
    const words = known.slice(start, to).map(({ text }) => text.trim());
    const isThere = (tokens: Token[], at: number) =>
      isSentenceStart(tokens, at) &&
      words.every((text, index) => (tokens[at + index]?.text ?? '').trim() === text);
    for (const [index, edit] of others.entries()) {
      const at = edit.written.findIndex((_, place) => isThere(edit.written, place));
      if (at < 0) continue;
      const together = edit.written.toSpliced(at + from - start, to - from, ...written);
      return others.with(index, { ...edit, written: together });
    }
    return undefined;
  }

  /**
   * Applies the formatting that an author has added to a known word, or removed from it, to the other author's version.
   */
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

  /**
   * Puts added words into a new block if the other author has deleted their block. If both have begun to write in the
   * same empty block, it stays the writer's, and the other author's words get a new one.
   */
  private withBlock(edit: Edit, others: Edit[], author: 'writer' | 'other author'): Edit {
    const { from, to, written } = edit;
    const { known } = this;
    if (from < to || written[0]!.path) return edit;
    const blockStart = this.findBlockStart(from);
    const isBlockEnd = Boolean(known[from]?.path) || from === known.length;
    const isEmptyBlock = isBlockEnd && blockStart === from - 1;
    const hasDeletedBlock = (other: Edit) =>
      other.from <= blockStart &&
      (isBlockEnd ? other.to >= from : other.to > from) &&
      !other.written.some(isWord);
    const hasFilledBlock = (other: Edit) => isEmptyBlock && other.from === from && !other.written[0]?.path;
    const isTaken = author === 'other author' && others.some(hasFilledBlock);
    if (!isTaken && !others.some(hasDeletedBlock)) return edit;
    // The author may have put the block into a section meanwhile, such as one that is hidden from models.
    const { tokens } = author === 'writer' ? this.own : this.theirs;
    const id = idOf(known[blockStart]!);
    const present = tokens.find((token) => id && idOf(token) === id) ?? known[blockStart]!;
    const path = [...present.path!];
    const { type, attrs } = path.pop()!;
    const block = {
      ...known[blockStart]!,
      path: [...path, type.create({ ...attrs, id: null })],
      sharedDepth: path.length,
    };
    // A space before the first word would stand at the beginning of the new block.
    return { ...edit, written: [block, ...written.slice(isWord(written[0]!) ? 0 : 1)] };
  }

  /**
   * Finds the changes that are only half of a move because the other half was refused. Merging them would lose words or
   * repeat them: two words would follow each other less or more often than the changes of both authors explain.
   */
  private findHalfMoves(acceptedEdits: Edit[], tokens: Token[]): Edit[] {
    const texts = [this.known, this.own.tokens, this.theirs.tokens, tokens].map(pairsIn);
    const isUnexplained = (pair: string, change: 'missing' | 'repeated') => {
      const [known = 0, own = 0, theirs = 0, merged = 0] = texts.map((pairs) => pairs.get(pair));
      const expected = own + theirs - known;
      return change === 'missing' ? merged < Math.min(own, expected) : merged > Math.max(own, expected);
    };
    return acceptedEdits.filter(
      ({ separatedPairs, written, isRewriting }) =>
        !isRewriting &&
        (separatedPairs.some((pair) => isUnexplained(pair, 'missing')) ||
          [...pairsIn(written).keys()].some((pair) => isUnexplained(pair, 'repeated'))),
    );
  }

  /** The merged attributes of a block. Where both authors have changed one, the writer's stays. */
  private attrsOf(block: Node): Node['attrs'] {
    const [known, own, theirs] = this.blocks.map((all) => all.get(block.attrs.id));
    // A new block has only its own attributes, and so has one that an author has turned into another type.
    if (known?.type !== block.type || own?.type !== block.type || theirs?.type !== block.type)
      return block.attrs;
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

function versionOf(known: Token[], tokens: Token[]): Version {
  const [edits, kept]: [Edit[], (Token | undefined)[]] = [[], []];
  let now = 0;
  for (const { from, to, newFrom, newTo, isRewriting } of diffTokens(known, tokens)) {
    edits.push({
      isRewriting,
      from,
      to,
      removed: known.slice(from, to),
      written: tokens.slice(newFrom, newTo),
      separatedPairs: pairsAround(known, from, to),
    });
    while (now < newFrom) kept.push(tokens[now++]);
    while (kept.length < to) kept.push(undefined);
    now = newTo;
  }
  return { tokens, edits, kept: [...kept, ...tokens.slice(now)] };
}

/** Whether a sentence or a block begins at a position. */
function isSentenceStart(tokens: Token[], at: number): boolean {
  const before = tokens.slice(Math.max(0, at - 4), at);
  return !before.length || Boolean(before.at(-1)!.path) || endsSentence(textIn(before));
}

/** The part of another author's change that the writer has not made as well. */
function withoutOwnPart(edit: Edit, own: Edit[]): Edit | Edit[] {
  const { from, to, written } = edit;
  // New words are compared only with new words, and changed ones also with a longer change.
  const same = own.find((other) => other.from === from && (from < to ? other.to >= to : other.to === to));
  // If one author has deleted the words and the other has replaced them, they have nothing in common.
  if (!same || !written.length !== !same.written.length) return edit;
  const count = Math.min(written.length, same.written.length);
  if (written.slice(0, count).some(({ text }, at) => text !== same.written[at]!.text)) return edit;
  if (count === written.length) return [];
  return to === same.to ? { ...edit, from: to, removed: [], written: written.slice(count) } : edit;
}

/** Puts a space between two blocks that the other author has joined, if the writer has gone on behind the one that was there. */
function withSpace(edit: Edit, own: Edit[]): Edit {
  const { from, to, removed, written } = edit;
  const last = own.find((other) => other.from === from && other.to === from)?.written.at(-1);
  const isJoin = to === from + 1 && removed[0]!.path && !written.length;
  return isJoin && last ? { ...edit, written: [{ ...last, text: ' ', key: ' ', path: undefined }] } : edit;
}

/** The words before the first new block, and the rest. */
function splitAtBlock(tokens: Token[]) {
  const firstBlock = tokens.findIndex(({ path }) => path);
  const end = firstBlock < 0 ? tokens.length : firstBlock;
  return { words: tokens.slice(0, end), blocks: tokens.slice(end) };
}

/** Whether both authors have changed the same words. The writer's stay then. */
function areInOnePlace(own: Edit, edit: Edit): boolean {
  // New blocks are kept whatever happens to the words around them.
  if (edit.from === edit.to && edit.written[0]!.path) return false;
  if (own.from < edit.to && edit.from < own.to) return true;
  if (own.to !== edit.from) return edit.to === own.from && areOneWord(edit, own);
  if (own.from < own.to || edit.from < edit.to) return areOneWord(own, edit);
  // The words that both have added stand together, before all new blocks.
  const { words } = splitAtBlock(own.written);
  return words.length > 0 && !isBefore(edit.written, words) && areOneWord({ ...own, written: words }, edit);
}

/**
 * Whether two neighbouring changes affect the same word or sentence. If one author has removed words there and the
 * other has written more after them, the result would make no sense.
 */
function areOneWord(first: Edit, next: Edit): boolean {
  const [before, behind] = [first, next].map(
    ({ removed, written }) => textIn(written) || textIn(removed),
  ) as [string, string];
  if (first.written.length && next.written.length)
    return /[\p{L}\p{M}\p{N}]$/u.test(before) && /^[\p{L}\p{M}\p{N}]/u.test(behind);
  return (!first.removed.length || !next.removed.length) && !areSentences(before, behind);
}

/** Whether one author has added a whole sentence where the other one is typing a sentence. */
const isBefore = (added: Token[], typed: Token[]) =>
  !added.some(({ path }) => path) &&
  /[.!?…]["”’»)]*\s+$/.test(textIn(added)) &&
  /[\p{L}\p{N}]$/u.test(textIn(typed));

const beginsSentence = (words: Token[]) => /^\s+["“„«‘]?\p{Lu}/u.test(textIn(words));

const areSentences = (first: string, next: string) =>
  /\n$/.test(first) ||
  /^(\n|\s*["“„«‘]?\p{Lu})/u.test(next) ||
  (/[.!?…]["”’»)]*\s*$/.test(first) && (/\s$/.test(first) || /^\s+\S/.test(next)));

/**
 * The pairs of words in a part of a text, with the words before and after it. A single word is in a pair only with one of
 * those.
 */
function pairsAround(tokens: Token[], from: number, to: number): string[] {
  let [start, end] = [from - 1, to];
  while (start > 0 && !isWord(tokens[start]!)) start -= 1;
  while (end < tokens.length && !isWord(tokens[end]!)) end += 1;
  return [...pairsIn(tokens.slice(Math.max(0, start), end + 1)).keys()];
}

/**
 * Counts how often each word is followed by the same next word in its sentence, and how often each unchanged block occurs. Behind a
 * sentence, another one may stand now.
 */
function pairsIn(tokens: Pick<Token, 'text' | 'path' | 'content'>[]): Map<string, number> {
  const counts = new Map<string, number>();
  const words = tokens.filter((token) => isWord(token) || token.content);
  for (const [at, { text, content }] of words.entries()) {
    const next = words[at + 1];
    if (!content && (!next || /^[.!?…”"»]$/.test(text))) continue;
    const key = content ? text : `${text} ${next!.text}`;
    counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  return counts;
}
