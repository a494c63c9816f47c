import type { Node } from '@tiptap/pm/model';
import { docToMarkdown, docToPlainText } from '#shared/documents/index';
import { type DocumentRange, rangeTouchesNode } from '../../editor/transactions';

export const isBeat = ({ type }: Node) => type.name === 'beat';
export const isHiddenFromAi = ({ type, attrs }: Node) =>
  type.name === 'collapsible' && attrs.hideFromAi === true;

/**
 * The parts of a scene between its beats and the sections hidden from models. Those are never sent or replaced, even
 * when they are inside another section. What stands before `start` is left out.
 */
export function rewriteSceneSegments(doc: Node, start = 0): DocumentRange[] {
  const segments: DocumentRange[] = [];
  const isKept = (node: Node) => isBeat(node) || isHiddenFromAi(node);
  const collect = (parent: Node, start: number) => {
    let isOpen = false;
    parent.forEach((block, offset) => {
      const from = start + offset;
      const to = from + block.nodeSize;
      const holdsKept = rangeTouchesNode(doc, { from, to }, isKept);
      if (holdsKept && block.type.name === 'collapsible' && !isKept(block)) collect(block, from + 1);
      else if (!holdsKept && isOpen) segments.at(-1)!.to = to;
      else if (!holdsKept) segments.push({ from, to });
      isOpen = !holdsKept;
    });
  };
  collect(doc, 0);
  return segments
    .filter(({ to }) => to > start)
    .map((segment) => (segment.from < start ? withoutOuterBlanks(doc, { ...segment, from: start }) : segment))
    .filter(({ from, to }) => doc.textBetween(from, to).trim());
}

/**
 * A range from its first word to its last. A model returns no spaces at the ends, so its words would stick to their
 * neighbours.
 */
export function withoutOuterBlanks(doc: Node, { from, to }: DocumentRange): DocumentRange {
  const isBlank = (position: number) => !doc.textBetween(position, position + 1).trim();
  let [start, end] = [from, to];
  while (start < end && isBlank(start)) start += 1;
  while (end > start && isBlank(end - 1)) end -= 1;
  return { from: start, to: end };
}

const leftOut = { excludeNodeTypes: ['beat'], excludeAiHiddenSections: true };

/** The text of a passage as a model gets it. */
export function readPassage(doc: Node, { from, to }: DocumentRange) {
  const passage = doc.cut(from, to).toJSON();
  return {
    sourceText: docToPlainText(passage, leftOut).trim(),
    sourceMarkdown: docToMarkdown(passage, leftOut).trim(),
  };
}
