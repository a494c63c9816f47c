/** Where these keys lead a caret. */
const ways = {
  ArrowLeft: ['left', 'character'],
  ArrowRight: ['right', 'character'],
  ArrowUp: ['backward', 'line'],
  ArrowDown: ['forward', 'line'],
  Home: ['backward', 'lineboundary'],
  End: ['forward', 'lineboundary'],
} as const;

/** Presses a key that a listener has kept from the page. */
export function pressAgain(key: KeyboardEvent) {
  const place = document.activeElement ?? document.body;
  const { code, ctrlKey, metaKey, altKey, shiftKey } = key;
  const modifiers = { ctrlKey, metaKey, altKey, shiftKey };
  const again = new KeyboardEvent('keydown', {
    key: key.key,
    code,
    ...modifiers,
    bubbles: true,
    cancelable: true,
  });
  if (!place.dispatchEvent(again) || ctrlKey || metaKey || altKey) return;
  // What the browser does by itself it does only for keys that were really pressed.
  if (key.key.length === 1) document.execCommand('insertText', false, key.key);
  else if (key.key === 'Enter' && place instanceof HTMLInputElement) place.form?.requestSubmit();
  else if (key.key === 'Enter') document.execCommand('insertParagraph');
  else if (key.key === 'Backspace') document.execCommand('delete');
  else if (key.key === 'Delete') document.execCommand('forwardDelete');
  else if (key.key in ways) moveCaret(ways[key.key as keyof typeof ways], shiftKey);
}

function moveCaret([direction, step]: readonly [string, string], isMarking: boolean) {
  getSelection()!.modify(isMarking ? 'extend' : 'move', direction, step);
  // The text's editor would hear of it only after the next key.
  document.dispatchEvent(new Event('selectionchange'));
}
