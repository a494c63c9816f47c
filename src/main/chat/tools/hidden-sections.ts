import {
  childNodes,
  type DocumentNode,
  docToPlainText,
  type EditorDocument,
  parseEditorDocument,
} from '#shared/documents/index';
import { hiddenSectionsIn, isHiddenSection } from '#shared/kept-from-ai';

/**
 * Adds the hidden sections of the old text to the text that replaces it: the model did not see them and cannot have
 * meant to delete them. Each stays after the block that it followed. If that block is gone, it goes before the next one
 * that is still there, or to the end.
 */
export function keepHiddenSections(before: unknown, after: EditorDocument | null): EditorDocument | null {
  const stored = parseEditorDocument(before);
  if (!stored || hiddenSectionsIn(stored).length === 0) return after;
  return { type: 'doc', content: merge(childNodes(stored), childNodes(after ?? { type: 'doc' })) };
}

function merge(before: DocumentNode[], after: DocumentNode[]): DocumentNode[] {
  const merged = [...after];
  /** The index after the last block that both texts contain. */
  let position = 0;
  let isPreviousBlockKept = true;
  /** Hidden sections whose block is gone. */
  let displaced: DocumentNode[] = [];
  for (const block of before) {
    if (isHiddenSection(block)) {
      if (isPreviousBlockKept) merged.splice(position++, 0, block);
      else displaced.push(block);
      continue;
    }
    const index = merged.findIndex(
      (other, otherIndex) => otherIndex >= position && isSameBlock(other, block),
    );
    isPreviousBlockKept = index >= 0;
    if (!isPreviousBlockKept) {
      displaced.push(...hiddenSectionsIn(block));
      continue;
    }
    if (hiddenSectionsIn(block).length)
      merged[index] = { ...merged[index]!, content: merge(childNodes(block), childNodes(merged[index]!)) };
    merged.splice(index, 0, ...displaced);
    position = index + displaced.length + 1;
    displaced = [];
  }
  return [...merged, ...displaced];
}

function isSameBlock(one: DocumentNode, other: DocumentNode): boolean {
  if (one.type !== other.type) return false;
  if (one.attrs?.id && one.attrs.id === other.attrs?.id) return true;
  const textOf = (node: DocumentNode) => docToPlainText(node, { excludeAiHiddenSections: true });
  return textOf(one) !== '' && textOf(one) === textOf(other);
}
