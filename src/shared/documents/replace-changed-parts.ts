import { Fragment, type Node } from '@tiptap/pm/model';
import { type Mapping, ReplaceStep, type Transform } from '@tiptap/pm/transform';
import { type Change, changesBetween } from '../sequence-diff';
import { type Token, tokenize } from './text-tokens';

/**
 * Replaces a text with another one by changing only the parts that differ. The caret and folded blocks stay as they are
 * in all other parts.
 */
export function replaceChangedParts(tr: Transform, incoming: Node): void {
  replaceBlocks(tr, 0, tr.doc, incoming);
}

/** Replaces the changed parts of the blocks in `holder`, which begin at `start`. */
function replaceBlocks(tr: Transform, start: number, holder: Node, incoming: Node): void {
  const blocks = moveBlocks(tr, start, holder, incoming);
  let position = start + holder.content.size;
  // The last change is made first, so that the positions of the earlier ones stay valid.
  for (const parts of matchBlocks(blocks, incoming.children).toReversed()) {
    const [before, after] = parts.map((part) => tr.doc.copy(Fragment.fromArray(part))) as [Node, Node];
    position -= before.content.size;
    if (before.eq(after)) continue;
    const [old, now] = [before, after].map(({ childCount, firstChild }) =>
      childCount === 1 ? firstChild : null,
    );
    if (old && now && isHolder(old) && old.sameMarkup(now)) replaceBlocks(tr, position + 1, old, now);
    else replaceWords(tr, position, before, after);
  }
}

/** Whether a block can hold others in any order, like a quote, a list or a section. A list item has to begin with a paragraph. */
const isHolder = (block: Node) => !block.isTextblock && block.type.name !== 'listItem';

/**
 * Brings the blocks that both texts have into the order of the other text, and returns them. The removal of a moved block and its
 * return mirror each other, so that the caret and every other place in the block goes along.
 */
function moveBlocks(tr: Transform, start: number, holder: Node, incoming: Node): Node[] {
  const newPlaces = new Map(incoming.children.map(({ attrs: { id } }, index) => [id, index]));
  let newPlace = -1;
  const blocks = holder.children.map((block, index) => {
    // A block that the other text lacks stays behind the one before it.
    if (block.attrs.id) newPlace = newPlaces.get(block.attrs.id) ?? newPlace;
    return { block, key: String(index), newPlace, removal: -1 };
  });
  const ordered = blocks.toSorted((one, other) => one.newPlace - other.newPlace);
  const [keys, newKeys] = [blocks, ordered].map((all) => all.map(({ key }) => key)) as [string[], string[]];
  const moved = new Set(changesBetween(keys, newKeys).flatMap(({ from, to }) => blocks.slice(from, to)));
  let position = start + holder.content.size;
  for (const each of blocks.toReversed()) {
    position -= each.block.nodeSize;
    if (!moved.has(each)) continue;
    each.removal = tr.steps.length;
    tr.delete(position, position + each.block.nodeSize);
  }
  for (const each of ordered) {
    if (moved.has(each)) {
      tr.insert(position, each.block);
      (tr.mapping as MirroringMapping).setMirror(each.removal, tr.steps.length - 1);
    }
    position += each.block.nodeSize;
  }
  return ordered.map(({ block }) => block);
}

/** The mapping of a change, with its undocumented method that tells which step brings back what another one has removed. */
type MirroringMapping = Mapping & { setMirror: (removal: number, insertion: number) => void };

/**
 * Matches the blocks that both texts have, so that each is compared by itself, which is much faster in a long text. A changed
 * paragraph beside a new or a missing one is compared together with that, because others may have split or joined them.
 */
