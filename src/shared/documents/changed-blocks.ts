import type { DocumentNode } from './document';

/** The difference between two texts: these blocks replace the blocks `from` to `to` of the first one. */
export interface ChangedBlocks {
  from: number;
  to: number;
  blocks: DocumentNode[];
}

export const replaceBlocks = (text: readonly DocumentNode[], { from, to, blocks }: ChangedBlocks) =>
  text.toSpliced(from, to - from, ...blocks);

/** The two texts of a save. */
export interface SavedTexts {
  content?: unknown;
  /** The text from which the writer has continued. */
  __known?: unknown;
  /** The known text as a change of `content`. They share almost all blocks, and a long text takes long to send. */
  __knownBlocks?: ChangedBlocks;
}

/** Restores the known text of a save that was sent as a change of the new one. */
export function withKnownText<Save extends SavedTexts>({ __knownBlocks, ...save }: Save) {
  if (!__knownBlocks) return save;
  const { content } = save.content as { content: DocumentNode[] };
  return { ...save, __known: { type: 'doc', content: replaceBlocks(content, __knownBlocks) } };
}
