import {
  type DocumentMark,
  type DocumentNode,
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

/** On the words of a model about which the writer has not decided yet. */
const waitingMark = 'aiInteraction';
const isWaitingMark = (mark: DocumentMark | null) => mark?.type === waitingMark;

/** A stored scene in which such words wait. Null for all others, and where it is damaged. */
const readWaiting = (json: string | Buffer | null) =>
  json?.includes(waitingMark) ? parseEditorDocument(String(json)) : null;

/** What the history knows of it. */
function withoutWaiting<Block extends DocumentNode>(block: Block): Block {
  if (!block.content) return block;
  const content = block.content.flatMap((child) => {
    const left = child.marks?.some(isWaitingMark) ? null : withoutWaiting(child);
    return left && (left.content?.length || !child.content?.length) ? left : [];
  });
  return { ...block, content };
}

/** The same scene when they are text like any other. */
export function withWaitingTaken(json: string | null): EditorDocument | null {
  const waiting = readWaiting(json);
  if (!waiting) return null;
  return JSON.parse(JSON.stringify(waiting), (name, value) => {
    if (name !== 'marks' || !Array.isArray(value) || !value.some(isWaitingMark)) return value;
    const marks = value.filter((mark) => !isWaitingMark(mark));
    return marks.length ? marks : undefined;
  });
}

/** From the JSON text that the database holds of a document. Equal documents have equal hashes, wherever they are taken. */
export function storedContentHash(json: string | Buffer | null): string {
  const waiting = readWaiting(json);
  return hashText(waiting ? JSON.stringify(withoutWaiting(waiting)) : (json ?? 'null'));
}

/** A damaged text looks empty in the editor. A version that is made of it holds all that is there. */
export function readStoredText(json: string | null): EditorDocument | null {
  if (json === null) return null;
  return parseEditorDocument(json) ?? plainTextToDoc(json);
}

/** What a revision keeps of a scene's document. */
export function revisionContent(content: EditorDocument | null | undefined) {
  const json = JSON.stringify(content ?? null);
  const waiting = readWaiting(json);
  const kept = waiting ? withoutWaiting(waiting) : (content ?? null);
  return { contentJson: kept, contentText: manuscriptText(kept), contentHash: storedContentHash(json) };
}
