import { letterOf } from '#shared/keyboard';
import { BROWSER_KEYS, type BrowserKey, type EditCommand } from '#shared/records/windows';
import { bridge } from '../bridge';
import { isMacPlatform } from '../platform';
import { directionOf } from '../undo/direction';

/** The caret movement of each key: its direction, and its unit without and with the key for larger steps. */
const caretMoves = {
  ArrowLeft: ['left', 'character', 'word'],
  ArrowRight: ['right', 'character', 'word'],
  ArrowUp: ['backward', 'line', 'paragraph'],
  ArrowDown: ['forward', 'line', 'paragraph'],
  Home: ['backward', 'lineboundary', 'documentboundary'],
  End: ['forward', 'lineboundary', 'documentboundary'],
} as const;

const commands: Record<string, EditCommand> = { a: 'selectAll', c: 'copy', x: 'cut', v: 'paste' };

const buttons = { Enter: 'button, a[href]', ' ': 'button, [type=checkbox], [type=radio]' };

const isBrowserKey = (key: string): key is BrowserKey['key'] => key in BROWSER_KEYS;

/** Whether the browser sent this key for `replayKey`. Such keys have no code, since they are on no keyboard. */
export const isReplayedKey = ({ key, code }: KeyboardEvent) => isBrowserKey(key) && !code;

/** The direction of the browser's own keys for going back and forward. These keys cannot be replayed. */
export function historyDirection({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) {
  const [back, forward] = isMacPlatform() ? ['[', ']'] : ['ArrowLeft', 'ArrowRight'];
  const isMeant = !ctrlKey && !shiftKey && (isMacPlatform() ? metaKey && !altKey : altKey && !metaKey);
  if (!isMeant) return undefined;
  return key === back ? 'back' : key === forward ? 'forward' : undefined;
}

/** Repeats a key that a listener has kept from the page. Returns a promise if the next key has to wait for this one. */
export function replayKey(key: KeyboardEvent): Promise<unknown> | undefined {
  const target = document.activeElement ?? document.body;
  const { code, ctrlKey, metaKey, altKey, shiftKey } = key;
  if (isBrowserKey(key.key) && !ctrlKey && !metaKey && !altKey)
    return bridge.windowControls.press({ key: key.key, shiftKey });
  const modifiers = { ctrlKey, metaKey, altKey, shiftKey };
  const keyEvent = new KeyboardEvent('keydown', {
    key: key.key,
    code,
    ...modifiers,
    bubbles: true,
    cancelable: true,
  });
  if (!target.dispatchEvent(keyEvent)) return;
  // The browser acts only on real keys. For a replayed one, its action is carried out here.
  const isFar = isMacPlatform() ? altKey : ctrlKey;
  const isPlain = !ctrlKey && !metaKey && !altKey;
  if (key.key in caretMoves && (isPlain || isFar))
    moveCaret(key.key as keyof typeof caretMoves, { isFar, isSelecting: shiftKey });
  else if (isFar && key.key === 'Backspace') eraseTo('ArrowLeft');
  else if (isFar && key.key === 'Delete') eraseTo('ArrowRight');
  else if (ctrlKey || metaKey) return edit(key);
  // On a Mac, Alt is the Option key, which types dashes and other characters.
  else if (altKey && !isMacPlatform()) return;
  else if (key.key in buttons && target.matches(buttons[key.key as keyof typeof buttons]))
    (target as HTMLElement).click();
  else if (key.key.length === 1) document.execCommand('insertText', false, key.key);
  else if (key.key === 'Enter' && target instanceof HTMLInputElement) target.form?.requestSubmit();
  else if (key.key === 'Enter') document.execCommand('insertParagraph');
  else if (key.key === 'Backspace') document.execCommand('delete');
  else if (key.key === 'Delete') document.execCommand('forwardDelete');
}

function moveCaret(
  key: keyof typeof caretMoves,
  { isFar, isSelecting }: { isFar: boolean; isSelecting: boolean },
) {
  const [direction, near, far] = caretMoves[key];
  getSelection()!.modify(isSelecting ? 'extend' : 'move', direction, isFar ? far : near);
  // Without this event, the editor of the text would notice the new selection only after the next key.
  document.dispatchEvent(new Event('selectionchange'));
}

function eraseTo(key: 'ArrowLeft' | 'ArrowRight') {
  if (!String(getSelection())) moveCaret(key, { isFar: true, isSelecting: true });
  replayKey(new KeyboardEvent('keydown', { key: 'Delete' }));
}

function edit(key: KeyboardEvent): Promise<unknown> | undefined {
  const command = directionOf(key) ?? commands[letterOf(key) ?? ''];
  if (command !== 'paste') return void (command && document.execCommand(command));
  return bridge.windowControls.edit(key.shiftKey ? 'pasteAndMatchStyle' : command);
}
