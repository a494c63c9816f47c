/*
 * Defines a draggable block that wraps one or more other blocks and carries its target and its
 * folded state as node attributes. `LoreAdditionView` draws it while editing; the `data-` names
 * belong to its form as an element.
 */
import { Node } from '@tiptap/core';
import { asElement, flagAttribute, jsonAttribute, textAttribute } from './block-attributes';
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

  ...asElement('lore-addition'),

  addNodeView: () => blockView(LoreAdditionView),
});
