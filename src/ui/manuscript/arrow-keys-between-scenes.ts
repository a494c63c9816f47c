/*
 * Handles arrow keys for all scene editors inside the element that listens. When the caret stands
 * at the edge of one text, the key's direction picks the neighbouring editor in document order,
 * and the caret is placed there. In every other case the event is left alone, so the usual caret
 * movement goes on.
 */
import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { type Selection, TextSelection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import type { KeyboardEvent } from 'react';
import { edgeOfText } from '../kit/keys/text-caret';

const directions = {
  ArrowUp: { step: -1, line: 'up' },
  ArrowDown: { step: 1, line: 'down' },
  ArrowLeft: { step: -1, line: null },
  ArrowRight: { step: 1, line: null },
} as const;
type Direction = (typeof directions)[keyof typeof directions];

const sceneText = '.scene-text .ProseMirror';

/** Lets the arrow keys move the caret from the end of one scene into the next, and back. */
export function moveBetweenScenes(event: KeyboardEvent<HTMLElement>) {
  const direction = directions[event.key as keyof typeof directions];
  const hasModifier = event.shiftKey || event.ctrlKey || event.altKey || event.metaKey;
  if (!direction || hasModifier || event.defaultPrevented || event.nativeEvent.isComposing) return;
  const text = (event.target as Element).closest<TiptapEditorHTMLElement>(sceneText);
  if (!text?.editor || !isAtEdge(text.editor.view, direction)) return;
  const texts = [...event.currentTarget.querySelectorAll<TiptapEditorHTMLElement>(sceneText)];
  // Before the first scene the index is -1 and after the last it is past the end; both give
  // undefined, and the key keeps its default.
  const next = texts[texts.indexOf(text) + direction.step]?.editor;
  if (!next) return;
  event.preventDefault();
  // Measured before the focus moves, as the column to aim for in the next text.
  const { left } = text.editor.view.coordsAtPos(text.editor.state.selection.head);
  enterScene(next.view, direction, left);
}

function isAtEdge(view: EditorView, { step, line }: Direction): boolean {
  const { $head, empty } = view.state.selection;
  const edge = edgeOfText(view, step === 1 ? 'end' : 'start').$head;
  if (!empty) return false;
  // Multiplying by the step lets one comparison serve both directions: with the start edge at 1, a
  // caret at 5 gives -4 going up, which is not there yet. Up and down also count from anywhere on
  // the outermost visual line of the edge's own block.
  return (
    ($head.pos - edge.pos) * step >= 0 ||
    (line !== null && $head.sameParent(edge) && view.endOfTextblock(line))
  );
}

/** Moves the caret into another scene. Up and down keep its horizontal position. */
function enterScene(view: EditorView, { step, line }: Direction, left: number) {
  const select = (selection: Selection) =>
    view.dispatch(view.state.tr.setSelection(selection).scrollIntoView());
  view.focus();
  // This comes first because it settles which line is measured below, and it is where the caret
  // stays if no position is hit.
  select(edgeOfText(view, step === 1 ? 'start' : 'end'));
  if (!line || !view.state.selection.$head.parent.isTextblock) return;
  const { top, bottom } = view.coordsAtPos(view.state.selection.head);
  // Aims at the middle of that line: with a top of 100 and a bottom of 120, at 110.
  const hit = view.posAtCoords({ left, top: (top + bottom) / 2 });
  if (hit) select(TextSelection.near(view.state.doc.resolve(hit.pos)));
}
