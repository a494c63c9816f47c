import type { QueryClient } from '@tanstack/react-query';
import { flushSync } from 'react-dom';
import { docToPlainText } from '#shared/documents/index';
import type { Prompt } from '#shared/records/prompts';
import type { Scene } from '#shared/records/structure';
import type { ChangedThing, UndoHistoryEntry, UndoRedoRequest } from '#shared/records/undo';
import { Signal } from '#shared/signal';
import { bridge } from '../bridge';
import { untilComposed } from '../keys/composition';
import { selectDefaultName } from '../keys/focus-new-field';
import { afterKeys, isComposing, nextInput } from '../keys/key-queue';
import { isText } from '../keys/writing-place';
import { readStoryAgain } from '../records/refreshers';
import { isSendingEdit } from '../saving/autosave';
import type { SavingRegister } from '../saving/saving-register';
import { announce } from '../window-events';
import { type Direction, directionOf } from './direction';
import { isInFocus, isInPage, isInSight, undoesItself } from './focus-scope';
import { TextSteps } from './text-steps';

/** A press of undo or redo. */
interface Press {
  direction: Direction;
  /** The element that had the focus. */
  asked: Element | null;
  /** The steps of the story that could be undone or redone at that moment, newest first. */
  entries: UndoHistoryEntry[];
  /** Resolves like `saveAll` when everything typed until then is saved. */
  saves: ReturnType<UndoRedo['saveAll']>;
}

interface UndoRedoState {
  /** The lists of the menus, as they were when one of them was opened or the writer has undone something. */
  undoEntries: UndoHistoryEntry[];
  redoEntries: UndoHistoryEntry[];
  /** Whether the story's history has anything to undo or redo. */
  canUndo: boolean;
  canRedo: boolean;
  editorCanUndo: boolean;
  editorCanRedo: boolean;
  menu: { direction: Direction; anchor: HTMLElement; isOpenedByKey: boolean } | null;
  /** The direction of a slow step under way. The page shows it, because the writer's keys wait for the step. */
  underWay: Direction | null;
}

const shownEntries = 40;
/** The delay before a step under way is shown, in milliseconds. A sign that appears only for a moment would disturb. */
const tellAfter = 300;
/** The longest time to wait for the next frame, in milliseconds. */
const longestFrame = 300;
/** The longest time that the history menu waits for saves and the current list, in milliseconds. A save may hang. */
const longestWaitForMenu = 2000;
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

const isOfText = ({ actionType }: UndoHistoryEntry) => actionType === 'scene.content.revision';

/**
 * Combines the histories of the editors with the program's history of the whole story. The numbers of the page's
 * requests tell which step the writer has made last. The key queue runs steps and keys one after another.
 */
export class UndoRedo {
  state: UndoRedoState = {
    undoEntries: [],
    redoEntries: [],
    canUndo: false,
    canRedo: false,
    editorCanUndo: false,
    editorCanRedo: false,
    menu: null,
    underWay: null,
  };
  /** The last request that asks whether there is anything to undo. Answers may arrive in the wrong order. */
  private lastLook: object | undefined;
  private readonly changed = new Signal();
  private readonly anchors: Record<Direction, HTMLElement | null> = { undo: null, redo: null };
  private readonly texts = new TextSteps(() => {
    const editorCanUndo = this.texts.newest('undo') !== undefined;
    const editorCanRedo = this.texts.newest('redo') !== undefined;
    if (editorCanUndo !== this.state.editorCanUndo || editorCanRedo !== this.state.editorCanRedo)
      this.set({ editorCanUndo, editorCanRedo });
  });
  /** Lets undo and redo include the steps of an editor. */
  readonly follow = this.texts.follow;
  /** The changes that the writer has undone or redone since any other key or click. They know them. */
  private readonly known = new Set<string>();
  private stepsUnderWay = 0;
  /** Identifies the menu that is about to open. Null after another action of the writer, who does not want it then. */
  private awaitedMenu: object | null = null;

  /** The note that is open in the sidebar. */
  activeNoteId: string | null = null;

  constructor(
    private readonly saving: SavingRegister,
    private readonly client: QueryClient,
    private readonly notify: (text: string, options: { type: 'warning' }) => void,
  ) {}

  readonly subscribe = this.changed.subscribe;

