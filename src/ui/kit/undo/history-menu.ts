import { createRef } from 'react';
import { flushSync } from 'react-dom';
import type { UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { bridge } from '../bridge';
import { isCharacter } from '../keys/begin-by-typing';
import { nextInput } from '../keys/key-queue';
import { isText } from '../keys/last-place';
import { Store } from '../store';

/** The steps that can be undone and redone, newest first. */
type HistoryLists = Record<UndoDirection, UndoHistoryEntry[]>;

interface OpenMenu {
  direction: UndoDirection;
  /** The button below which the menu opens. */
  anchor: HTMLElement;
  isOpenedByKey: boolean;
}

const shownEntries = 40;
/** The longest time that an opening menu waits for saves and the current lists, in milliseconds. A save may hang. */
const longestWait = 2000;

export async function readHistory(limit: number): Promise<HistoryLists> {
  const [undo, redo] = await Promise.all(
    (['undo', 'redo'] as const).map((status) => bridge.undoHistory.list({ status, limit })),
  );
  return { undo: undo?.data ?? [], redo: redo?.data ?? [] };
}

/** The menu from which the writer chooses what to undo or redo. */
export class HistoryMenu {
  /** The lists as they were when the menu was opened or the writer has undone something. */
  readonly lists = new Store<HistoryLists>({ undo: [], redo: [] });
  readonly opened = new Store<OpenMenu | null>(null);
  /** The buttons for undo and redo. */
  readonly buttons = { undo: createRef<HTMLButtonElement>(), redo: createRef<HTMLButtonElement>() };
  /** Identifies the menu that is about to open. Null after another action of the writer, who does not want it then. */
  private awaited: object | null = null;

  readonly close = () => this.opened.set(null);

  readonly readLists = async () => {
    const lists = await readHistory(shownEntries);
    this.lists.set(lists);
    return lists;
  };

  /** Opens the menu below a button that the writer has clicked, once `saved` has settled. */
  async open(direction: UndoDirection, anchor: HTMLElement, saved: Promise<unknown>) {
    const thisMenu = {};
    this.awaited = thisMenu;
    const listsRead = saved.then(this.readLists);
    const timeout = new Promise((resolve) => setTimeout(resolve, longestWait));
    await Promise.race([listsRead.catch(() => undefined), timeout]);
    if (this.awaited === thisMenu) this.opened.set({ direction, anchor, isOpenedByKey: false });
  }

  /**
   * Opens the menu in place of a step that the writer would not see. A writer who has continued does not want it, but an
   * Enter outside of a text may be for it.
   */
  async openByKey(direction: UndoDirection) {
    const next = nextInput();
    const mayBeForMenu = next?.key?.key === 'Enter' && !isText(next.key.target as Element);
    if (next && !mayBeForMenu) return;
    const anchor = this.buttons[direction].current;
    if (anchor) this.opened.set({ direction, anchor, isOpenedByKey: true });
    // The menu takes the focus in the next task. Waiting keys must not be replayed before.
    await new Promise((resolve) => setTimeout(resolve));
  }

  /**
   * Closes the menu when the writer types a letter, undoes or redoes. The key goes to the text in which they were before,
   * and chooses no step in the menu.
   */
  closeForKey(key: KeyboardEvent, direction: UndoDirection | null) {
    if (isText(key.target as Element)) this.awaited = null;
    if (!this.opened.read() || !(isCharacter(key) || direction)) return;
    key.stopPropagation();
    // Closing the menu returns the focus to the text. The browser then types the letter there.
    flushSync(this.close);
  }

  /** Closes a menu that was opened by a key when the writer clicks outside of it. */
  closeForClick(target: EventTarget | null) {
    this.awaited = null;
    if (this.opened.read()?.isOpenedByKey && !this.isIn(target)) this.close();
  }

  /** Whether a key or click is for the open menu or for one of its buttons. */
  isFor(target: EventTarget | null): boolean {
    const buttons = Object.values(this.buttons);
    return this.isIn(target) || buttons.some(({ current }) => current?.contains(target as Node));
  }

  private isIn(target: EventTarget | null): boolean {
    return this.opened.read() !== null && target instanceof Element && target.closest('[role=menu]') !== null;
  }
}
