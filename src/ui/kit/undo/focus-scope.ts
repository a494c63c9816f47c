import type { ChangedThing, UndoHistoryEntry } from '#shared/records/undo';
import { heightOfBars } from '../bars/height-of-bars';

const fieldsOfTheHistory = ['notes', 'lore', 'scene', 'chapter', 'act', 'labels']
  .map((scope) => `[data-undo-scope="${scope}"]`)
  .join();
const textField = 'input:not([type=checkbox], [type=radio], [type=range]), textarea';
const editable = '[contenteditable=""], [contenteditable="true"]';
/** The text of each field after the last letter that was typed there. */
const typedTexts = new WeakMap<EventTarget, string>();
globalThis.window?.addEventListener(
  'input',
  ({ target }) => typedTexts.set(target!, (target as HTMLInputElement).value),
  true,
);

/** Whether an element is part of the page itself, not of a menu or dialog above it. */
export const isInPage = (element: Element) =>
  !element.matches('body, :is([role=menu], [role=dialog]), :is([role=menu], [role=dialog]) *');

/**
 * Whether an element handles undo itself, as text fields do while they have the text that was typed there. Fields of the
 * story use the program's history instead.
 */
export function undoesItself(element: Element | null): boolean {
  if (!element?.isConnected || element.closest(fieldsOfTheHistory)) return false;
  const isTyped =
    element.matches(textField) && typedTexts.get(element) === (element as HTMLInputElement).value;
  return isTyped || element.closest(editable) !== null;
}

export function isInFocus({ entityType, entityId }: ChangedThing, focused: Element | null): boolean {
  switch (entityType) {
    case 'note':
    case 'lore_entry':
      // An open card counts, wherever the focus is.
      return document.querySelector(`#note-name-${entityId}, [data-lore-entry="${entityId}"]`) !== null;
    case 'scene':
    case 'chapter':
    case 'act': {
      const id = `data-${entityType}-id`;
      return focused?.closest(`[${id}]`)?.getAttribute(id) === entityId;
    }
    case 'label':
    case 'labels':
      return Boolean(focused?.closest('[data-testid="label-manager-card"], [data-undo-scope="labels"]'));
    default:
      return false;
  }
}

/** Changes of what is shown beside the text of a scene. */
const besideText = /^scene\.(label|lore|pov|subtitle|summary)/;

/**
 * Whether the writer sees what an entry has changed in a scene. The place of a change in the text is unknown, so all of the
 * text must be on the screen.
 */
export function isInSight({ actionType, entityId }: UndoHistoryEntry): boolean {
  const isOfText = actionType === 'scene.content.revision';
  if (!isOfText && !besideText.test(actionType)) return false;
  const scene = document.querySelector(`[data-scene-id="${CSS.escape(entityId)}"]`);
  const place = (isOfText ? scene?.querySelector('.scene-text') : scene)?.getBoundingClientRect();
  if (!place) return false;
  return isOfText
    ? place.top >= heightOfBars() && place.bottom <= window.innerHeight
    : place.bottom > 0 && place.top < window.innerHeight;
}