function matchBlocks(before: readonly Node[], after: readonly Node[]): [Node[], Node[]][] {
  const keyOf = (block: Node) => block.attrs.id || block.textContent;
  const isChanged = (old?: Node, now?: Node) => old && now && !isHolder(old) && !old.eq(now);
  const matches: [Node[], Node[]][] = [];
  let [at, newAt] = [0, 0];
  const matchUntil = (end: number) => {
    while (at < end) matches.push([[before[at++]!], [after[newAt++]!]]);
  };
  for (const { from, to, newFrom, newTo } of changesBetween(before.map(keyOf), after.map(keyOf))) {
    matchUntil(from);
    const [old, now] = isChanged(before[from - 1], after[newFrom - 1]) ? matches.pop()! : [[], []];
    const next = isChanged(before[to], after[newTo]) ? 1 : 0;
    [at, newAt] = [to + next, newTo + next];
    matches.push([
      [...old, ...before.slice(from, at)],
      [...now, ...after.slice(newFrom, newAt)],
    ]);
  }
  matchUntil(before.length);
  return matches;
}

/** Replaces the changed words of the blocks that begin at `position`. */
function replaceWords(tr: Transform, position: number, before: Node, after: Node): void {
  const formOf = ({ type, attrs }: Node) => type.name + JSON.stringify(attrs);
  const [oldWords, newWords] = tokenize([before, after], formOf) as [Token[], Token[]];
  // No change may replace the end of a lone paragraph: a caret there would move to the next one.
  const isParagraph = [before, after].every(
    ({ childCount, firstChild }) => childCount === 1 && firstChild!.isTextblock,
  );
  const closing = isParagraph ? 1 : 0;
  /** The positions of a changed part: from the end of the word before it to the beginning of the word after it. */
  const rangeOf = (text: Node, words: Token[], from: number, to: number) =>
    [words[from - 1]?.to ?? 0, words[to]?.from ?? text.content.size - closing] as const;
  for (const { from, to, newFrom, newTo } of changedWords(oldWords, newWords)) {
    const slice = after.slice(...rangeOf(after, newWords, newFrom, newTo));
    const [start, end] = rangeOf(before, oldWords, from, to);
    tr.step(new ReplaceStep(position + start, position + end, slice));
  }
}

/**
 * Finds the changed words, from the last to the first. Words are looked for in their own block before all others, to which they may
 * have been moved.
 */
function changedWords(before: Token[], after: Token[]): Change[] {
  // In this order, a sentence that was added behind "It rained." begins behind the full stop, and not before it.
  const [old, now] = [before, after].map((words) => comparedKeys(words).toReversed()) as [Keys[], Keys[]];
  const compare = (kind: keyof Keys) => (part: Change) =>
    changesBetween(
      old.slice(part.from, part.to).map((keys) => keys[kind]),
      now.slice(part.newFrom, part.newTo).map((keys) => keys[kind]),
    ).map(({ from, to, newFrom, newTo }) => ({
      from: part.from + from,
      to: part.from + to,
      newFrom: part.newFrom + newFrom,
      newTo: part.newFrom + newTo,
    }));
  return compare('inBlock')({ from: 0, to: old.length, newFrom: 0, newTo: now.length })
    .flatMap(compare('anywhere'))
    .map(({ from, to, newFrom, newTo }) => ({
      from: old.length - to,
      to: old.length - from,
      newFrom: now.length - newTo,
      newTo: now.length - newFrom,
    }));
}

/** The keys by which a word is found in its own block, and in all blocks. */
interface Keys {
  inBlock: string;
  anywhere: string;
}

/**
 * The keys contain what the blocks around a word can hold, so that a change begins and ends in similar blocks in both texts. The
 * editor cannot join a list with a section.
 */
function comparedKeys(tokens: Token[]): Keys[] {
  let [around, id] = ['', ''];
  return tokens.map(({ key, marks, path, sharedDepth }) => {
    if (path) {
      id = path.at(-1)!.attrs.id;
      around = path
        .slice(0, -1)
        .map(({ type }) => type.spec.content)
        .join();
    }
    const anywhere = `${around} ${sharedDepth} ${marks.length ? JSON.stringify(marks) : ''} ${key}`;
    return { inBlock: `${id} ${anywhere}`, anywhere };
  });
}
