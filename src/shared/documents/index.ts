export { WRITTEN_DIVIDER, withWrittenDividers } from './dividers';
export {
  addMarkToNodes,
  childNodes,
  type DocumentMark,
  type DocumentNode,
  type EditorDocument,
  type FilledDocument,
  findNodes,
} from './document';
export { markdownTextToDoc, parseInlineMarkdown } from './markdown-reader';
export { docToMarkdown, nodeToMarkdown } from './markdown-writer';
export { isTooDeep, parseEditorDocument, refuseTooDeep } from './nesting-limit';
export { docToPlainText, inOneLine, plainTextToDoc } from './plain-text';
export { lineToPlainText, richTextToMarkdown, richTextToPlainText, toEditorDocument } from './rich-text';
export { countWhitespaceWords, countWords } from './words';
