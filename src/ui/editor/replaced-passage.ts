import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model';
import { ReplaceStep } from '@tiptap/pm/transform';
import type { DocumentRange } from './transactions';

/**
 * Finds the step that replaces a passage by a model's text, and nothing else. The first words go on in the writer's block
 * before the passage, and the last ones in the block behind it, if these are of the same kind. All others get blocks of
 * their own. `starts` says whether the first words may go on, must, or must not. The block behind the text gets `restId`.
 */
export function replacePassage(
  doc: Node,
  { from, to }: DocumentRange,
  written: Node,
  restId: string,
  starts = from < to ? [true, false] : [false],
): ReplaceStep | undefined {
  /** Puts the text into the writer's block at a depth, if it fits there. */
  const putAt = (depth: number, goesOn: boolean) => {
    const $from = goesOn ? doc.resolve(from) : outOfEmptied(doc.resolve(from), depth, -1);
    const $to = outOfEmptied(doc.resolve(to), depth, 1);
    const [before, after] = [blocksAround($from, depth), blocksAround($to, depth, restId)];
    // Paragraphs within a list become its items.
    const content = written.children.map((block) => {
      const around = $from.node(depth).type.contentMatch.findWrapping(block.type) ?? [];
      return around.reduceRight((inner, type) => type.create(null, inner), block);
    });
    const first = goesOn && before ? goOn(before, written.firstChild!, 0) : null;
    if (goesOn && !first) return [];
    if (first) content[0] = first;
    else if (before) content.unshift(before);
    // A text of a single block can only go on at both ends if the blocks there can become one.
    const isJoint = first !== null && written.childCount === 1;
    const canGoOn = after && (goesOn || from < to) && (!isJoint || after.type === first.type);
    const last = canGoOn ? goOn(after, isJoint ? first : written.lastChild!, -1) : null;
    if (last) content[content.length - 1] = last;
    else if (after) content.push(after);
    const slice = new Slice(Fragment.from(content), $from.depth - depth, $to.depth - depth);
    const step = new ReplaceStep($from.pos, $to.pos, slice);
    const changed = step.apply(doc).doc;
    return changed ? { step, changed } : [];
  };
  const shared = doc.resolve(from).sharedDepth(to);
  const depths = Array.from({ length: shared + 1 }, (_, index) => shared - index);
  const possible = starts.flatMap((goesOn) => depths.flatMap((depth) => putAt(depth, goesOn)));
  // The first way is taken, unless it leaves an empty line where a list item has lost its own, and another does not.
  const best = possible.find(({ step, changed }) => !hasEmptyLine(changed, step)) ?? possible[0];
  return best && withoutSameEnds(doc, best.changed, best.step);
}

/**
 * Leaves out the ends of the last blocks if they stay alike. A caret there then stays in its line, and so does the place
 * of a step that the writer can undo.
 */
function withoutSameEnds(doc: Node, changed: Node, { from, to, slice }: ReplaceStep): ReplaceStep {
  let [end, newEnd] = [to, from + slice.size];
  const isSame = () => {
    const type = doc.resolve(end).nodeBefore?.type;
    return type?.isBlock && type === changed.resolve(newEnd).nodeBefore?.type;
  };
  for (; end > from && isSame(); end--) newEnd--;
  return new ReplaceStep(from, end, changed.slice(from, newEnd));
}

function hasEmptyLine(doc: Node, { from, slice }: ReplaceStep): boolean {
  let isFound = false;
  doc.nodesBetween(from, from + slice.size, (node) => {
    isFound ||= node.isTextblock && !node.content.size;
  });
  return isFound;
}

/** Moves an end of a passage out of the blocks of which nothing would remain beside it. */
function outOfEmptied($end: ResolvedPos, depth: number, side: -1 | 1): ResolvedPos {
  const isEmptied = $end.depth > depth && $end.pos === (side < 0 ? $end.start() : $end.end());
  return isEmptied ? outOfEmptied($end.doc.resolve($end.pos + side), depth, side) : $end;
}

/**
 * The blocks around a place, from the one below `depth` inwards, without their content. With `restId` they go on behind a
 * text. A list item that has lost its first line then gets an empty one.
 */
function blocksAround($place: ResolvedPos, depth: number, restId?: string): Node | null {
  let block: Node | null = null;
  for (let at = $place.depth; at > depth; at--) {
    const { type, attrs, content } = $place.node(at);
    const line = restId ? type.contentMatch.fillBefore(content, true, $place.index(at)) : null;
    const inner = (line ?? Fragment.empty).append(Fragment.from(block));
    block = type.create(restId && !block ? { ...attrs, id: restId } : attrs, inner);
  }
  return block;
}

/** Puts the words of a block into blocks of the writer. Returns null if they are of other kinds. */
function goOn(own: Node, block: Node, at: 0 | -1): Node | null {
  if (own.isTextblock) {
    const isAlike = block.isTextblock && ['paragraph', own.type.name].includes(block.type.name);
    return isAlike ? own.copy(block.content) : null;
  }
  // Sections have settings, so that two of them cannot become one.
  const isAlike = own.type === block.type && !('collapsed' in own.attrs);
  const inside = isAlike ? [...block.children] : [block];
  const [inner, ...others] = own.children;
  if (!inner) return isAlike ? own.copy(block.content) : null;
  const joined = goOn(inner, inside.at(at)!, at);
  return joined && own.copy(Fragment.from([...inside.with(at, joined), ...others]));
}
