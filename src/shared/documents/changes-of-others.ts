import { Fragment, type Node, Slice } from '@tiptap/pm/model';
import { ReplaceStep, StepMap, Transform } from '@tiptap/pm/transform';
import { type Change, lcsDiff } from '../sequence-diff';
import { losesWords, movedHalfway, runsOf, textsOf } from './moved-words';
import {
  areApart,
  areSentences,
  formOf,
  type Marking,
  markingsBetween,
  type Tokens,
  tokenChanges,
  tokensOf,
  type Words,
  wordsIn,
} from './tokens';

export interface Manners {
  /** Sentences that were added to a block stand also without it. */
  keepsSentences?: boolean;
}

/** Versions of a text: the one that two authors know, and what each has made of it. */
export type Versions<Version> = [known: Version, own: Version, theirs: Version];

const each = <Version, Made>(versions: Versions<Version>, make: (version: Version, index: number) => Made) =>
  versions.map(make) as Versions<Made>;

/**
 * A three-way merge: it brings into a text what another author has changed in the one from which its writer has gone on.
 * Where both have changed the same words, the writer's stay. Answers whether everything has found its place.
 */
export function bringChanges(tr: Transform, known: Node, incoming: Node, manners: Manners = {}): boolean {
  const versions: Versions<Node> = [known, tr.doc, incoming];
  const fixed = new Set<string>();
  for (let round = 0; round < MOST_ROUNDS; round += 1) {
    const merge = new Merge(new Transform(tr.doc), manners, fixed);
    const isWhole = merge.bringBlocks(0, known, incoming);
    const found = movedHalfway(versions, merge.tr.doc).filter((run) => !fixed.has(run));
    for (const run of found) fixed.add(run);
    if (found.length) continue;
    if (isWhole || !losesWords(versions, merge.tr.doc)) for (const step of merge.tr.steps) tr.step(step);
    return isWhole;
  }
  return false;
}

/** Rounds after which the writer's text stays as it is. Each keeps back what the one before has moved only halfway. */
const MOST_ROUNDS = 8;

/** Letters of the longest part that is compared word by word: that takes time with their square. */
const LONGEST = 10_000;

class Merge {
  /** @param fixed Runs of words that can neither come nor go: at the other end of their way the writer has changed them. */
  constructor(
    readonly tr: Transform,
    private readonly manners: Manners,
    private readonly fixed: ReadonlySet<string>,
  ) {}

  /** Blocks of one holder, be it the text itself, a section or a list. The first of them begins at `start`. */
  bringBlocks(start: number, known: Node, incoming: Node): boolean {
    const $start = this.tr.doc.resolve(start);
    const holders: Versions<Node> = [known, $start.parent, incoming];
    const keys = keysOf(holders);
    const places = each(keys, (later) => placesIn(later, keys[0]));

    // A block that one has moved and the other has changed goes its way as both have changed it.
    for (const [at, key] of keys[0].entries()) {
      if (places.every((later) => later[at] !== undefined)) continue;
      const found = each(keys, (all) => all.indexOf(key));
      if (found.includes(-1)) continue;
      const blocks = each(holders, ({ children }, index) => [children[found[index]!]!]);
      if (blocks.every((block) => isSame(block, blocks[0]))) continue;
      const isWhole = this.bringPart($start.posAtIndex(found[1]), blocks);
      const joined = this.tr.doc.resolve(start).parent.child(found[1]);
      const [before, , after] = each(holders, (holder, index) =>
        holder.copy(holder.content.replaceChild(found[index]!, joined)),
      );
      return this.bringBlocks(start, before, after) && isWhole;
    }

    let isWhole = true;
    // Places before a change stay true: so the last part comes first.
    for (const [from, to] of partsOf(holders, places).toReversed()) {
      const blocks = each(holders, ({ children }, index) => children.slice(from[index], to[index]));
      isWhole = this.bringPart($start.posAtIndex(from[1]), blocks) && isWhole;
    }
    return isWhole;
  }

