import { childNodes, type DocumentNode } from '#shared/documents/index';

// A poem in one paragraph, its stanzas parted by blank lines, reads like several paragraphs. While the text is changed
// it is as many blocks in a holder of their own.

export const STANZAS = 'stanzas';
export const STANZA_BREAK = 'stanzaBreak';

const isBreak = (node?: DocumentNode) => node?.type === 'hardBreak';

export function partStanzas(block: DocumentNode): DocumentNode {
  const parts: DocumentNode[] = [];
  const inline = childNodes(block);
  inline.forEach((node, index) => {
    const isBlankLine = isBreak(node) && (isBreak(inline[index - 1]) || isBreak(inline[index + 1]));
    const type = isBlankLine ? STANZA_BREAK : block.type;
    if (parts.at(-1)?.type !== type) parts.push({ ...block, type, content: [] });
    parts.at(-1)!.content!.push(node);
  });
  return parts.length > 1 ? { ...block, type: STANZAS, content: parts } : block;
}

export function joinStanzas(holder: DocumentNode): DocumentNode {
  const stanzas = childNodes(holder);
  const content = stanzas.flatMap((part, index) => {
    const isParted = [part, stanzas[index - 1]].some((one) => !one || one.type === STANZA_BREAK);
    return [...(isParted ? [] : [{ type: 'hardBreak' }, { type: 'hardBreak' }]), ...childNodes(part)];
  });
  const { type } = stanzas.find((part) => part.type !== STANZA_BREAK)!;
  return { ...holder, type, content };
}