  readonly registerUndoAnchor = (element: HTMLElement | null) => {
    this.anchors.undo = element;
  };
  readonly registerRedoAnchor = (element: HTMLElement | null) => {
    this.anchors.redo = element;
  };
  readonly openUndoMenu = (anchor?: HTMLElement | null) => void this.openWholeMenu('undo', anchor);
  readonly openRedoMenu = (anchor?: HTMLElement | null) => void this.openWholeMenu('redo', anchor);
  readonly closeMenu = () => this.set({ menu: null });

  /** Receives every key and mouse press before the page. Returns true for the shortcuts of undo and redo. */
  readonly handleInput = (input: KeyboardEvent | MouseEvent): boolean => {
    const direction = input instanceof KeyboardEvent ? directionOf(input) : null;
    const isOnButton = Object.values(this.anchors).some((button) => button?.contains(input.target as Node));
    if (!direction && !isOnButton) this.known.clear();
    if (!(input instanceof KeyboardEvent)) return this.leaveMenuFor(input.target);
    if (isText(input.target as Element)) this.awaitedMenu = null;
    this.leaveMenuWith(input, direction);
    if (!direction) return false;
    const asked = placeOf(input);
    if (!this.texts.editorAround(asked) && undoesItself(asked)) return false;
    this.request(direction, asked);
    return true;
  };

  /**
   * Closes the history menu when the writer types a letter, undoes or redoes. The key goes to the text in which they
   * were before, and chooses no step in the menu.
   */
  private leaveMenuWith(key: KeyboardEvent, direction: Direction | null) {
    const isLetter = key.key.length === 1 && !key.ctrlKey && !key.metaKey && !key.altKey;
    if (!this.state.menu || !(isLetter || direction)) return;
    key.stopPropagation();
    // Closing the menu returns the focus to the text. The browser then types the letter there.
    flushSync(this.closeMenu);
  }

  /** Closes a menu that was opened by a key when the writer clicks outside of it. */
  private leaveMenuFor(target: EventTarget | null) {
    this.awaitedMenu = null;
    const isInMenu = target instanceof Element && target.closest('[role=menu]');
    if (this.state.menu?.isOpenedByKey && !isInMenu) this.closeMenu();
    return false;
  }

  readonly handleUndoRequest = () => this.request('undo');
  readonly handleRedoRequest = () => this.request('redo');
  /** Undoes a chosen step. `shown` resolves when the page shows the place of the change. Keys wait for that too. */
  readonly undoById = (id: string, shown?: Promise<unknown>) => this.stepById('undo', id, shown);
  readonly redoById = (id: string, shown?: Promise<unknown>) => this.stepById('redo', id, shown);

  /** Asks whether there is anything to undo or redo, for the buttons. After a failure, they stay as they were. */
  readonly refreshHistory = async () => {
    const look = {};
    this.lastLook = look;
    const lists = await this.readHistory(1).catch(() => undefined);
    if (!lists || this.lastLook !== look) return;
    const canUndo = lists.undo.length > 0;
    const canRedo = lists.redo.length > 0;
    if (canUndo !== this.state.canUndo || canRedo !== this.state.canRedo) this.set({ canUndo, canRedo });
  };

  private readonly readMenus = async () => {
    const { undo: undoEntries, redo: redoEntries } = await this.readHistory(shownEntries);
    this.set({ undoEntries, redoEntries });
    return { undo: undoEntries, redo: redoEntries };
  };

  private async readHistory(limit: number) {
    const [undo, redo] = await Promise.all(
      (['undo', 'redo'] as const).map((status) => bridge.undoHistory.list({ status, limit })),
    );
    return { undo: undo?.data ?? [], redo: redo?.data ?? [] };
  }

  /** Call it before a change of the story is sent. What was typed before it is stored before it. */
  readonly beginChange = () => {
    if (!isSendingEdit) this.saving.saveNow();
    this.texts.noteChange();
    this.texts.endRedo();
  };

  /** Runs a step after all earlier keys. Later keys wait for it. */
  private enqueue(direction: Direction, work: () => Promise<void>) {
    afterKeys(async () => {
      this.stepsUnderWay += 1;
      const telling = setTimeout(() => this.set({ underWay: direction }), tellAfter);
      await work().catch((error) => {
        console.error(`Failed to ${direction}`, error);
        this.tellFailure(direction);
      });
      clearTimeout(telling);
      this.stepsUnderWay -= 1;
      // A waiting key may start the next step at once. The sign then stays.
      setTimeout(() => {
        if (this.state.underWay && !this.stepsUnderWay) this.set({ underWay: null });
      });
    });
  }

