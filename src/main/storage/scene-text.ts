import { createHash } from 'node:crypto';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';

/** The words of the manuscript. Beats are the writer's instructions and no part of it. */
export function manuscriptText(content: EditorDocument | null | undefined): string {
  return content ? docToPlainText(content, { excludeNodeTypes: ['beat'] }) : '';
}

/** Equal documents have equal hashes, wherever they are taken. */
export function contentHash(content: EditorDocument | null | undefined): string {
  return storedContentHash(JSON.stringify(content ?? null));
}

/** The same of a document as the database holds it. */
export function storedContentHash(json: string | null): string {
  return createHash('sha256')
    .update(json ?? 'null')
    .digest('hex');
}
