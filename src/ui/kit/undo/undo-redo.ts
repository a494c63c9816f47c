import type { QueryClient } from '@tanstack/react-query';
import type { Editor } from '@tiptap/core';
import type { Node as TextNode } from '@tiptap/pm/model';
import { docToPlainText } from '#shared/documents/index';
import type { Prompt } from '#shared/records/prompts';
import type { Scene } from '#shared/records/structure';
import type {
  ChangedThing,
  KindOfChange,
  UndoDirection,
  UndoHistoryEntry,
  UndoRedoRequest,
} from '#shared/records/undo';
import { Signal } from '#shared/signal';
import { bridge } from '../bridge';
import { untilComposed } from '../keys/composition';
import { selectDefaultName } from '../keys/focus-new-field';
import { forgetCaretAtPress } from '../keys/keep-focus';
import { afterKeys, isComposing } from '../keys/key-queue';
import { isText, returnToPlace } from '../keys/last-place';
import { returnToRestored } from '../keys/moved-field';
import { readStoryAgain } from '../records/refreshers';
import type { SavingRegister } from '../saving/saving-register';
import { announce } from '../window-events';
import { directionOf } from './direction';
import { isInFocus, isInPage, isInSight, undoesItself } from './focus-scope';
import { containsFocus, goToChange } from './go-to-change';
import { HistoryMenu, readHistory } from './history-menu';
import { TextSteps } from './text-steps';

/*
 * The undo key takes back the last thing that the writer has seen change. That is one of three things:
 *
 * - a step of an editor, such as a typed sentence. The editor itself takes it back (`text-steps.ts`).
 * - a text of a model that waits for the writer's decision. It goes as a whole, and is no entry of the story's history.
 * - an entry of the story's history, such as a moved scene. The program takes it back, and the page reads the story again.
 *
 * The numbers of the page's requests tell which of them is the newest. The history also has entries for typed text, which
 * count only if no editor has the same words as a step. The history menu opens instead if the writer would not see what
 * changes, or would lose a text by it.
 */

/** A press of undo or redo. */
interface Press {
  direction: UndoDirection;
  focusedAtPress: Element | null;
  /** The steps of the story that could be undone or redone at that moment, newest first. */
  entries: UndoHistoryEntry[];
  /** Resolves when everything typed until then is saved. If that has failed, it resolves to the error. */
  saveError: Promise<unknown>;
}

interface UndoRedoState {
  /** Whether the story's history has anything to undo or redo. */
  canUndo: boolean;
  canRedo: boolean;
  editorCanUndo: boolean;
  editorCanRedo: boolean;
  /** The direction of a slow step under way. The page shows it, because the writer's keys wait for the step. */
  underWay: UndoDirection | null;
}

/** The delay before a step under way is shown, in milliseconds. A sign that appears only for a moment would disturb. */
const tellAfter = 300;
/** The longest time to wait for the next frame, in milliseconds. */
const longestFrame = 300;

const isOfText = ({ actionType }: UndoHistoryEntry) => actionType === 'scene.content.revision';

/** Undoes and redoes, one step after another. Keys that the writer presses meanwhile wait in the key queue. */
export class UndoRedo {
  state: UndoRedoState = {
    canUndo: false,
    canRedo: false,
    editorCanUndo: false,
    editorCanRedo: false,
    underWay: null,
  };
  /** The last request that asks whether there is anything to undo. Answers may arrive in the wrong order. */
  private lastLook: object | undefined;
  private readonly changed = new Signal();
  readonly menu = new HistoryMenu();
  private readonly texts = new TextSteps(() => {
    const editorCanUndo = this.texts.newest('undo') !== undefined;
    const editorCanRedo = this.texts.newest('redo') !== undefined;
    if (editorCanUndo !== this.state.editorCanUndo || editorCanRedo !== this.state.editorCanRedo)
      this.set({ editorCanUndo, editorCanRedo });
  });
  /** Lets undo and redo include the steps of an editor. */
  readonly follow = this.texts.follow;
  /** The changes that the writer has undone or redone since any key or click for something else. They know them. */
  private readonly known = new Set<string>();
  private stepsUnderWay = 0;
  /**
   * Set while the program undoes or redoes a change, since editors may read its result before the program has answered.
   * `step` is the entry if no other ones are undone with it, and `textsBefore` has the former texts of all editors that
   * have got another one since.
   */
  restoring: { step?: UndoHistoryEntry; textsBefore: Map<Editor, TextNode> } | undefined;

  constructor(
    private readonly saving: SavingRegister,
    private readonly client: QueryClient,
    private readonly notify: (text: string, options: { type: 'warning' }) => void,
  ) {}