  private tellFailure(direction: Direction) {
    this.notify(`history.errors.${direction}Failed_undo_redo`, { type: 'warning' });
  }

  /** Handles an undo or redo. `asked` is the element that had the focus when the writer asked for it. */
  private request(direction: Direction, asked = document.activeElement) {
    // The last letters of a plain field are not saved yet. They come before the steps of the texts.
    if (!this.texts.editorAround(asked)) this.saving.saveNow();
    // The editor's own step runs at once, so that the next letter is typed into the resulting text.
    if (this.texts.isNext(direction) && this.texts.take(direction)) return;
    this.enqueue(direction, async () => {
      const saves = this.saveAll();
      // The last click may have deleted something. It sends the deletion in the next microtask.
      await undefined;
      // Another window may have typed text that is not in the history yet.
      bridge.sceneRevisions.keepTyped().catch(console.error);
      // The list lacks what others change before it arrives, since the writer did not ask to undo that.
      const { [direction]: entries } = await this.readMenus();
      await this.step({ direction, asked, entries, saves });
    });
  }

  /**
   * Undoes or redoes what the writer has done last, in a text or elsewhere. If they do not see its place, the history
   * menu opens.
   */
  private async step(press: Press): Promise<void> {
    const { direction, saves } = press;
    const entries = this.texts.entriesBefore(direction, press.entries);
    if (!entries.length && this.texts.newest(direction)) {
      if (!this.texts.isInSight(direction)) await this.letChoose(direction);
      else if (!this.texts.take(direction)) await this.step(press);
      return;
    }
    const refuseTexts = await saves;
    const [newest] = entries;
    if (!newest) return;
    refuseTexts(newest);
    if (!(await this.isInPlace(newest, press))) return this.letChoose(direction);
    const entry = await this.restore(direction, { id: newest.id, isOneStep: true });
    if (!entry?.hasChangedNothing) return;
    const isOther = ({ id, groupId }: UndoHistoryEntry) =>
      id !== newest.id && (!groupId || groupId !== newest.groupId);
    await this.step({ ...press, entries: press.entries.filter(isOther) });
  }

  private async letChoose(direction: Direction) {
    if (!this.isMenuWanted()) return;
    this.openMenu(direction, null, { isOpenedByKey: true });
    // The menu takes the focus in the next task. Waiting keys must not be replayed before.
    await pause(0);
  }

  /** Whether the writer sees what a step changes, and loses no text by it. */
  private async isInPlace(entry: UndoHistoryEntry, { direction, asked }: Press): Promise<boolean> {
    // One step may have changed several texts. It can be undone from each of them.
    const things = isOfText(entry) ? await changedWith(entry) : [entry];
    return (
      (this.known.has(entry.id) || isInSight(entry) || (await this.isMeant(things, asked))) &&
      !(direction === 'undo' && this.isStillWrittenIn(entry)) &&
      !(await deletesText(direction, entry))
    );
  }

  /** Whether a step changed the thing in which the writer asked for it. `asked` may have left the page since. */
  private async isMeant(things: ChangedThing[], asked: Element | null): Promise<boolean> {
    const isIn = (place: Element | null) =>
      things.some((thing) => isInFocus(thing, place, this.activeNoteId));
    if (isIn(asked)) return true;
    return !(asked?.isConnected && isInPage(asked)) && isIn(await focusAfterNextFrame());
  }

