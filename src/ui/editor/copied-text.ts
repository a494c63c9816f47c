import type { Slice } from '@tiptap/pm/model';
import { WRITTEN_DIVIDER } from '#shared/documents/index';
import { blockText } from './block-actions';

/** What other programs get of copied text: its words, with one blank line between the blocks however deep they lie. */
export function copiedText({ content }: Slice): string {
  const blocks: string[] = [];
  content.descendants((node) => {
    if (node.isTextblock) blocks.push(blockText(node));
    else if (node.type.name === 'horizontalRule') blocks.push(WRITTEN_DIVIDER);
    return !node.isTextblock;
  });
  return blocks.join('\n\n');
}