  readonly subscribe = this.changed.subscribe;

  /** Opens the menu when everything is saved, so that the newest words are part of the history. */
  readonly openMenu = (direction: UndoDirection, anchor: HTMLElement) =>
    void this.menu.open(direction, anchor, this.trySaving());

  /** Receives every key and mouse press before the page. Returns true for the shortcuts of undo and redo. */
  readonly handleInput = (input: KeyboardEvent | MouseEvent): boolean => {
    const direction = input instanceof KeyboardEvent ? directionOf(input) : null;
    if (input instanceof KeyboardEvent) this.menu.closeForKey(input, direction);
    else this.menu.closeForClick(input.target);
    if (!direction && !this.menu.isFor(input.target)) this.known.clear();
    if (!(input instanceof KeyboardEvent) || !direction) return false;
    const focusedAtPress = placeOf(input);
    if (!this.texts.editorAround(focusedAtPress) && undoesItself(focusedAtPress)) return false;
    this.undoOrRedo(direction, focusedAtPress);
    return true;
  };

  readonly handleUndoRequest = () => this.undoOrRedo('undo');
  readonly handleRedoRequest = () => this.undoOrRedo('redo');
  /** Undoes a chosen step. `shown` resolves when the page shows the place of the change. Keys wait for that too. */
  readonly undoById = (id: string, shown?: Promise<unknown>) => this.stepById('undo', id, shown);
  readonly redoById = (id: string, shown?: Promise<unknown>) => this.stepById('redo', id, shown);
  /**
   * Undoes an entry of the menu. The menu has none for a model's text that waits. The newest entry takes that back first, if it
   * has changed the same text.
   */
  readonly undoPicked = (id: string, shown?: Promise<unknown>) => {
    const [newest] = this.menu.lists.read().undo;
    if (newest?.id !== id || !this.texts.isWaitingIn(newest)) return this.undoById(id, shown);
    return this.enqueue('undo', async () => {
      await shown;
      this.texts.take('undo');
    });
  };

  /** Asks whether there is anything to undo or redo, for the buttons. After a failure, they stay as they were. */
  readonly refreshHistory = async () => {
    const look = {};
    this.lastLook = look;
    const lists = await readHistory(1).catch(() => undefined);
    if (!lists || this.lastLook !== look) return;
    const canUndo = lists.undo.length > 0;
    const canRedo = lists.redo.length > 0;
    if (canUndo !== this.state.canUndo || canRedo !== this.state.canRedo) this.set({ canUndo, canRedo });
  };

  /** Call it before a change of the story is sent. What was typed before it is stored before it. */
  readonly beginChange = () => {
    this.saving.saveNow();
    this.noteStep();
  };

  /** Call it before a text is sent that is a step of the story, and none of its editor. */
  readonly noteStep = () => {
    this.texts.noteChange();
    this.texts.endRedo();
  };

  /** Call it before the first words of an editor are sent, if that creates their record. */
  readonly beginCreation = () => this.texts.noteCreation();

  /** Runs a step after all earlier keys. Later keys wait for it. */
  private enqueue(direction: UndoDirection, work: () => Promise<void>): Promise<void> {
    const run = async () => {
      this.stepsUnderWay += 1;
      const telling = setTimeout(() => this.set({ underWay: direction }), tellAfter);
      await work().catch((error) => {
        console.error(`Failed to ${direction}`, error);
        this.tellFailure(direction);
      });
      this.restoring = undefined;
      clearTimeout(telling);
      this.stepsUnderWay -= 1;
      // A waiting key may start the next step at once. The sign then stays.
      setTimeout(() => {
        if (this.state.underWay && !this.stepsUnderWay) this.set({ underWay: null });
      });
    };
    return new Promise((resolve) => afterKeys(() => run().then(resolve)));
  }

  private tellFailure(direction: UndoDirection) {
    this.notify(`history.errors.${direction}Failed_undo_redo`, { type: 'warning' });
  }

  private undoOrRedo(direction: UndoDirection, focusedAtPress = document.activeElement) {
    // The last letters of a plain field are not saved yet. They come before the steps of the texts.
    if (!this.texts.editorAround(focusedAtPress)) this.saving.saveNow();
    // The editor's own step runs at once, so that the next letter is typed into the resulting text.
    if (this.texts.isNext(direction) && this.texts.take(direction)) return;
    this.enqueue(direction, async () => {
      const saveError = this.trySaving();
      // The last click may have deleted something. It sends the deletion in the next microtask.
      await undefined;
      // Another window may have typed text that is not in the history yet.
      bridge.sceneRevisions.storeTyped().catch(console.error);
      // The list lacks what others change before it arrives, since the writer did not ask to undo that.
      const { [direction]: entries } = await this.menu.readLists();
      await this.step({ direction, focusedAtPress, entries, saveError });
    });
  }

