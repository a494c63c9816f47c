export { WRITTEN_DIVIDER, withWrittenDividers } from './dividers';
export {
  addMarkToNodes,
  childNodes,
  type DocumentMark,
  type DocumentNode,
  type EditorDocument,
  type FilledDocument,
  findNodes,
  type MarkdownOptions,
  type PlainTextOptions,
  sectionColor,
} from './document';
export { markdownTextToDoc, parseInlineMarkdown, parseMarkdownLines } from './markdown-reader';
export { docToMarkdown, nodeToMarkdown } from './markdown-writer';
export { hasTextContent, type InsertionKind, markdownToNodes, textToMarkedContent } from './marked-content';
export { isTooDeep, parseEditorDocument, refuseTooDeep } from './nesting-limit';
export { docToPlainText, inOneLine, plainTextToDoc, plainTextToDocJson } from './plain-text';
export { lineToPlainText, richTextToMarkdown, richTextToPlainText, toEditorDocument } from './rich-text';
export { countWhitespaceWords, countWords } from './words';
