import { type EditorKind, requireEditorDocument } from '#shared/documents/editor-schema';
import { type EditorDocument, inOneLine } from '#shared/documents/index';
import { proseForAi } from '#shared/kept-from-ai';
import { keepHiddenSections } from './hidden-sections';
import { withNewsOf } from './known-texts';
import { rewriteText } from './rewriting';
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

/** A scene or a note as a model changes it. Words are brought into its text, a document takes its place. */
export function readChangedText(
  call: EditingCall,
  { id, content: stored }: { id: string; content: unknown },
  document: unknown,
  words: string | null | undefined,
  editor: EditorKind,
): EditorDocument | null | undefined {
  if (document === undefined && typeof words === 'string')
    return rewriteText(stored, withNewsOf(call, id, words, proseForAi(stored)), 'plainWords');
  const given = readNewText(document, words, editor);
  return given === undefined ? undefined : keepHiddenSections(stored, given);
}
