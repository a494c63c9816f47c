import type { Editor } from '@tiptap/core';
import { isHistoryTransaction } from '@tiptap/pm/history';
import type { Transaction } from '@tiptap/pm/state';
import { flushSync } from 'react-dom';
import { docToPlainText } from '#shared/documents/index';
import type { Prompt } from '#shared/records/prompts';
import type { Scene } from '#shared/records/structure';
import type { ChangedThing, UndoHistoryEntry, UndoRedoRequest } from '#shared/records/undo';
import { Signal } from '#shared/signal';
import { bridge } from '../bridge';
import { afterKeys, nextTask } from '../keys/key-queue';
import { isText } from '../keys/writing-place';
import { announce } from '../window-events';
import { type Direction, directionOf } from './direction';
import { focusedSceneId, isInFocus, isInPage, isSeenBesideText, undoesItself } from './focus-scope';
import { stepsIn, TextSteps } from './text-steps';

interface UndoRequest {
  /** Prefer the history of the text that has the focus. */
  preferLocal?: boolean;
  /** Where the menu opens when the writer has to choose; the bar's button unless given. */
  anchorEl?: HTMLElement | null;
}

/** The page around the histories, as far as they need it. */
export interface UndoSurroundings {
  saveAll: () => Promise<unknown>;
  /** Reads everything on screen again, and resolves when the story stands there as it is now. */
  refreshPage: () => Promise<void>;
  activeNoteId: string | null;
  onFailure: (direction: Direction, error: unknown) => void;
  /** A prompt came back without a model: the connection to it is gone. */
  onLostModel: () => void;
}

export interface UndoRedoState {
  undoEntries: UndoHistoryEntry[];
  redoEntries: UndoHistoryEntry[];
  editorCanUndo: boolean;
  editorCanRedo: boolean;
  menu: { direction: Direction; anchor: HTMLElement; isOpenedByKey: boolean } | null;
  /** A step that takes so long that the writer has to know: the keys that they press wait for it. */
  underWay: Direction | null;
}

const shownEntries = 40;
/** The buttons follow the text's own history a little later, not at every key. */
const checkAfter = 150;
/** In milliseconds. A sign that comes and goes at once would only disturb. */
const tellAfter = 300;
/** An old list offers steps that have others on top by now; but a save that hangs must not keep the menu away. */
const longestWaitForMenu = 2000;
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * One undo for two histories: that of the text under the caret, and the program's own of the whole story. What has
 * the focus decides which one the writer means. Steps and keys do their work one after another, in the key queue.
 */
export class UndoRedo {
  state: UndoRedoState = {
    undoEntries: [],
    redoEntries: [],
    editorCanUndo: false,
    editorCanRedo: false,
    menu: null,
    underWay: null,
  };
  /** How often the lists were asked for, and which of the questions the newest answer belongs to. */
  private readonly listings = { asked: 0, shown: 0 };
  private readonly changed = new Signal();
  private readonly anchors: Record<Direction, HTMLElement | null> = { undo: null, redo: null };
  private editor: Editor | null = null;
  private nextCheck: ReturnType<typeof setTimeout> | undefined;
  /**
   * The scene whose text has last got one of the AI, and how much the editor's own history held then: that cannot take
   * the AI's text back.
   */
  private aiApplied: { sceneId: string; depth: number } | null = null;
  private readonly textSteps = new TextSteps();
  private stepping = 0;
  /** The menu that the writer waits for. Whoever has gone on since gets none. */
  private awaitedMenu: object | null = null;

  constructor(public surroundings: UndoSurroundings) {}

  readonly subscribe = this.changed.subscribe;

  readonly registerUndoAnchor = (element: HTMLElement | null) => {
    this.anchors.undo = element;
  };
  readonly registerRedoAnchor = (element: HTMLElement | null) => {
    this.anchors.redo = element;
  };
  readonly openUndoMenu = (anchor?: HTMLElement | null) =>
    afterKeys(() => void this.openWholeMenu('undo', anchor));
  readonly openRedoMenu = (anchor?: HTMLElement | null) =>
    afterKeys(() => void this.openWholeMenu('redo', anchor));
  readonly closeMenu = () => this.set({ menu: null });

