import { useEffect, useLayoutEffect, useMemo, useSyncExternalStore } from 'react';
import type { UnsentRequest } from '#shared/channels/unsent-requests';
import { isGone } from '#shared/errors';
import { messageOf } from '../errors';
import { areNewRecordsDue } from '../records/unstored-records';
import { useSavingRegister } from './SavingStatusProvider';
import type { SavingRegister, SavingStatus } from './saving-register';
import { forgetWords, keepWords } from './unsent-requests';

/** The way in which the writer has come to a value through the field's own history. */
export type HistoryStep = 'undo' | 'redo';

export interface AutosaveOptions<Value> {
  /** Names the edited thing on this page, for example `chapter-title-${id}`. */
  statusKey: string;
  /** Of a setting that has one `statusKey` in all novels: whose it is. */
  novelId?: string;
  /** The value as last read from the program. */
  stored: Value;
  /**
   * Stores the value. `undoGroupId` goes along as `__undoGroupId`, so that one stay in a field is one undo step, and
   * `stepped` as `__stepped`, where the field has a history of its own.
   */
  save: (value: Value, undoGroupId: string, stepped?: HistoryStep) => Promise<unknown>;
  /**
   * The same as one request, or nothing where `save` would send nothing. Whatever is typed needs it: not even a logout
   * in the middle of a word loses a letter.
   */
  asRequest?: (value: Value, undoGroupId: string, stepped?: HistoryStep) => UnsentRequest | undefined;
  /** Milliseconds without a change after which the value is saved; 500 unless given. */
  delay?: number;
  isSame?: (one: Value, other: Value) => boolean;
  /** The program hears of each step of the field's own history before the text is saved. */
  tellsOfSteps?: boolean;
  /** Tells the writer, once. The text stays, and saving it is tried until it succeeds. */
  onFailure?: (message: string) => void;
  /** Nothing waits any more to be saved. */
  onSettled?: () => void;
}

/**
 * Saves one thing while the writer works on it. Everything that saves as the writer types uses this:
 *
 *     const title = useAutosave({
 *       statusKey: `act-title-${act.id}`,
 *       stored: act.title,
 *       save: (title, __undoGroupId) => bridge.acts.update(act.id, { title, __undoGroupId }),
 *       onFailure: (message) => notify(message, { type: 'warning' }),
 *     });
 *     <TextField value={title.value} onChange={(e) => title.change(e.target.value)} {...title.visit} />
 *
 * - Unsaved edits win over a record that arrives; a record that arrives later is shown.
 * - Saves run one after another. Leaving the field, closing the component, leaving the page and closing the window
 *   save at once; an edit that could not be saved outlives its component and is there when it comes back.
 * - After an undo that changed the stored value, `discard()` drops what was waiting and shows the stored value. Call
 *   it also before deleting the thing.
 * - For a whole form let `Value` be the working copy: `form.change((copy) => ({ ...copy, name }))`.
 */
export function useAutosave<Value>(options: AutosaveOptions<Value>) {
  const autosave = useAutosaver(options);
  const value = useSyncExternalStore(autosave.subscribe, () => autosave.value);
  const { change, flush, discard, visit } = autosave;
  return { value, change, flush, discard, visit };
}

/**
 * The same without rendering on every edit, for an editor that holds its text itself:
 * `autosaver.changeLater(() => editor.getJSON())` reads the value only when it is saved.
 */
export function useAutosaver<Value>(options: AutosaveOptions<Value>): EditSaver<Value> {
  const register = useSavingRegister();
  const { stored } = options;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the options of later renders are handed over below
  const autosave = useMemo(() => takeUp(register, options), [register, placeOf(options)]);
  useLayoutEffect(() => {
    autosave.options = options;
  });
  useLayoutEffect(() => autosave.take(stored), [autosave, stored]);
  useEffect(() => autosave.attach(), [autosave]);
  return autosave;
}

/** A power cut takes no more than this, however long the writer goes on without a pause; in milliseconds. */
const atLatest = 2000;

/** Between one look whether a save can begin and the next, in milliseconds. */
const shortestWait = 50;

/** After a save that failed, in milliseconds. */
const tryAgainAfter = 1500;

/** What the program holds is not known after a save that failed. */
const unknown = Symbol('unknown');

/** Two keys mark a whole text, and the next letter takes its place. */
const muchText = 40;
const takesMuchAway = (before: unknown, after: unknown) =>
  typeof before === 'string' && typeof after === 'string' && before.length - after.length > muchText;

