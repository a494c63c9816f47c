import { flushSync } from 'react-dom';
import { type WritingPlace, writingPlace } from './writing-place';

/**
 * The queue of the writer's input. While an undo, a page change or a new field is under way, the writer already types
 * for the result. These keys wait here, with the clicks during an undo, and are then replayed in their order.
 *
 * A click divides the keys. Those from before it still wait for the field that they were typed for, while later ones go
 * to the clicked field without waiting.
 */
interface QueuedInput {
  /** Returns a promise if later input has to wait until it settles. */
  replay: () => unknown;
  /** The waits that must be over first. */
  waits: Set<Wait>;
  key?: KeyboardEvent;
  isClick?: boolean;
  /** The field that the input is for. Set only when the writer has moved to another field since. */
  place?: WritingPlace;
}

/**
 * The cause of a wait. A task is an undo, for example, or a key that the program has to press. A record is one that the
 * page still reads.
 */
type Reason = 'task' | 'page' | 'field' | 'record' | 'composition';

export interface Wait {
  isOver: boolean;
  /** True after a click during the wait. Later keys are for the clicked field and do not wait. */
  isAbandoned: boolean;
  hasArrived: () => boolean;
  end: () => void;
}

const queue: QueuedInput[] = [];
/** The waits that are not over. There is one for each reason at most. */
const waits = new Map<Reason, Wait>();
let isReplayingInput = false;

export const isReplaying = () => isReplayingInput;
export const isTaskRunning = () => waits.has('task');
/** Whether an input method composes text that will wait like a key. */
export const isComposing = () => waits.has('composition');

/** The next input that waits, if the writer has continued already. */
export const nextInput = (): QueuedInput | undefined => queue[0];

/**
 * Makes keys wait until `end` is called, or until `hasArrived` returns true at the next key, because the focus is
 * already where the writer wants to type. A new wait with the same reason replaces this one.
 */
export function holdKeys(reason: Reason, hasArrived = () => false): Wait {
  const wait: Wait = {
    isOver: false,
    isAbandoned: false,
    hasArrived,
    end() {
      if (wait.isOver) return;
      wait.isOver = true;
      waits.delete(reason);
      // The caller may still be rendering.
      queueMicrotask(replayReadyInput);
    },
  };
  const replaced = waits.get(reason);
  const concernsAll = isReplayingInput || reason === 'task' || reason === 'composition';
  for (const input of queue)
    if (concernsAll || [...input.waits].some((earlier) => earlier === replaced || leadsOn(earlier)))
      input.waits.add(wait);
  if (replaced) replaced.isOver = true;
  waits.set(reason, wait);
  return wait;
}

/**
 * Whether the keys of a wait are also for whatever the page begins next. A page change may lead to a new field, for
 * example, and the writer means that field unless they have clicked in between. An undo leads to no other field.
 */
const leadsOn = (wait: Wait) => !wait.isOver && !wait.isAbandoned && wait !== waits.get('task');

/** Runs `act` after an undo under way and all input that waits for it. Later keys wait until its promise settles. */
export function afterKeys(act: () => unknown) {
  const task = waits.get('task');
  if (isReplayingInput || !task) run(act);
  else queue.push({ replay: () => flushSync(act), waits: new Set([task]) });
}

/** Returns the waits that the next key has to wait for. */
export function waitsForTyping(): Wait[] {
  const arrived = [...waits.values()].filter(({ hasArrived }) => hasArrived());
  for (const wait of arrived) wait.end();
  // Earlier keys are typed before the next one.
  if (arrived.length) replayReadyInput();
  return [...waits.values()].filter(({ isAbandoned }) => !isAbandoned);
}

/** Keeps a key, or text without one, until these waits have ended. */
export function typeLater(awaited: Wait[], type: (key: KeyboardEvent) => unknown, pressed?: KeyboardEvent) {
  // After a waiting click, the key is for what the click will open, not for the clicked button.
  const hasTarget = pressed && !queue.some(({ isClick }) => isClick);
  const key = hasTarget ? pressed : new KeyboardEvent('keydown', pressed);
  queue.push({ key, replay: () => type(key), waits: new Set(awaited) });
}

/** Keeps a click until the undo under way is over. Otherwise its change would be the newest, and the undo would miss its own. */
export function clickLater(event: MouseEvent) {
  const { target } = event;
  // An earlier click that waits too may move the focus before this one is replayed.
  const place = writingPlace();
  const replay = () => {
    place?.enter();
    flushSync(() => target!.dispatchEvent(new MouseEvent('click', event)));
  };
  queue.push({ replay, isClick: true, waits: new Set([waits.get('task')!]) });
}

/** Call it when the writer presses the mouse. What they have typed stays for its field, and later keys are for the new one. */
export function leavePlace() {
  const task = waits.get('task');
  const place = visited ? visited.home : writingPlace();
  // Input that also waits for a page or a field is for that one.
  for (const input of queue)
    if ([...input.waits].every((wait) => wait.isOver || wait === task)) input.place ??= place;
  visited = undefined;
  for (const wait of waits.values()) wait.isAbandoned = wait !== task;
}

/** Removes the keys that wait for a field that never appeared. */
export function dropKeysFor(wait: Wait) {
  queue.splice(0, queue.length, ...queue.filter((input) => !input.waits.has(wait)));
}

/** Sends the keys of a wait to their field, although the writer is in another one by now. */
export function typeKeysIn(place: WritingPlace, wait: Wait) {
  for (const input of queue) if (input.waits.has(wait)) input.place ??= place;
}

/** Replays all waiting input at once. The page is closing, so nothing that it waits for will appear. */
export function replayAllKeys() {
  while (queue.length) {
    for (const wait of waits.values()) wait.isOver = true;
    waits.clear();
    replayReadyInput();
  }
}

function replayReadyInput() {
  const isReady = (input: QueuedInput) => [...input.waits].every(({ isOver }) => isOver);
  for (let input = queue.find(isReady); input; input = queue.find(isReady)) {
    queue.splice(queue.indexOf(input), 1);
    visit(input.place?.field.isConnected ? input.place : undefined);
    isReplayingInput = true;
    try {
      run(input.replay);
    } finally {
      isReplayingInput = false;
    }
  }
  // A task that the last input has begun may still act on its field.
  if (!waits.has('task')) visit(undefined);
}

function run(act: () => unknown) {
  const lasting = act();
  // After a failure, which the task itself reports, the next key goes on too.
  if (lasting instanceof Promise) lasting.catch(() => undefined).then(holdKeys('task').end);
}

/** The field that has the focus while its waiting keys are replayed, and the field to which the focus returns. */
let visited: { place: WritingPlace; home: WritingPlace | undefined } | undefined;

/** Moves the focus to a field for its waiting keys. Without a field, the focus returns to where the writer is. */
function visit(place: WritingPlace | undefined) {
  if (place === visited?.place) return;
  const home = visited ? visited.home : writingPlace();
  (place ?? home)?.enter();
  visited = place && { place, home };
}
