import { useEffect, useLayoutEffect, useMemo, useSyncExternalStore } from 'react';
import type { UnsentRequest } from '#shared/channels/unsent-requests';
import { isGone } from '#shared/errors';
import type { TextEdit } from '#shared/records/text-edit';
import type { UndoDirection } from '#shared/records/undo';
import { Signal } from '#shared/signal';
import { messageOf } from '../errors';
import { hasUnstoredRecords } from '../records/unstored-records';
import { useSavingRegister } from './SavingStatusProvider';
import type { SavingRegister, SavingStatus } from './saving-register';
import { forgetRequest, keepRequest } from './unsent-requests';

/*
 * A field that saves as the writer types is in one of these states:
 *
 * - saved: it shows the stored value, and each newer one.
 * - changed: it shows the writer's value, which no stored one replaces. The next pause saves it, or leaving the field.
 * - sent: the answer has not come yet, but the writer may go on. The next save does not wait for it. It names the value
 *   from which it continues, so that the program notices if the first save has failed.
 * - failed: the value is sent again until it is stored, even if the field is no longer on the page.
 */

/** How the writer has reached a value. The program needs it to merge changes that others have made meanwhile. */
export interface FieldEdit<Value> extends Pick<TextEdit, 'step' | 'isAhead'> {
  known: Value;
}

export interface AutosaveOptions<Value> {
  /** The name of the edited thing, unique in all novels, for example `chapter-title-${id}`. */
  statusKey: string;
  stored: Value;
  /**
   * Stores the value. Send `undoGroupId` as `__undoGroupId`, so that all edits between focus and blur are one undo
   * step. Send `edit` too if others may change the value, or if the field has a history of its own.
   */
  save: (value: Value, undoGroupId: string, edit: FieldEdit<Value>) => Promise<unknown>;
  /**
   * The request that `save` would send, if any. The program keeps a copy and sends it itself if the page is lost before
   * the save. Every field for typed text needs it.
   */
  asRequest?: (value: Value, undoGroupId: string, edit: FieldEdit<Value>) => UnsentRequest | undefined;
  /** The pause after the last change before a save, in milliseconds; 500 by default. */
  delay?: number;
  isSame?: (one: Value, other: Value) => boolean;
  /** True when the field reports its own undo and redo steps to the program. Otherwise each of them is saved alone. */
  reportsSteps?: boolean;
  /** Called for the first failure only. The text stays, and saving is retried until it succeeds. */
  onFailure?: (message: string) => void;
  /** Called when every save so far has its answer. Edits may be unsaved then. */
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
 * - Leaving the field, closing the component, leaving the page and closing the window save at once. An edit that could not
 *   be saved is shown again when the component returns.
 * - `discard()` drops unsaved edits and shows the stored value. Call it after an undo of the stored value, and
 *   before deleting the thing.
 * - For a whole form let `Value` be the working copy: `form.change((copy) => ({ ...copy, name }))`.
 */
export function useAutosave<Value>(options: AutosaveOptions<Value>) {
  const saver = useAutosaver(options);
  const value = useSyncExternalStore(saver.subscribe, () => saver.value);
  const { change, saveNow, flush, discard, focusHandlers } = saver;
  return { value, change, saveNow, flush, discard, focusHandlers };
}

/**
 * Like `useAutosave`, but without rendering on every edit, for editors and forms that hold their value themselves:
 * `saver.change(editor.getJSON())`.
 */
export function useAutosaver<Value>(options: AutosaveOptions<Value>): EditSaver<Value> {
  const register = useSavingRegister();
  const { stored } = options;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the options of later renders are handed over below
  const saver = useMemo(() => saverFor(register, options), [register, options.statusKey]);
  useLayoutEffect(() => {
    saver.options = options;
  });
  useLayoutEffect(() => saver.setStored(stored), [saver, stored]);
  useEffect(() => saver.attach(), [saver]);
  return saver;
}

/** The longest time that typing without a pause can delay a save, in milliseconds. A power cut loses no more. */
const longestDelay = 2000;

const retryDelay = 1500;

/** Stands for the stored value after a failed save, when nobody knows what the program has stored. */
const unknown = Symbol('unknown');

/**
 * The number of characters from which a deletion becomes an undo step of its own: Ctrl+A and a letter delete a text.
 */
const muchText = 40;
const removesMuch = (before: unknown, after: unknown) =>
  typeof before === 'string' && typeof after === 'string' && before.length - after.length > muchText;

/** The savers of this page, by the key of what they save. One stays here until its last edit is saved. */
const savers = new Map<string, EditSaver<unknown>>();

/**
 * Returns the saver of a thing. If a former component of the same thing has unsaved edits, the new one continues them.
 */
export function saverFor<Value>(register: SavingRegister, options: AutosaveOptions<Value>): EditSaver<Value> {
  const existing = savers.get(options.statusKey) as EditSaver<Value> | undefined;
  return existing?.isUnsaved ? existing : new EditSaver(register, options);
}

export class EditSaver<Value> {
  value: Value;
  /** The last value that was read from the program or sent to it. */
  private sent: Value | typeof unknown;
  /** The last stored value that the writer has seen. */
  private seen: Value;
  private step: UndoDirection | undefined;
  private hasFailed = false;
  private edits = 0;
  private savedEdits = 0;
  private unanswered = 0;
  private answer: Promise<void> | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private waitingSince: number | undefined;
  private undoGroupId: string | undefined;
  private lastEditAt = 0;
  private hasFocus = false;
  /** The number of components that use this saver. There are two for a moment when one replaces the other. */
  private attachments = 0;
  private unregister: (() => void) | undefined;
  private readonly valueChanged = new Signal();
  readonly subscribe = this.valueChanged.subscribe;
  private readonly key: string;

