import { letterOf } from '#shared/keyboard';
import { BROWSER_KEYS, type BrowserKey, type EditCommand } from '#shared/records/windows';
import { bridge } from '../bridge';
import { isMacPlatform } from '../platform';
import { directionOf } from '../undo/direction';

/** Where these keys lead a caret, and how far with the key that goes from word to word. */
const ways = {
  ArrowLeft: ['left', 'character', 'word'],
  ArrowRight: ['right', 'character', 'word'],
  ArrowUp: ['backward', 'line', 'paragraph'],
  ArrowDown: ['forward', 'line', 'paragraph'],
  Home: ['backward', 'lineboundary', 'documentboundary'],
  End: ['forward', 'lineboundary', 'documentboundary'],
} as const;

const commands: Record<string, EditCommand> = { a: 'selectAll', c: 'copy', x: 'cut', v: 'paste' };

/** What these keys press. */
const buttons = { Enter: 'button, a[href]', ' ': 'button, [type=checkbox], [type=radio]' };

const isBrowserKey = (key: string): key is BrowserKey['key'] => key in BROWSER_KEYS;

/** A key that the browser has been asked to press lies on no keyboard. */
export const isPressedAgain = ({ key, code }: KeyboardEvent) => isBrowserKey(key) && !code;

/** The way through the history of pages to which the browser's own keys lead. They can't be pressed again. */
export function historyWay({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) {
  const [back, forward] = isMacPlatform() ? ['[', ']'] : ['ArrowLeft', 'ArrowRight'];
  const isMeant = !ctrlKey && !shiftKey && (isMacPlatform() ? metaKey && !altKey : altKey && !metaKey);
  if (!isMeant) return undefined;
  return key === back ? 'back' : key === forward ? 'forward' : undefined;
}

/**
 * Presses a key that a listener has kept from the page. Answers what has to end before the next one, if it takes time.
 */
export function pressAgain(key: KeyboardEvent): Promise<unknown> | undefined {
  const place = document.activeElement ?? document.body;
  const { code, ctrlKey, metaKey, altKey, shiftKey } = key;
  if (isBrowserKey(key.key) && !ctrlKey && !metaKey && !altKey)
    return bridge.windowControls.press({ key: key.key, shiftKey });
  const modifiers = { ctrlKey, metaKey, altKey, shiftKey };
  const again = new KeyboardEvent('keydown', {
    key: key.key,
    code,
    ...modifiers,
    bubbles: true,
    cancelable: true,
  });
  if (!place.dispatchEvent(again)) return;
  // What the browser does by itself it does only for keys that were really pressed.
  const isFar = isMacPlatform() ? altKey : ctrlKey;
  const isPlain = !ctrlKey && !metaKey && !altKey;
  if (key.key in ways && (isPlain || isFar)) moveCaret(key.key as keyof typeof ways, isFar, shiftKey);
  else if (isFar && key.key === 'Backspace') eraseTo('ArrowLeft');
  else if (isFar && key.key === 'Delete') eraseTo('ArrowRight');
  else if (ctrlKey || metaKey) return edit(key);
  else if (altKey) return;
  else if (key.key in buttons && place.matches(buttons[key.key as keyof typeof buttons]))
    (place as HTMLElement).click();
  else if (key.key.length === 1) document.execCommand('insertText', false, key.key);
  else if (key.key === 'Enter' && place instanceof HTMLInputElement) place.form?.requestSubmit();
  else if (key.key === 'Enter') document.execCommand('insertParagraph');
  else if (key.key === 'Backspace') document.execCommand('delete');
  else if (key.key === 'Delete') document.execCommand('forwardDelete');
}

function moveCaret(key: keyof typeof ways, isFar: boolean, isMarking: boolean) {
  const [direction, near, far] = ways[key];
  getSelection()!.modify(isMarking ? 'extend' : 'move', direction, isFar ? far : near);
  // The text's editor would hear of it only after the next key.
  document.dispatchEvent(new Event('selectionchange'));
}

/** The word beside the caret, or what is marked. */
function eraseTo(key: 'ArrowLeft' | 'ArrowRight') {
  if (!String(getSelection())) moveCaret(key, true, true);
  pressAgain(new KeyboardEvent('keydown', { key: 'Delete' }));
}

function edit(key: KeyboardEvent): Promise<unknown> | undefined {
  const command = directionOf(key) ?? commands[letterOf(key) ?? ''];
  if (command !== 'paste') return void (command && document.execCommand(command));
  return bridge.windowControls.edit(key.shiftKey ? 'pasteAndMatchStyle' : command);
}
