import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { useRef } from 'react';
import { isWritingInSight } from '../kit/bars/height-of-bars';
import { edgeOfText, focusText } from '../kit/keys/text-caret';
import { useWindowListeners } from '../kit/window-events';
import { distanceFromScreen } from '../novel/distance-from-screen';

const sceneText = '.scene-text .ProseMirror';
const takesClicks = 'button, a, input, textarea, select, label, [contenteditable], [tabindex], [draggable]';
const bars = '[data-tamberlyn-context-bar]';

const isBeside = ({ target }: MouseEvent): boolean =>
  target instanceof Element && !target.closest(takesClicks);

/**
 * Handles clicks on the empty page beside the text. A visible caret stays where it is. Otherwise the caret moves to the
 * nearest line, or to the end of the last scene for a click below it.
 */
export function useClicksBesideText() {
  /** Whether the press only closes the card of a note or an entry. */
  const closesCard = useRef(false);
  useWindowListeners({
    mousedown(event) {
      closesCard.current = document.querySelector('#root [role=dialog]') !== null;
      const isWriting = document.activeElement?.matches(sceneText) && isWritingInSight();
      // A click clears a selection, so only a caret stays.
      const isStaying = isWriting && getSelection()?.isCollapsed && !isBelowText(event);
      // The browser may scroll with the wheel.
      if (isStaying && event.button !== 1 && isBeside(event)) event.preventDefault();
    },
    click(event) {
      const { target } = event;
      const isOnPage = target instanceof Element && target.closest('#main-content') && !target.closest(bars);
      // The writer may have selected words beside the text to copy them. The selection must stay.
      const isFree = document.activeElement === document.body && getSelection()?.isCollapsed;
      if (isOnPage && isFree && isBeside(event) && !closesCard.current) enterNearest(event);
    },
  });
}

const allScenes = () => [...document.querySelectorAll('.scene')];

function isBelowText({ clientY }: MouseEvent): boolean {
  const last = allScenes().at(-1);
  return (
    last !== undefined && distanceFromScreen(last) === 0 && last.getBoundingClientRect().bottom < clientY
  );
}

function enterNearest({ clientX, clientY }: MouseEvent) {
  const distanceTo = (scene: Element) => {
    const { top, bottom } = scene.getBoundingClientRect();
    return Math.max(top - clientY, clientY - bottom, 0);
  };
  const [nearest] = allScenes()
    .filter((scene) => distanceFromScreen(scene) === 0)
    .sort((one, other) => distanceTo(one) - distanceTo(other));
  const text = nearest?.querySelector<TiptapEditorHTMLElement>(sceneText);
  if (!text?.editor) return;
  const { view } = text.editor;
  const { left, right, top, bottom } = text.getBoundingClientRect();
  const line = { left: Math.min(Math.max(clientX, left + 1), right - 1), top: clientY };
  if (clientY <= top) focusText(text.editor);
  else if (clientY >= bottom) focusText(text.editor, edgeOfText(view, 'end').head);
  else focusText(text.editor, view.posAtCoords(line)?.pos);
  // The nearest line may be behind the bars or below the window.
  if (!isWritingInSight()) text.editor.commands.scrollIntoView();
}
