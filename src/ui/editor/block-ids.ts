import { Extension } from '@tiptap/core';
import { Fragment, type Node, Slice } from '@tiptap/pm/model';
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { generateId } from './generate-id';
import type { DocumentRange } from './transactions';

/**
 * Gives every block an id that is unique in its document, so that a reading position, a link or a beat can be found
 * again. After typing, only the changed range is checked. Only a change that may bring ids from elsewhere, such as a
 * paste, needs a search for duplicates in the whole document.
 */

const DEFAULT_BLOCK_ID_TYPES = [
  'paragraph',
  'heading',
  'blockquote',
  'bulletList',
  'orderedList',
  'listItem',
  'codeBlock',
  'horizontalRule',
  'collapsible',
  'beat',
  'loreAddition',
];

export const idTransaction = '__uniqueIDTransaction';

interface BlockIdOptions {
  attributeName: string;
  /** The node types that get ids; when empty, `DEFAULT_BLOCK_ID_TYPES`. */
  types: string[];
  generateID: () => string;
}

interface BlockIdStorage {
  targetTypes: string[];
}

interface Assignment {
  state: EditorState;
  attributeName: string;
  targetTypes: string[];
  generateID: () => string;
}

function resolveBlockIdTypes(options: Pick<BlockIdOptions, 'types'>, storage: BlockIdStorage): string[] {
  if (!storage.targetTypes.length) {
    storage.targetTypes = [...new Set(options.types.length ? options.types : DEFAULT_BLOCK_ID_TYPES)];
  }
  return storage.targetTypes;
}

const isText = (id: unknown): id is string => typeof id === 'string' && id.trim() !== '';

function freshId(generateID: () => string, usedIds: Set<string>): string {
  let id = generateID();
  while (usedIds.has(id)) id = generateID();
  usedIds.add(id);
  return id;
}

/** Gives ids to all blocks of a document. When two blocks have the same id, the first one keeps it. */
function assignBlockIds({
  state,
  attributeName,
  targetTypes,
  generateID,
}: Assignment): Transaction | undefined {
  const usedIds = new Set<string>();
  const transaction = state.tr;
  state.doc.descendants((node, position) => {
    if (node.isInline) return false;
    if (!targetTypes.includes(node.type.name)) return;
    const id = node.attrs[attributeName];
    if (typeof id === 'string' && id !== '' && !usedIds.has(id)) usedIds.add(id);
    else transaction.setNodeAttribute(position, attributeName, freshId(generateID, usedIds));
  });
  return transaction.docChanged ? transaction.setMeta(idTransaction, true) : undefined;
}

/**
 * Gives ids to pasted blocks before they are inserted, because an id that is given later is a change of its own, and a novel has
 * thousands of blocks. Those that have one keep it, unless a block that stays in the text has the same.
 */
function withBlockIds(
  { content, openStart, openEnd }: Slice,
  { state: { doc, selection }, dragging }: EditorView,
  { attributeName, targetTypes, generateID }: Omit<Assignment, 'state'>,
): Slice {
  const usedIds = new Set<string>();
  doc.descendants((node, position) => {
    const isReplaced = position >= selection.from && position < selection.to;
    if (!isReplaced && !dragging?.move) usedIds.add(node.attrs[attributeName]);
    return !node.isTextblock;
  });
  const identify = (blocks: Fragment): Fragment =>
    Fragment.from(
      blocks.content.map((block) => {
        if (block.isInline) return block;
        const { type, attrs, marks } = block;
        const inner = block.isTextblock ? block.content : identify(block.content);
        const id = attrs[attributeName];
        if (!targetTypes.includes(type.name) || (isText(id) && !usedIds.has(id))) return block.copy(inner);
        return type.create({ ...attrs, [attributeName]: freshId(generateID, usedIds) }, inner, marks);
      }),
    );
  return new Slice(identify(content), openStart, openEnd);
}

