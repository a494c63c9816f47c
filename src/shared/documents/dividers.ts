import { childNodes, type DocumentNode } from './document';

/** How a divider is written where there are only words. */
export const WRITTEN_DIVIDER = '* * *';

/** A divider has no words, and would be missing among those of a document. */
export function withWrittenDividers<Node extends DocumentNode>(
  node: Node | null | undefined,
  sign = WRITTEN_DIVIDER,
): Node | undefined {
  if (!node) return undefined;
  if (node.type === 'horizontalRule')
    return { ...node, type: 'paragraph', content: [{ type: 'text', text: sign }] };
  return {
    ...node,
    content: node.content && childNodes(node).map((child) => withWrittenDividers(child, sign)!),
  };
}