  /** Hears of each key and press of the mouse before the page does, and tells whether it was a step. */
  readonly hear = (input: KeyboardEvent | MouseEvent): boolean => {
    if (!(input instanceof KeyboardEvent)) return this.leaveMenuFor(input.target);
    if (isText(input.target as Element)) this.awaitedMenu = null;
    const direction = directionOf(input);
    this.leaveMenuWith(input, direction);
    const asked = placeOf(input);
    const preferLocal = asked === document.activeElement && this.hasFocusedEditor();
    if (!direction || (!preferLocal && undoesItself(asked))) return false;
    this.request(direction, asked, { preferLocal });
    return true;
  };

  /**
   * Whoever writes on, or undoes and redoes, has no use for the menu: it closes, and the key goes where they were. It
   * never chooses a step of the history.
   */
  private leaveMenuWith(key: KeyboardEvent, direction: Direction | null) {
    const isLetter = key.key.length === 1 && !key.ctrlKey && !key.metaKey && !key.altKey;
    if (!this.state.menu || !(isLetter || direction)) return;
    key.stopPropagation();
    // The focus is back in the text then, and the browser types the letter there.
    flushSync(this.closeMenu);
  }

  /** A menu that a key has opened closes also for a click beside it. */
  private leaveMenuFor(target: EventTarget | null) {
    this.awaitedMenu = null;
    const isInMenu = target instanceof Element && target.closest('[role=menu]');
    if (this.state.menu?.isOpenedByKey && !isInMenu) this.closeMenu();
    return false;
  }

  readonly handleUndoRequest = (request?: UndoRequest) => this.requestByClick('undo', request);
  readonly handleRedoRequest = (request?: UndoRequest) => this.requestByClick('redo', request);
  /** `shown` is what takes the writer there. Their next keys wait for it too. */
  readonly undoById = (id: string, shown?: Promise<unknown>) => this.stepById('undo', id, shown);
  readonly redoById = (id: string, shown?: Promise<unknown>) => this.stepById('redo', id, shown);

  /** After each save the buttons only have to know whether there is something. */
  readonly refreshHistory = async () => {
    const newest = await this.readHistory(1);
    if (!newest) return;
    const { undoEntries, redoEntries } = this.state;
    this.set({
      undoEntries: withNewest(newest.undo, undoEntries),
      redoEntries: withNewest(newest.redo, redoEntries),
    });
  };

  private readonly readWholeHistory = async () => {
    const whole = await this.readHistory(shownEntries);
    if (whole) this.set({ undoEntries: whole.undo, redoEntries: whole.redo });
    // The later question was for the newest alone.
    else await this.readWholeHistory();
  };

  /** Answers nothing when a later question was answered before. */
  private async readHistory(limit: number): Promise<Record<Direction, UndoHistoryEntry[]> | null> {
    this.listings.asked += 1;
    const { asked } = this.listings;
    const [undo, redo] = await Promise.all(
      (['undo', 'redo'] as const).map((status) => bridge.undoHistory.list({ status, limit })),
    );
    if (asked < this.listings.shown) return null;
    this.listings.shown = asked;
    return { undo: undo?.data ?? [], redo: redo?.data ?? [] };
  }

  readonly hasFocusedEditor = () => Boolean(this.editor && !this.editor.isDestroyed && this.editor.isFocused);

  /** The editor that has the focus, or null when it has left. */
  readonly setActiveEditor = (editor: Editor | null) => {
    if (editor === this.editor) return;
    this.editor?.off('transaction', this.onTransaction);
    this.editor = editor;
    editor?.on('transaction', this.onTransaction);
    if (editor) this.scheduleCheck();
    else this.checkEditor();
  };

