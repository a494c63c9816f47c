import type { Node } from '@tiptap/pm/model';
import type { Transform } from '@tiptap/pm/transform';
import { replaceWhatDiffers } from './replace-what-differs';
import { isWord, rowChanges, textIn } from './row-changes';
import { rowsOf, type Token, textOf } from './text-row';

/*
 * A three-way merge of texts that are rows of words. Two authors have gone on from one row. Each of its words has a place
 * there, and so has what was written before it. Filling these places in turn gives the text of both.
 */

/** A part of the known row that an author has changed. */
interface Edit {
  from: number;
  to: number;
  removed: Token[];
  written: Token[];
}

interface Version {
  row: Token[];
  edits: Edit[];
  /** Known words as they stand there now. */
  kept: (Token | undefined)[];
}

/**
 * Brings into a text what another author has changed in the one from which its writer has gone on. Where both have changed
 * the same words, the writer's stay. Answers whether everything has found its place.
 */
export function bringChanges(tr: Transform, known: Node, incoming: Node): boolean {
  const merge = new Merge([known, tr.doc, incoming]);
  const text = merge.write();
  if (text) replaceWhatDiffers(tr, text);
  return merge.isWhole;
}

class Merge {
  isWhole = true;
  private readonly blocks: Map<string, Node | null>[];
  private readonly known: Token[];
  private readonly own: Version;
  private readonly theirs: Version;

  constructor(private readonly texts: [known: Node, own: Node, theirs: Node]) {
    this.blocks = texts.map(blocksById);
    const isShared = (id?: string | null) => !!id && this.blocks.every((all) => all.get(id));
    // A block may have no id before an editor gives it one: it is known by its form then.
    const hasIds = !this.blocks[0]!.has('');
    const formOf = ({ type, attrs: { id, ...attrs } }: Node) => {
      const isKnown = isShared(id) || (id && hasIds && !this.blocks[0]!.has(id));
      return type.name + (isKnown ? id : JSON.stringify(attrs));
    };
    const rows = this.inOneOrder(rowsOf(texts, formOf), isShared);
    const [known, own, theirs] = rows as [Token[], Token[], Token[]];
    this.known = known;
    this.own = versionOf(known, own);
    this.theirs = versionOf(known, theirs);
  }

  /** Blocks that one author has moved go the same way in the other texts: so their words are compared where they are now. */
  private inOneOrder(rows: Token[][], isShared: (id?: string) => boolean): Token[][] {
    const texts = rows.map((row) => {
      const blocks = new Map<string, Token[]>([['', []]]);
      let last = '';
      for (const token of row) {
        const id = token.path?.at(-1)?.attrs.id;
        if (isShared(id)) last = id;
        if (!blocks.has(last)) blocks.set(last, []);
        blocks.get(last)!.push(token);
      }
      return blocks;
    });
    const [known, own, theirs] = texts.map((blocks) => [...blocks.keys()].join());
    if (own !== known && theirs !== known && theirs !== own) this.isWhole = false;
    const order = [...texts[own === known ? 2 : 1]!.keys()];
    return texts.map((blocks) => order.flatMap((id) => blocks.get(id)!));
  }

  /** The text of both, or null where no editor could open it. */
  write(): Node | null {
    const { own, theirs } = this;
    const news = theirs.edits.flatMap((edit) => restOf(edit, own.edits));
    const edits = news.map((edit) => this.withBlock(edit, own.edits));
    let taken = edits.filter((edit) => !own.edits.some((other) => areInOnePlace(other, edit)));
    let row = this.compose(taken);
    for (let half = this.halfMoved(taken, row); half.length; half = this.halfMoved(taken, row)) {
      taken = taken.filter((edit) => !half.includes(edit));
      row = this.compose(taken);
    }
    this.isWhole &&= taken.length === edits.length;
    try {
      return textOf(row, this.texts[1], (block) => this.attrsOf(block));
    } catch {
      this.isWhole = false;
      return null;
    }
  }

  private compose(taken: Edit[]): Token[] {
    const { own, theirs } = this;
    const places = own.kept.map((word, at) => {
      const entered = Math.max(word?.entered ?? 0, theirs.kept[at]?.entered ?? 0);
      return { before: [] as Token[], here: word ? [{ ...this.remark(word, theirs, at), entered }] : [] };
    });
    places.push({ before: [], here: [] });
    const put = ({ from, to, written: tokens }: Edit, other: Version) => {
      const written = tokens.map((token) => this.remark(token, other, from));
      const { before } = places[from]!;
      for (let at = from; at < to; at += 1) places[at]!.here = at === from ? written : [];
      if (from < to) return;
      // Words that both have written at the end of a block come before the new blocks of both.
      const [block, behind] = [before, written].map((all) => all.findIndex(({ path }) => path));
      const words = behind! < 0 ? written : written.slice(0, behind);
      before.splice(block! < 0 ? before.length : block!, 0, ...words);
      before.push(...written.slice(words.length));
    };
    for (const edit of own.edits) put(this.withBlock(edit, taken), theirs);
    for (const edit of taken) put(edit, own);
    return places.flatMap(({ before, here }) => [...before, ...here]);
  }

