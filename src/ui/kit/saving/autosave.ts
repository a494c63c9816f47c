import { useEffect, useLayoutEffect, useMemo, useSyncExternalStore } from 'react';
import type { UnsentRequest } from '#shared/channels/unsent-requests';
import { isGone } from '#shared/errors';
import { messageOf } from '../errors';
import { hasUnstoredRecords } from '../records/unstored-records';
import { useSavingRegister } from './SavingStatusProvider';
import type { SavingRegister, SavingStatus } from './saving-register';
import { forgetRequest, keepRequest } from './unsent-requests';

/** Whether a value comes from an undo or a redo in the field itself. */
export type HistoryStep = 'undo' | 'redo';

export interface AutosaveOptions<Value> {
  /** The name of the edited thing on this page, for example `chapter-title-${id}`. */
  statusKey: string;
  /** The novel of a setting whose `statusKey` is the same in all novels. */
  novelId?: string;
  /** The value as last read from the program. */
  stored: Value;
  /**
   * Stores the value. Send `undoGroupId` as `__undoGroupId`, so that all edits between focus and blur are one undo
   * step, and `stepped` as `__stepped` if the field has a history of its own.
   */
  save: (value: Value, undoGroupId: string, stepped?: HistoryStep) => Promise<unknown>;
  /**
   * The request that `save` would send, if any. The program keeps a copy and sends it itself if the page is lost before
   * the save. Every field for typed text needs it.
   */
  asRequest?: (value: Value, undoGroupId: string, stepped?: HistoryStep) => UnsentRequest | undefined;
  /** The pause after the last change before a save, in milliseconds; 500 by default. */
  delay?: number;
  isSame?: (one: Value, other: Value) => boolean;
  /** True when the field reports its own undo and redo steps to the program. Otherwise each of them is saved alone. */
  reportsSteps?: boolean;
  /** Called for the first failure only. The text stays, and saving is retried until it succeeds. */
  onFailure?: (message: string) => void;
  /** Called when nothing is unsaved any more. */
  onSettled?: () => void;
}

/**
 * Saves one thing while the writer edits it. Every field that saves as the writer types uses this:
 *
 *     const title = useAutosave({
 *       statusKey: `act-title-${act.id}`,
 *       stored: act.title,
 *       save: (title, __undoGroupId) => bridge.acts.update(act.id, { title, __undoGroupId }),
 *       onFailure: (message) => notify(message, { type: 'warning' }),
 *     });
 *     <TextField value={title.value} onChange={(e) => title.change(e.target.value)} {...title.focusHandlers} />
 *
 * - A new stored value is shown only when there are no unsaved edits.
 * - Saves run one after another. Leaving the field, closing the component, leaving the page and closing the window
 *   save at once. An edit that could not be saved outlives its component and is shown again when the component returns.
 * - `discard()` drops unsaved edits and shows the stored value. Call it after an undo of the stored value, and
 *   before deleting the thing.
 * - For a whole form let `Value` be the working copy: `form.change((copy) => ({ ...copy, name }))`.
 */
export function useAutosave<Value>(options: AutosaveOptions<Value>) {
  const autosave = useAutosaver(options);
  const value = useSyncExternalStore(autosave.subscribe, () => autosave.value);
  const { change, flush, discard, focusHandlers } = autosave;
  return { value, change, flush, discard, focusHandlers };
}

/**
 * Like `useAutosave`, but without rendering on every edit, for an editor that holds its text itself:
 * `autosaver.changeLater(() => editor.getJSON())` reads the value only when it is saved.
 */
export function useAutosaver<Value>(options: AutosaveOptions<Value>): EditSaver<Value> {
  const register = useSavingRegister();
  const { stored } = options;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the options of later renders are handed over below
  const autosave = useMemo(() => saverFor(register, options), [register, keyOf(options)]);
  useLayoutEffect(() => {
    autosave.options = options;
  });
  useLayoutEffect(() => autosave.setStored(stored), [autosave, stored]);
  useEffect(() => autosave.attach(), [autosave]);
  return autosave;
}

