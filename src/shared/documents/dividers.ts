import { childNodes, type DocumentNode } from './document';

/** The form of a divider in plain text. */
export const WRITTEN_DIVIDER = '* * *';

/** Replaces dividers with text, because they have no words and would be missing in plain text. */
export function withWrittenDividers<Node extends DocumentNode>(
  node: Node | null | undefined,
  divider = WRITTEN_DIVIDER,
): Node | undefined {
  if (!node) return undefined;
  if (node.type === 'horizontalRule')
    return { ...node, type: 'paragraph', content: [{ type: 'text', text: divider }] };
  return {
    ...node,
    content: node.content && childNodes(node).map((child) => withWrittenDividers(child, divider)!),
  };
}
