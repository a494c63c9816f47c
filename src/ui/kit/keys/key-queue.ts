import { flushSync } from 'react-dom';
import { buttonAt } from './clicks';
import { type Caret, caretInFocus } from './last-place';

/*
 * Writers go on typing while an undo is under way, or while another page or a new field is about to appear. Their keys are
 * for the result, so they wait here until it is there, and are then replayed in their order.
 *
 * - A `Wait` is one thing that is not ready yet. Whoever causes it calls `holdKeys`, and later its `end`.
 * - A `Destination` is the field for all keys between two presses of the mouse. Its keys are replayed when none of its
 *   waits is left. A press begins a new destination, and the earlier keys still go to theirs.
 */

/** A key or a click that waits. */
interface QueuedInput {
  /** Returns a promise if later input has to wait until it settles. */
  replay: () => unknown;
  destination: Destination;
  key?: KeyboardEvent;
  isClick?: boolean;
}

interface Destination {
  waits: Set<Wait>;
  /** The field, once it is known and the writer has moved to another one. */
  place?: Caret;
}

/** The cause of a wait. A task is an undo, for example, or a key that the program has to press. */
type Reason = 'task' | 'page' | 'field' | 'composition';

export interface Wait {
  reason: Reason;
  isOver: boolean;
  hasArrived: () => boolean;
  /** Whether clicks wait behind the keys, because they may close the page on which the field will appear. */
  holdsClicks?: boolean;
  end: () => void;
}

const queue: QueuedInput[] = [];
/** The destination of the next key. */
let destination: Destination = { waits: new Set() };
let isReplayingInput = false;

const allDestinations = () => [destination, ...queue.map((input) => input.destination)];
const findWait = (reason: Reason) => [...destination.waits].find((wait) => wait.reason === reason);

export const isReplaying = () => isReplayingInput;
export const isTaskRunning = () => findWait('task') !== undefined;
/** Whether the writer has typed for a manuscript that has not appeared yet. They can leave it only after that. */
export const isTextDue = () => queue.length > 0 && Boolean(findWait('field')?.holdsClicks);
/** Whether the next key waits for anything. */
export const isKeyAwaited = () => destination.waits.size > 0;
export const isFieldAwaited = () => findWait('field') !== undefined;
/** Whether an input method composes text that will wait like a key. */
export const isComposing = () => findWait('composition') !== undefined;
/** Whether the next key waits for this. After a click it does not. */
export const isAwaited = (wait: Wait) => destination.waits.has(wait);

/** The next key or click that waits, if the writer has continued already. The page's own acts wait here too. */
export const nextInput = (): QueuedInput | undefined => queue.find(({ key, isClick }) => key || isClick);

/**
 * Makes keys wait until `end` is called, or until `hasArrived` returns true at the next key, because the focus is
 * already where the writer wants to type. A new wait with the same reason replaces this one.
 */
export function holdKeys(reason: Reason, hasArrived = () => false): Wait {
  const wait: Wait = {
    reason,
    isOver: false,
    hasArrived,
    end() {
      wait.isOver = true;
      for (const { waits } of allDestinations()) waits.delete(wait);
      // The caller may still be rendering.
      queueMicrotask(replayReadyInput);
    },
  };
  const replaced = findWait(reason);
  // Queued input waits for a task too. A new page or field is only for the keys that follow.
  const concernsAll = isReplayingInput || reason === 'task' || reason === 'composition';
  for (const { waits } of concernsAll ? allDestinations() : [destination]) waits.add(wait);
  replaced?.end();
  return wait;
}

/** Runs `act` after the task under way and the input that waits for it. Later keys wait until its promise settles. */
export function afterKeys(act: () => unknown) {
  const task = findWait('task');
  if (isReplayingInput || !task) run(act);
  else queue.push({ replay: act, destination: { waits: new Set([task]) } });
}

/** Runs `act` after the keys from before the last click too, also if they wait for a field. */
export function afterEarlierKeys(act: () => unknown) {
  const earlier = queue.findLast((input) => input.destination !== destination);
  if (earlier && !isReplayingInput) queue.push({ replay: act, destination: earlier.destination });
  else afterKeys(act);
}

