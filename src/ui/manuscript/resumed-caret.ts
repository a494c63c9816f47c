import type { Editor, TiptapEditorHTMLElement } from '@tiptap/core';
import { getTrackedCaret } from './caret-registry';
import { enterText } from './enter';

const storageKey = (novelId: string) => `manuscript.caret:${novelId}`;
const elsewhere = 'input, textarea, [contenteditable], [role=menu], [role=dialog]';

export function rememberCaret(novelId: string) {
  const caret = getTrackedCaret();
  if (caret) localStorage.setItem(storageKey(novelId), JSON.stringify([caret.sceneId, caret.from]));
}

/**
 * Puts the caret back to where the writer stopped, if that is on screen and they are not doing something else. Who chose
 * a scene to write in finds it there. The text may take some frames to come to life.
 */
export function resumeCaret(novelId: string, chosenSceneId?: string | null, attempts = 120) {
  const [lastSceneId, last] = JSON.parse(localStorage.getItem(storageKey(novelId)) ?? '[]') as [
    string?,
    number?,
  ];
  const sceneId = chosenSceneId || lastSceneId;
  if (!sceneId || document.activeElement?.closest(elsewhere)) return;
  const text = document.querySelector<TiptapEditorHTMLElement>(
    `#scene-${CSS.escape(sceneId)} .scene-text .ProseMirror`,
  );
  const editor = text?.editor;
  if (!editor) {
    if (attempts > 0) requestAnimationFrame(() => resumeCaret(novelId, chosenSceneId, attempts - 1));
    return;
  }
  if (sceneId === lastSceneId && last !== undefined && isOnScreen(editor, last)) enterText(editor, last);
  else if (chosenSceneId) enterText(editor);
}

function isOnScreen({ state, view }: Editor, position: number): boolean {
  if (position > state.doc.content.size) return false;
  const { top, bottom } = view.coordsAtPos(position);
  return top >= 0 && bottom <= window.innerHeight;
}
