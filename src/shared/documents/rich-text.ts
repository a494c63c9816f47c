import type { EditorDocument } from './document';
import { docToMarkdown } from './markdown-writer';
import { parseEditorDocument } from './nesting-limit';
import { docToPlainText, inOneLine, normalizeLineBreaks, plainTextToDoc } from './plain-text';
import {
  decodeHtmlEntities,
  looksLikeSimpleHtml,
  simpleHtmlToMarkdown,
  simpleHtmlToPlainText,
} from './simple-html';

// Stored rich text is a document or its JSON text; older values are simple HTML or plain text.

export function richTextToPlainText(value: unknown): string {
  return readRichText(value, docToPlainText, simpleHtmlToPlainText);
}

export function richTextToMarkdown(value: unknown): string {
  return readRichText(value, docToMarkdown, simpleHtmlToMarkdown);
}

/** The text of a one-line value. It is plain text, in which tags are text too. Older values may be documents. */
export function lineToPlainText(value: string): string {
  const document = parseEditorDocument(value);
  return inOneLine(document ? docToPlainText(document) : value);
}

export function toEditorDocument(value: unknown): EditorDocument {
  return parseEditorDocument(value) ?? plainTextToDoc(richTextToPlainText(value));
}

function readRichText(
  value: unknown,
  readDocument: (document: EditorDocument) => string,
  readHtml: (html: string) => string,
): string {
  const document = parseEditorDocument(value);
  if (document) return readDocument(document);
  if (typeof value === 'number' || typeof value === 'boolean') return String(value);
  if (typeof value !== 'string') return '';
  return looksLikeSimpleHtml(value) ? readHtml(value) : normalizeLineBreaks(decodeHtmlEntities(value)).trim();
}
