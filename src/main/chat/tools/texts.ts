import { type EditorKind, requireEditorDocument } from '#shared/documents/editor-schema';
import { type EditorDocument, inOneLine, parseEditorDocument } from '#shared/documents/index';
import { proseForAi } from '#shared/kept-from-ai';
import { rewriteKnownText } from './known-texts';
import type { EditingCall } from './tool';

/** Splits the text into paragraphs at blank lines. Single line breaks become spaces. */
export function textToParagraphDoc(text: string): EditorDocument {
  const parts = text
    .split(/(?:\r?\n){2,}/)
    .map((part) => inOneLine(part).trim())
    .filter((part) => part !== '');
  const paragraphs = parts.map((part) => ({ type: 'paragraph', content: [{ type: 'text', text: part }] }));
  return { type: 'doc', content: paragraphs.length ? paragraphs : [{ type: 'paragraph' }] };
}

/** A text that a model passes as a document or as plain text. Undefined means unchanged, null means empty. */
interface NewText {
  document?: unknown;
  text?: string | null;
}

export function readNewText(
  { document, text }: NewText,
  editor: EditorKind,
): EditorDocument | null | undefined {
  if (isGiven(document)) return requireEditorDocument(document, editor);
  if (typeof text === 'string') return textToParagraphDoc(text);
  return document === null ? null : text;
}

/** A model that writes plain text may pass null as the document. */
const isGiven = (document: unknown) => document !== undefined && document !== null;

/**
 * Applies a model's text to a stored scene or note. Returns undefined when it stays unchanged. `otherChanges` are the
 * other fields of the same call.
 */
export function readChangedText(
  call: EditingCall,
  stored: { id: string; content: unknown },
  { document, text, ...otherChanges }: NewText & Record<string, unknown>,
  editor: EditorKind,
): EditorDocument | null | undefined {
  const isPlainText = typeof text === 'string' && !isGiven(document);
  const newText = isPlainText ? text : readNewText({ document, text }, editor);
  refuseMixedEmptying(stored, { ...otherChanges, content: newText });
  if (newText === undefined) return;
  return rewriteKnownText(call, { id: stored.id, stored: stored.content, format: 'plainWords' }, newText);
}

/**
 * Refuses a call that fills some fields and empties others. Many models pass an empty text for each parameter that they
 * do not use, and the writer's words would be lost.
 */
export function refuseMixedEmptying(stored: object, changes: Record<string, unknown>): void {
  const before = stored as Record<string, unknown>;
  const given = Object.keys(changes).filter((name) => changes[name] !== undefined);
  const emptied = given.filter((name) => isEmpty(changes[name]));
  const lost = emptied.filter((name) => !isEmpty(before[name]));
  if (lost.length === 0 || emptied.length === given.length) return;
  throw new Error(
    `This call would also empty: ${lost.join(', ')}. Leave out what should stay, and empty fields in a call of their own.`,
  );
}

function isEmpty(value: unknown): boolean {
  // The descriptions of lore entries are stored as JSON.
  const document = parseEditorDocument(value);
  if (document) return !proseForAi(document);
  if (typeof value === 'string') return !value.trim();
  return Array.isArray(value) ? !value.length : value === null || value === undefined;
}
