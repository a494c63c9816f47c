import { isDeepStrictEqual } from 'node:util';
import {
  type DocumentMark,
  type DocumentNode,
  docToPlainText,
  type EditorDocument,
  parseEditorDocument,
  plainTextToDoc,
} from '#shared/documents/index';
import { hashText } from './hashes';

/** The text of the manuscript, without beats, which are instructions for models. */
export function manuscriptText(content: EditorDocument | null | undefined): string {
  return content ? docToPlainText(content, { excludeNodeTypes: ['beat'] }) : '';
}

/** The mark on pending text: a model has written it, and the writer has neither accepted nor rejected it yet. */
export const PENDING_MARK = 'aiInteraction';
const isPendingMark = (mark: DocumentMark | null) => mark?.type === PENDING_MARK;

export const holdsPendingText = (content: EditorDocument | null) =>
  JSON.stringify(content).includes(PENDING_MARK);

/** Parses a stored scene that has pending text; null for all others and damaged ones. */
const readPending = (json: string | Buffer | null) =>
  json?.includes(PENDING_MARK) ? parseEditorDocument(String(json)) : null;

/** The id of the request that has written a node or the text in it. */
const requestIdOf = ({ marks, content }: DocumentNode): unknown =>
  marks?.find(isPendingMark)?.attrs?.callId ?? (content?.[0] && requestIdOf(content[0]));

/**
 * Removes pending text, which the history does not contain. If it was inserted in the middle of a paragraph, the second
 * half has the id of the request, and is joined to the first half again.
 */
function withoutPendingText<Block extends DocumentNode>(block: Block): Block {
  if (!block.content) return block;
  const content: DocumentNode[] = [];
  let removedId: unknown;
  for (const child of block.content) {
    const kept = child.marks?.some(isPendingMark) ? null : withoutPendingText(child);
    const before = content.at(-1);
    const hasOnlyPendingText = child.content?.length && !kept?.content?.length;
    if (!kept || hasOnlyPendingText) removedId = requestIdOf(child);
    else {
      if (before && removedId && child.attrs?.id === removedId) content.splice(-1, 1, joined(before, kept));
      else content.push(kept);
      removedId = undefined;
    }
  }
  return { ...block, content };
}

function joined(first: DocumentNode, second: DocumentNode): DocumentNode {
  const [before = [], [next, ...others] = []] = [first.content, second.content];
  const last = before.at(-1);
  const isOneText = last?.text && next?.text && isDeepStrictEqual(last.marks, next.marks);
  const middle = isOneText ? [{ ...last, text: last.text! + next.text }] : [last, next];
  return {
    ...first,
    content: [...before.slice(0, -1), ...middle.filter((node) => node !== undefined), ...others],
  };
}

/**
 * Adds the pending text of the present scene to another version of it, after the same blocks. Text whose block is missing
 * there is added at the end. Both are stored JSON.
 */
export function withPendingTextOf(present: string | null, text: string | null): string | null {
  const pendingDocument = readPending(present);
  return pendingDocument ? JSON.stringify(addPendingTextOf(pendingDocument, readStoredText(text))) : text;
}

function addPendingTextOf(present: EditorDocument, text: EditorDocument | null): EditorDocument | null {
  const pendingByBlock = new Map<unknown, DocumentNode[]>();
  const collect = ({ content = [] }: DocumentNode) => {
    let before: unknown;
    for (const block of content) {
      const pendingNodes = block.content?.filter(({ marks }) => marks?.some(isPendingMark));
      if (pendingNodes?.length)
        pendingByBlock.set(before, [
          ...(pendingByBlock.get(before) ?? []),
          { ...block, content: pendingNodes },
        ]);
      else before = block.attrs?.id;
      collect(block);
    }
  };
  collect(present);
  if (!pendingByBlock.size) return text;
  const removePendingAfter = ({ attrs }: DocumentNode) => {
    const blocks = attrs?.id ? pendingByBlock.get(attrs.id) : undefined;
    if (blocks) pendingByBlock.delete(attrs!.id);
    return blocks ?? [];
  };
  const fill = <Block extends DocumentNode>(block: Block): Block => ({
    ...block,
    ...(block.content && {
      content: block.content.flatMap((child) => [fill(child), ...removePendingAfter(child)]),
    }),
  });
  const filled = fill<EditorDocument>(text ?? { type: 'doc' });
  return { ...filled, content: [...(filled.content ?? []), ...[...pendingByBlock.values()].flat()] };
}

/** The scene with its pending text accepted. */
export function withPendingTextAccepted(json: string | null): EditorDocument | null {
  const pendingDocument = readPending(json);
  if (!pendingDocument) return null;
  return JSON.parse(JSON.stringify(pendingDocument), (name, value) => {
    if (name !== 'marks' || !Array.isArray(value) || !value.some(isPendingMark)) return value;
    const marks = value.filter((mark) => !isPendingMark(mark));
    return marks.length ? marks : undefined;
  });
}

/** The hash of a document, computed from its stored JSON without pending text. Equal documents have equal hashes. */
export function storedContentHash(json: string | Buffer | null): string {
  const pendingDocument = readPending(json);
  return hashText(pendingDocument ? JSON.stringify(withoutPendingText(pendingDocument)) : (json ?? 'null'));
}

/**
 * Reads a stored text. A damaged one, which the editor would show as empty, becomes plain text, so that its revision
 * loses nothing.
 */
export function readStoredText(json: string | null): EditorDocument | null {
  if (json === null) return null;
  return parseEditorDocument(json) ?? plainTextToDoc(json);
}

/** The content columns of a revision. */
export function revisionContent(content: EditorDocument | null | undefined) {
  const json = JSON.stringify(content ?? null);
  const pendingDocument = readPending(json);
  const kept = pendingDocument ? withoutPendingText(pendingDocument) : (content ?? null);
  return { contentJson: kept, contentText: manuscriptText(kept), contentHash: storedContentHash(json) };
}
