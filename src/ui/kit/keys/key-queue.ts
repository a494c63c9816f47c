import { flushSync } from 'react-dom';
import { historyWay, isPressedAgain, pressAgain } from './replay-key';
import { type WritingPlace, writingPlace } from './writing-place';

/**
 * Keys that are pressed while something is on its way (an undo, another page, a field) are for what comes. They wait
 * for it in a queue, together with the clicks whose work must come after theirs, and are then pressed again in their
 * order.
 *
 * A key goes to the first of these that takes it: the queue, the shortcuts of undo and redo, the page.
 */
interface Task {
  /** Returns a promise when the others have to wait for its end. */
  act: () => unknown;
  waits: Set<Wait>;
  key?: KeyboardEvent;
  /** The text in which the key was pressed, once the writer has clicked elsewhere. */
  place?: WritingPlace;
}

/** A task takes its time; the writer goes to another page, to a new field, or opens a record that is still read. */
type Reason = 'task' | 'page' | 'field' | 'record';

export interface Wait {
  isOver: boolean;
  /** The writer has clicked elsewhere since: their keys are for that place. */
  isLeft: boolean;
  isThere: () => boolean;
  end: () => void;
}

const tasks: Task[] = [];
const waits = new Map<Reason, Wait>();
let isAtWork = false;

/**
 * Keys wait from here on, until `end` is called, or `isThere` tells at the next key that the writer is where they
 * wanted to be. The next wait for the same reason takes the place of this one.
 */
export function holdKeys(reason: Reason, isThere = () => false): Wait {
  const wait: Wait = {
    isOver: false,
    isLeft: false,
    isThere,
    end() {
      if (wait.isOver) return;
      wait.isOver = true;
      waits.delete(reason);
      // Whoever ends it may still be drawing.
      queueMicrotask(workOff);
    },
  };
  const replaced = waits.get(reason);
  const underWay = waits.get('task');
  // As long as the writer has not clicked again, it is part of the way to where their keys are meant to go.
  const leadsOn = (earlier: Wait) =>
    earlier === replaced || (earlier !== underWay && !earlier.isLeft && !earlier.isOver);
  for (const task of tasks)
    if (isAtWork || reason === 'task' || [...task.waits].some(leadsOn)) task.waits.add(wait);
  if (replaced) replaced.isOver = true;
  waits.set(reason, wait);
  return wait;
}

/** For a click that comes after an undo and the keys that wait for it. Later keys wait for the promise of `act`. */
export function afterKeys(act: () => unknown) {
  const underWay = waits.get('task');
  if (isAtWork || !underWay) carryOut(act);
  else tasks.push({ act: () => flushSync(act), waits: new Set([underWay]) });
}

export const isTaskUnderWay = () => waits.has('task');

/** What the writer has done next, if they have gone on already. */
export const nextTask = (): Task | undefined => tasks[0];

/** The field never came. */
export function forgetKeysFor(wait: Wait) {
  tasks.splice(0, tasks.length, ...tasks.filter((task) => !task.waits.has(wait)));
}

/** The field is there, and the writer in another by now. */
export function pressKeysIn(place: WritingPlace, wait: Wait) {
  for (const task of tasks) if (task.waits.has(wait)) task.place ??= place;
}

/** For a page that goes at once: nothing that is awaited will come. */
export function pressKeysNow() {
  while (tasks.length) {
    for (const wait of waits.values()) wait.isOver = true;
    waits.clear();
    workOff();
  }
}

function workOff() {
  const isReady = (task: Task) => [...task.waits].every(({ isOver }) => isOver);
  for (let task = tasks.find(isReady); task; task = tasks.find(isReady)) {
    tasks.splice(tasks.indexOf(task), 1);
    visit(task.place?.field.isConnected ? task.place : undefined);
    isAtWork = true;
    try {
      carryOut(task.act);
    } finally {
      isAtWork = false;
    }
  }
  if (!waits.has('task')) visit(undefined);
}

function carryOut(act: Task['act']) {
  const lasting = act();
  if (lasting instanceof Promise) lasting.catch(() => undefined).then(holdKeys('task').end);
}

/** Where the writer is, while keys do their work in a text that they have left. */
let away: { place: WritingPlace; home: WritingPlace | undefined } | undefined;

function visit(place: WritingPlace | undefined) {
  if (place === away?.place) return;
  const home = away ? away.home : writingPlace();
  (place ?? home)?.enter();
  away = place && { place, home };
}

type Shortcuts = (input: KeyboardEvent | MouseEvent) => boolean;
let shortcuts: Shortcuts = () => false;

/** `take` hears of each key and press of the mouse before the page does, and tells whether it has taken it. */
export function takeShortcuts(take: Shortcuts): () => void {
  shortcuts = take;
  return () => {
    shortcuts = () => false;
  };
}

/** These do nothing by themselves. The last is none: the browser is pasting. */
const modifiers = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock', 'Unidentified', ''];

let hasTyped = false;
/** Whether the last thing that the writer did was to type a letter, not to ask for something. */
export const isTyping = () => hasTyped;

function hearKey(event: KeyboardEvent) {
  if (isAtWork || event.isComposing || modifiers.includes(event.key)) return;
  if (isPressedAgain(event) || historyWay(event)) return;
  const arrived = [...waits.values()].filter(({ isThere }) => isThere());
  for (const wait of arrived) wait.end();
  if (arrived.length) workOff();
  const awaited = [...waits.values()].filter(({ isLeft }) => !isLeft);
  if (awaited.length) {
    event.preventDefault();
    event.stopImmediatePropagation();
    tasks.push({ key: event, act: () => shortcuts(event) || pressAgain(event), waits: new Set(awaited) });
  } else if (shortcuts(event)) event.preventDefault();
  else hasTyped = (event.key.length === 1 || event.key === 'Backspace') && !event.ctrlKey && !event.metaKey;
}

function hearPress(event: MouseEvent) {
  hasTyped = false;
  shortcuts(event);
  // The second half of a double click is no click of its own.
  if (event.detail > 1) return;
  const underWay = waits.get('task');
  const place = away ? away.home : writingPlace();
  for (const task of tasks)
    if ([...task.waits].every((wait) => wait.isOver || wait === underWay)) task.place ??= place;
  away = undefined;
  for (const wait of waits.values()) wait.isLeft = wait !== underWay;
}

globalThis.window?.addEventListener('keydown', hearKey, true);
globalThis.window?.addEventListener('mousedown', hearPress, true);