/** The longest time that typing without a pause can delay a save, in milliseconds. A power cut loses no more. */
const longestDelay = 2000;

/** The time before a save that is due is tried again while another one is running, in milliseconds. */
const shortestDelay = 50;

/** The time between a failed save and the next attempt, in milliseconds. */
const retryDelay = 1500;

/** Stands for the stored value after a failed save, when nobody knows what the program has stored. */
const unknown = Symbol('unknown');

/**
 * The number of characters from which a deletion becomes an undo step of its own: Ctrl+A and a letter delete a text.
 */
const muchText = 40;
const removesMuch = (before: unknown, after: unknown) =>
  typeof before === 'string' && typeof after === 'string' && before.length - after.length > muchText;

/** The key of an edited thing. Unlike `statusKey`, it is unique across novels. */
const keyOf = ({ statusKey, novelId }: Pick<AutosaveOptions<unknown>, 'statusKey' | 'novelId'>) =>
  novelId ? `${statusKey} of ${novelId}` : statusKey;

/** The savers whose component closed before everything was saved, by key. */
const detachedSavers = new Map<string, EditSaver<unknown>>();

/** The savers of the components on the page, by key. */
const attachedSavers = new Map<string, EditSaver<unknown>>();

/**
 * Returns the saver of a thing. If a former component of the same thing has unsaved edits, the new one continues them.
 */
export function saverFor<Value>(register: SavingRegister, options: AutosaveOptions<Value>): EditSaver<Value> {
  const key = keyOf(options);
  const waiting = (detachedSavers.get(key) ?? attachedSavers.get(key)) as EditSaver<Value> | undefined;
  return waiting?.isUnsaved ? waiting : new EditSaver(register, options);
}

export class EditSaver<Value> {
  value: Value;
  /** The last value that was read from the program or sent to it. */
  private stored: Value | typeof unknown;
  private stepped: HistoryStep | undefined;
  private savingStep: Promise<unknown> | undefined;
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
  /** The number of components that use this saver. There are two for a moment when one replaces the other. */
  private attachments = 0;
  private unregister: (() => void) | undefined;
  private readonly listeners = new Set<() => void>();
  private readonly key: string;

  constructor(
    private readonly register: SavingRegister,
    public options: AutosaveOptions<Value>,
  ) {
    this.value = options.stored;
    this.stored = options.stored;
    this.key = keyOf(options);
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
    // The writer may undo and then go on typing. The text between is saved, or both would look like one change.
    const turns = Boolean(stepped) !== Boolean(this.stepped);
    if (turns || removesMuch(this.value, value)) this.saveAsStep();
    this.stepped = stepped;
    this.show(value);
    this.edited();
    // Each undo step is saved alone. Several steps in one save could skip a step of the program's own history.
    if (stepped && !this.options.reportsSteps) this.saveAsStep();
  };

  /**
   * Saves the value as an undo step of its own. Call it before the writer undoes, redoes or overwrites much text, so
   * that the old text can be restored even if they leave the page right after.
   */
  readonly saveAsStep = async (): Promise<void> => {
    const value = this.read();
    const undoGroupId = this.undoGroupId ?? crypto.randomUUID();
    this.undoGroupId = undefined;
    if (!this.isUnsaved || this.isStored(value)) return;
    this.stored = value;
    const savingStep = this.send(value, undoGroupId, this.stepped).catch((error) => {
      this.stored = unknown;
      console.error(`Failed to save ${this.options.statusKey}`, error);
    });
    this.savingStep = savingStep;
    await savingStep;
    if (this.savingStep === savingStep) this.savingStep = undefined;
  };

  readonly changeLater = (read: () => Value) => {
    this.read = read;
    this.edited();
  };

  /** Saves all edits now. Rejects when a save fails. */
  readonly flush = async (): Promise<void> => {
    this.stopWaiting();
    await this.savingStep;
    await this.running?.catch(() => undefined);
    while (this.isUnsaved) await this.saveOnce();
  };

  readonly discard = () => {
    this.stopWaiting();
    this.edits += 1;
    this.markSaved();
    this.endUndoGroup();
    this.stepped = undefined;
    this.stored = this.options.stored;
    this.show(this.options.stored);
  };