  private bringPart(start: number, blocks: Versions<Node[]>): boolean {
    const [known, own, theirs] = blocks;
    if (isSame(theirs, known) || isSame(theirs, own)) return true;
    const end = start + sizeOf(own);
    if (isSame(own, known)) return this.put(start, end, theirs, known);
    // What is new has its place also where both have begun.
    const isNew = (block: Node) => ![...known, ...own].some((other) => isSame([block], [other]));
    if (known.every((block) => block.isTextblock && !block.childCount))
      return this.put(end, end, theirs.filter(isNew));
    const isReplaced =
      known.length === theirs.length && known.every((block, at) => isOther(block, theirs[at]!));
    if (known.length > 1 && blocks.every(({ length }) => length === known.length)) {
      // Pairs do where others have come instead, or where it would take too long to look for words that have changed blocks.
      if (isReplaced || end - start > LONGEST) return this.bringPairs(start, blocks);
    }
    if (isReplaced) return false;
    const [block, ...others] = blocks.flatMap(([first, ...more]) => (first && !more.length ? first : []));
    const isOneHolder = others.length === 2 && others.every(({ type }) => type === block!.type);
    return isOneHolder && !block!.isTextblock && !block!.isLeaf
      ? this.bringInto(start, [block!, ...others] as Versions<Node>)
      : this.bringWords(start, blocks);
  }

  private bringPairs(start: number, blocks: Versions<Node[]>): boolean {
    const [known, own] = blocks;
    return known.reduceRight((isWhole, _, at) => {
      const pair = each(blocks, (all) => [all[at]!]);
      return this.bringPart(start + sizeOf(own.slice(0, at)), pair) && isWhole;
    }, true);
  }

  private put(from: number, to: number, blocks: Node[], known: Node[] = []): boolean {
    const [removed, written] = [known, blocks].map((all) => textsOf(Fragment.from(all)).join('\n'));
    const isFree = !this.isFixed(removed!, written!);
    if (isFree) replace(this.tr, from, to, new Slice(Fragment.from(blocks), 0, 0));
    return isFree;
  }

  private bringInto(start: number, [known, own, theirs]: Versions<Node>): boolean {
    const isEqual = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
    let isWhole = true;
    for (const [name, value] of Object.entries(theirs.attrs)) {
      if (name === 'id' || isEqual(value, known.attrs[name]) || isEqual(value, own.attrs[name])) continue;
      if (isEqual(own.attrs[name], known.attrs[name])) this.tr.setNodeAttribute(start, name, value);
      else isWhole = false;
    }
    return this.bringBlocks(start + 1, known, theirs) && isWhole;
  }

  private bringWords(start: number, blocks: Versions<Node[]>): boolean {
    const { tr } = this;
    const [known, own, theirs] = each(blocks, tokensOf);
    const [ownChanges, changes] = [tokenChanges(known, own), tokenChanges(known, theirs)];
    const [ownMarkings, markings] = [
      markingsBetween(known, own, ownChanges),
      markingsBetween(known, theirs, changes),
    ];
    const map = new StepMap(
      ownChanges.flatMap((change) => [
        known.places[change.from]!,
        known.places[change.to]! - known.places[change.from]!,
        own.places[change.end]! - own.places[change.start]!,
      ]),
    );
    const depth = tr.doc.resolve(start).depth + 1;

    let isWhole = true;
    for (const marking of markings) {
      const { from, to, mark, isAdded } = marking;
      const other = ownMarkings.find(
        (other) => other.mark.type === mark.type && other.from < to && from < other.to,
      );
      if (!other) setMark(tr, start + map.map(from), start + map.map(to, -1), marking);
      else if (other.isAdded !== isAdded || !other.mark.eq(mark)) isWhole = false;
    }
    for (const whole of changes.toReversed()) {
      const change = restOf(whole, theirs, ownChanges, own);
      if (!change) continue;
      const [from, to] = [known.places[change.from]!, known.places[change.to]!];
      const place = start + map.map(from);
      const slice = tr.doc
        .copy(Fragment.from(blocks[2]))
        .slice(theirs.places[change.start]!, theirs.places[change.end]!);
      const words = wordsIn(change, known, theirs);
      const isApart = (other: Change) => areApart(change, words, other, wordsIn(other, known, own));
      if (this.isFixed(words.removed, words.written)) isWhole = false;
      else if (ownChanges.every(isApart)) {
        replace(tr, place, place + to - from, slice);
        for (const marking of ownMarkings)
          if (marking.from <= from && to <= marking.to && marking.from < to && from < marking.to)
            setMark(tr, place, place + slice.size, marking);
      } else {
        // A new block has its place also where those around it have gone.
        const isBlock = from === to && theirs.keys[change.start]!.startsWith('<0');
        const $place = tr.doc.resolve(place);
        const behind = $place.depth < depth ? place : $place.after(depth);
        const added = isBlock
          ? slice
          : this.manners.keepsSentences && addedSentences(change, known, words, slice);
        if (added) replace(tr, behind, behind, added);
        isWhole &&= isBlock;
      }
    }
    return isWhole;
  }

