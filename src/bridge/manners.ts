import { windowControls } from '#shared/channels/windows';
import { letterOf } from '#shared/keyboard';
import { ask, countListeners, on, tell } from './transport';

/** What a browser would do by itself and a writing program must not: new windows, reloads, printing the page. */
const BROWSER_COMMANDS = [...'dfghjnoprstu'];
/** With Shift they open a web developer's tools. */
const DEVELOPER_COMMANDS = ['c', 'i'];
const BROWSER_KEYS = ['F3', 'F5', 'F7', 'F12'];

/** Makes the browser's window behave like a program's, and tells the host what only the page sees. */
export function mindManners() {
  const isLayer = window.top !== window;
  addEventListener('DOMContentLoaded', () => tell('host:loaded'));
  reportPointer(isLayer);
  if (!isLayer) {
    addEventListener('beforeunload', (event) => event.preventDefault());
    addEventListener('resize', () => tell('host:resized'));
    closeWhatNobodyHolds();
  }
  addEventListener('keydown', (event) => {
    const letter = event.ctrlKey || event.metaKey ? letterOf(event) : '';
    const isCommand =
      BROWSER_COMMANDS.includes(letter) || (event.shiftKey && DEVELOPER_COMMANDS.includes(letter));
    // Everything on the page is no selection that a writer could want.
    const marksPage = letter === 'a' && !isEditable(event.target);
    if (isCommand || marksPage || BROWSER_KEYS.includes(event.key)) event.preventDefault();
  });
  addEventListener('contextmenu', (event) => event.preventDefault());
  addEventListener('dragover', keepPage);
  addEventListener('drop', keepPage);
}

/** A file dropped beside the places that take files would replace the page. */
function keepPage(event: DragEvent) {
  const takesFiles = event.target instanceof HTMLInputElement && event.target.type === 'file';
  if (event.dataTransfer?.types.includes('Files') && !takesFiles) event.preventDefault();
}

/** Once per picture that the page draws, and only while somebody wants to know. */
function reportPointer(isWatched: boolean) {
  let latest: { x: number; y: number; at: number } | undefined;
  const report = (x: number, y: number) => {
    if (!isWatched) return;
    if (!latest) requestAnimationFrame(flush);
    latest = { x, y, at: Date.now() };
  };
  const flush = () => {
    tell('host:pointer', latest);
    latest = undefined;
  };
  on('host:watch-pointer', (wish) => {
    isWatched = Boolean(wish);
  });
  addEventListener('pointermove', (event) => report(event.clientX, event.clientY), true);
  // Without an element that it went to, the pointer has left the page: for another page at the same place, or outside.
  addEventListener(
    'pointerout',
    ({ relatedTarget, clientX, clientY }) => relatedTarget ?? report(clientX, clientY),
    true,
  );
}

/** A page that has nothing to save, or is still loading, does not keep its window open. */
function closeWhatNobodyHolds() {
  const { onCloseRequest, confirmClose } = windowControls;
  on(onCloseRequest.channel, () => {
    if (countListeners(onCloseRequest.channel) === 1) ask(confirmClose.channel);
  });
}

function isEditable(target: EventTarget | null): boolean {
  const places = 'input, textarea, [contenteditable="true"]';
  return target instanceof HTMLElement && target.closest(places) !== null;
}
