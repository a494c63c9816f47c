import { Extension } from '@tiptap/core';
import { Fragment, type Node, Slice } from '@tiptap/pm/model';
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state';
import { generateId } from './generate-id';
import type { DocumentRange } from './transactions';

/**
 * Gives every block an id that is unique in its document, so that a reading position, a link or a beat can be found
 * again. After typing, only the changed range is checked. Only a change that may bring ids from elsewhere, such as a
 * paste, needs a search for duplicates in the whole document.
 */

const BLOCK_TYPES = [
  'paragraph',
  'heading',
  'blockquote',
  'bulletList',
  'orderedList',
  'listItem',
  'horizontalRule',
  'collapsible',
  'beat',
  'loreAddition',
];

export const idTransaction = '__uniqueIDTransaction';

/** Gives ids to the blocks in a range that have none. When two blocks have the same id, the first one keeps it. */
function assignBlockIds({ doc, tr }: EditorState, range?: DocumentRange): Transaction | undefined {
  const { from, to } = range ?? { from: 0, to: doc.content.size };
  const usedIds = new Set<string>();
  doc.nodesBetween(from, to, (node, position) => {
    if (node.isInline) return false;
    const { id } = node.attrs;
    if (id && !usedIds.has(id)) usedIds.add(id);
    else tr.setNodeAttribute(position, 'id', generateId());
  });
  return tr.docChanged ? tr.setMeta(idTransaction, true) : undefined;
}

/**
 * Gives ids to pasted blocks before they are inserted, because an id that is given later is a change of its own, and a novel has
 * thousands of blocks. Those that have one keep it, unless a block that stays in the text has the same. The first ones always keep
 * theirs, by which the editor recognises that copied lines belong to the quote around the caret.
 */
function identifyPasted({ content, openStart, openEnd }: Slice, { tr }: EditorState): Slice {
  const usedIds = new Set<string>();
  tr.deleteSelection().doc.descendants((node) => {
    usedIds.add(node.attrs.id);
    return !node.isTextblock;
  });
  const identify = (blocks: Fragment, isStart: boolean): Fragment =>
    Fragment.from(
      blocks.content.map((block, index) => {
        if (block.isInline) return block;
        const { type, attrs, marks } = block;
        const isFirst = isStart && index === 0;
        const id = isFirst || (attrs.id && !usedIds.has(attrs.id)) ? attrs.id : generateId();
        return type.create({ ...attrs, id }, identify(block.content, isFirst), marks);
      }),
    );
  return new Slice(identify(content, true), openStart, openEnd);
}

function changedRange(before: Node, after: Node): DocumentRange | undefined {
  const start = before.content.findDiffStart(after.content);
  if (start === null) return;
  const { size } = after.content;
  const from = Math.min(start, size);
  const end = before.content.findDiffEnd(after.content)?.b ?? 0;
  const to = Math.min(Math.max(from + 1, end), size);
  return from < to ? { from, to } : undefined;
}

function bringsIdentifiedBlocks(transactions: readonly Transaction[]): boolean {
  return transactions.some((transaction) => {
    if (!transaction.docChanged) return false;
    if (['paste', 'drop'].includes(transaction.getMeta('uiEvent'))) return true;
    return transaction.steps.some((step) => {
      const { slice } = step as { slice?: Slice };
      let found = false;
      slice?.content.descendants((node) => {
        found ||= Boolean(node.attrs.id);
        return !found && !node.isTextblock;
      });
      return found;
    });
  });
}

export const UniqueID = Extension.create({
  name: 'uniqueID',

  addGlobalAttributes: () => [
    {
      types: BLOCK_TYPES,
      attributes: {
        id: {
          default: null,
          // The first half of a split block keeps the id; the second gets its own.
          keepOnSplit: false,
          parseHTML: (element) => element.getAttribute('data-id') ?? element.getAttribute('id'),
          renderHTML: ({ id }) => (id ? { 'data-id': id } : {}),
        },
      },
    },
  ],

  onCreate() {
    const { state, view } = this.editor;
    const transaction = assignBlockIds(state);
    if (transaction) view.dispatch(transaction.setMeta('addToHistory', false));
  },

  addProseMirrorPlugins: () => [
    new Plugin({
      key: new PluginKey('uniqueID'),
      props: { transformPasted: (slice, { state }) => identifyPasted(slice, state) },
      appendTransaction(transactions, oldState, newState) {
        if (transactions.some((transaction) => transaction.getMeta(idTransaction))) return null;
        if (!transactions.some((transaction) => transaction.docChanged)) return null;
        if (bringsIdentifiedBlocks(transactions)) return assignBlockIds(newState);
        const range = changedRange(oldState.doc, newState.doc);
        return range && assignBlockIds(newState, range);
      },
    }),
  ],
});
