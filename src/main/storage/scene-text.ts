import {
  docToPlainText,
  type EditorDocument,
  parseEditorDocument,
  plainTextToDoc,
} from '#shared/documents/index';
import { hashText } from './hashes';

/** The words of the manuscript. Beats are the writer's instructions and no part of it. */
export function manuscriptText(content: EditorDocument | null | undefined): string {
  return content ? docToPlainText(content, { excludeNodeTypes: ['beat'] }) : '';
}

/** Equal documents have equal hashes, wherever they are taken. */
export function contentHash(content: EditorDocument | null | undefined): string {
  return storedContentHash(JSON.stringify(content ?? null));
}

/** The hash of a document from the JSON text that the database holds of it. */
export function storedContentHash(json: string | Buffer | null): string {
  return hashText(json ?? 'null');
}

/** A damaged text looks empty in the editor. A version that is made of it holds all that is there. */
export function readStoredText(json: string | null): EditorDocument | null {
  if (json === null) return null;
  return parseEditorDocument(json) ?? plainTextToDoc(json);
}

/** What a revision keeps of a scene's document. */
export function revisionContent(content: EditorDocument | null | undefined) {
  return {
    contentJson: content ?? null,
    contentText: manuscriptText(content),
    contentHash: contentHash(content),
  };
}
