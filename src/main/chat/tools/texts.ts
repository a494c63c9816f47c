import { type EditorKind, requireEditorDocument } from '#shared/documents/editor-schema';
import { type EditorDocument, inOneLine } from '#shared/documents/index';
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
  if (document !== undefined) return document === null ? null : requireEditorDocument(document, editor);
  return typeof text === 'string' ? textToParagraphDoc(text) : text;
}

/** Applies a model's text to a stored scene or note. Returns undefined when it stays unchanged. */
export function readChangedText(
  call: EditingCall,
  { id, content }: { id: string; content: unknown },
  { document, text }: NewText,
  editor: EditorKind,
): EditorDocument | null | undefined {
  const newText = document === undefined ? text : readNewText({ document }, editor);
  if (newText === undefined) return;
  return rewriteKnownText(call, { id, stored: content, format: 'plainWords' }, newText);
}
