import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';
import type { DocumentRange } from './transactions';

/** What a text has replaced, and how it meets the writer's text beside it. */
export interface ReplacedPassage {
  original: Slice;
  start: Edge;
  end: Edge;
}

interface Edge {
  /** The number of blocks that the text has brought along here. At 0, its words continue a block of the writer. */
  depth: number;
  /** Whether a block of the writer was cut here, and is joined again when the text is removed. */
  isCut: boolean;
  /** The length of what was replaced beyond the passage: the borders of blocks that would have stayed empty. */
  margin: number;
}

/** The kinds of the blocks around the first or the last words of a text, from the outermost inwards. */
export function kindsAround(written: Node, side: 'firstChild' | 'lastChild'): string[] {
  const kinds: string[] = [];
  for (let node = written[side]; node && !node.isText; node = node[side]) kinds.push(node.type.name);
  return kinds;
}

/** Whether words can continue the writer's block: the same kinds of blocks stand around both. */
function canContinue($place: ResolvedPos, kinds: string[]): boolean {
  const outside = $place.depth - kinds.length;
  if (!$place.parent.isTextblock || outside < 0) return false;
  return kinds.every((kind, index) => {
    const { type, isTextblock } = $place.node(outside + index + 1);
    return type.name === kind || (isTextblock && kind === 'paragraph');
  });
}

/**
 * Puts a model's text in place of a passage, and replaces nothing else. Its first and last words continue the writer's
 * blocks if they can. Otherwise they have blocks of their own, and the blocks that the passage has cut end and begin
 * beside them. The second half of a cut block gets `restId`. By this id it is found and joined again when the text is
 * removed, also in a stored document.
 */
export function replacePassage(
  tr: Transform,
  { from, to }: DocumentRange,
  written: Node,
  restId: string,
): ReplacedPassage {
  const { doc } = tr;
  const [first, last] = [kindsAround(written, 'firstChild'), kindsAround(written, 'lastChild')];
  let [$from, $to] = [doc.resolve(from), doc.resolve(to)];
  const shared = $from.sharedDepth(to);
  const common = $from.node(shared).isTextblock ? shared - 1 : shared;

  const continuesStart = from < to && canContinue($from, first);
  // The depth at which the text stands.
  let depth = continuesStart ? $from.depth - first.length : common;
  const canHoldText = ({ type }: Node) =>
    written.children.every((block) => type.contentMatch.matchType(block.type));
  while (!continuesStart && !canHoldText($from.node(depth))) depth -= 1;

  // The depth at which the writer's text goes on: in the same list item, for example.
  const outermost = Math.min(depth, common);
  let restDepth = outermost;
  const isSameKind = (at: number) => {
    const [{ type, attrs }, other] = [$to.node(at), $from.node(at)];
    return other.hasMarkup(type, { ...attrs, id: other.attrs.id });
  };
  while (restDepth < Math.min(depth, $to.depth - 1) && isSameKind(restDepth + 1)) restDepth += 1;
  const continuesEnd =
    from < to && restDepth === depth && $to.depth - last.length === depth && canContinue($to, last);

  if (!continuesStart) $from = outOfEmptied($from, depth, -1);
  if (!continuesEnd) $to = outOfEmptied($to, restDepth, 1);
  const start = {
    depth: continuesStart ? 0 : first.length,
    isCut: !continuesStart && $from.depth > depth,
    margin: from - $from.pos,
  };
  const end = {
    depth: continuesEnd ? 0 : last.length + depth - restDepth,
    isCut: !continuesEnd && $to.depth > restDepth,
    margin: $to.pos - to,
  };

  const within = (content: Fragment, inner: number, outer: number): Fragment =>
    inner > outer ? within(Fragment.from($from.node(inner).copy(content)), inner - 1, outer) : content;
  const cut = start.isCut ? within(Fragment.empty, $from.depth, depth) : Fragment.empty;
  let content = within(cut.append(written.content), depth, restDepth);
  if (end.isCut) content = content.addToEnd(beginningOfRest($to, restDepth, restId));
  content = within(content, restDepth, outermost);
  const original = doc.slice($from.pos, $to.pos);
  const slice = new Slice(content, $from.depth - outermost, $to.depth - outermost);
  tr.step(new ReplaceStep($from.pos, $to.pos, slice));
  return { original, start, end };
}

/** Moves an end of a passage across the borders of the blocks of which nothing would remain beside it. */
function outOfEmptied($end: ResolvedPos, depth: number, side: -1 | 1): ResolvedPos {
  const { doc } = $end;
  let $at = $end;
  while ($at.depth > depth && $at.pos === (side < 0 ? $at.start() : $at.end()))
    $at = doc.resolve($at.pos + side);
  if ($at.depth === depth || $at.parent.isTextblock) return $at;
  const $text = doc.resolve(nextText(doc, $at.pos, side));
  return $text.parent.isTextblock ? $text : $end;
}

/** The next place for text that is reached across the borders of blocks alone, or the same position if there is none. */
function nextText(doc: Node, position: number, side: -1 | 1): number {
  for (let at = position; at >= 0 && at <= doc.content.size; at += side) {
    const $at = doc.resolve(at);
    if ($at.parent.isTextblock) return at;
    if ((side < 0 ? $at.nodeBefore : $at.nodeAfter)?.isLeaf) break;
  }
  return position;
}

/** The beginning of the cut blocks that go on behind a text. */
function beginningOfRest($to: ResolvedPos, depth: number, id: string): Node {
  let rest = $to.parent.type.create({ ...$to.parent.attrs, id });
  for (let at = $to.depth - 1; at > depth; at--)
    rest = $to.node(at).type.createAndFill($to.node(at).attrs, rest)!;
  return rest;
}

/** The range that a text has taken, and that the original takes again. `words` is the range of its words. */
export function placeOfText(
  doc: Node,
  words: DocumentRange,
  { start, end }: ReplacedPassage,
  restId: string,
): DocumentRange {
  const [$first, $last] = [doc.resolve(words.from), doc.resolve(words.to)];
  const outermost = ({ depth }: ResolvedPos, edge: Edge) => Math.max(depth - edge.depth + 1, 1);
  const from = start.depth ? $first.before(outermost($first, start)) : words.from;
  let to = end.depth ? $last.after(outermost($last, end)) : words.to;
  if (end.isCut)
    doc.nodesBetween(to, doc.content.size, (node, position) => {
      if (node.attrs.id === restId) to = position + 1;
      return !node.isTextblock;
    });
  return { from: start.isCut ? nextText(doc, from, -1) : from, to };
}
