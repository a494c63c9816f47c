import { tell } from './transport';

/** What a browser would do by itself and a writing program must not: new windows, reloads, saving the page as a file. */
const BROWSER_KEYS = ['d', 'h', 'j', 'n', 'o', 'p', 'r', 's', 't', 'u'];

/** Makes the browser's window behave like a program's, and tells the host what only the page sees. */
export function mindManners() {
  addEventListener('beforeunload', (event) => event.preventDefault());
  addEventListener('DOMContentLoaded', () => tell('host:loaded'));
  addEventListener('resize', () => tell('host:resized'));
  addEventListener('keydown', (event) => {
    const command = (event.ctrlKey || event.metaKey) && BROWSER_KEYS.includes(event.key.toLowerCase());
    if (command || event.key === 'F5') event.preventDefault();
  });
  addEventListener('contextmenu', (event) => {
    if (!isTextPlace(event.target)) event.preventDefault();
  });
  // A file dropped beside the places that take files would replace the page.
  addEventListener('dragover', (event) => event.preventDefault());
  addEventListener('drop', (event) => event.preventDefault());
}

/** Where the browser's menu offers what a writer wants: cut, copy and paste. */
function isTextPlace(target: EventTarget | null): boolean {
  const editable =
    target instanceof HTMLElement && target.closest('input, textarea, [contenteditable="true"]');
  return Boolean(editable) || getSelection()?.isCollapsed === false;
}
