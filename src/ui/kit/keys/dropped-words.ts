/*
 * Words that are dropped into a title, a search or another plain field are copied there, and the writer goes on behind
 * them. The browser would take them out of their text, and select them, so that the next letter would replace them.
 */

/** The element on which something was dropped last. */
let takenBy: EventTarget | null = null;

const listeners: { [Name in keyof WindowEventMap]?: (event: WindowEventMap[Name]) => void } = {
  drop({ target }) {
    takenBy = target;
  },
  beforeinput(event) {
    if (event.inputType === 'deleteByDrag' && event.target !== takenBy) event.preventDefault();
  },
  input(event) {
    const field = event.target as HTMLInputElement;
    // A field for a number has no selection that could be set.
    if ((event as InputEvent).inputType === 'insertFromDrop' && field.selectionEnd)
      field.selectionStart = field.selectionEnd;
  },
};
for (const [name, listener] of Object.entries(listeners))
  globalThis.window?.addEventListener(name, listener as (event: Event) => void, true);
