import { isCharacter } from './begin-by-typing';
import { holdPointer, isStrayClick, releasePointer, rememberPress } from './clicks';
import { holdComposition } from './composition';
import './focus-after-deletion';
import { isInText, keepFocus, returnFocus } from './keep-focus';
import {
  beginDestination,
  clickLater,
  isReplaying,
  isTaskRunning,
  isTextDue,
  mustKeysWait,
  typeLater,
} from './key-queue';
import { enterPlace, isText, lastPlace } from './last-place';
import { beginHistoryNavigation } from './page-change';
import { historyDirection, isReplayedKey, replayKey } from './replay-key';

/*
 * Everything that the writer presses and types comes here before the page receives it. It is for the first of these:
 *
 * 1. nobody, if it is the second half of a double click whose first half has replaced the button (`clicks.ts`);
 * 2. the key queue, as long as the page is not ready for it (`key-queue.ts`);
 * 3. undo and redo;
 * 4. the page.
 *
 * A press on a button leaves the focus in the text, where the next letters go (`keep-focus.ts`). They go on where the
 * writer was before if that text disappears (`focus-after-deletion.ts`).
 */

type Shortcuts = (input: KeyboardEvent | MouseEvent) => boolean;
let shortcuts: Shortcuts = () => false;

/** Sets the function for the shortcuts of undo and redo. It returns true if it has handled the input. */
export function setShortcutHandler(handle: Shortcuts): () => void {
  shortcuts = handle;
  return () => {
    shortcuts = () => false;
  };
}

/** The keys that do nothing alone. The browser sends an empty key when it pastes. */
const modifiers = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock', 'Unidentified', ''];
export const isModifier = ({ key }: KeyboardEvent) => modifiers.includes(key);

/** The last key that the page has received, unless the writer has pressed the mouse since. */
let lastKey: KeyboardEvent | undefined;
export const isTabbing = () => lastKey?.key === 'Tab';
export const isUsingMouse = () => !lastKey;

/** Whether the text of a key is known only when the browser inserts it, as for accents and input methods. */
const isComposed = ({ key }: KeyboardEvent) => key === 'Dead' || key === 'Process' || lastKey?.key === 'Dead';

function take(event: Event) {
  event.preventDefault();
  event.stopImmediatePropagation();
}

const listeners: { [Name in keyof WindowEventMap]?: (event: WindowEventMap[Name]) => void } = {
  keydown(event) {
    if (isReplaying() || event.isComposing || isModifier(event)) return;
    const isForBrowser = isReplayedKey(event) || historyDirection(event) || isComposed(event);
    if (!isForBrowser && mustKeysWait()) {
      take(event);
      typeLater((later) => shortcuts(later) || replayKey(later), event);
    } else if (!isForBrowser && shortcuts(event)) event.preventDefault();
    else {
      // The writer has clicked on words that they can only copy, such as those of a reply or a notice.
      const isOnWords = isUsingMouse() && document.activeElement!.matches('body, [role=feed] article');
      if (isOnWords && isCharacter(event)) enterPlace(lastPlace(isText));
      lastKey = event;
    }
  },
  /** Text without keys, as from dictation or an emoji picker, waits like a key. */
  beforeinput(event) {
    const { data, inputType } = event;
    if (isReplaying() || event.isComposing || inputType !== 'insertText' || !data) return;
    if (!mustKeysWait()) return;
    take(event);
    typeLater(() => void document.execCommand('insertText', false, data));
  },
  compositionstart: holdComposition,
  pointerdown: holdPointer,
  pointermove: releasePointer,
  mousedown(event) {
    // The buttons for back and forward would move the caret on the page that the writer leaves.
    if (event.button > 2) return take(event);
    lastKey = undefined;
    if (isStrayClick(event)) return take(event);
    shortcuts(event);
    // The second half of a double click does not count as a new press.
    if (event.detail < 2) rememberPress(event);
  },
  mouseup(event) {
    // Linux pastes the last selected words at the caret, wherever the wheel is pressed.
    if (event.button === 1 && !isInText(event.target)) event.preventDefault();
    beginHistoryNavigation(event, event.button === 3 ? 'back' : event.button === 4 ? 'forward' : undefined);
  },
  click(event) {
    // The program clicks too, to close a menu.
    if (isReplaying() || !event.isTrusted) return;
    if (isStrayClick(event)) take(event);
    else if (isTaskRunning() || isTextDue()) {
      take(event);
      clickLater(event);
    }
  },
};
for (const [name, listener] of Object.entries(listeners))
  globalThis.window?.addEventListener(name, listener as (event: Event) => void, true);

// A listener of its own, because a menu that the press has closed returns the focus to the text only after the first one.
globalThis.window?.addEventListener(
  'mousedown',
  (event) => {
    const staysInText = keepFocus(event);
    if (event.detail < 2) beginDestination({ staysInText });
  },
  true,
);
// After the editor, which moves the caret to a block whose handle was pressed.
globalThis.window?.addEventListener('mouseup', returnFocus);
// A press that becomes a drag has no `mouseup`.
globalThis.window?.addEventListener('dragstart', returnFocus, true);

// Runs after the page, which may use the keys for something else.
globalThis.window?.addEventListener('keydown', (event) => {
  if (!event.defaultPrevented) beginHistoryNavigation(event, historyDirection(event));
});