  constructor(
    private readonly register: SavingRegister,
    public options: AutosaveOptions<Value>,
  ) {
    this.value = options.stored;
    this.sent = options.stored;
    this.seen = options.stored;
    this.key = options.statusKey;
  }

  get isUnsaved() {
    return this.edits !== this.savedEdits;
  }

  get isSaving() {
    return this.unanswered > 0;
  }

  readonly change = (next: Value | ((current: Value) => Value), step?: UndoDirection) => {
    const value = next instanceof Function ? next(this.value) : next;
    // The writer may undo and then go on typing. The text between is saved, or both would look like one change.
    const changesDirection = Boolean(step) !== Boolean(this.step);
    if (changesDirection || removesMuch(this.value, value)) this.saveAsStep();
    this.step = step;
    this.show(value);
    this.noteEdit();
    // Each undo step is saved alone. Several steps in one save could skip a step of the program's own history.
    if (step && !this.options.reportsSteps) this.saveAsStep();
  };

  /** Sends all edits before it returns. If that fails, they are sent again until it succeeds. */
  readonly saveNow = () => {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.waitingSince = undefined;
    if (!this.isUnsaved) return;
    if (!this.isSent(this.value)) this.send(this.value);
    else if (!this.isSaving) this.markSaved();
  };

  /**
   * Saves the value as an undo step of its own. Call it before the writer undoes, redoes or overwrites much text, so
   * that the old text can be restored even if they leave the page right after. With a group, it is undone together with that.
   */
  readonly saveAsStep = (undoGroupId = this.undoGroupId) => {
    this.undoGroupId = undoGroupId;
    this.saveNow();
    this.undoGroupId = undefined;
  };

  /** Sends all edits before it returns. Resolves when they are saved, and rejects when that fails. */
  readonly flush = async (): Promise<void> => {
    this.saveNow();
    if (this.isUnsaved) await this.answer;
  };

  /** Sends a value, even if the program has it already. Another `save` is for a value that was not typed. */
  readonly send = (value: Value, save = this.options.save): Promise<void> => {
    const { edits, edit, isSaving: isAhead } = this;
    // The change may first have the whole page saved, which must not send this value a second time.
    this.sent = value;
    this.unanswered += 1;
    const saving = save(value, this.undoGroupId ?? crypto.randomUUID(), edit);
    this.report('saving');
    const answer = saving.then(
      () => {
        this.seen = value;
        return this.receiveAnswer(edits);
      },
      (error) => {
        this.sent = unknown;
        // The program refuses some saves only because the one before them failed. The next attempt shows the cause.
        return this.receiveAnswer(edits, isAhead ? undefined : { error });
      },
    );
    // A failure has been handled by then. Only callers of `flush` wait for this promise.
    answer.catch(() => undefined);
    this.answer = answer;
    return answer;
  };

  readonly discard = () => {
    this.undoGroupId = undefined;
    this.step = undefined;
    this.sent = this.options.stored;
    this.seen = this.options.stored;
    this.show(this.options.stored);
    this.markSaved();
  };

