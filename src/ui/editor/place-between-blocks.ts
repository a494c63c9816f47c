import { type Editor, Extension } from '@tiptap/core';
import { Plugin, Selection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { edgeOfText, selectionNear } from '../kit/keys/text-caret';
import { caretBetweenBlocks } from '../kit/library-internals';
import { positionOf } from './block-under-pointer';

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    placeBetweenBlocks: {
      /** Begins a paragraph where the caret stands between blocks, for a command that turns it into something else. */
      beginParagraph: () => ReturnType;
    };
  }
}

const framedBlocks = ['beat', 'collapsible', 'loreAddition'];
const blocksWithBlocks = [...framedBlocks, 'blockquote', 'bulletList', 'orderedList'];

/**
 * Lets the caret stand above, between and below blocks that contain others, such as beats and sections. Only the first
 * letter makes a paragraph there, so no empty one has to be stored.
 */
export const PlaceBetweenBlocks = Extension.create({
  name: 'placeBetweenBlocks',
  // The library's own caret between blocks takes clicks too.
  priority: 200,
  extendNodeSchema: ({ name }) => ({ createGapCursor: blocksWithBlocks.includes(name) }),
  addCommands: () => ({
    beginParagraph:
      () =>
      ({ state, commands }) =>
        state.selection.empty && commands.createParagraphNear(),
  }),
  addProseMirrorPlugins() {
    return [
      new Plugin({
        props: {
          handleClick: (_, __, event) => enterSpaceBetween(this.editor, event),
          handleDOMEvents: {
            compositionend(view, { data }) {
              if (!data) queueMicrotask(() => removeEmptyParagraph(view));
            },
          },
        },
      }),
    ];
  },
  addKeyboardShortcuts() {
    const back = () => leavePlace(this.editor, -1);
    const on = () => leavePlace(this.editor, 1);
    // The browser looks for text, and would find that of a beat.
    const toStart = () => enterEdge(this.editor, 'start');
    const toEnd = () => enterEdge(this.editor, 'end');
    return {
      Backspace: back,
      'Mod-Backspace': back,
      Delete: on,
      'Mod-Delete': on,
      'Ctrl-Home': toStart,
      'Cmd-ArrowUp': toStart,
      'Ctrl-End': toEnd,
      'Cmd-ArrowDown': toEnd,
    };
  },
});

/**
 * Keeps a click above or below a framed block outside of it. What the writer types inside may be an instruction or hidden
 * from models.
 */
function enterSpaceBetween(editor: Editor, { target, clientY, shiftKey }: MouseEvent): boolean {
  const { view, state } = editor;
  if (target !== view.dom || shiftKey) return false;
  const blocks = [...view.dom.querySelectorAll(':scope > :not(.ProseMirror-gapcursor)')];
  const next = blocks.find((block) => block.getBoundingClientRect().bottom > clientY);
  const isBeside = next && next.getBoundingClientRect().top <= clientY;
  const place = state.doc.resolve(next ? positionOf(editor, next) : state.doc.content.size);
  const { nodeBefore, nodeAfter } = place;
  const isAtFrame = [nodeBefore, nodeAfter].some((node) => node && framedBlocks.includes(node.type.name));
  if (isBeside || !isAtFrame) return false;
  view.dispatch(state.tr.setSelection(selectionNear(view, place.pos, nodeBefore?.isTextblock ? -1 : 1)));
  return true;
}

function enterEdge({ view }: Editor, side: 'start' | 'end'): boolean {
  view.dispatch(view.state.tr.setSelection(edgeOfText(view, side)).scrollIntoView());
  return true;
}

/** Moves the caret into the next text. The editor would select the whole block, and the next letter would replace it. */
function leavePlace({ state, view }: Editor, direction: 1 | -1): boolean {
  const { $from, empty } = state.selection;
  if (!empty || $from.parent.isTextblock) return false;
  const next = Selection.findFrom($from, direction);
  if (next) view.dispatch(state.tr.setSelection(next).scrollIntoView());
  return true;
}

/** Removes the paragraph that an accent has begun between two blocks, and that was cancelled before it had a letter. */
function removeEmptyParagraph(view: EditorView) {
  const { selection, tr } = view.state;
  const { $from } = selection;
  if ($from.parent.content.size) return;
  const start = $from.before();
  const caret = caretBetweenBlocks(tr.delete(start, $from.after()).doc.resolve(start));
  if (caret) view.dispatch(tr.setSelection(caret));
}
