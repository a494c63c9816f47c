import { letterOf } from '#shared/keyboard';
import { BROWSER_KEYS, type BrowserKey, type EditCommand } from '#shared/records/windows';
import { bridge } from '../bridge';
import { isMacPlatform } from '../platform';
import { directionOf } from '../undo/direction';
import { isText } from './last-place';

/** The caret movement of each key: its direction, and its unit without and with the key for larger steps. */
const caretMoves = {
  ArrowLeft: ['left', 'character', 'word'],
  ArrowRight: ['right', 'character', 'word'],
  ArrowUp: ['backward', 'line', 'paragraph'],
  ArrowDown: ['forward', 'line', 'paragraph'],
  Home: ['backward', 'lineboundary', 'documentboundary'],
  End: ['forward', 'lineboundary', 'documentboundary'],
} as const;

interface CaretMove {
  key: keyof typeof caretMoves;
  isFar: boolean;
}

/** The movements of the arrow keys with Cmd on a Mac. Other keyboards have keys of their own for them. */
const movesWithCmd: Record<string, CaretMove> = {
  ArrowLeft: { key: 'Home', isFar: false },
  ArrowRight: { key: 'End', isFar: false },
  ArrowUp: { key: 'Home', isFar: true },
  ArrowDown: { key: 'End', isFar: true },
};

/** The arrow keys that pass what these keys erase. */
const erasing: Record<string, string> = { Backspace: 'ArrowLeft', Delete: 'ArrowRight' };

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
  const isPlain = !ctrlKey && !metaKey && !altKey;
  const move = caretMoveOf(key.key, modifiers);
  const erasedMove = isPlain ? undefined : caretMoveOf(erasing[key.key] ?? '', modifiers);
  if (move) moveCaret(move, { isSelecting: shiftKey });
  else if (erasedMove) erase(erasedMove);
  else if (isMacPlatform() ? metaKey : ctrlKey) return edit(key);
  // On a Mac, Alt is the Option key, which types dashes and other characters.
  else if (ctrlKey || metaKey || (altKey && !isMacPlatform())) return;
  else if (key.key in buttons && target.matches(buttons[key.key as keyof typeof buttons]))
    (target as HTMLElement).click();
  else if (key.key === 'Enter' && target instanceof HTMLInputElement) target.form?.requestSubmit();
  // The page may have opened a text for the key. Without one, the commands would type where the writer was last.
  else if (!isText(document.activeElement)) return;
  else if (key.key.length === 1) document.execCommand('insertText', false, key.key);
  else if (key.key === 'Enter') document.execCommand('insertParagraph');
  else if (key.key === 'Backspace') document.execCommand('delete');
  else if (key.key === 'Delete') document.execCommand('forwardDelete');
}

type Modifiers = Pick<KeyboardEvent, 'ctrlKey' | 'metaKey' | 'altKey'>;

function caretMoveOf(key: string, { ctrlKey, metaKey, altKey }: Modifiers): CaretMove | undefined {
  if (isMacPlatform() && metaKey) return movesWithCmd[key];
  const isFar = isMacPlatform() ? altKey : ctrlKey;
  const isPlain = !ctrlKey && !metaKey && !altKey;
  return key in caretMoves && (isPlain || isFar) ? { key: key as CaretMove['key'], isFar } : undefined;
}

function moveCaret({ key, isFar }: CaretMove, { isSelecting }: { isSelecting: boolean }) {
  const [direction, near, far] = caretMoves[key];
  getSelection()!.modify(isSelecting ? 'extend' : 'move', direction, isFar ? far : near);
  // Without this event, the editor of the text would notice the new selection only after the next key.
  document.dispatchEvent(new Event('selectionchange'));
}

function erase(move: CaretMove) {
  if (!String(getSelection())) moveCaret(move, { isSelecting: true });
  replayKey(new KeyboardEvent('keydown', { key: 'Delete' }));
}

function edit(key: KeyboardEvent): Promise<unknown> | undefined {
  const command = directionOf(key) ?? commands[letterOf(key) ?? ''];
  if (command !== 'paste') return void (command && document.execCommand(command));
  return bridge.windowControls.edit(key.shiftKey ? 'pasteAndMatchStyle' : command);
}
