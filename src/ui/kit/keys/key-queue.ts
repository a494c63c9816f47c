import { flushSync } from 'react-dom';
import { type WritingPlace, writingPlace } from './writing-place';

/**
 * The queue of keys. While an undo, a page change or a new field is under way, the writer already types for the result.
 * These keys wait here, with the clicks during an undo, and are then replayed in order.
 */

interface Task {
  /** Returns a promise if later tasks have to wait until it settles. */
  act: () => unknown;
  waits: Set<Wait>;
  key?: KeyboardEvent;
  isClick?: boolean;
  /** The field that the key is for. Set only when the writer has moved to another field since. */
  place?: WritingPlace;
}

/** The cause of a wait. A task is an undo, for example; a record is one that the page still reads. */
type Reason = 'task' | 'page' | 'field' | 'record' | 'composition';

export interface Wait {
  isOver: boolean;
  /** True after a click during the wait. Later keys are for the clicked place and do not wait. */
  isAbandoned: boolean;
  hasArrived: () => boolean;
  end: () => void;
}

const tasks: Task[] = [];
const waits = new Map<Reason, Wait>();
let isRunningTask = false;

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
      queueMicrotask(runReadyTasks);
    },
  };
  const replaced = waits.get(reason);
  const underWay = waits.get('task');
  // A page change may lead to a new field, for example. Without a click in between, earlier keys are for that field
  // too.
  const leadsOn = (earlier: Wait) =>
    earlier === replaced || (earlier !== underWay && !earlier.isAbandoned && !earlier.isOver);
  const isForAll = isRunningTask || reason === 'task' || reason === 'composition';
  for (const task of tasks) if (isForAll || [...task.waits].some(leadsOn)) task.waits.add(wait);
  if (replaced) replaced.isOver = true;
  waits.set(reason, wait);
  return wait;
}

/** Runs `act` after an undo under way and all that waits for it. Later keys wait until its promise settles. */
export function afterKeys(act: () => unknown) {
  const underWay = waits.get('task');
  if (isRunningTask || !underWay) run(act);
  else tasks.push({ act: () => flushSync(act), waits: new Set([underWay]) });
}

export const isTaskRunning = () => waits.has('task');
/** Whether an input method composes text that will wait like a key. */
export const isComposing = () => waits.has('composition');
export const isReplaying = () => isRunningTask;

/** The next key or click that waits, if the writer has continued already. */
export const nextTask = (): Task | undefined => tasks[0];

export function waitsForTyping(): Wait[] {
  const arrived = [...waits.values()].filter(({ hasArrived }) => hasArrived());
  for (const wait of arrived) wait.end();
  if (arrived.length) runReadyTasks();
  return [...waits.values()].filter(({ isAbandoned }) => !isAbandoned);
}

/** Keeps a key, or text without one, until these waits have ended. */
export function typeLater(awaited: Wait[], type: (key: KeyboardEvent) => unknown, pressed?: KeyboardEvent) {
  // After a waiting click, the key is for what the click will open, not for the clicked button.
  const hasTarget = pressed && !tasks.some(({ isClick }) => isClick);
  const key = hasTarget ? pressed : new KeyboardEvent('keydown', pressed);
  tasks.push({ key, act: () => type(key), waits: new Set(awaited) });
}

/** Keeps a click until the undo under way is over. Otherwise its change would be the newest, and the undo would miss its own. */
export function clickLater(event: MouseEvent) {
  const { target } = event;
  // An earlier click that waits too may move the focus before this one runs.
  const place = writingPlace();
  const act = () => {
    place?.enter();
    flushSync(() => target!.dispatchEvent(new MouseEvent('click', event)));
  };
  tasks.push({ act, isClick: true, waits: new Set([waits.get('task')!]) });
}

/** Call it when the writer presses the mouse. What they have typed stays for its place, and later keys are for the new one. */
export function leavePlace() {
  const underWay = waits.get('task');
  const place = visited ? visited.home : writingPlace();
  for (const task of tasks)
    if ([...task.waits].every((wait) => wait.isOver || wait === underWay)) task.place ??= place;
  visited = undefined;
  for (const wait of waits.values()) wait.isAbandoned = wait !== underWay;
}

/** Removes the keys that wait for a field that never appeared. */
export function dropKeysFor(wait: Wait) {
  tasks.splice(0, tasks.length, ...tasks.filter((task) => !task.waits.has(wait)));
}

/** Sends the keys of a wait to their field, although the writer is in another one by now. */
export function typeKeysIn(place: WritingPlace, wait: Wait) {
  for (const task of tasks) if (task.waits.has(wait)) task.place ??= place;
}

/** Replays all waiting keys at once. The page is closing, so nothing that they wait for will appear. */
export function replayAllKeys() {
  while (tasks.length) {
    for (const wait of waits.values()) wait.isOver = true;
    waits.clear();
    runReadyTasks();
  }
}

function runReadyTasks() {
  const isReady = (task: Task) => [...task.waits].every(({ isOver }) => isOver);
  for (let task = tasks.find(isReady); task; task = tasks.find(isReady)) {
    tasks.splice(tasks.indexOf(task), 1);
    focusPlace(task.place?.field.isConnected ? task.place : undefined);
    isRunningTask = true;
    try {
      run(task.act);
    } finally {
      isRunningTask = false;
    }
  }
  if (!waits.has('task')) focusPlace(undefined);
}

function run(act: Task['act']) {
  const lasting = act();
  // After a failure, which the task itself reports, the next key goes on too.
  if (lasting instanceof Promise) lasting.catch(() => undefined).then(holdKeys('task').end);
}

/** The field that has the focus while its waiting keys are replayed, and the field to which the focus returns. */
let visited: { place: WritingPlace; home: WritingPlace | undefined } | undefined;

function focusPlace(place: WritingPlace | undefined) {
  if (place === visited?.place) return;
  const home = visited ? visited.home : writingPlace();
  (place ?? home)?.enter();
  visited = place && { place, home };
}
