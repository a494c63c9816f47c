import type { Editor } from '@tiptap/core';
import { TextSelection } from '@tiptap/pm/state';
import { Signal } from '#shared/signal';

/** The one caret of the manuscript at which the AI may write. */
export interface TrackedCaret {
  sceneId: string;
  editor: Editor;
  from: number;
}

let tracked: TrackedCaret | null = null;
const changed = new Signal();

function readCaret(sceneId: string, editor: Editor): TrackedCaret | null {
  if (editor.isDestroyed || !editor.view.dom.isConnected) return null;
  const { selection } = editor.state;
  return selection instanceof TextSelection && selection.empty
    ? { sceneId, editor, from: selection.from }
    : null;
}

const isSame = (one: TrackedCaret | null, other: TrackedCaret | null) =>
  one?.sceneId === other?.sceneId && one?.editor === other?.editor && one?.from === other?.from;

function set(caret: TrackedCaret | null) {
  if (isSame(caret, tracked)) return;
  tracked = caret;
  changed.emit();
}

/** Follows the editor's caret; a selected range is none. */
export const trackEditorCaret = (sceneId: string, editor: Editor) => set(readCaret(sceneId, editor));

/** Forgets the caret when it belongs to the scene and the editor that are given. */
export function clearTrackedCaret(sceneId?: string, editor?: Editor | null) {
  if (!tracked || (sceneId && sceneId !== tracked.sceneId) || (editor && editor !== tracked.editor)) return;
  set(null);
}

/** The caret as it is now. One whose editor has left the page is forgotten without telling anybody. */
export function getTrackedCaret(): TrackedCaret | null {
  if (tracked) tracked = readCaret(tracked.sceneId, tracked.editor);
  return tracked;
}

/** Returns what ends the listening. */
export const onTrackedCaretChange = changed.subscribe;
