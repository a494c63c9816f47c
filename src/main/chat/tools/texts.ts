import { type EditorKind, requireEditorDocument } from '#shared/documents/editor-schema';
import { type EditorDocument, inOneLine, toEditorDocument } from '#shared/documents/index';
import { proseForAi } from '#shared/kept-from-ai';
import { bringIntoText } from '../../records/joined-documents';
import { keepHiddenSections } from './hidden-sections';
import { noteChanged, rewriteKnownText } from './known-texts';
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
  { id, content: stored }: { id: string; content: unknown },
  document: unknown,
  words: string | null | undefined,
  editor: EditorKind,
): EditorDocument | null | undefined {
  const present = toEditorDocument(stored);
  if (document === undefined && typeof words === 'string')
    return rewriteKnownText(call, id, present, words, 'plainWords');
  const given = readNewText(document, words, editor);
  if (given === undefined) return;
  const known = given && call.knownTexts.behind(id, proseForAi(given), 'plainWords');
  // A document takes the place of the text, unless the writer has changed that since the model has read it.
  const changed =
    known && proseForAi(known) !== proseForAi(present)
      ? (bringIntoText(editor, present, [known, keepHiddenSections(known, given)]).text ?? present)
      : keepHiddenSections(stored, given);
  noteChanged(call, id, toEditorDocument(changed));
  return changed;
}
