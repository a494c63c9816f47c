import { childNodes, type DocumentNode } from '#shared/documents/index';

// Models see a poem in one paragraph, with blank lines between its stanzas, as several paragraphs. While such a text is
// changed, each stanza is a block of its own.

export const STANZAS = 'stanzas';
export const STANZA_BREAK = 'stanzaBreak';

const isBreak = (node?: DocumentNode) => node?.type === 'hardBreak';

export function splitStanzas(block: DocumentNode): DocumentNode {
  const parts: DocumentNode[] = [];
  // A stanza may move to another place. The id stays with the paragraph.
  const { id: _, ...attrs } = block.attrs ?? {};
  const inline = childNodes(block);
  inline.forEach((node, index) => {
    const isBlankLine = isBreak(node) && (isBreak(inline[index - 1]) || isBreak(inline[index + 1]));
    const type = isBlankLine ? STANZA_BREAK : block.type;
    if (parts.at(-1)?.type !== type) parts.push({ ...block, attrs, type, content: [] });
    parts.at(-1)!.content!.push(node);
  });
  return parts.length > 1 ? { ...block, type: STANZAS, content: parts } : block;
}

export function joinStanzas(container: DocumentNode): DocumentNode {
  const stanzas = childNodes(container);
  const content = stanzas.flatMap((part, index) => {
    const hasOwnBreak = [part, stanzas[index - 1]].some((one) => !one || one.type === STANZA_BREAK);
    return [...(hasOwnBreak ? [] : [{ type: 'hardBreak' }, { type: 'hardBreak' }]), ...childNodes(part)];
  });
  const { type } = stanzas.find((part) => part.type !== STANZA_BREAK)!;
  return { ...container, type, content };
}
