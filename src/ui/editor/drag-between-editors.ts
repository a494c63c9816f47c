import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { closeHistory, undo } from '@tiptap/pm/history';
import { type EditorState, NodeSelection, Selection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import type { DragEvent } from 'react';
import { writingPlace } from '../kit/keys/writing-place';
import { announce } from '../kit/window-events';
import { documentJson, forgetHistory } from './editor-value';
import { acceptedDocument } from './pending-text-plugin';
import { pluginExtension } from './plugin-extension';

/** The editor in which the current drag began. */
let source: EditorView | null = null;

/** Begins to drag a block by its handle. The editor itself handles the drop: it moves the content of `dragging`. */
export function dragBlock({ dataTransfer, target }: DragEvent, view: EditorView, position: number) {
  if (position < 0 || !view.state.doc.nodeAt(position)) return;
  const selection = NodeSelection.create(view.state.doc, position);
  const slice = selection.content();
  const { dom, text } = view.serializeForClipboard(slice);
  dataTransfer.clearData();
  dataTransfer.setData('text/html', dom.innerHTML);
  dataTransfer.setData('text/plain', text);
  dataTransfer.effectAllowed = 'copyMove';
  const block = view.nodeDOM(position);
  if (block instanceof Element) dataTransfer.setDragImage(block, 0, 0);
  view.dragging = { slice, move: true, node: selection } as EditorView['dragging'];
  source = view;
  const end = () => {
    view.dragging = null;
  };
  // The block may stop the event before the editor receives it.
  target.addEventListener('dragend', end, { once: true });
}

/** Whether text of an editor is being dragged or dropped. */
export const isDragging = () => Boolean(source?.dragging);

/** The block that is dragged by its handle. The editor library keeps its selection in `node`. */
const draggedBlock = () => (source?.dragging as { node?: Selection } | undefined)?.node;

/** The place of the writer's caret in a dropped block, with which it moves. */
let caretInBlock: number | undefined;

const editorOf = ({ dom }: EditorView) => (dom as TiptapEditorHTMLElement).editor!;
const textOf = (state: EditorState) => documentJson(acceptedDocument(state));

/**
 * Dragging text into another editor moves it there. With Ctrl or Alt it is copied. Both halves of the move are one undo
 * step of the story, also when one of the editors has closed.
 */
export const DragBetweenEditors = pluginExtension('dragBetweenEditors', () => ({
  /** A hand that moves during a click drops the block where it was. An undo of that would do nothing. */
  filterTransaction: (tr, { doc }) => tr.getMeta('uiEvent') !== 'drop' || !tr.doc.eq(doc),
  /** The library selects a dropped block, and the next letter would replace it. The caret stays where the writer was. */
  appendTransaction([drop], before, { doc, selection, tr }) {
    if (drop!.getMeta('uiEvent') !== 'drop' || !draggedBlock()) return null;
    return tr.setSelection(
      caretInBlock === undefined
        ? before.selection.map(doc, drop!.mapping)
        : Selection.near(doc.resolve(selection.from + caretInBlock)),
    );
  },
  props: {
    handleDOMEvents: {
      dragstart(view) {
        source = view;
      },
      // The browser moves words into a field of another kind, such as a search. They are copied instead.
      beforeinput(_, event) {
        if (event.inputType === 'deleteByDrag') event.preventDefault();
      },
    },
    handleDrop(target, event) {
      const from = source;
      if (!from?.dragging) return false;
      const isCopied = event.ctrlKey || event.altKey;
      const block = draggedBlock();
      const { head } = from.state.selection;
      const isInBlock = block && from.hasFocus() && head > block.from && head < block.to;
      caretInBlock = isInBlock && !isCopied ? head - block.from : undefined;
      // The library moves the focus to the text in which it drops a block.
      const place = block && caretInBlock === undefined && !target.hasFocus() ? writingPlace() : undefined;
      queueMicrotask(() => place?.enter());
      if (from === target || isCopied) return false;
      const dragged = block ?? from.state.selection;
      const [giving, taking] = [editorOf(from), editorOf(target)];
      // Words typed in the target become a step of the story first, because its editor forgets its own steps.
      taking.emit('keepStep', { editor: taking });
      const before = target.state;
      // The microtask runs after the drop, when the target has either taken the text or refused it.
      queueMicrotask(() => {
        from.dragging = null;
        if (target.state.doc === before.doc) return;
        forgetHistory(taking);
        const removal = closeHistory(from.state.tr);
        removal.deleteRange(dragged.from, dragged.to);
        from.dispatch(removal);
        // The prose of a dragged beat stays where it was, and is accepted in a microtask too.
        queueMicrotask(() => {
          const textsBefore = new Map([[taking, textOf(before)]]);
          undo(from.state, (back) => textsBefore.set(giving, textOf(from.state.apply(back))));
          forgetHistory(giving);
          announce('tamberlyn:textsChangedTogether', { undoGroupId: crypto.randomUUID(), textsBefore });
        });
      });
      return false;
    },
  },
}));