  /**
   * Whether to open the menu. A writer who has continued does not want it. An Enter outside of a text may be for it.
   */
  private isMenuWanted(): boolean {
    const next = nextInput();
    return !next || (next.key?.key === 'Enter' && !isText(next.key.target as Element));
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
      this.state.redoEntries.some((entry) => entry.entityId === entityId)
    );
  }

  private stepById(direction: Direction, id: string, shown?: Promise<unknown>) {
    this.enqueue(direction, async () => {
      await shown;
      const refuseTexts = await this.saveAll();
      refuseTexts(this.state[`${direction}Entries`].find((entry) => entry.id === id));
      await this.restore(direction, { id });
    });
  }

  /**
   * Saves everything. After a failure, the returned function throws if the next step changes a text. The unsaved words
   * are not in the history yet and would have to be undone first.
   */
  private async saveAll(): Promise<(next?: UndoHistoryEntry) => void> {
    const failure = await this.saving.ensureSaved().then(
      () => null,
      (error) => error,
    );
    return (next) => {
      if (failure && next && isOfText(next)) throw failure;
    };
  }

  private async restore(direction: Direction, request: UndoRedoRequest) {
    if (isComposing()) {
      await untilComposed();
      // The half-composed text may have been saved. The field is now as it was before.
      await this.saveAll();
    }
    this.texts.noteChange();
    const { data: entry } = await bridge.undoHistory[direction](request);
    // The program refuses a redo that would overwrite a later change, and a step that another window has just taken.
    if (entry) this.known.add(entry.id);
    else this.tellFailure(direction);
    await untilComposed();
    const editorUpdates: Promise<unknown>[] = [];
    if (entry) {
      const entries = await changedWith(entry);
      announce('tamberlyn:storyRestored', { entries, waitFor: (update) => editorUpdates.push(update) });
    }
    if (entry?.entityType === 'prompt' && (await lacksModels(direction, entry)))
      this.notify('history.promptWithoutModel', { type: 'warning' });
    const shown = readStoryAgain(this.client);
    // Editors read their texts themselves. All other fields are up to date only when the page has been read again.
    await Promise.all(entry && isOfText(entry) ? editorUpdates : [...editorUpdates, shown]);
    // The step may have put back a default name, which the next letter replaces.
    selectDefaultName(document.activeElement);
    announce('tamberlyn:novelStructureChanged');
    return entry;
  }

  /** Opens the menu with the whole history. Everything is saved first, so that the newest words are part of it. */
  private async openWholeMenu(direction: Direction, anchor?: HTMLElement | null) {
    const thisMenu = {};
    this.awaitedMenu = thisMenu;
    const whole = this.saving.ensureSaved().catch(console.warn).then(this.readMenus);
    await Promise.race([whole.catch(() => undefined), pause(longestWaitForMenu)]);
    if (this.awaitedMenu === thisMenu) this.openMenu(direction, anchor);
  }

  private openMenu(direction: Direction, anchor?: HTMLElement | null, { isOpenedByKey = false } = {}) {
    const at = anchor ?? this.anchors[direction];
    if (at) this.set({ menu: { direction, anchor: at, isOpenedByKey } });
  }

  private set(change: Partial<UndoRedoState>) {
    this.state = { ...this.state, ...change };
    this.changed.emit();
  }
}

/**
 * The element that a key is for. The key may have waited. A key for a card or button stays with it, even if it has left
 * the page since. A key for a text is for the focused element, since the focus has returned there.
 */
function placeOf({ target }: KeyboardEvent): Element | null {
  const isElsewhere =
    target instanceof Element && isInPage(target) && !(isText(target) && target.isConnected);
  return isElsewhere ? target : document.activeElement;
}

/**
 * The focused element after the next frame. A card that the last step has moved gets its focus back only then. A hidden
 * window has no frames, hence the timeout.
 */
async function focusAfterNextFrame(): Promise<Element | null> {
  if (document.activeElement === document.body)
    await Promise.race([new Promise(requestAnimationFrame), pause(longestFrame)]);
  return document.activeElement;
}

/**
 * Whether a step would delete a scene with text or a lore entry. A key alone must not do that, so the menu opens
 * instead.
 */
async function deletesText(direction: Direction, { actionType, entityId }: UndoHistoryEntry) {
  if (actionType === (direction === 'undo' ? 'lore.entry.create' : 'lore.entry.delete')) return true;
  if (actionType !== (direction === 'undo' ? 'scene.create' : 'scene.delete')) return false;
  const [scene] = (await bridge.scenes.getTexts([entityId])).data;
  return Boolean(scene?.content && docToPlainText(scene.content).trim());
}

/** All things that a step has changed. The history shows only one of them. */
const changedWith = async (entry: UndoHistoryEntry): Promise<ChangedThing[]> =>
  entry.groupId ? (await bridge.undoHistory.listGroup(entry.groupId)).data : [entry];

/** Whether a restored prompt lacks a model, because the connection of that model was deleted. */
async function lacksModels(direction: Direction, { entityId, before, after }: UndoHistoryEntry) {
  const { models = [] } = ((direction === 'undo' ? before : after) ?? {}) as Partial<Prompt>;
  const { data: prompt } = await bridge.prompts.getOne(entityId);
  return (prompt?.models?.length ?? models.length) < models.length;
}
