import { type EditorKind, requireEditorDocument } from '#shared/documents/editor-schema';
import { type EditorDocument, inOneLine } from '#shared/documents/index';
import { rewriteKnownText } from './known-texts';
import type { EditingCall } from './tool';

/** Blank lines part the paragraphs; a paragraph that was spread over several lines becomes one. */
export function textToParagraphDoc(text: string): EditorDocument {
  const parts = text
    .split(/(?:\r?\n){2,}/)
    .map((part) => inOneLine(part).trim())
    .filter((part) => part !== '');
  const paragraphs = parts.map((part) => ({ type: 'paragraph', content: [{ type: 'text', text: part }] }));
  return { type: 'doc', content: paragraphs.length ? paragraphs : [{ type: 'paragraph' }] };
}

/** The text that a model gives, as a document or in words. Undefined when it gives none, null when it clears it. */
export function readNewText(
  document: unknown,
  words: string | null | undefined,
  editor: EditorKind,
): EditorDocument | null | undefined {
  if (document !== undefined) return document === null ? null : requireEditorDocument(document, editor);
  return typeof words === 'string' ? textToParagraphDoc(words) : words;
}

/** A scene or a note as a model changes it. Undefined when it stays as it is. */
export function readChangedText(
  call: EditingCall,
  { id, content }: { id: string; content: unknown },
  document: unknown,
  words: string | null | undefined,
  editor: EditorKind,
): EditorDocument | null | undefined {
  const given = document === undefined ? words : readNewText(document, null, editor);
  if (given === undefined) return;
  return rewriteKnownText(call, { id, stored: content, reads: 'plainWords' }, given);
}
