import { mergeAttributes, Node } from '@tiptap/core';
import { flagAttribute, jsonAttribute, textAttribute } from './block-attributes';
import { blockView } from './block-view';
import { LoreAdditionView } from './LoreAdditionView';

/** Text proposed for one field of a lore entry. */
export const LoreAddition = Node.create({
  name: 'loreAddition',
  group: 'block',
  content: 'block+',
  defining: true,
  draggable: true,

  addAttributes: () => ({
    collapsed: flagAttribute('collapsed', 'data-collapsed'),
    entry: jsonAttribute('entry', 'data-entry'),
    field: textAttribute('field', 'data-field', null),
    replace: flagAttribute('replace', 'data-replace'),
  }),

  parseHTML: () => [{ tag: 'div[data-type="lore-addition"]' }],

  renderHTML: ({ HTMLAttributes }) => [
    'div',
    mergeAttributes(HTMLAttributes, { 'data-type': 'lore-addition' }),
    0,
  ],

  addNodeView: () => blockView(LoreAdditionView),
});
