import type { Editor } from '@tiptap/core';
import { Signal } from '#shared/signal';

/** The writer's caret in the manuscript, where the AI inserts text. */
export interface TrackedCaret {
  sceneId: string;
  editor: Editor;
  from: number;
}

let tracked: TrackedCaret | null = null;
const changed = new Signal();

function caretOf(sceneId: string, editor: Editor): TrackedCaret | null {
  if (editor.isDestroyed || !editor.view.dom.isConnected) return null;
  const { selection } = editor.state;
  return selection.empty ? { sceneId, editor, from: selection.from } : null;
}

const isSame = (one: TrackedCaret | null, other: TrackedCaret | null) =>
  one?.sceneId === other?.sceneId && one?.editor === other?.editor && one?.from === other?.from;

function set(caret: TrackedCaret | null) {
  if (isSame(caret, tracked)) return;
  tracked = caret;
  changed.emit();
}

/** Tracks the caret of an editor. A selection does not count as a caret. */
export const trackEditorCaret = (sceneId: string, editor: Editor) => set(caretOf(sceneId, editor));

/** Forgets the caret if it belongs to the given scene and editor. */
export function clearTrackedCaret(sceneId?: string, editor?: Editor | null) {
  if (!tracked || (sceneId && sceneId !== tracked.sceneId) || (editor && editor !== tracked.editor)) return;
  set(null);
}

/** The current caret. If its editor has left the page, it is forgotten without an event. */
export function getTrackedCaret(): TrackedCaret | null {
  if (tracked) tracked = caretOf(tracked.sceneId, tracked.editor);
  return tracked;
}

/** Registers a listener. Returns a function that removes it. */
export const onTrackedCaretChange = changed.subscribe;
