import type { Editor } from '@tiptap/core';
import type { Selection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';

/** The caret at a position: in the text there, between two blocks, or else in the nearest text. */
export function selectionNear(view: EditorView, position: number, direction: 1 | -1 = 1): Selection {
  const { doc, selection } = view.state;
  // The class is taken from the selection. Importing it would load the editor library on pages without an editor.
  const Places: typeof Selection = Object.getPrototypeOf(selection.constructor);
  const place = doc.resolve(Math.min(position, doc.content.size));
  const between = view.someProp('createSelectionBetween', (create) => create(view, place, place));
  return between ?? Places.near(place, direction);
}

/**
 * The first or last place of the caret in a text. Above or below a beat, a section or a list, it is outside of it. Folded
 * blocks at the start are skipped.
 */
export function edgeOfText(view: EditorView, side: 'start' | 'end'): Selection {
  const { doc } = view.state;
  if (side === 'end') return selectionNear(view, doc.content.size, -1);
  let start = 0;
  while (doc.nodeAt(start)?.attrs.collapsed) start += doc.nodeAt(start)!.nodeSize;
  return selectionNear(view, start);
}

/** Focuses an editor at once. Its own command waits for the next frame, when the writer may be typing elsewhere. */
export function focusText({ view }: Editor, position = edgeOfText(view, 'start').head) {
  view.dispatch(view.state.tr.setSelection(selectionNear(view, position)));
  view.focus();
}
