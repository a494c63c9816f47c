import {
  childNodes,
  type DocumentNode,
  docToPlainText,
  type EditorDocument,
  parseEditorDocument,
} from '#shared/documents/index';
import { isHiddenSection } from '#shared/kept-from-ai';

/**
 * The text with which a model replaces another, with the sections that were hidden from it: it cannot have meant to
 * remove them. They stay beside the blocks that they stood beside, and at the end when those are gone.
 */
export function keepHiddenSections(before: unknown, after: EditorDocument | null): EditorDocument | null {
  const stored = parseEditorDocument(before);
  if (!stored || hiddenIn(stored).length === 0) return after;
  return { type: 'doc', content: merge(childNodes(stored), childNodes(after ?? { type: 'doc' })) };
}

function merge(before: DocumentNode[], after: DocumentNode[]): DocumentNode[] {
  const merged = [...after];
  let place = 0;
  let isKnown = true;
  let homeless: DocumentNode[] = [];
  for (const block of before) {
    if (isHiddenSection(block)) {
      if (isKnown) merged.splice(place++, 0, block);
      else homeless.push(block);
      continue;
    }
    const at = merged.findIndex((candidate, index) => index >= place && isSameBlock(candidate, block));
    isKnown = at >= 0;
    if (!isKnown) {
      homeless.push(...hiddenIn(block));
      continue;
    }
    if (hiddenIn(block).length)
      merged[at] = { ...merged[at]!, content: merge(childNodes(block), childNodes(merged[at]!)) };
    merged.splice(at, 0, ...homeless);
    place = at + homeless.length + 1;
    homeless = [];
  }
  return [...merged, ...homeless];
}

function hiddenIn(node: DocumentNode): DocumentNode[] {
  return childNodes(node).flatMap((child) => (isHiddenSection(child) ? [child] : hiddenIn(child)));
}

function isSameBlock(one: DocumentNode, other: DocumentNode): boolean {
  if (one.type !== other.type) return false;
  if (one.attrs?.id && one.attrs.id === other.attrs?.id) return true;
  const words = (node: DocumentNode) => docToPlainText(node, { excludeAiHiddenSections: true });
  return words(one) !== '' && words(one) === words(other);
}