/** Gives ids to the new blocks in the changed range. */
function assignIdsInChangedRanges({
  oldState,
  newState,
  attributeName,
  targetTypes,
  generateID,
}: Omit<Assignment, 'state'> & { oldState: EditorState; newState: EditorState }): Transaction | undefined {
  const usedIds = new Set<string>();
  const transaction = newState.tr;
  for (const { from, to } of changedDocumentRanges(oldState.doc, newState.doc)) {
    newState.doc.nodesBetween(from, to, (node, position) => {
      if (node.isInline) return false;
      if (targetTypes.includes(node.type.name) && !isText(node.attrs[attributeName])) {
        transaction.setNodeAttribute(position, attributeName, freshId(generateID, usedIds));
      }
    });
  }
  return transaction.docChanged ? transaction.setMeta(idTransaction, true) : undefined;
}

function changedDocumentRanges(before: Node, after: Node): DocumentRange[] {
  const start = before.content.findDiffStart(after.content);
  if (start === null) return [];
  const { size } = after.content;
  const from = Math.min(start, size);
  const end = before.content.findDiffEnd(after.content)?.b ?? 0;
  const to = Math.min(Math.max(from + 1, end), size);
  return from < to ? [{ from, to }] : [];
}

function bringsIdentifiedBlocks(
  transactions: readonly Transaction[],
  targetTypes: string[],
  attributeName: string,
): boolean {
  return transactions.some((transaction) => {
    if (!transaction.docChanged) return false;
    if (['paste', 'drop'].includes(transaction.getMeta('uiEvent'))) return true;
    return transaction.steps.some((step) => {
      const { slice } = step as { slice?: { content: Node['content'] } };
      let found = false;
      slice?.content.descendants((node) => {
        found ||= targetTypes.includes(node.type.name) && isText(node.attrs[attributeName]);
        return !found && !node.isTextblock;
      });
      return found;
    });
  });
}

export const UniqueID = Extension.create<BlockIdOptions, BlockIdStorage>({
  name: 'uniqueID',

  addOptions: () => ({ attributeName: 'id', types: [], generateID: generateId }),

  addStorage: () => ({ targetTypes: [] }),

  addGlobalAttributes() {
    const { attributeName } = this.options;
    return [
      {
        types: resolveBlockIdTypes(this.options, this.storage),
        attributes: {
          [attributeName]: {
            default: null,
            // The first half of a split block keeps the id; the second gets its own.
            keepOnSplit: false,
            parseHTML: (element) => element.getAttribute('data-id') ?? element.getAttribute('id'),
            renderHTML: ({ [attributeName]: id }) => (id ? { 'data-id': id } : {}),
          },
        },
      },
    ];
  },

  onCreate() {
    const { attributeName, generateID } = this.options;
    const { state, view } = this.editor;
    const targetTypes = resolveBlockIdTypes(this.options, this.storage);
    const transaction = assignBlockIds({ state, attributeName, targetTypes, generateID });
    if (transaction) view.dispatch(transaction.setMeta('addToHistory', false));
  },

  addProseMirrorPlugins() {
    const { attributeName, generateID } = this.options;
    const targetTypes = resolveBlockIdTypes(this.options, this.storage);
    const settings = { attributeName, targetTypes, generateID };
    return [
      new Plugin({
        key: new PluginKey('uniqueID'),
        props: { transformPasted: (slice, view) => withBlockIds(slice, view, settings) },
        appendTransaction(transactions, oldState, newState) {
          if (transactions.some((transaction) => transaction.getMeta(idTransaction))) return null;
          if (!transactions.some((transaction) => transaction.docChanged)) return null;
          return bringsIdentifiedBlocks(transactions, targetTypes, attributeName)
            ? assignBlockIds({ state: newState, ...settings })
            : assignIdsInChangedRanges({ oldState, newState, ...settings });
        },
      }),
    ];
  },
});
