import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { getTrackedCaret } from './caret-registry';
import { enterText } from './enter';

const storageKey = (novelId: string) => `manuscript.caret:${novelId}`;
const elsewhere = 'input, textarea, [contenteditable], [role=menu], [role=dialog]';

export function rememberCaret(novelId: string) {
  const caret = getTrackedCaret();
  if (caret) localStorage.setItem(storageKey(novelId), JSON.stringify([caret.sceneId, caret.from]));
}

/**
 * Puts the caret back to where the writer stopped, if that is on screen and they are not doing something else. The text
 * may take some frames to come to life.
 */
export function resumeCaret(novelId: string, attempts = 120) {
  const [sceneId, from] = JSON.parse(localStorage.getItem(storageKey(novelId)) ?? '[]') as [string?, number?];
  if (!sceneId || from === undefined || document.activeElement?.closest(elsewhere)) return;
  const text = document.querySelector<TiptapEditorHTMLElement>(
    `#scene-${CSS.escape(sceneId)} .scene-text .ProseMirror`,
  );
  const editor = text?.editor;
  if (!editor) {
    if (attempts > 0) requestAnimationFrame(() => resumeCaret(novelId, attempts - 1));
    return;
  }
  if (from > editor.state.doc.content.size) return;
  const { top, bottom } = editor.view.coordsAtPos(from);
  if (top < 0 || bottom > window.innerHeight) return;
  enterText(editor, from);
}
