import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { closeHistory } from '@tiptap/pm/history';
import { NodeSelection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import type { DragEvent } from 'react';
import { announce } from '../kit/window-events';
import { forgetHistory, textBeforeLastStep } from './editor-value';
import { pluginExtension } from './plugin-extension';

/** The editor in which the current drag began. */
let source: EditorView | null = null;
/** Whether it began at the handle of a block. */
let isByHandle = false;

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
  isByHandle = true;
  const end = () => {
    view.dragging = null;
  };
  // The block may stop the event before the editor receives it.
  target.addEventListener('dragend', end, { once: true });
}

/** The editor in which the drag began, while any of its text is dragged. */
export const draggedFrom = () => (source?.dragging ? source : undefined);

/** The block that is dragged by its handle. The editor library keeps its selection in `node`. */
export const draggedBlock = () => (source?.dragging as { node?: NodeSelection } | undefined)?.node;

/** Whether a drop leaves the dragged text where it was. A field without formatting, such as a summary, takes a copy. */
export const isCopied = ({ ctrlKey, altKey }: MouseEvent, { state }: EditorView) =>
  ctrlKey || altKey || !state.schema.nodes.heading;

const isField = (target: EventTarget | null): target is HTMLElement =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;

/** Whether words are dragged over the title of a section, which takes them like any other title. */
const isForTitle = (_: EditorView, { target }: Event) => isField(target) && !draggedBlock();

/** A whole block is no title and no search. Over the title of a section, it is dropped into the section. */
function keepOutOfFields(event: globalThis.DragEvent) {
  if (!draggedBlock() || !isField(event.target) || event.target.closest('.ProseMirror')) return;
  event.preventDefault();
  event.dataTransfer!.dropEffect = 'none';
}
for (const name of ['dragover', 'drop'] as const) globalThis.window?.addEventListener(name, keepOutOfFields);

const editorOf = ({ dom }: EditorView) => (dom as TiptapEditorHTMLElement).editor!;

/**
 * Dragging text into another editor moves it there. With Ctrl or Alt it is copied. Both halves of the move are one undo
 * step of the story, also when one of the editors has closed.
 */
export const DragBetweenEditors = pluginExtension('dragBetweenEditors', () => ({
  props: {
    dragCopies: ({ ctrlKey, altKey }) => ctrlKey || altKey,
    handleDOMEvents: {
      dragstart(view) {
        source = view;
        isByHandle = false;
      },
      dragenter: isForTitle,
      dragover(view, event) {
        if (!isForTitle(view, event)) return false;
        // The library draws a line where it would insert the words, and removes it when they leave the text.
        requestAnimationFrame(() => view.dom.dispatchEvent(new DragEvent('dragleave')));
        return true;
      },
      drop: isForTitle,
    },
    handleDrop(target, event) {
      const from = draggedFrom();
      // A model has written in the block meanwhile. Its old text would be inserted, and the new one would stay.
      if (from && isByHandle && !draggedBlock()) return true;
      if (!from || from === target || isCopied(event, target)) return false;
      const dragged = draggedBlock() ?? from.state.selection;
      const [giving, taking] = [editorOf(from), editorOf(target)];
      // Words typed in the target become a step of the story first, because its editor forgets its own steps.
      taking.emit('keepStep', { editor: taking });
      const { doc } = target.state;
      // The microtask runs after the drop, when the target has either taken the text or refused it.
      queueMicrotask(() => {
        from.dragging = null;
        if (target.state.doc === doc) return;
        const textsBefore = new Map([[taking, textBeforeLastStep(taking)]]);
        forgetHistory(taking);
        const removal = closeHistory(from.state.tr);
        removal.deleteRange(dragged.from, dragged.to);
        from.dispatch(removal);
        // The prose of a dragged beat stays where it was, and is accepted in a microtask too.
        queueMicrotask(() => {
          textsBefore.set(giving, textBeforeLastStep(giving));
          forgetHistory(giving);
          announce('tamberlyn:textsChangedTogether', { undoGroupId: crypto.randomUUID(), textsBefore });
        });
      });
      return false;
    },
  },
}));
