import { windowControls } from '#shared/channels/windows';
import { letterOf } from '#shared/keyboard';
import { countListeners, on, request, send } from './transport';

/** Letters that open windows, reload or print in a browser when Ctrl is held. */
const BROWSER_COMMANDS = [...'dfghjnoprstu'];
/** Letters that open the developer tools when Ctrl and Shift are held. */
const DEVELOPER_COMMANDS = ['c', 'i'];
const BROWSER_KEYS = ['F3', 'F5', 'F7', 'F12'];

/** Makes the browser's window behave like an application's, and reports its events to the host. */
export function overrideBrowserDefaults() {
  const isLayer = window.top !== window;
  addEventListener('DOMContentLoaded', () => send('host:loaded'));
  reportPointer(isLayer);
  if (!isLayer) {
    // The browser asks the host before it leaves or closes the page, but only if the page objects.
    addEventListener('beforeunload', (event) => event.preventDefault());
    addEventListener('resize', () => send('host:resized'));
    closeWithoutListeners();
  }
  addEventListener('keydown', (event) => {
    const letter = event.ctrlKey || event.metaKey ? letterOf(event) : '';
    const isCommand =
      BROWSER_COMMANDS.includes(letter) || (event.shiftKey && DEVELOPER_COMMANDS.includes(letter));
    // Ctrl+A outside a text field would select the whole page.
    const marksPage = letter === 'a' && !isEditable(event.target);
    if (isCommand || marksPage || BROWSER_KEYS.includes(event.key)) event.preventDefault();
  });
  // Shift+Escape opens the browser's task manager. A dialog stops the event, so it is taken before that.
  const keepTaskManagerClosed = (event: KeyboardEvent) => {
    if (event.key === 'Escape' && event.shiftKey) event.preventDefault();
  };
  addEventListener('keydown', keepTaskManagerClosed, true);
  addEventListener('contextmenu', (event) => event.preventDefault());
  addEventListener('dragover', keepPage);
  addEventListener('drop', keepPage);
}

/**
 * Ignores files and links that are dropped where nothing takes them. The browser would open them, in place of the page or in a
 * window of its own.
 */
function keepPage(event: DragEvent) {
  const { target, dataTransfer, defaultPrevented } = event;
  if (defaultPrevented || !dataTransfer) return;
  const holds = (type: string) => dataTransfer.types.includes(type);
  const takesFiles = target instanceof HTMLInputElement && target.type === 'file';
  if (holds('Files') ? takesFiles : isEditable(target) && holds('text/plain')) return;
  event.preventDefault();
  dataTransfer.dropEffect = 'none';
}

/** Reports the pointer's position at most once a frame: a layer always, the page below only while the host asks for it. */
function reportPointer(isLayer: boolean) {
  let isWatched = isLayer;
  let latest: { x: number; y: number; at: number } | undefined;
  const report = (x: number, y: number) => {
    if (!isWatched) return;
    if (!latest) requestAnimationFrame(flush);
    latest = { x, y, at: Date.now() };
  };
  const flush = () => {
    send('host:pointer', latest);
    latest = undefined;
  };
  on('host:watch-pointer', (isWanted) => {
    isWatched = Boolean(isWanted);
  });
  addEventListener('pointermove', (event) => report(event.clientX, event.clientY), true);
  // Without a related target the pointer has left this page, for a layer over it or out of the window.
  addEventListener(
    'pointerout',
    ({ relatedTarget, clientX, clientY }) => {
      if (!relatedTarget) report(clientX, clientY);
    },
    true,
  );
}

/** Closes the window at once when the page listens to no close request: it has nothing to save, or is still loading. */
function closeWithoutListeners() {
  const { onCloseRequest, confirmClose } = windowControls;
  on(onCloseRequest.channel, () => {
    const isOnlyListener = countListeners(onCloseRequest.channel) === 1;
    if (isOnlyListener) request(confirmClose.channel);
  });
}

function isEditable(target: EventTarget | null): boolean {
  const editableFields = 'input, textarea, [contenteditable="true"]';
  return target instanceof HTMLElement && target.closest(editableFields) !== null;
}