  readonly rememberAiApply = ({ sceneId }: { sceneId: string }) => {
    this.aiApplied = { sceneId, depth: this.depth('undo') };
  };

  dispose() {
    this.setActiveEditor(null);
  }

  private readonly onTransaction = ({ transaction }: { transaction: Transaction }) => {
    if (!transaction.docChanged) return;
    this.scheduleCheck();
    if (this.editor && !isHistoryTransaction(transaction)) this.textSteps.note(this.editor, 'undo');
  };

  private scheduleCheck() {
    this.nextCheck ??= setTimeout(() => this.checkEditor(), checkAfter);
  }

  private checkEditor() {
    clearTimeout(this.nextCheck);
    this.nextCheck = undefined;
    const editorCanUndo = this.editorCan('undo');
    const editorCanRedo = this.editorCan('redo');
    if (editorCanUndo === this.state.editorCanUndo && editorCanRedo === this.state.editorCanRedo) return;
    this.set({ editorCanUndo, editorCanRedo });
  }

  private editorCan(direction: Direction): boolean {
    return this.depth(direction) > 0;
  }

  private depth(direction: Direction): number {
    return this.editor ? stepsIn(this.editor, direction) : 0;
  }

  /** In its turn among the keys. Those that the writer presses from here on wait for what it brings. */
  private enqueue(direction: Direction, work: () => Promise<void>) {
    afterKeys(async () => {
      this.stepping += 1;
      const telling = setTimeout(() => this.set({ underWay: direction }), tellAfter);
      await work().catch((error) => this.surroundings.onFailure(direction, error));
      clearTimeout(telling);
      this.stepping -= 1;
      // One of the keys that have waited may be the next step.
      setTimeout(() => {
        if (this.state.underWay && !this.stepping) this.set({ underWay: null });
      });
    });
  }

  private requestByClick(direction: Direction, request?: UndoRequest) {
    afterKeys(() => this.request(direction, document.activeElement, request));
  }

  /** `asked` is what the writer was in when they asked. */
  private request(direction: Direction, asked: Element | null, request: UndoRequest = {}) {
    const { preferLocal = false, anchorEl } = request;
    const isLocal = preferLocal && this.hasFocusedEditor();
    const aiScene = isLocal && direction === 'undo' ? this.lastChangeByAi() : null;
    if (aiScene) return this.enqueue(direction, () => this.undoAiApply(aiScene));
    const text =
      isLocal && this.editorCan(direction) ? this.textSteps.latestBeside(this.editor!, direction) : null;
    const since = text && this.changeSince(direction, text);
    const stepThroughStory = () => this.stepThroughStory(direction, asked, anchorEl);
    // A label that was set by the mouse has left the caret in its text, and goes back before the older words there.
    if (since && isSeenBesideText(since))
      return this.enqueue(direction, async () => {
        await this.saveAll();
        const entry = await this.restore(direction, { id: since.id, isOneStep: true });
        // Another window may have done so already.
        if (!entry) await stepThroughStory();
      });
    // At once: the next letter already belongs to the text as it is then.
    if (text && (text === this.editor || !since)) {
      this.textSteps.take(text, direction);
      this.checkEditor();
    } else this.enqueue(direction, stepThroughStory);
  }

  /** The writer means what they were in when they asked, although they may have gone on elsewhere since. */
  private async stepThroughStory(direction: Direction, asked: Element | null, anchorEl?: HTMLElement | null) {
    const refuseTexts = await this.saveAll();
    await this.readWholeHistory();
    const newest = this.state[`${direction}Entries`][0];
    if (!newest) return;
    refuseTexts(newest);
    // A change of several texts is one step in each of them.
    const isOfText = newest.actionType === 'scene.content.revision';
    const things = isOfText ? await changedWith(newest) : [newest];
    if (
      (isSeenBesideText(newest) || (await this.isMeant(things, asked))) &&
      !(direction === 'undo' && this.isStillWrittenIn(newest)) &&
      !(await takesTextAway(direction, newest))
    ) {
      const entry = await this.restore(direction, { id: newest.id, isOneStep: true });
      if (entry?.hasChangedNothing) await this.stepThroughStory(direction, asked, anchorEl);
    } else if (this.isMenuWanted()) {
      this.openMenu(direction, anchorEl, true);
      // It has the focus by then.
      await pause(0);
    }
  }

