import { Transform } from '@tiptap/pm/transform';
import { bringChanges } from '#shared/documents/changes-of-others';
import { type EditorKind, editorSchemas } from '#shared/documents/editor-schema';
import { type EditorDocument, toEditorDocument } from '#shared/documents/index';
import { same } from './patches';

type Text = EditorDocument | null | undefined;

/**
 * Brings into a stored text what was changed between two others. Answers no text when nothing of it has come in, and whether
 * everything has found its place.
 */
export function bringIntoText(
  kind: EditorKind,
  text: Text,
  [known, changed]: readonly [Text, Text],
): { text: EditorDocument | null; isWhole: boolean } {
  const schema = editorSchemas[kind];
  const read = (document: Text) => {
    if (!document?.content?.length) return schema.topNodeType.createAndFill()!;
    const node = schema.nodeFromJSON(document);
    node.check();
    return node;
  };
  try {
    const joined = new Transform(read(text));
    const isWhole = bringChanges(joined, read(known), read(changed));
    return { text: joined.docChanged ? (joined.doc.toJSON() as EditorDocument) : null, isWhole };
  } catch {
    // A text that no editor can open.
    return { text: null, isWhole: false };
  }
}

/**
 * Texts as their writer has made them of those that they know, together with what somebody else has made of them since. A
 * record may hold them: what is not known of it stays as the writer has it. `onDisplaced` hears of words that find no place.
 */
export function joinWithPresent<Own>(
  own: Own,
  known: unknown,
  present: unknown,
  onDisplaced?: () => void,
): Own;
export function joinWithPresent(
  own: unknown,
  known: unknown,
  present: unknown,
  onDisplaced?: () => void,
): unknown {
  if (!own || known === undefined || !present || same(known, present)) return own;
  if (typeof own === 'object' && !isDocument(own)) {
    const [before, now] = [known, present] as [Values | null, Values];
    const join = ([name, value]: [string, unknown]) =>
      [name, joinWithPresent(value, before === null ? null : before[name], now[name], onDisplaced)] as const;
    return Object.fromEntries(Object.entries(own).map(join));
  }
  const change = [toEditorDocument(known), toEditorDocument(present)] as const;
  const { text: joined, isWhole } = bringIntoText('plain', toEditorDocument(own), change);
  if (!isWhole) onDisplaced?.();
  if (!joined) return own;
  return typeof own === 'string' ? JSON.stringify(joined) : joined;
}

/** The same for columns as the database holds them. Without a document in them there is nothing to join. */
export function joinColumns(own: unknown, known: unknown, present: unknown): unknown {
  if (![own, known, present].every(holdsDocument)) return own;
  const [ownValue, ...others] = [own, known, present].map((json) => JSON.parse(json as string));
  return JSON.stringify(joinWithPresent(ownValue, others[0], others[1]));
}

/** Also one whose JSON text lies in another. */
const holdsDocument = (value: unknown) => typeof value === 'string' && /^\{.*"type\\?":\\?"doc/.test(value);

type Values = Record<string, unknown>;

const isDocument = (value: object) => 'type' in value && value.type === 'doc';
