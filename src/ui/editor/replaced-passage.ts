import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model';
import { ReplaceStep } from '@tiptap/pm/transform';
import type { DocumentRange } from './transactions';

/**
 * Finds the step that replaces a passage by a model's text, and nothing else. The first words continue the writer's block
 * before the passage, and the last words join the one behind it, if these are of the same kind. All others get blocks of
 * their own, and so do all words of new text. If the text cuts a paragraph in two, the second half gets the id `restId`.
 * The first version of the text that can continue the writer's block is taken.
 */
export function replacePassage(
  doc: Node,
  passage: DocumentRange,
  versions: Node[],
  restId: string,
  isNew = passage.from === passage.to,
): ReplaceStep {
  const sharedDepth = doc.resolve(passage.from).sharedDepth(passage.to);
  // Text that does not fit into the writer's innermost block is put into one further out.
  const ways = isNew ? [] : versions.map((written) => ({ written, continuesBlock: true }));
  for (const way of [...ways, { written: versions.at(-1)!, continuesBlock: false }])
    for (let depth = sharedDepth; depth >= 0; depth--) {
      const step = putAt(depth, way);
      if (step) return step;
    }
  throw new Error('The text fits nowhere');

  function putAt(depth: number, { written, continuesBlock }: (typeof ways)[number]): ReplaceStep | null {
    const $from = outOfEmptied(doc.resolve(passage.from), depth, -1);
    const $to = outOfEmptied(doc.resolve(passage.to), depth, 1);
    // Paragraphs within a list become its items.
    let blocks = written.children.map((block) => {
      const around = $from.node(depth).type.contentMatch.findWrapping(block.type) ?? [];
      return around.reduceRight((inner, type) => type.create(null, inner), block);
    });
    // The writer's blocks around both ends of the passage, still empty. The words before and behind it stay in them.
    const $before = continuesBlock ? doc.resolve(passage.from) : $from;
    let before: Node | undefined;
    for (let at = $before.depth; at > depth; at--) before = $before.node(at).copy(Fragment.from(before));
    let behind: Node | undefined;
    for (let at = $to.depth; at > depth; at--) {
      const { type, attrs, content } = $to.node(at);
      // A block that the text cuts in two keeps its id only for the first half.
      const id = at > sharedDepth ? attrs.id : at === $to.depth ? restId : null;
      let inside = Fragment.from(behind);
      const lostLine = type.contentMatch.fillBefore(content, true, $to.index(at))!.firstChild;
      if (lostLine) {
        // A list item without its first line gets the last line of the text instead.
        const { others, words } = splitLastLine(blocks);
        blocks = others;
        inside = Fragment.from(lostLine.copy(words)).append(inside);
      }
      behind = type.create({ ...attrs, id }, inside);
    }
    const first = continuesBlock && before && blocks[0] && joinBlocks(before, blocks[0], 0);
    if (continuesBlock && !first) return null;
    // A single block can only be joined at both ends if the writer's blocks there can become one.
    const isOnlyBlock = first && blocks.length === 1 && $to.parent.isTextblock && !behind?.textContent;
    const isWithinBlock = isOnlyBlock && `${before}` === `${behind}`;
    if (first) blocks[0] = first;
    const joinsBehind = !isNew && !isOnlyBlock;
    const last = joinsBehind && behind && blocks[0] && joinBlocks(behind, blocks.at(-1)!, -1);
    if (last) blocks.pop();
    const end = isWithinBlock ? null : last || behind;
    const content = [first ? null : before, ...blocks, end].filter((block) => block != null);
    const slice = new Slice(Fragment.from(content), $from.depth - depth, $to.depth - depth);
    const changed = new ReplaceStep($from.pos, $to.pos, slice).apply(doc).doc;
    return changed && difference(doc, changed, doc.content.size - $to.pos);
  }
}

/** Moves an end of a passage out of the blocks of which nothing would remain beside it. */
function outOfEmptied($end: ResolvedPos, depth: number, side: -1 | 1): ResolvedPos {
  const isEmptied = $end.depth > depth && !(side < 0 ? $end.nodeBefore : $end.nodeAfter);
  return isEmptied ? outOfEmptied($end.doc.resolve($end.pos + side), depth, side) : $end;
}

/** The blocks without their last line, and the words of that line. */
function splitLastLine(blocks: readonly Node[]): { others: Node[]; words: Fragment } {
  const before = blocks.slice(0, -1);
  const last = blocks.at(-1);
  if (!last || last.isTextblock) return { others: before, words: last?.content ?? Fragment.empty };
  const { others, words } = splitLastLine(last.children);
  return { others: others.length ? [...before, last.copy(Fragment.from(others))] : before, words };
}

/** Puts the first or the last block of a text into empty blocks of the writer; null if they are of other kinds. */
function joinBlocks(own: Node, block: Node, at: 0 | -1): Node | null {
  // Sections have settings, so that two of them cannot become one.
  const isAlike = own.type === block.type && !('collapsed' in own.attrs);
  if (own.isTextblock)
    return !own.childCount && (isAlike || block.type.name === 'paragraph') ? own.copy(block.content) : null;
  const inside = isAlike ? [...block.children] : [block];
  const [inner, ...others] = own.children;
  const joined = inner && joinBlocks(inner, inside.at(at)!, at);
  if (joined) return own.copy(Fragment.from([...inside.with(at, joined), ...others]));
  // Items can stand before the rest of the writer's list. Behind its beginning, the text has to continue a line.
  const isList = at < 0 && isAlike && inside[0]!.type.name === 'listItem';
  return isList ? own.copy(Fragment.from([...inside, ...own.children])) : null;
}

/**
 * Finds the step from one version of a document to the next. Both end alike for `sizeBehind`. Blocks that also end alike
 * before it are left out: a caret there then stays in its line, and so does the place of a step that the writer can undo.
 */
export function difference(doc: Node, next: Node, sizeBehind: number): ReplaceStep {
  let [end, newEnd] = [doc.content.size - sizeBehind, next.content.size - sizeBehind];
  const start = Math.min(doc.content.findDiffStart(next.content) ?? end, end, newEnd);
  const blockBefore = (node: Node, position: number) => {
    const { nodeBefore } = node.resolve(position);
    return nodeBefore?.isBlock ? nodeBefore.type : null;
  };
  const isSame = () => blockBefore(doc, end) && blockBefore(doc, end) === blockBefore(next, newEnd);
  while (Math.min(end, newEnd) > start && isSame()) {
    end--;
    newEnd--;
  }
  return new ReplaceStep(start, end, next.slice(start, newEnd));
}
