import type { Editor, EditorEvents } from '@tiptap/core';
import { closeHistory, isHistoryTransaction, redo, undo, undoDepth } from '@tiptap/pm/history';
import type { EditorView } from '@tiptap/pm/view';
import type { UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { heightOfBars } from '../bars/height-of-bars';
import { lastRequest } from '../bridge';
import { type EditorHistory, setUndrawnState } from '../library-internals';
import { announce } from '../window-events';
import { containsFocus, goToChange } from './go-to-change';

interface Range {
  from: number;
  to: number;
}

/** A text of a model that waits in an editor for the writer's decision. */
export interface WaitingText {
  readonly place: Range;
  undo: () => void;
  /** Returns false if the text cannot come back. */
  redo: () => boolean;
}

/** A step in the own history of an editor, or a waiting text, which that history does not have. */
interface TextStep {
  editor: Editor;
  text?: WaitingText;
  time: number;
  /** The last request before the step. Changes of the story by later requests are newer. */
  request: number;
}

type Steps = Record<UndoDirection, TextStep[]>;

/** Finds the entries of the story's history that contain the same words as the steps of an editor. */
type IsTyped = (entry: UndoHistoryEntry) => boolean;

const commands = { undo, redo };
const opposite = { undo: 'redo', redo: 'undo' } as const;

/** Makes further letters in the same text a new step. */
const endStep = ({ editor: { view } }: TextStep) =>
  setUndrawnState(view, view.state.apply(closeHistory(view.state.tr)));

/** Whether the window shows any of a range, which may lie in an older and longer text. */
function isInWindow(view: EditorView, { from, to }: Range): boolean {
  const edgesOf = (position: number) => view.coordsAtPos(Math.min(position, view.state.doc.content.size));
  return edgesOf(to).bottom > heightOfBars() && edgesOf(from).top < window.innerHeight;
}

/** Ends a step, and has the story store it before what follows. */
function storeStep(step: TextStep) {
  step.editor.emit('keepStep', { editor: step.editor });
  endStep(step);
}

/** The steps in the own histories of all editors on the page, in the order in which the writer has made them. */
export class TextSteps {
  private readonly steps: Steps = { undo: [], redo: [] };
  /** The steps of the texts that others have changed, by the history that was put aside with them. */
  private readonly putAside = new WeakMap<EditorHistory, Steps>();
  private readonly editors = new Map<Editor, IsTyped>();
  /** The last request that may have added anything else to what can be undone or redone. */
  private readonly lastChange: Record<UndoDirection, number> = { undo: 0, redo: 0 };
  /** The entries of the story's history that the program has undone or redone. No editor has them as steps. */
  readonly restored = new Set<string>();

  constructor(private readonly onChange: () => void) {}

  /** Adds the steps of an editor. */
  readonly follow = (editor: Editor, isTyped: IsTyped) => {
    if (this.editors.has(editor)) return;
    this.editors.set(editor, isTyped);
    const forget = () => {
      this.replaceSteps(editor, { undo: [], redo: [] });
      // The program undoes what was typed there, since the editor has forgotten it.
      this.lastChange.undo = this.lastChange.redo = lastRequest() + 1;
      this.onChange();
    };
    editor.on('transaction', this.addStep);
    editor.on('forget', forget);
    editor.on('putAside', ({ history }) => this.putAside.set(history, this.stepsOf(editor)));
    editor.on('returnSteps', ({ history }) => this.replaceSteps(editor, this.putAside.get(history)!));
    editor.on('awaitDecision', ({ text }) => {
      const isBegun = this.steps.undo.some((step) => step.text === text);
      this.removeSteps((step) => step.text === text);
      const last = this.newest('undo');
      // The first words may come in the middle of a sentence, which the story stores as a whole.
      if (last) (isBegun ? endStep : storeStep)(last);
      this.add('undo', { editor, text });
      this.onChange();
    });
    editor.on('decide', ({ text }) => this.removeSteps((step) => step.text === text));
    editor.on('destroy', () => {
      this.editors.delete(editor);
      this.removeSteps((step) => step.editor === editor);
      forget();
    });
  };

  private add(direction: UndoDirection, step: Pick<TextStep, 'editor' | 'text'>) {
    this.steps[direction].push({ ...step, time: Date.now(), request: lastRequest() });
  }

  private removeSteps(isMeant: (step: TextStep) => boolean) {
    for (const direction of ['undo', 'redo'] as const)
      this.steps[direction] = this.steps[direction].filter((step) => !isMeant(step));
    this.onChange();
  }

  /** The steps in the own history of an editor. */
  private stepsOf(editor: Editor): Steps {
    const isOwn = (step: TextStep) => step.editor === editor && !step.text;
    return { undo: this.steps.undo.filter(isOwn), redo: this.steps.redo.filter(isOwn) };
  }

  private replaceSteps(editor: Editor, steps: Steps) {
    this.removeSteps((step) => step.editor === editor && !step.text);
    for (const direction of ['undo', 'redo'] as const)
      this.steps[direction] = this.steps[direction]
        .concat(steps[direction])
        .sort((one, other) => one.time - other.time);
    this.onChange();
  }

  /** The followed editor that contains an element. */
  editorAround(element: Element | null): Editor | undefined {
    const { editor } = (element?.closest('.ProseMirror') ?? {}) as { editor?: Editor };
    return editor && this.editors.has(editor) ? editor : undefined;
  }

  newest(direction: UndoDirection): TextStep | undefined {
    return this.steps[direction].at(-1);
  }

  /** Call it before a request that changes the story, unless it only saves what was typed in an editor. */
  noteChange() {
    this.lastChange.undo = lastRequest() + 1;
    this.lastChange.redo = this.lastChange.undo;
    const step = this.newest('undo');
    if (step) endStep(step);
  }

  /** Call it before the newest step creates its record. Undo takes back all words typed there first, then the record. */
  noteCreation() {
    this.lastChange.undo = lastRequest() + 1;
    const editor = this.newest('undo')?.editor;
    for (const step of this.steps.undo) if (step.editor === editor) step.request = this.lastChange.undo;
  }

  /** After a new change, nothing that was undone before can be redone. */
  endRedo() {
    this.steps.redo = [];
    this.onChange();
  }

  /** Whether the newest step of a text comes next for certain, without asking the program. */
  isNext(direction: UndoDirection): boolean {
    const step = this.newest(direction);
    // A chat may have changed the story since.
    if (!step || (direction === 'undo' && !this.isOwnTurn(step))) return false;
    return step.request >= this.lastChange[direction] && this.isInSight(direction);
  }

  /**
   * The entries of the story's history whose turn is before the newest step of a text. Those that contain the same words
   * as steps of an editor are left out, and after further typing they cannot be redone.
   */
  entriesBefore(direction: UndoDirection, entries: UndoHistoryEntry[]): UndoHistoryEntry[] {
    const held = [...this.steps.undo, ...(direction === 'redo' ? this.steps.redo : [])].filter(
      ({ text }) => !text,
    );
    const editors = [...new Set(held.map(({ editor }) => this.editors.get(editor)!))];
    const isOther = (entry: UndoHistoryEntry) =>
      this.restored.has(entry.id) || !editors.some((isTyped) => isTyped(entry));
    const others = entries.filter(isOther);
    this.lastChange[direction] = Math.max(0, ...others.map(({ request = 0 }) => request));
    const step = this.newest(direction);
    if (!step) return others;
    // The changes of a chat have no request. One about another novel has its own window, and changes nothing here.
    return others.filter(({ request, createdAt, novelId }) =>
      request === undefined && !this.isOwnTurn(step)
        ? Date.parse(createdAt) > step.time && location.hash.includes(novelId ?? '')
        : (request ?? 0) > step.request,
    );
  }

  /** Whether the writer is in the text of a typed step. There it is undone before what a chat has changed since. */
  private isOwnTurn({ text, editor }: TextStep): boolean {
    return !text && containsFocus(editor);
  }

  /** Whether a model's text waits in the text that an entry has changed, and the newest step of all is in that text. */
  isWaitingIn(entry: UndoHistoryEntry): boolean {
    const editor = this.newest('undo')?.editor;
    if (!this.steps.undo.some((step) => step.text && step.editor === editor)) return false;
    // The entry may be an accepted text, which has a group.
    return this.editors.get(editor!)!({ ...entry, groupId: null });
  }

  /** Whether the writer sees the place that the newest step changes. */
  isInSight(direction: UndoDirection): boolean {
    const { editor, text } = this.newest(direction)!;
    const { view, state } = editor;
    if (view.dom.contains(document.activeElement)) return true;
    if (!view.dom.checkVisibility({ contentVisibilityAuto: true })) return false;
    if (text) return isInWindow(view, text.place);
    let place: number | null = null;
    commands[direction](state, ({ doc }) => {
      place = state.doc.content.findDiffStart(doc.content);
    });
    return place === null || isInWindow(view, { from: place, to: place });
  }

  /**
   * Undoes or redoes the newest step. Returns false if that has changed no text, because a rewriting has replaced the
   * words of the step.
   */
  take(direction: UndoDirection): boolean {
    const step = this.newest(direction)!;
    const { editor, text } = step;
    const { doc } = editor.state;
    const hadFocus = containsFocus(editor);
    // The writer goes on where they are when they see that a text is gone.
    const staysThere = text && direction === 'undo' && isInWindow(editor.view, text.place);
    if (text) text[direction]();
    else editor.commands[direction]();
    const hasChanged = !editor.state.doc.eq(doc);
    // A request without words has ended, which the writer sees too.
    if (text && !this.steps[direction].includes(step)) return true;
    if (hasChanged) {
      if (text) this.moveStep(direction, step);
      // The editor has moved the caret to its own step, and `addStep` has moved the step.
      if (!hadFocus || (text && !staysThere)) goToChange(editor, doc);
      // The step may have removed the field for the title of a section.
      if (!containsFocus(editor)) editor.view.focus();
      announce('tamberlyn:undoneOnPage');
    } else this.steps[direction] = this.steps[direction].filter((other) => other !== step);
    this.onChange();
    return hasChanged;
  }

  /** Notes that a step was undone or redone. */
  private moveStep(direction: UndoDirection, step: TextStep | undefined) {
    if (!step) return;
    this.steps[direction] = this.steps[direction].filter((other) => other !== step);
    this.add(opposite[direction], step);
    this.onChange();
  }

  private readonly addStep = ({ editor, transaction }: EditorEvents['transaction']) => {
    if (!transaction.docChanged || transaction.getMeta('addToHistory') === false) return;
    const { undo: steps } = this.steps;
    const isHere = (step: TextStep) => step.editor === editor && !step.text;
    const knownDepth = steps.filter(isHere).length;
    const depth = undoDepth(editor.state);
    if (isHistoryTransaction(transaction)) {
      // The undo key has taken the step, or a button of the editor's toolbar.
      const direction = depth < knownDepth ? 'undo' : 'redo';
      return this.moveStep(direction, this.steps[direction].findLast(isHere));
    }
    if (depth === knownDepth) {
      // The letter belongs to the last step.
      const own = steps.findLast(isHere);
      if (own) own.time = Date.now();
      return;
    }
    // An editor that has too many steps drops the oldest ones.
    const droppedCount = knownDepth + 1 - depth;
    for (let count = 0; count < droppedCount; count += 1) steps.splice(steps.findIndex(isHere), 1);
    const last = steps.at(-1);
    // A click can change a text while the focus stays in another one, whose words are not stored yet.
    if (last && last.editor !== editor) storeStep(last);
    this.add('undo', { editor });
    this.endRedo();
  };
}
