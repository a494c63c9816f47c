import { Extension, findParentNodeClosestToPos } from '@tiptap/core';
import type { Node, ResolvedPos } from '@tiptap/pm/model';
import { AllSelection, Plugin, PluginKey, Selection, TextSelection } from '@tiptap/pm/state';
import { announce, listen } from '../kit/window-events';
import type { DocumentRange } from './transactions';

interface SelectAllCycleOptions {
  sceneId: string | null;
}

/**
 * Makes Mod-a select the text of a beat first and the whole document second, and clears the selections of all other
 * editors.
 */
export const SelectAllCycle = Extension.create<SelectAllCycleOptions>({
  name: 'selectAllCycle',

  addOptions: () => ({ sceneId: null }),

  addKeyboardShortcuts() {
    return {
      'Mod-a': ({ editor }) => {
        const { doc, selection, tr } = editor.state;
        const { from, to } = selection;
        const beat = beatTextAround(selection.$from);
        if (beat && (from > beat.from || to < beat.to)) {
          editor.view.dispatch(tr.setSelection(TextSelection.create(doc, beat.from, beat.to)));
          return true;
        }
        if (from === 0 && to === doc.content.size) return false;
        editor.view.dispatch(tr.setSelection(new AllSelection(doc)));
        return true;
      },
    };
  },

  addProseMirrorPlugins() {
    const { sceneId } = this.options;
    let isClaiming = false;
    const claimSelection = () => {
      isClaiming = true;
      announce('tamberlyn:clearSceneSelections', { sourceSceneId: sceneId });
      isClaiming = false;
      return false;
    };
    return [
      new Plugin({
        key: new PluginKey('selectAllCycle:clearSelectionSync'),
        props: { handleDOMEvents: { focus: claimSelection, mousedown: claimSelection } },
        view: (view) => ({
          destroy: listen('tamberlyn:clearSceneSelections', ({ sourceSceneId }) => {
            // The event comes from this editor itself, or from another one with the same text.
            if (isClaiming || (sceneId && sourceSceneId === sceneId)) return;
            const { selection, tr } = view.state;
            // The caret stays, because it shows nothing and the writer may come back to it.
            if (!selection.empty) view.dispatch(tr.setSelection(Selection.near(selection.$head)));
          }),
        }),
      }),
    ];
  },
});

/** The range from the first to the last text of the beat around a position. */
function beatTextAround(position: ResolvedPos): DocumentRange | undefined {
  const beat = findParentNodeClosestToPos(position, ({ type }) => type.name === 'beat');
  return beat && textRange(beat.node, beat.start);
}

function textRange(block: Node, start: number): DocumentRange | undefined {
  let range: DocumentRange | undefined;
  block.descendants((node, offset) => {
    if (!node.isTextblock) return;
    const from = start + offset + 1;
    const to = from + node.content.size;
    range = range ? { from: range.from, to } : { from, to };
    return false;
  });
  return range;
}
