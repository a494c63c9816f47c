import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { isAnswerDue } from '../bridge';
import { isDefaultName } from '../records/default-names';
import { ignoreSecondClick } from './clicks';
import { dropKeysFor, holdKeys, isAwaited, typeKeysIn, type Wait } from './key-queue';
import { isWriting } from './last-place';
import { edgeOfText, focusText } from './text-caret';

/*
 * Takes the writer to the field that they have asked for, such as the title of a new scene. Their keys wait for it in the
 * key queue. The manuscript decides itself where its caret goes, so `returnToWriting` only makes the keys wait for it.
 */

/** Focuses a field. Pass the wait if keys are held for the field already. */
export function focusField(selector: string, fieldWait?: Wait) {
  ignoreSecondClick();
  const field = document.querySelector<HTMLElement>(selector);
  // The code of that part of the page may still be loading.
  if (!field) return focusFieldWhenReady(selector, fieldWait);
  enterField(field, { isNew: true });
  field.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
}

/** The number of frames to wait for a field. While the program still owes an answer, a frame counts as a fifth. */
const longestWait = 120;
const waitCost = () => (isAnswerDue() ? 0.2 : 1);

/**
 * Focuses a field as soon as it appears. Until then the writer's keys wait for it, even if they click elsewhere. Pass the
 * wait if keys are held for the field already. Resolves when the wait is over.
 */
export function focusFieldWhenReady(selector: string, fieldWait = holdKeys('field'), enter = enterField) {
  // Keys wait on this page only, not in a chat of the floaters.
  if (document.activeElement instanceof HTMLIFrameElement) document.activeElement.blur();
  fieldWait.hasArrived = () => Boolean(document.activeElement?.matches(selector));
  return new Promise<void>((resolve) => {
    const lookSoon = (timeLeft: number) =>
      requestAnimationFrame(() => {
        if (fieldWait.isOver || enterWhenThere(selector, fieldWait, enter, timeLeft <= 0)) resolve();
        else lookSoon(timeLeft - waitCost());
      });
    lookSoon(longestWait);
  });
}

/** Focuses the field if it can be used. Returns true when the wait is over. */
function enterWhenThere(selector: string, fieldWait: Wait, enter: typeof enterField, isLastLook: boolean) {
  const field = document.querySelector<HTMLElement>(selector);
  // A menu or dialog is open above the field. The writer cannot type there yet.
  if (field?.closest('[aria-hidden="true"]')) return false;
  if (field?.matches('.summary-text')) {
    // A summary becomes a field when the pointer enters it.
    field.dispatchEvent(new PointerEvent('pointerover', { bubbles: true }));
    return false;
  }
  if (!field && !isLastLook) return false;
  if (!field) dropKeysFor(fieldWait);
  // The writer has clicked into another text meanwhile, and stays there.
  else if (!isAwaited(fieldWait) && isWriting()) typeKeysIn({ field, enter: () => enter(field) }, fieldWait);
  else {
    enter(field);
    field.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
  }
  fieldWait.end();
  return true;
}

/** Whether the writer has opened the manuscript by pointer, by keys or by going back. Null after following a link. */
type ReturnMode = 'pointer' | 'keys' | 'history';
let returnMode: ReturnMode | null = null;
/** The wait of the keys for the caret that the manuscript restores. */
let returnWait: Wait | undefined;

/**
 * Call it before opening the manuscript for writing. The manuscript restores the caret, and keys that are pressed
 * before that wait for it.
 */
export function returnToWriting(
  mode: ReturnMode = document.activeElement?.matches(':focus-visible') ? 'keys' : 'pointer',
) {
  returnMode = mode;
  const from = document.activeElement;
  const isInManuscript = () => Boolean(document.activeElement?.matches('.scene-text .ProseMirror'));
  // The question field of a chat stays on the page, but the writer leaves it.
  if (mode !== 'history' && isWriting() && !isInManuscript()) (from as HTMLElement).blur();
  // A closing menu returns the focus to the text that the writer is leaving. Going back closes none.
  const hasArrived = () =>
    isInManuscript() && (mode === 'history' ? document.activeElement !== from : !returnMode);
  const fieldWait = holdKeys('field', hasArrived);
  returnWait = fieldWait;
  fieldWait.holdsClicks = true;
  const look = (timeLeft: number) => {
    // The manuscript could not be loaded. The letters for it are for no other field.
    if (returnMode && timeLeft < 0) dropKeysFor(fieldWait);
    // The manuscript takes the mode when it decides about the caret.
    if (!returnMode || timeLeft < 0) fieldWait.end();
    else if (!fieldWait.isOver) requestAnimationFrame(() => look(timeLeft - waitCost()));
  };
  look(longestWait);
}

/** Whether the writer still waits for the caret. After a click they may be in another text of the manuscript. */
export const isReturnAwaited = () => returnMode !== null && returnWait !== undefined && isAwaited(returnWait);

/** Returns how the manuscript was opened, once for each time. */
export function takeReturnMode(): ReturnMode | null {
  const mode = returnMode;
  returnMode = null;
  return mode;
}

function enterField(field: HTMLElement, { isNew = false } = {}) {
  const { editor } = field as TiptapEditorHTMLElement;
  if (editor) focusText(editor, edgeOfText(editor.view, 'end').head);
  else {
    field.focus({ preventScroll: true });
    // The caret of a field that has just appeared is before its text.
    if (isTitle(field) && field.selectionEnd === 0) field.selectionStart = field.value.length;
  }
  if (isNew && isTitle(field)) field.select();
  else selectDefaultName(field);
}

/** Selects the name in a field if it is a default one, so that typing replaces it. */
export function selectDefaultName(field: Element | null) {
  if (isTitle(field) && isDefaultName(field.value)) field.select();
}

const isTitle = (field: Element | null) =>
  field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
