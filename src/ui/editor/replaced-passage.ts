import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model';
import { ReplaceStep } from '@tiptap/pm/transform';
import type { DocumentRange } from './transactions';

/**
 * Finds the step that replaces a passage by a model's text, and nothing else. The first words go on in the writer's block
 * before the passage, and the last ones in the block behind it, if these are of the same kind. All others get blocks of
 * their own, and so do all words of new text. If the text cuts a paragraph in two, the second half gets `restId`.
 */
export function replacePassage(
  doc: Node,
  { from, to }: DocumentRange,
  written: Node,
  restId: string,
  isNew = from === to,
): ReplaceStep {
  const shared = doc.resolve(from).sharedDepth(to);
  /** Puts the text into the writer's block at a depth, or into a higher one if it does not fit there. */
  const putAt = (depth: number, goesOn: boolean): ReplaceStep => {
    const $from = outOfEmptied(doc.resolve(from), depth, -1);
    const $to = outOfEmptied(doc.resolve(to), depth, 1);
    // Paragraphs within a list become its items.
    const blocks = written.children.map((block) => {
      const around = $from.node(depth).type.contentMatch.findWrapping(block.type) ?? [];
      return around.reduceRight((inner, type) => type.create(null, inner), block);
    });
    // The blocks that the passage cuts, without their content before it and behind it.
    let after: Node | undefined;
    for (let at = $to.depth; at > depth; at--) {
      const { type, attrs, content } = $to.node(at);
      // A list item that has lost its first line gets the last line of the text.
      const lost = type.contentMatch.fillBefore(content, true, $to.index(at))!.firstChild;
      const line = Fragment.from(lost?.copy(takeLastLine(blocks)));
      const id = at > shared ? attrs.id : at === $to.depth ? restId : null;
      after = type.create({ ...attrs, id }, line.append(Fragment.from(after)));
    }
    const $before = goesOn ? doc.resolve(from) : $from;
    let before: Node | undefined;
    for (let at = $before.depth; at > depth; at--) before = $before.node(at).copy(Fragment.from(before));
    const first = goesOn && before && blocks[0] && goOn(before, blocks[0], 0);
    // A text of a single block can only go on at both ends if the blocks there can become one.
    const isJoint = first && blocks.length === 1 && $to.parent.isTextblock && !after?.textContent;
    const isEndFree = !isNew && (!isJoint || `${before}` === `${after}`);
    if (first) blocks[0] = first;
    const last = isEndFree && after && blocks[0] && goOn(after, blocks.at(-1)!, -1);
    if (last) blocks.pop();
    const content = [first ? null : before, ...blocks, last || after].filter((block) => block != null);
    const slice = new Slice(Fragment.from(content), $from.depth - depth, $to.depth - depth);
    const step = new ReplaceStep($from.pos, $to.pos, slice);
    const changed = first || !goesOn ? step.apply(doc).doc : null;
    if (changed) return difference(doc, changed, doc.content.size - $to.pos);
    return depth > 0 ? putAt(depth - 1, goesOn) : putAt(shared, false);
  };
  return putAt(shared, !isNew);
}

/** Moves an end of a passage out of the blocks of which nothing would remain beside it. */
function outOfEmptied($end: ResolvedPos, depth: number, side: -1 | 1): ResolvedPos {
  const isEmptied = $end.depth > depth && !(side < 0 ? $end.nodeBefore : $end.nodeAfter);
  return isEmptied ? outOfEmptied($end.doc.resolve($end.pos + side), depth, side) : $end;
}

/** Removes the last line from blocks, and returns its words. */
function takeLastLine(blocks: Node[]): Fragment {
  const last = blocks.pop();
  if (!last || last.isTextblock) return last?.content ?? Fragment.empty;
  const inside = [...last.children];
  const line = takeLastLine(inside);
  if (inside.length) blocks.push(last.copy(Fragment.from(inside)));
  return line;
}

/** Puts the words of a block into empty blocks of the writer. Returns null if they are of other kinds. */
function goOn(own: Node, block: Node, at: 0 | -1): Node | null {
  // Sections have settings, so that two of them cannot become one.
  const isAlike = own.type === block.type && !('collapsed' in own.attrs);
  if (own.isTextblock)
    return !own.childCount && (isAlike || block.type.name === 'paragraph') ? own.copy(block.content) : null;
  const inside = isAlike ? [...block.children] : [block];
  const [inner, ...others] = own.children;
  const joined = inner && goOn(inner, inside.at(at)!, at);
  if (joined) return own.copy(Fragment.from([...inside.with(at, joined), ...others]));
  const isList = isAlike && inside[0]!.type.name === 'listItem';
  return isList ? own.copy(Fragment.from([...inside, ...own.children])) : null;
}

/**
 * Finds the difference between two versions that end alike. The ends of its last blocks are left out if they stay alike: a
 * caret there then stays in its line, and so does the place of a step that the writer can undo.
 */
export function difference(doc: Node, next: Node, sizeBehind: number): ReplaceStep {
  let [end, newEnd] = [doc.content.size - sizeBehind, next.content.size - sizeBehind];
  const start = Math.min(doc.content.findDiffStart(next.content) ?? end, end, newEnd);
  const blockBefore = (node: Node, position: number) => {
    const { nodeBefore } = node.resolve(position);
    return nodeBefore?.isBlock ? nodeBefore.type : null;
  };
  const isSame = () => blockBefore(doc, end) && blockBefore(doc, end) === blockBefore(next, newEnd);
  for (; Math.min(end, newEnd) > start && isSame(); end--) newEnd--;
  return new ReplaceStep(start, end, next.slice(start, newEnd));
}
