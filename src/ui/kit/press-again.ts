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
}