/** Whether the next key has to wait. If its field has got the focus by now, the earlier keys are typed there first. */
export function mustKeysWait(): boolean {
  const arrived = [...destination.waits].filter(({ hasArrived }) => hasArrived());
  for (const wait of arrived) wait.end();
  if (arrived.length) replayReadyInput();
  return destination.waits.size > 0;
}

/** Keeps a key, or text without one, until its destination is ready. */
export function typeLater(type: (key: KeyboardEvent) => unknown, pressed?: KeyboardEvent) {
  // After a waiting click, the key is for what the click will open, not for the clicked button.
  const hasTarget = pressed && !queue.some(({ isClick }) => isClick);
  const key = hasTarget ? pressed : new KeyboardEvent('keydown', pressed);
  queue.push({ key, replay: () => type(key), destination });
}

/** Keeps a click until the undo under way is over, or that would take back what the click has changed. */
export function clickLater(event: MouseEvent) {
  const target = event.target as Element;
  const button = buttonAt(target);
  const caret = writersCaret();
  // The undo may move the caret, and an earlier click that waits too. A click into a text takes the writer there again.
  const clicked = caret?.field.contains(target) ? caret : undefined;
  const replay = () => {
    clicked?.enter();
    // The button may have another icon by now.
    (target.isConnected ? target : button)?.dispatchEvent(new MouseEvent('click', event));
  };
  queue.push({ replay, isClick: true, destination });
}

/**
 * Call it when the writer presses the mouse or goes back. What they have typed stays for its field, and later keys are
 * for the new one. `staysInText` says that they have only pressed a control beside their text.
 */
export function beginDestination({ staysInText = false } = {}) {
  // The click waits behind the earlier keys, and later keys wait behind the click.
  if (isTextDue()) return;
  const task = findWait('task');
  // Keys that also wait for a page or a field are for that one.
  if ([...destination.waits].every((wait) => wait === task)) {
    // An undo leads the keys before and after the press to the same place.
    if (staysInText) return;
    destination.place = writersCaret();
  }
  visited = undefined;
  destination = { waits: new Set(task && [task]) };
}

/** Removes the keys that wait for a field that never appeared. */
export function dropKeysFor(wait: Wait) {
  queue.splice(0, queue.length, ...queue.filter((input) => !input.key || !input.destination.waits.has(wait)));
}

/** Sends the keys of a wait to their field, although the writer is in another one by now. */
export function typeKeysIn(place: Caret, wait: Wait) {
  for (const input of queue) if (input.destination.waits.has(wait)) input.destination.place ??= place;
}

/** Replays all waiting input at once. The page is closing, so nothing that it waits for will appear. */
export function replayAllKeys() {
  while (queue.length) {
    for (const { waits } of allDestinations()) waits.clear();
    replayReadyInput();
  }
}

function replayReadyInput() {
  const isReady = (input: QueuedInput) => input.destination.waits.size === 0;
  for (let input = queue.find(isReady); input; input = queue.find(isReady)) {
    queue.splice(queue.indexOf(input), 1);
    const { place } = input.destination;
    visit(place?.field.isConnected ? place : undefined);
    isReplayingInput = true;
    try {
      run(() => flushSync(input.replay));
      // An editor would notice a letter only later, but the next key may be Enter, which sends its text.
      flushSync(() => document.dispatchEvent(new Event('selectionchange')));
    } finally {
      isReplayingInput = false;
    }
  }
  // A task that the last input has begun may still act on its field.
  if (!isTaskRunning()) visit(undefined);
}

function run(act: () => unknown) {
  const result = act();
  if (!(result instanceof Promise)) return;
  const { end } = holdKeys('task');
  // After a failure, which the task itself reports, the next key goes on too.
  result.catch(() => undefined).then(end);
}

/** The text in which waiting keys are replayed, and the caret to which the writer returns after them. */
let visited: { place: Caret; from: Caret | undefined } | undefined;
const writersCaret = () => (visited ? visited.from : caretInFocus());

/** Moves the focus to a text for its waiting keys. Without a text, the focus returns to where the writer is. */
function visit(place: Caret | undefined) {
  if (place === visited?.place) return;
  const from = writersCaret();
  visited = place && { place, from };
  (place ?? from)?.enter();
}