  /** The focus handlers of the field. All edits between focus and blur are one undo step, and blur saves. */
  readonly focusHandlers = {
    onFocus: () => {
      // A click can change a text that has no focus. That change comes before the edits of this field.
      this.register.saveNow();
      this.hasFocus = true;
      this.undoGroupId ??= crypto.randomUUID();
    },
    onBlur: () => {
      this.hasFocus = false;
      this.saveAsStep();
    },
  };

  setStored(stored: Value) {
    // An edit that was taken back again has nothing to save.
    if (this.isUnsaved && !this.isSaving && this.isSent(this.value)) this.markSaved();
    if (this.isUnsaved) return;
    // The value was changed by an undo or in another window. Further typing is a new undo step.
    if (!this.isSent(stored)) this.undoGroupId = undefined;
    this.sent = stored;
    this.seen = stored;
    this.show(stored);
  }

  attach() {
    this.attachments += 1;
    savers.set(this.key, this as EditSaver<unknown>);
    this.unregister = this.register.registerSaveHandler(this.key, this.flush);
    return () => {
      this.attachments -= 1;
      this.saveNow();
      this.release();
    };
  }

  /** Gives the program a copy of the unsent request. Call it also when the request changes without an edit. */
  readonly keepUnsentRequest = () => {
    const { asRequest } = this.options;
    if (!asRequest || !this.isUnsaved) return;
    const undoGroupId = this.undoGroupId ?? crypto.randomUUID();
    keepRequest(this.key, asRequest(this.value, undoGroupId, this.edit));
  };

  private get edit(): FieldEdit<Value> {
    const { sent, seen, isSaving, step } = this;
    const isAhead = isSaving && sent !== unknown;
    return { step, known: isAhead ? sent : seen, isAhead };
  }

  private isSent(value: Value): boolean {
    const { isSame = Object.is } = this.options;
    return this.sent !== unknown && isSame(value, this.sent);
  }

  private noteEdit() {
    const { delay = 500 } = this.options;
    const now = performance.now();
    // Only a pause ends an undo step. A save in the middle of typing does not.
    const isPause = !this.hasFocus && now - this.lastEditAt >= delay;
    if (isPause) this.undoGroupId = undefined;
    this.lastEditAt = now;
    this.edits += 1;
    this.undoGroupId ??= crypto.randomUUID();
    this.keepUnsentRequest();
    this.report('dirty');
    this.waitingSince ??= now;
    this.saveAfter(Math.min(delay, this.waitingSince + longestDelay - now));
  }

  private saveAfter(milliseconds: number) {
    clearTimeout(this.timer);
    this.timer = setTimeout(this.saveNow, milliseconds);
  }

  /** Decides with the last answer whether all edits are saved. `failure` is a reason to tell the writer. */
  private async receiveAnswer(edits: number, failure?: { error: unknown }): Promise<void> {
    this.unanswered -= 1;
    if (this.isSaving) return;
    const isSaved = edits === this.edits && this.sent !== unknown;
    if (isSaved || !this.isUnsaved) return this.markSaved();
    // No save may be planned: the last edit was taken back meanwhile, or refused only because of the save before it.
    if (!failure && !this.timer) return this.flush();
    if (failure) this.fail(failure.error);
    this.options.onSettled?.();
    if (failure && this.isUnsaved) throw failure.error;
  }

  private fail(error: unknown) {
    const message = messageOf(error);
    // The edited thing may be new and refused by the program. The writer knows that already, and it is sent again.
    const mayBeNew = isGone(error) && hasUnstoredRecords();
    // The thing was deleted and its component is closed, so the edit has no place any more.
    if (!this.attachments && isGone(error) && !mayBeNew) return this.discard();
    this.report('error', message);
    if (!this.hasFailed && !mayBeNew) this.options.onFailure?.(message);
    this.hasFailed ||= !mayBeNew;
    this.saveAfter(retryDelay);
  }

  private markSaved() {
    this.savedEdits = this.edits;
    this.hasFailed = false;
    if (this.options.asRequest) forgetRequest(this.key);
    this.report('saved');
    this.release();
    this.options.onSettled?.();
  }

  private release() {
    if (this.attachments || this.isUnsaved) return;
    if (savers.get(this.key) === this) savers.delete(this.key);
    this.unregister?.();
    this.unregister = undefined;
  }

  private report(status: SavingStatus, failure?: string) {
    this.register.reportStatus(this.key, status, failure);
  }

  private show(value: Value) {
    if (Object.is(value, this.value)) return;
    this.value = value;
    this.valueChanged.emit();
  }
}