  private isFixed(removed: string, written: string): boolean {
    if (!this.fixed.size) return false;
    const [gone, come] = [runsOf(removed), runsOf(written)];
    return [...gone, ...come].some((run) => this.fixed.has(run) && gone.includes(run) !== come.includes(run));
  }
}

function replace(tr: Transform, from: number, to: number, slice: Slice): void {
  try {
    tr.step(new ReplaceStep(from, to, slice));
  } catch {
    // A holder that would be empty gets what it has to hold.
    tr.replace(from, to, slice);
  }
}

/** Sentences that were written behind the last one of a block, as a block of their own. */
function addedSentences(
  { from, to }: Change,
  known: Tokens,
  { written }: Words,
  { content, openStart }: Slice,
): Slice | undefined {
  const before = known.words.slice(0, from).join('');
  if (from < to || openStart || known.keys[from] !== '>0' || !areSentences(before, written)) return;
  const { paragraph } = content.firstChild!.type.schema.nodes;
  const words = content.cut(written.length - written.trimStart().length);
  return new Slice(Fragment.from(paragraph!.create(null, words)), 0, 0);
}

const setMark = (tr: Transform, from: number, to: number, { mark, isAdded }: Marking) =>
  isAdded ? tr.addMark(from, to, mark) : tr.removeMark(from, to, mark);

const sizeOf = (blocks: Node[]) => blocks.reduce((size, { nodeSize }) => size + nodeSize, 0);

/** Parts of the versions that belong together: one begins with each block that is still there on both sides. */
function partsOf(
  holders: Versions<Node>,
  places: Versions<(number | undefined)[]>,
): [from: Versions<number>, to: Versions<number>][] {
  const parts: [Versions<number>, Versions<number>][] = [];
  let last: Versions<number> = [0, 0, 0];
  const partUntil = (next: Versions<number>) => {
    if (next.some((place, index) => place > last[index]!)) parts.push([last, next]);
    last = next;
  };
  for (const at of holders[0].children.keys()) {
    const next = each(places, (later) => later[at] ?? -1);
    if (next.includes(-1)) continue;
    partUntil(next);
    const [block, ...others] = each(holders, (holder, index) => [holder.child(next[index]!)]);
    if (others.every((other) => isSame(block, other))) last = each(next, (place) => place + 1);
  }
  partUntil(each(holders, ({ childCount }) => childCount));
  return parts;
}

/** A block is known by its id, or by its words and form where it has none that all know. */
function keysOf(holders: Versions<Node>): Versions<string[]> {
  const ids = holders.map(({ children }) => new Set(children.map(({ attrs }) => attrs.id)));
  const isShared = (id: unknown) => id && ids.every((all) => all.has(id));
  return each(holders, ({ children }) =>
    children.map((block) => (isShared(block.attrs.id) ? block.attrs.id : keyOf(block))),
  );
}

/** A block may have no id before an editor gives it one. */
const isOther = (one: Node, other: Node) => one.attrs.id && other.attrs.id && one.attrs.id !== other.attrs.id;

/** A block that has just got its id is no other one. */
const keyOf = (block: Node): string =>
  formOf(block) + (block.isTextblock ? JSON.stringify(block.content) : block.children.map(keyOf).join());

const isSame = (blocks: Node[], others: Node[]) =>
  blocks.length === others.length &&
  blocks.every((block, index) => {
    const other = others[index]!;
    return block.eq(other) || (block.nodeSize === other.nodeSize && keyOf(block) === keyOf(other));
  });

/** Places of the members of a sequence in a later one. */
function placesIn(after: string[], before: string[]): (number | undefined)[] {
  const places: (number | undefined)[] = [];
  let place = 0;
  for (const { type } of lcsDiff(before, after)) {
    if (type !== 'insert') places.push(type === 'equal' ? place : undefined);
    if (type !== 'delete') place += 1;
  }
  return places;
}

/** The rest of a change that the writer has made too, or a part of it. */
function restOf(change: Change, theirs: Tokens, ownChanges: Change[], own: Tokens): Change | undefined {
  const same = ownChanges.find(({ from, to }) => from === change.from && to === change.to);
  if (!same) return change;
  const written = own.keys.slice(same.start, same.end);
  const others = theirs.keys.slice(change.start, change.end);
  const isShared =
    !written.length === !others.length &&
    others.every((key, at) => at >= written.length || key === written[at]);
  if (!isShared) return change;
  const start = change.start + written.length;
  return start < change.end ? { ...change, from: change.to, start } : undefined;
}
