import { type Editor, Extension } from '@tiptap/core';
import { Selection } from '@tiptap/pm/state';
import { edgeOfText } from '../kit/keys/focus-new-field';

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    placeBetweenBlocks: {
      /** Begins a paragraph where the caret stands between blocks, for a command that turns it into something else. */
      beginParagraph: () => ReturnType;
    };
  }
}

const blocksWithBlocks = ['beat', 'collapsible', 'loreAddition', 'blockquote', 'bulletList', 'orderedList'];

/**
 * Lets the caret stand above, between and below blocks that contain others, such as beats and sections. Only the first
 * letter makes a paragraph there, so no empty one has to be stored.
 */
export const PlaceBetweenBlocks = Extension.create({
  name: 'placeBetweenBlocks',
  extendNodeSchema: ({ name }) => ({ createGapCursor: blocksWithBlocks.includes(name) }),
  addCommands: () => ({
    beginParagraph:
      () =>
      ({ state, commands }) =>
        state.selection.empty && commands.createParagraphNear(),
  }),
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