/** What is edited, among all that this page can edit. */
const placeOf = ({ statusKey, novelId }: Pick<AutosaveOptions<unknown>, 'statusKey' | 'novelId'>) =>
  novelId ? `${statusKey} of ${novelId}` : statusKey;

/** Edits whose component went away before they were saved, by their place. */
const leftBehind = new Map<string, EditSaver<unknown>>();

/** Of the components on the page, by their place. */
const atWork = new Map<string, EditSaver<unknown>>();

/** A field that is drawn anew in another place goes on with what was typed in the old one. */
export function takeUp<Value>(register: SavingRegister, options: AutosaveOptions<Value>): EditSaver<Value> {
  const place = placeOf(options);
  const waiting = (leftBehind.get(place) ?? atWork.get(place)) as EditSaver<Value> | undefined;
  return waiting?.isUnsaved ? waiting : new EditSaver(register, options);
}

export class EditSaver<Value> {
  value: Value;
  /** The last value that the program has, or was sent. */
  private stored: Value | typeof unknown;
  private stepped: HistoryStep | undefined;
  private passing: Promise<unknown> | undefined;
  private hasFailed = false;
  private read: () => Value = () => this.value;
  private edits = 0;
  private savedEdits = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private waitingSince: number | undefined;
  private running: Promise<void> | undefined;
  private undoGroupId: string | undefined;
  private lastEditAt = 0;
  private isVisited = false;
  /** How many components show it: two for a moment, while one takes the place of the other. */
  private attachments = 0;
  private unregister: (() => void) | undefined;
  private readonly listeners = new Set<() => void>();
  private readonly place: string;

  constructor(
    private readonly register: SavingRegister,
    public options: AutosaveOptions<Value>,
  ) {
    this.value = options.stored;
    this.stored = options.stored;
    this.place = placeOf(options);
  }

