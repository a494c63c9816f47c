import { childNodes, type DocumentNode, docToPlainText, type EditorDocument } from '#shared/documents/index';
import { proseForAi } from '#shared/kept-from-ai';

interface SceneAtBeat {
  /** The instruction in the beat. */
  message: string;
  /** The text before the beat, including the instructions of earlier beats. */
  textBefore: string;
  /** The same text without the instructions of beats. */
  proseBefore: string;
}

/**
 * Splits a scene at a beat, which may be nested in a section. If the beat was deleted, the whole scene is the text
 * before it.
 */
export function splitSceneAtBeat(content: EditorDocument | null, beatId: string): SceneAtBeat {
  const read = (node: DocumentNode | null) => docToPlainText(node, { excludeAiHiddenSections: true });
  const found = content && cutBefore(content, beatId);
  const before = found ? found.before : content;
  return {
    message: found ? read(found.beat) : '',
    textBefore: read(before),
    proseBefore: proseForAi(before),
  };
}

/** Copies the node with only the content before the beat. */
function cutBefore(node: DocumentNode, beatId: string): { beat: DocumentNode; before: DocumentNode } | null {
  const children = childNodes(node);
  for (const [index, child] of children.entries()) {
    const blocksBefore = children.slice(0, index);
    if (child.type === 'beat' && child.attrs?.id === beatId) {
      return { beat: child, before: { ...node, content: blocksBefore } };
    }
    const cutChild = cutBefore(child, beatId);
    if (cutChild)
      return { beat: cutChild.beat, before: { ...node, content: [...blocksBefore, cutChild.before] } };
  }
  return null;
}
