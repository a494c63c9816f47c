import type { Slice } from '@tiptap/pm/model';
import { WRITTEN_DIVIDER } from '#shared/documents/index';
import { blockText } from './block-actions';

/** The plain text of a copy for other programs, with one blank line between blocks at any depth. */
export function clipboardText({ content }: Slice): string {
  const blocks: string[] = [];
  content.descendants((node) => {
    if (node.isTextblock) blocks.push(blockText(node));
    else if (node.type.name === 'horizontalRule') blocks.push(WRITTEN_DIVIDER);
    return !node.isTextblock;
  });
  return blocks.join('\n\n');
}
