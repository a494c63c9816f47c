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

/** The words of the manuscript. Beats are the writer's instructions and no part of it. */
export function manuscriptText(content: EditorDocument | null | undefined): string {
  return content ? docToPlainText(content, { excludeNodeTypes: ['beat'] }) : '';
}

/** On new words of a model about which the writer has not decided yet. */
const waitingMark = 'aiInteraction';
const isWaitingMark = (mark: DocumentMark | null) => mark?.type === waitingMark;

/** A stored scene in which such words wait. Null for all others, and where it is damaged. */
const readWaiting = (json: string | Buffer | null) =>
  json?.includes(waitingMark) ? parseEditorDocument(String(json)) : null;

/** The request that has written a text or a block of it. */
const callOf = ({ marks, content }: DocumentNode): unknown =>
  marks?.find(isWaitingMark)?.attrs?.callId ?? (content?.[0] && callOf(content[0]));

/** The history knows a scene without them. A paragraph in the middle of which they stand is whole there. */
function withoutWaiting<Block extends DocumentNode>(block: Block): Block {
  if (!block.content) return block;
  const content: DocumentNode[] = [];
  let gone: unknown;
  for (const child of block.content) {
    const kept = child.marks?.some(isWaitingMark) ? null : withoutWaiting(child);
    const before = content.at(-1);
    if (!kept || (child.content?.length && !kept.content?.length)) gone = callOf(child);
    else {
      if (before && gone && child.attrs?.id === gone) content.splice(-1, 1, joined(before, kept));
      else content.push(kept);
      gone = undefined;
    }
  }
  return { ...block, content };
}

function joined(first: DocumentNode, second: DocumentNode): DocumentNode {
  const [before = [], [next, ...others] = []] = [first.content, second.content];
  const last = before.at(-1);
  const isOneText = last?.text && next?.text && isDeepStrictEqual(last.marks, next.marks);
  const seam = isOneText ? [{ ...last, text: last.text! + next.text }] : [last, next];
  return {
    ...first,
    content: [...before.slice(0, -1), ...seam.filter((node) => node !== undefined), ...others],
  };
}

/** Another text of the scene, in which they stand behind the same blocks as in the present one. */
export function withWaitingOf(
  present: EditorDocument | null,
  text: EditorDocument | null,
): EditorDocument | null {
  const waiting = new Map<unknown, DocumentNode[]>();
  const gather = ({ content = [] }: DocumentNode) => {
    let before: unknown;
    for (const block of content) {
      const words = block.content?.filter(({ marks }) => marks?.some(isWaitingMark));
      if (words?.length) waiting.set(before, [...(waiting.get(before) ?? []), { ...block, content: words }]);
      else before = block.attrs?.id;
      gather(block);
    }
  };
  if (present) gather(present);
  if (!waiting.size) return text;
  const takeBehind = ({ attrs }: DocumentNode) => {
    const blocks = attrs?.id ? waiting.get(attrs.id) : undefined;
    if (blocks) waiting.delete(attrs!.id);
    return blocks ?? [];
  };
  const fill = <Block extends DocumentNode>(block: Block): Block => ({
    ...block,
    ...(block.content && {
      content: block.content.flatMap((child) => [fill(child), ...takeBehind(child)]),
    }),
  });
  const filled = fill<EditorDocument>(text ?? { type: 'doc' });
  return { ...filled, content: [...(filled.content ?? []), ...[...waiting.values()].flat()] };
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