  /** Marks that a known word has got from an author, or lost, go also for what the other one has in its place. */
  private remark(token: Token, author: Version, at: number): Token {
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

  /** Words stand in a block of their own where the other author has taken theirs out, or has begun the same one. */
  private withBlock(edit: Edit, others: Edit[]): Edit {
    const { from, to, written } = edit;
    const { known, own } = this;
    if (from < to || written[0]!.path) return edit;
    const line = known.findLastIndex(({ path }, at) => path && at < from);
    const isEmpty = line === from - 1 && (known[from]?.path || from === known.length);
    const hasNone = (other: Edit) =>
      other.from <= line
        ? other.to >= from && !areOneWord(other, edit)
        : isEmpty && others === own.edits && other.from === from && !hasBlock(other.written);
    if (!others.some(hasNone)) return edit;
    const path = [...known[line]!.path!];
    const { type, attrs } = path.pop()!;
    const block = {
      ...known[line]!,
      path: [...path, type.create({ ...attrs, id: null })],
      entered: path.length,
    };
    return { ...edit, written: [block, ...written.slice(isWord(written[0]!) ? 0 : 1)] };
  }

  /**
   * Words that have not found their new place stay at the old one, and those that are still at the old one come nowhere
   * else: no two words follow each other more or less often than both authors together have it, or the writer alone.
   */
  private halfMoved(taken: Edit[], row: Token[]): Edit[] {
    const texts = [this.known, this.own.row, this.theirs.row, row].map(pairsIn);
    const isAmiss = (pair: string, by: number) => {
      const [known = 0, own = 0, theirs = 0, now = 0] = texts.map((pairs) => pairs.get(pair));
      return by * (now - own) > 0 && by * (now - own - theirs + known) > 0;
    };
    return taken.filter(
      ({ removed, written }) =>
        [...pairsIn(removed).keys()].some((pair) => isAmiss(pair, -1)) ||
        [...pairsIn(written).keys()].some((pair) => isAmiss(pair, 1)),
    );
  }

  private attrsOf(block: Node): Node['attrs'] {
    const [known, own, theirs] = this.blocks.map((all) => all.get(block.attrs.id));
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

/** An id that a text has twice tells nothing. */
function blocksById(text: Node): Map<string, Node | null> {
  const blocks = new Map<string, Node | null>();
  text.descendants((block) => {
    const id = block.attrs.id ?? '';
    if (!block.isInline) blocks.set(id, blocks.has(id) ? null : block);
    return !block.isTextblock;
  });
  return blocks;
}

function versionOf(known: Token[], row: Token[]): Version {
  const [edits, kept]: [Edit[], (Token | undefined)[]] = [[], []];
  let now = 0;
  for (const { from, to, start, end } of rowChanges(known, row)) {
    edits.push({ from, to, removed: known.slice(from, to), written: row.slice(start, end) });
    while (now < start) kept.push(row[now++]);
    while (kept.length < to) kept.push(undefined);
    now = end;
  }
  return { row, edits, kept: [...kept, ...row.slice(now)] };
}

/** The rest of a change that the writer has made too, or a part of it. */
function restOf(edit: Edit, own: Edit[]): Edit | Edit[] {
  const { from, to, written } = edit;
  const same = own.find((other) => other.from === from && (other.to === to || (from < to && to < other.to)));
  if (!same || !written.length !== !same.written.length) return edit;
  const count = Math.min(written.length, same.written.length);
  if (written.slice(0, count).some(({ text }, at) => text !== same.written[at]!.text)) return edit;
  if (count === written.length) return [];
  return to === same.to ? { from: to, to, removed: [], written: written.slice(count) } : edit;
}

function areInOnePlace(own: Edit, edit: Edit): boolean {
  if (edit.from === edit.to && edit.written[0]!.path) return false;
  if (own.from < edit.to && edit.from < own.to) return true;
  if (own.to === edit.from) return areOneWord(own, edit);
  return edit.to === own.from && (areOneWord(edit, own) || isInReplacedBlock(own, edit));
}

/** Another block has come where the writer goes on. */
const isInReplacedBlock = (own: Edit, { removed, written }: Edit) =>
  !own.removed.length &&
  !own.written[0]!.path &&
  hasBlock(written) &&
  hasBlock(removed) &&
  removed.some(isWord);
const hasBlock = (tokens: Token[]) => tokens.some(({ path }) => path);

/** Nobody can tell what becomes of words that one has taken out and behind which the other has gone on. */
function areOneWord(first: Edit, next: Edit): boolean {
  const [before, behind] = [first, next].map(
    ({ removed, written }) => textIn(written) || textIn(removed),
  ) as [string, string];
  if (first.written.length && next.written.length)
    return /[\p{L}\p{M}\p{N}]$/u.test(before) && /^[\p{L}\p{M}\p{N}]/u.test(behind);
  return (!first.removed.length || !next.removed.length) && !areSentences(before, behind);
}

const areSentences = (first: string, next: string) =>
  /\n$/.test(first) ||
  /^\n/.test(next) ||
  (/[.!?…]["”’»)]*\s*$/.test(first) && (/\s$/.test(first) || /^\s+\S/.test(next)));

/** How often each word has the next one behind it, and how often a whole block is there. */
function pairsIn(tokens: Token[]): Map<string, number> {
  const counts = new Map<string, number>();
  const words = tokens.filter((token) => isWord(token) || token.content);
  for (const [at, { text, content }] of words.entries()) {
    const next = words[at + 1];
    if (!content && !next) continue;
    const key = content ? text : `${text} ${next!.text}`;
    counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  return counts;
}