  readonly subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  };

  get isUnsaved() {
    return this.edits !== this.savedEdits;
  }

  readonly change = (next: Value | ((current: Value) => Value), stepped?: HistoryStep) => {
    const value = next instanceof Function ? next(this.value) : next;
    // A text that is typed on from where an undo has led would otherwise follow on the one before the undo.
    const turns = Boolean(stepped) !== Boolean(this.stepped);
    if (turns || takesMuchAway(this.value, value)) this.saveAsItWas();
    this.stepped = stepped;
    this.show(value);
    this.edited();
    // Each by itself: a way that is told as one could lead past a step of the program's.
    if (stepped && !this.options.tellsOfSteps) this.saveAsItWas();
  };

  /** Before the writer undoes, redoes or overwrites much of it: they may leave before they have it back. */
  readonly saveAsItWas = async (): Promise<void> => {
    const value = this.read();
    const undoGroupId = this.undoGroupId ?? crypto.randomUUID();
    this.undoGroupId = undefined;
    if (!this.isUnsaved || this.isStored(value)) return;
    this.stored = value;
    const passing = this.send(value, undoGroupId, this.stepped).catch((error) => {
      this.stored = unknown;
      console.error(`Failed to save ${this.options.statusKey}`, error);
    });
    this.passing = passing;
    await passing;
    if (this.passing === passing) this.passing = undefined;
  };

  readonly changeLater = (read: () => Value) => {
    this.read = read;
    this.edited();
  };

  /** Saves now what is unsaved, and fails when that fails. */
  readonly flush = async (): Promise<void> => {
    this.stopWaiting();
    await this.passing;
    await this.running?.catch(() => undefined);
    while (this.isUnsaved) await this.saveOnce();
  };

  readonly discard = () => {
    this.stopWaiting();
    this.edits += 1;
    this.settle();
    this.endUndoGroup();
    this.stepped = undefined;
    this.stored = this.options.stored;
    this.show(this.options.stored);
  };

  /** For the field itself: one stay in it is one undo step, and leaving it saves. */
  readonly visit = {
    onFocus: () => {
      this.isVisited = true;
      this.undoGroupId ??= crypto.randomUUID();
    },
    onBlur: () => {
      this.isVisited = false;
      this.flush().then(
        () => this.endUndoGroup(),
        () => undefined,
      );
    },
  };

  take(stored: Value) {
    if (this.isUnsaved || this.running) return;
    // What goes on after an undo, or after a change from elsewhere, is another step.
    if (!this.isStored(stored)) this.undoGroupId = undefined;
    this.stored = stored;
    this.show(stored);
  }

  attach() {
    this.attachments += 1;
    atWork.set(this.place, this as EditSaver<unknown>);
    leftBehind.delete(this.place);
    this.unregister = this.register.registerSaveHandler(this.options.statusKey, this.flush);
    return () => {
      this.attachments -= 1;
      if (this.attachments) return;
      if (atWork.get(this.place) === this) atWork.delete(this.place);
      leftBehind.set(this.place, this as EditSaver<unknown>);
      this.flush().then(
        () => this.release(),
        () => undefined,
      );
    };
  }

  private isStored(value: Value): boolean {
    const { isSame = Object.is } = this.options;
    return this.stored !== unknown && isSame(value, this.stored);
  }

  private edited() {
    const now = performance.now();
    // A pause ends a step of undo, not a save that could wait no longer.
    if (now - this.lastEditAt >= (this.options.delay ?? 500)) this.endUndoGroup();
    this.lastEditAt = now;
    this.edits += 1;
    this.undoGroupId ??= crypto.randomUUID();
    this.keepWords();
    this.report('dirty');
    this.schedule();
  }

  /** Call it too when something else would have to be sent. */
  readonly keepWords = () => {
    const { asRequest } = this.options;
    if (!asRequest || !this.isUnsaved) return;
    keepWords(this.place, asRequest(this.read(), this.undoGroupId ?? crypto.randomUUID(), this.stepped));
  };

  private schedule() {
    const { delay = 500 } = this.options;
    const now = performance.now();
    this.waitingSince ??= now;
    const left = this.waitingSince + atLatest - now;
    // It cannot be put off any more. Setting it anew at every key would cost more than the key itself.
    if (left <= delay && this.timer) return;
    this.saveAfter(Math.min(delay, Math.max(left, shortestWait)));
  }

  private saveAfter(milliseconds: number) {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.timer = undefined;
      if (this.running) this.schedule();
      else if (this.isUnsaved) this.saveOnce().catch(() => undefined);
    }, milliseconds);
  }

  private stopWaiting() {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.waitingSince = undefined;
  }

  /** In this turn, with all that it sends. What fails is told, and tried again. */
  readonly saveNow = () => void this.saveOnce().catch(() => undefined);

  private saveOnce(): Promise<void> {
    this.running ??= this.store().finally(() => {
      this.running = undefined;
    });
    return this.running;
  }

  private async store() {
    this.waitingSince = undefined;
    // Nothing is stored before the program has said so.
    if (this.passing) await this.passing;
    const edit = this.edits;
    const value = this.read();
    if (!this.isStored(value)) {
      this.report('saving');
      this.stored = value;
      try {
        await this.send(value, this.undoGroupId ?? crypto.randomUUID(), this.stepped);
      } catch (error) {
        this.stored = unknown;
        if (this.isUnsaved) this.fail(error);
      }
      if (!this.isUnsaved) return this.discard();
    }
    if (edit !== this.edits) return this.report('dirty');
    this.value = value;
    this.settle();
  }

  private send(value: Value, undoGroupId: string, stepped?: HistoryStep): Promise<unknown> {
    const { save, asRequest } = this.options;
    const saving = save(value, undoGroupId, stepped);
    // What is being made now must not be made once more for a page that goes away meanwhile.
    if (asRequest && !asRequest(value, undoGroupId, stepped)) forgetWords(this.place);
    return saving;
  }

  private fail(error: unknown): never {
    const message = messageOf(error);
    // The program may have refused the new scene in which the writer types: it has been told, and is sent again too.
    const isToCome = isGone(error) && areNewRecordsDue();
    this.report('error', message);
    if (!this.hasFailed && !isToCome) this.options.onFailure?.(message);
    this.hasFailed ||= !isToCome;
    // The thing was deleted and its component is gone: nothing is left to save to, or to come back to.
    if (!this.attachments && isGone(error) && !isToCome) this.release();
    else this.saveAfter(tryAgainAfter);
    throw error;
  }

  private settle() {
    this.savedEdits = this.edits;
    this.hasFailed = false;
    if (this.options.asRequest) forgetWords(this.place);
    this.read = () => this.value;
    this.report('saved');
    this.release();
    this.options.onSettled?.();
  }

  private endUndoGroup() {
    if (!this.isVisited && !this.isUnsaved) this.undoGroupId = undefined;
  }

  private release() {
    if (this.attachments || leftBehind.get(this.place) !== this) return;
    leftBehind.delete(this.place);
    this.unregister?.();
    this.unregister = undefined;
  }

  private report(status: SavingStatus, failure?: string) {
    this.register.reportStatus(this.options.statusKey, status, failure);
  }

  private show(value: Value) {
    if (Object.is(value, this.value)) return;
    this.value = value;
    for (const listener of this.listeners) listener();
  }
}