  /**
   * Undoes or redoes what the writer has done last, in a text or elsewhere. If they do not see its place, the history
   * menu opens. If the step had no visible effect, the one before it follows, since each press should do something.
   */
  private async step(press: Press): Promise<void> {
    const { direction, saveError } = press;
    const entries = this.texts.entriesBefore(direction, press.entries);
    if (!entries.length && this.texts.newest(direction)) {
      if (!this.texts.isInSight(direction)) await this.menu.openByKey(direction);
      else if (!this.texts.take(direction)) await this.step(press);
      return;
    }
    const [newest] = entries;
    if (!newest) return;
    // A step that changes nothing typed need not wait for a slow save.
    if (isOfText(newest) || newest.groupId) requireSaved(await saveError, newest);
    if (!(await this.mayStepWithoutMenu(newest, press))) return this.menu.openByKey(direction);
    if (direction === 'undo' && announceUndo(newest)) {
      const saveError = this.trySaving();
      return this.step({ ...press, saveError, entries: (await this.menu.readLists()).undo });
    }
    const entry = await this.restore(direction, { id: newest.id, by: 'key' }, newest);
    if (!entry?.hasChangedNothing) return;
    const isOther = ({ id, groupId }: UndoHistoryEntry) =>
      id !== newest.id && (!groupId || groupId !== newest.groupId);
    await this.step({ ...press, entries: press.entries.filter(isOther) });
  }

  /** Whether the writer sees what a step changes, and loses no text by it. */
  private async mayStepWithoutMenu(
    entry: UndoHistoryEntry,
    { direction, focusedAtPress }: Press,
  ): Promise<boolean> {
    // One step may have changed several texts. It can be undone from each of them.
    const isMeant = async () => this.isMeant(await changedWith(entry), focusedAtPress);
    const isExpected = this.known.has(entry.id) || isInSight(entry) || (await isMeant());
    if (!isExpected || (direction === 'undo' && this.isStillWrittenIn(entry))) return false;
    return !(await deletesText(direction, entry));
  }

  /** Whether a step changed the thing in which the writer asked for it. Its element may have left the page since. */
  private async isMeant(things: ChangedThing[], focusedAtPress: Element | null): Promise<boolean> {
    const isIn = (place: Element | null) => things.some((thing) => isInFocus(thing, place));
    if (isIn(focusedAtPress)) return true;
    const isStillThere = focusedAtPress?.isConnected && isInPage(focusedAtPress);
    return !isStillThere && isIn(await focusAfterNextFrame());
  }

  /**
   * Whether a step created the scene or subtitle in which the writer has just undone all words. One more undo must not
   * delete it.
   */
  private isStillWrittenIn({ actionType, entityId, before }: UndoHistoryEntry): boolean {
    const isNewSubtitle =
      actionType === 'scene.subtitle' &&
      (before as Partial<Scene> | null)?.subtitle === null &&
      document.activeElement instanceof HTMLInputElement;
    if (actionType !== 'scene.create' && !isNewSubtitle) return false;
    const undone = this.texts.newest('redo')?.editor;
    return (
      (undone !== undefined && undone === this.texts.editorAround(document.activeElement)) ||
      this.menu.lists.read().redo.some((entry) => entry.entityId === entityId)
    );
  }

  private stepById(direction: UndoDirection, id: string, shown?: Promise<unknown>) {
    return this.enqueue(direction, async () => {
      await shown;
      const saveError = await this.trySaving();
      const chosen = this.menu.lists.read()[direction].find((entry) => entry.id === id);
      requireSaved(saveError, chosen);
      // A newer step of the same text is undone with the chosen one.
      if (direction === 'undo' && chosen) announceUndo(chosen);
      await this.restore(direction, { id });
    });
  }

  /** Saves everything typed until now. If that fails, it resolves to the error. */
  private readonly trySaving = (): Promise<unknown> =>
    this.saving.ensureSaved({ onlyPresent: true }).then(
      () => null,
      (error) => error,
    );