  /** An element that has gone from the page still knows which card or text it was part of. */
  private async isMeant(things: ChangedThing[], asked: Element | null): Promise<boolean> {
    const isIn = (place: Element | null) =>
      things.some((thing) => isInFocus(thing, place, this.surroundings.activeNoteId));
    if (isIn(asked)) return true;
    return !(asked?.isConnected && isInPage(asked)) && isIn(await focusOfNextPicture());
  }

  /** The menu is of no use to a writer who has gone on. Enter chooses there, unless it was for a text. */
  private isMenuWanted(): boolean {
    const next = nextTask();
    return !next || (next.key?.key === 'Enter' && !isText(next.key.target as Element));
  }

  /** A new scene or subtitle stays when the writer has taken back their last words in it and presses once more. */
  private isStillWrittenIn({ actionType, entityId, before }: UndoHistoryEntry): boolean {
    const isNewSubtitle =
      actionType === 'scene.subtitle' &&
      (before as Partial<Scene> | null)?.subtitle === null &&
      document.activeElement instanceof HTMLInputElement;
    if (actionType !== 'scene.create' && !isNewSubtitle) return false;
    const hasUndoneWords = this.hasFocusedEditor() && this.editorCan('redo');
    return hasUndoneWords || this.state.redoEntries.some((entry) => entry.entityId === entityId);
  }

  /** Words that were typed after an insertion of the AI go back before it. */
  private lastChangeByAi(): string | null {
    const sceneId = focusedSceneId(document.activeElement);
    if (sceneId && sceneId !== this.aiApplied?.sceneId) this.aiApplied = null;
    return this.aiApplied && this.depth('undo') <= this.aiApplied.depth ? this.aiApplied.sceneId : null;
  }

  /** The last step of the story besides texts, if it was made after the one that is next in a text. */
  private changeSince(direction: Direction, text: Editor): UndoHistoryEntry | undefined {
    const entries = this.state[`${direction}Entries`];
    const entry = entries.find(({ actionType }) => actionType !== 'scene.content.revision');
    const at = Date.parse((direction === 'undo' ? entry?.createdAt : entry?.undoneAt) ?? '');
    return at > this.textSteps.timeOfNext(text, direction) && !entry?.performedByChatTool ? entry : undefined;
  }

  /**
   * The insertion is a version of its own. That, and what was typed and undone since, may still be on its way there.
   */
  private async undoAiApply(sceneId: string) {
    this.aiApplied = null;
    await this.surroundings.saveAll();
    await this.readWholeHistory();
    const entry = this.state.undoEntries.find(
      ({ entityType, entityId, actionType }) =>
        entityType === 'scene' && entityId === sceneId && actionType === 'scene.content.revision',
    );
    if (entry) await this.restore('undo', { id: entry.id, isOneStep: true });
  }

  private stepById(direction: Direction, id: string, shown?: Promise<unknown>) {
    this.enqueue(direction, async () => {
      await shown;
      const refuseTexts = await this.saveAll();
      refuseTexts(this.state[`${direction}Entries`].find((entry) => entry.id === id));
      await this.restore(direction, { id });
    });
  }

  /** Words that cannot be saved now are in no history yet: the steps of texts, which would come after them, wait. */
  private async saveAll(): Promise<(next?: UndoHistoryEntry) => void> {
    const failure = await this.surroundings.saveAll().then(
      () => null,
      (error) => error,
    );
    return (next) => {
      if (failure && next?.actionType === 'scene.content.revision') throw failure;
    };
  }