  /** The focus handlers of the field. All edits between focus and blur are one undo step, and blur saves. */
  readonly focusHandlers = {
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

  setStored(stored: Value) {
    if (this.isUnsaved || this.running) return;
    // The value was changed by an undo or in another window. Further typing is a new undo step.
    if (!this.isStored(stored)) this.undoGroupId = undefined;
    this.stored = stored;
    this.show(stored);
  }

  attach() {
    this.attachments += 1;
    attachedSavers.set(this.key, this as EditSaver<unknown>);
    detachedSavers.delete(this.key);
    this.unregister = this.register.registerSaveHandler(this.options.statusKey, this.flush);
    return () => {
      this.attachments -= 1;
      if (this.attachments) return;
      if (attachedSavers.get(this.key) === this) attachedSavers.delete(this.key);
      detachedSavers.set(this.key, this as EditSaver<unknown>);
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
    // Only a pause ends an undo step. A save in the middle of typing does not.
    if (now - this.lastEditAt >= (this.options.delay ?? 500)) this.endUndoGroup();
    this.lastEditAt = now;
    this.edits += 1;
    this.undoGroupId ??= crypto.randomUUID();
    this.keepRequest();
    this.report('dirty');
    this.schedule();
  }

  /** Gives the program a copy of the unsent request. Call it also when the request changes without an edit. */
  readonly keepRequest = () => {
    const { asRequest } = this.options;
    if (!asRequest || !this.isUnsaved) return;
    keepRequest(this.key, asRequest(this.read(), this.undoGroupId ?? crypto.randomUUID(), this.stepped));
  };

  private schedule() {
    const { delay = 500 } = this.options;
    const now = performance.now();
    this.waitingSince ??= now;
    const left = this.waitingSince + longestDelay - now;
    // The save cannot be delayed any further, so the timer stays. A new timer for every key would slow down typing.
    if (left <= delay && this.timer) return;
    this.saveAfter(Math.min(delay, Math.max(left, shortestDelay)));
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

  /** Sends a save before it returns. A failure is reported through `onFailure` and retried. */
  readonly saveNow = () => void this.saveOnce().catch(() => undefined);

  private saveOnce(): Promise<void> {
    this.running ??= this.store().finally(() => {
      this.running = undefined;
    });
    return this.running;
  }

  private async store() {
    this.waitingSince = undefined;
    // A step may still be under way. If it fails, `stored` is unknown and the value has to be sent again.
    if (this.savingStep) await this.savingStep;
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
    this.markSaved();
  }

  private send(value: Value, undoGroupId: string, stepped?: HistoryStep): Promise<unknown> {
    const { save, asRequest } = this.options;
    const saving = save(value, undoGroupId, stepped);
    // This save may create the record. If the page is lost now, the kept copy would create it a second time.
    if (asRequest && !asRequest(value, undoGroupId, stepped)) forgetRequest(this.key);
    return saving;
  }

  private fail(error: unknown): never {
    const message = messageOf(error);
    // The edited thing may be new and refused by the program. The writer knows that already, and it is sent again.
    const isToCome = isGone(error) && hasUnstoredRecords();
    this.report('error', message);
    if (!this.hasFailed && !isToCome) this.options.onFailure?.(message);
    this.hasFailed ||= !isToCome;
    // The thing was deleted and its component is closed, so the edit has no place any more.
    if (!this.attachments && isGone(error) && !isToCome) this.release();
    else this.saveAfter(retryDelay);
    throw error;
  }

  private markSaved() {
    this.savedEdits = this.edits;
    this.hasFailed = false;
    if (this.options.asRequest) forgetRequest(this.key);
    this.read = () => this.value;
    this.report('saved');
    this.release();
    this.options.onSettled?.();
  }

  private endUndoGroup() {
    if (!this.isVisited && !this.isUnsaved) this.undoGroupId = undefined;
  }

  private release() {
    if (this.attachments || detachedSavers.get(this.key) !== this) return;
    detachedSavers.delete(this.key);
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
