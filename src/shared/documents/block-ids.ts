import { digest } from '../digest';
import { childNodes, type DocumentNode, type EditorDocument, type FilledDocument } from './document';
import { docToPlainText, paragraph } from './plain-text';

/** A beat gets its id in the editor, because no other beat of the novel may have the same one. */
const TYPES_WITHOUT_ID = ['text', 'hardBreak', 'beat'];

/**
 * Gives an id to each block of a stored text that has none of its own, since only an editor stores them. The id is made of the words
 * in the block, so all who read the text give it the same one. They then know which paragraph is which when others change the text.
 */
export function withBlockIds(document: EditorDocument | null | undefined): FilledDocument {
  const blocks = document ? childNodes(document) : [];
  if (!blocks.length) blocks.push(paragraph([]));
  const ids = new Set<unknown>();
  const blocksWithId = new Set<DocumentNode>();
  let isComplete = true;
  const findIds = (block: DocumentNode) => {
    const id = block.attrs?.id;
    if (id && !ids.has(id)) blocksWithId.add(block);
    else if (!TYPES_WITHOUT_ID.includes(block.type)) isComplete = false;
    ids.add(id);
    childNodes(block).forEach(findIds);
  };
  blocks.forEach(findIds);
  if (isComplete) return { type: 'doc', content: blocks };
  const withId = (block: DocumentNode): DocumentNode => {
    const content = block.content && { content: childNodes(block).map(withId) };
    if (blocksWithId.has(block) || TYPES_WITHOUT_ID.includes(block.type)) return { ...block, ...content };
    const key = digest(`${block.type} ${docToPlainText(block)}`);
    let id = key;
    for (let count = 2; ids.has(id); count += 1) id = `${key} ${count}`;
    ids.add(id);
    return { ...block, attrs: { ...block.attrs, id }, ...content };
  };
  return { type: 'doc', content: blocks.map(withId) };
}
