import { childNodes, type DocumentNode, docToPlainText, type EditorDocument } from '#shared/documents/index';

/**
 * The writer's instruction in a beat, and the text that stands before it. A beat can stand at any depth, inside a
 * section for example.
 */
export function splitSceneAtBeat(
  content: EditorDocument | null,
  beatId: string,
): { message: string; textBefore: string } {
  const read = (node: DocumentNode | null) => docToPlainText(node, { excludeAiHiddenSections: true });
  const found = content && cutBefore(content, beatId);
  return found
    ? { message: read(found.beat), textBefore: read(found.before) }
    : { message: '', textBefore: read(content) };
}

/** The node with only what precedes the beat in it. */
function cutBefore(node: DocumentNode, beatId: string): { beat: DocumentNode; before: DocumentNode } | null {
  const children = childNodes(node);
  for (const [index, child] of children.entries()) {
    const passed = children.slice(0, index);
    if (child.type === 'beat' && child.attrs?.id === beatId) {
      return { beat: child, before: { ...node, content: passed } };
    }
    const inside = cutBefore(child, beatId);
    if (inside) return { beat: inside.beat, before: { ...node, content: [...passed, inside.before] } };
  }
  return null;
}
