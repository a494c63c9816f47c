/*
 * Finds ranges in a document: the extent of one AI call's marked text, and the bounds of the text
 * block at a position. Both lookups answer null when there is nothing to find.
 */
import type { MarkType, Node } from '@tiptap/pm/model';
import type { EditorState } from '@tiptap/pm/state';
import type { DocumentRange } from './transactions';

/** From the first to the last text of one AI call, with whatever stands between. */
export function findMarkRange({ doc }: EditorState, type: MarkType, callId: string): DocumentRange | null {
  let range: DocumentRange | null = null;
  doc.descendants((node, position) => {
    if (!node.isText || !node.marks.some((mark) => mark.type === type && mark.attrs.callId === callId))
      return;
    const to = position + node.nodeSize;
    // Nodes come in document order, so only the end moves: texts at 5–9 and 20–24 give 5–24.
    range = range ? { from: range.from, to } : { from: position, to };
  });
  return range;
}

/**
 * `resolve` throws for positions outside this range.
 */
export const clampDocPosition = (doc: Node, position: number): number =>
  Math.min(Math.max(position, 0), doc.content.size);

/**
 * The node range includes the block's own borders: a first paragraph "abc" has node 0–5 and
 * content 1–4.
 */
export interface TextblockRange {
  nodeFrom: number;
  nodeTo: number;
  contentFrom: number;
  contentTo: number;
}

/** The innermost text block around the position. */
export function textblockRangeAt(doc: Node, position: number): TextblockRange | null {
  const resolved = doc.resolve(clampDocPosition(doc, position));
  // Stops above depth 0, because the document itself has no position before it.
  for (let depth = resolved.depth; depth > 0; depth--) {
    if (!resolved.node(depth).isTextblock) continue;
    return {
      nodeFrom: resolved.before(depth),
      nodeTo: resolved.after(depth),
      contentFrom: resolved.start(depth),
      contentTo: resolved.end(depth),
    };
  }
  return null;
}