  private async restore(direction: Direction, request: UndoRedoRequest) {
    const { data: entry } = await bridge.undoHistory[direction](request);
    const taken: Promise<unknown>[] = [];
    // Only the newest entry of a list is read again.
    const list = `${direction}Entries` as const;
    this.set({ [list]: this.state[list].filter(({ id }) => id !== entry?.id) });
    if (entry) {
      const entries = await changedWith(entry);
      announce('tamberlyn:storyRestored', { entries, waitFor: (work) => taken.push(work) });
    }
    if (entry?.entityType === 'prompt' && (await lacksModels(direction, entry)))
      this.surroundings.onLostModel();
    const shown = this.surroundings.refreshPage();
    // The next step reads the lists for itself.
    this.refreshHistory().catch(console.error);
    // An editor asks for its text by itself. All other fields show what the page has read again.
    const isText = entry?.actionType === 'scene.content.revision';
    await Promise.all(isText ? taken : [...taken, shown]);
    announce('tamberlyn:novelStructureChanged');
    return entry;
  }

  /** Words that are not saved yet belong to the history too, and a step that is on its way no longer does. */
  private async openWholeMenu(direction: Direction, anchor?: HTMLElement | null) {
    const wish = {};
    this.awaitedMenu = wish;
    const whole = this.surroundings.saveAll().catch(console.warn).then(this.readWholeHistory);
    await Promise.race([whole.catch(() => undefined), pause(longestWaitForMenu)]);
    if (this.awaitedMenu === wish) this.openMenu(direction, anchor);
  }

  private openMenu(direction: Direction, anchor?: HTMLElement | null, isOpenedByKey = false) {
    const at = anchor ?? this.anchors[direction];
    if (at) this.set({ menu: { direction, anchor: at, isOpenedByKey } });
  }

  private set(change: Partial<UndoRedoState>) {
    this.state = { ...this.state, ...change };
    this.changed.emit();
  }
}

/** The card or button at which a key was pressed that has waited since. In a text the writer is there again. */
function placeOf({ target }: KeyboardEvent): Element | null {
  const isElsewhere =
    target instanceof Element && isInPage(target) && !(isText(target) && target.isConnected);
  return isElsewhere ? target : document.activeElement;
}

/** Entries that stood above the newest have gone. */
const withNewest = ([newest]: UndoHistoryEntry[], shown: UndoHistoryEntry[]) => {
  const place = shown.findIndex(({ id }) => id === newest?.id);
  return newest ? [newest, ...shown.slice(place + 1)].slice(0, shownEntries) : [];
};

/** A card that the last step has put into another list is drawn anew there, and has the focus a moment later. */
async function focusOfNextPicture(): Promise<Element | null> {
  if (document.activeElement === document.body)
    await Promise.race([new Promise(requestAnimationFrame), pause(tellAfter)]);
  return document.activeElement;
}

/** With a scene goes what was written in it since, and with an entry its name: a key alone does not do that. */
async function takesTextAway(direction: Direction, { actionType, entityId }: UndoHistoryEntry) {
  if (actionType === (direction === 'undo' ? 'lore.entry.create' : 'lore.entry.delete')) return true;
  if (actionType !== (direction === 'undo' ? 'scene.create' : 'scene.delete')) return false;
  const [scene] = (await bridge.scenes.getTexts([entityId])).data;
  return Boolean(scene?.content && docToPlainText(scene.content).trim());
}

/** One step may have changed more things than the history shows. */
const changedWith = async (entry: UndoHistoryEntry): Promise<ChangedThing[]> =>
  entry.groupId ? (await bridge.undoHistory.listGroup(entry.groupId)).data : [entry];

async function lacksModels(direction: Direction, { entityId, before, after }: UndoHistoryEntry) {
  const { models = [] } = ((direction === 'undo' ? before : after) ?? {}) as Partial<Prompt>;
  const { data: prompt } = await bridge.prompts.getOne(entityId);
  return (prompt?.models?.length ?? models.length) < models.length;
}
