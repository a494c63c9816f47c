import { Node } from '@tiptap/core';
import { Fragment, type Node as ProseMirrorNode, Slice } from '@tiptap/pm/model';
import { type EditorState, Plugin, PluginKey, Selection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { DEFAULT_LABEL_COLOR } from '#shared/records/labels';
import { asElement, flagAttribute, textAttribute } from './block-attributes';
import { blockView } from './block-view';
import { CollapsibleSectionView } from './CollapsibleSectionView';
import { draggedFrom } from './drag-between-editors';
import { hiddenDepth } from './hidden-sections';
import { isWithin } from './transactions';

/** A named, coloured section that the writer can fold away, hide from the AI or leave out of the word count. */
export const Collapsible = Node.create({
  name: 'collapsible',
  group: 'block',
  content: 'block+',
  defining: true,
  draggable: true,

  addAttributes: () => ({
    collapsed: flagAttribute('collapsed', 'data-collapsed'),
    title: textAttribute('title', 'data-title', 'Untitled Section'),
    hideFromAi: flagAttribute('hideFromAi', 'data-hide-from-ai'),
    excludeFromWordCount: flagAttribute('excludeFromWordCount', 'data-exclude-from-word-count'),
    color: textAttribute('color', 'data-color', DEFAULT_LABEL_COLOR),
  }),

  ...asElement('collapsible'),

  addNodeView: () => blockView(CollapsibleSectionView),

  addProseMirrorPlugins() {
    return [
      new Plugin({
        key: new PluginKey('collapsible:paste'),
        props: {
          // Also called for what is dropped, which may be far from the caret.
          transformPasted: (slice, { state }) =>
            !draggedFrom() &&
            isWithin(state.selection.$from, 'collapsible') &&
            !hiddenFor(state, slice).length
              ? withoutSections(slice)
              : slice,
          handlePaste: (view, _, slice) => pasteBelowSection(view, slice),
        },
      }),
    ];
  },
});

const isSection = (node: ProseMirrorNode) => node.type.name === 'collapsible';

/**
 * The pasted sections that are hidden from models, if the one around the caret is not. Text from the inside of a section brings
 * the section along only to an empty line.
 */
function hiddenFor({ selection: { $from } }: EditorState, { content, openStart }: Slice): ProseMirrorNode[] {
  const hidden: ProseMirrorNode[] = [];
  if (!isWithin($from, 'collapsible') || hiddenDepth($from)) return hidden;
  content.descendants((node, position) => {
    const isWhole = position >= openStart || !$from.parent.content.size;
    if (node.attrs.hideFromAi && isWhole) hidden.push(node);
    return !hidden.includes(node);
  });
  return hidden;
}

/** Pastes hidden sections below the section around the caret, and everything else at the caret. */
function pasteBelowSection(view: EditorView, slice: Slice): boolean {
  const { tr } = view.state;
  const hidden = hiddenFor(view.state, slice);
  if (!hidden.length) return false;
  const others = withoutSections(slice, hidden);
  tr.replaceSelection(others);
  // If the selection ended below the section, the text there is now a part of the section.
  const { $from } = tr.selection;
  let depth = 1;
  while (depth < $from.depth && !isSection($from.node(depth))) depth++;
  const below = $from.after(depth);
  tr.insert(below, hidden);
  const end = tr.doc.resolve(below + Fragment.from(hidden).size);
  if (!others.size) tr.setSelection(Selection.near(end, -1));
  view.dispatch(tr.scrollIntoView().setMeta('paste', true).setMeta('uiEvent', 'paste'));
  return true;
}

/** Replaces pasted sections with their blocks, since a section must not contain another one. */
function withoutSections(slice: Slice, leftOut?: ProseMirrorNode[]): Slice {
  const content = unwrapSections(slice.content, leftOut);
  if (content === slice.content) return slice;
  return new Slice(content, openDepth(slice, content, 'start'), openDepth(slice, content, 'end'));
}

function unwrapSections(fragment: Fragment, leftOut: ProseMirrorNode[] = []): Fragment {
  const nodes = fragment.content.flatMap((node) => {
    const inner = unwrapSections(node.content, leftOut);
    if (leftOut.includes(node) || (node.content.size && !inner.size)) return [];
    return isSection(node) ? inner.content : [node.copy(inner)];
  });
  const isSame =
    nodes.length === fragment.childCount && nodes.every((node, index) => node === fragment.child(index));
  return isSame ? fragment : Fragment.from(nodes);
}

/**
 * The open depth of a slice after its sections were removed. It cannot be more than the depth of the remaining blocks.
 */
function openDepth(
  { content, openStart, openEnd }: Slice,
  unwrapped: Fragment,
  side: 'start' | 'end',
): number {
  const edge = (fragment: Fragment) => (side === 'start' ? fragment.firstChild : fragment.lastChild);
  let open = side === 'start' ? openStart : openEnd;
  let node = edge(content);
  for (let depth = open; depth > 0 && node; depth--) {
    if (isSection(node)) open--;
    node = edge(node.content);
  }
  let blockDepth = 0;
  for (let inner = edge(unwrapped); inner && !inner.isLeaf; inner = edge(inner.content)) blockDepth++;
  return Math.min(open, blockDepth);
}