  private async restore(direction: UndoDirection, request: UndoRedoRequest, step?: UndoHistoryEntry) {
    if (isComposing()) {
      await untilComposed();
      // The half-composed text may have been saved. The field is now as it was before.
      await this.trySaving();
    }
    this.texts.noteChange();
    const textsBefore = new Map<Editor, TextNode>();
    this.restoring = { step, textsBefore };
    const { data: entry } = await bridge.undoHistory[direction](request);
    // The program refuses a redo that would overwrite a later change, and a step that another window has just taken.
    if (entry) {
      this.known.add(entry.id);
      this.texts.restored.add(entry.id);
    } else this.tellFailure(direction);
    await untilComposed();
    const updates: Promise<Editor | null>[] = [];
    const entries = entry ? await changedWith(entry) : [];
    if (entry) announce('tamberlyn:storyRestored', { entries, waitFor: (update) => updates.push(update) });
    if (entry?.entityType === 'prompt' && (await lacksModels(direction, entry)))
      this.notify('history.promptWithoutModel', { type: 'warning' });
    const shown = readStoryAgain(this.client);
    const updated = await Promise.all(updates);
    // Editors read their texts themselves. All other fields are up to date only when the page has been read again.
    if (!entry || !isOfText(entry)) await shown;
    // Others may have changed more texts meanwhile. The caret goes only to those that the step has changed.
    const changed = [...textsBefore.keys()].filter((each) => updated.includes(each) && !each.isDestroyed);
    // An editor without the focus would not scroll to its caret.
    if (!changed.some(containsFocus)) changed[0]?.view.focus();
    for (const editor of changed) goToChange(editor, textsBefore.get(editor)!);
    if (changed.length) forgetCaretAtPress();
    // The step may have put back a default name, which the next letter replaces.
    selectDefaultName(document.activeElement);
    if (/\.(create|delete)$/.test(entry?.actionType ?? '')) {
      returnToPlace();
      returnToRestored();
    }
    if (entry && !entries.some((thing) => isInFocus(thing, null))) announce('tamberlyn:undoneOnPage');
    announce('tamberlyn:novelStructureChanged');
    return entry;
  }

  private set(change: Partial<UndoRedoState>) {
    this.state = { ...this.state, ...change };
    this.changed.emit();
  }
}

/** Announces the undo of a step. Returns whether the page has added a newer one, which is the text that a model is writing. */
function announceUndo(entry: UndoHistoryEntry): boolean {
  let hasNewerStep = false;
  const addStep = () => {
    hasNewerStep = true;
  };
  announce('tamberlyn:undoBegins', { entry, addStep });
  return hasNewerStep;
}

/**
 * Throws the error of a failed save if the next step changes a text. The unsaved words are not in the history yet and
 * would have to be undone first.
 */
function requireSaved(saveError: unknown, next: UndoHistoryEntry | undefined) {
  if (saveError && next && isOfText(next)) throw saveError;
}

/**
 * The element that a key is for. The key may have waited. A key for a card or button stays with it, even if it has left
 * the page since. A key for a text is for the focused element, since the focus has returned there.
 */
function placeOf({ target }: KeyboardEvent): Element | null {
  if (!(target instanceof Element) || !isInPage(target)) return document.activeElement;
  return isText(target) && target.isConnected ? document.activeElement : target;
}

/**
 * The focused element after the next frame. A card that the last step has moved gets its focus back only then. A hidden
 * window has no frames, hence the timeout.
 */
async function focusAfterNextFrame(): Promise<Element | null> {
  if (document.activeElement === document.body)
    await Promise.race([
      new Promise(requestAnimationFrame),
      new Promise((resolve) => setTimeout(resolve, longestFrame)),
    ]);
  return document.activeElement;
}

/**
 * Whether a step would delete a scene with text or a lore entry. A key alone must not do that, so the menu opens
 * instead.
 */
async function deletesText(direction: UndoDirection, { actionType, entityId }: UndoHistoryEntry) {
  if (actionType === (direction === 'undo' ? 'lore.entry.create' : 'lore.entry.delete')) return true;
  if (actionType !== (direction === 'undo' ? 'scene.create' : 'scene.delete')) return false;
  const [scene] = (await bridge.scenes.getTexts([entityId])).data;
  return Boolean(scene?.content && docToPlainText(scene.content).trim());
}

/** All things that a step has changed. The history shows only one of them. */
const changedWith = async (entry: UndoHistoryEntry): Promise<KindOfChange[]> =>
  entry.groupId ? (await bridge.undoHistory.listGroup(entry.groupId)).data : [entry];

/** Whether a restored prompt lacks a model, because the connection of that model was deleted. */
async function lacksModels(direction: UndoDirection, { entityId, before, after }: UndoHistoryEntry) {
  const { models = [] } = ((direction === 'undo' ? before : after) ?? {}) as Partial<Prompt>;
  const { data: prompt } = await bridge.prompts.getOne(entityId);
  return (prompt?.models?.length ?? models.length) < models.length;
}
