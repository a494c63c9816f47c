import type { Editor, EditorEvents } from '@tiptap/core';
import { closeHistory, isHistoryTransaction, redo, undo, undoDepth } from '@tiptap/pm/history';
import type { UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { heightOfBars } from '../bars/height-of-bars';
import { lastRequest } from '../bridge';
import { setUndrawnState } from '../library-internals';
import { announce } from '../window-events';
import { containsFocus, goToChange } from './go-to-change';

/** A step in the own history of an editor. */
interface TextStep {
  editor: Editor;
  /** The last request before the step. Changes of the story by later requests are newer. */
  request: number;
}

/** Finds the entries of the story's history that contain the same words as the steps of an editor. */
type IsTyped = (entry: UndoHistoryEntry) => boolean;

const commands = { undo, redo };
const opposite = { undo: 'redo', redo: 'undo' } as const;

/** Makes further letters in the same text a new step. */
const endStep = ({ editor: { view } }: TextStep) =>
  setUndrawnState(view, view.state.apply(closeHistory(view.state.tr)));

/** The steps in the own histories of all editors on the page, in the order in which the writer has made them. */
export class TextSteps {
  private readonly steps: Record<UndoDirection, TextStep[]> = { undo: [], redo: [] };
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
      for (const direction of ['undo', 'redo'] as const)
        this.steps[direction] = this.steps[direction].filter((step) => step.editor !== editor);
      // The program undoes what was typed there, since the editor has forgotten it.
      this.lastChange.undo = this.lastChange.redo = lastRequest() + 1;
      this.onChange();
    };
    editor.on('transaction', this.addStep);
    editor.on('forget', forget);
    editor.on('destroy', () => {
      this.editors.delete(editor);
      forget();
    });
  };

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

  /** Call it before the newest step creates its record. Undo takes back the words first, then the record. */
  noteCreation() {
    this.lastChange.undo = lastRequest() + 1;
    const step = this.newest('undo');
    if (step) step.request = this.lastChange.undo;
  }

  /** After a new change, nothing that was undone before can be redone. */
  endRedo() {
    this.steps.redo = [];
    this.onChange();
  }

  /** Whether the newest step of a text comes next for certain, without asking the program. */
  isNext(direction: UndoDirection): boolean {
    const step = this.newest(direction);
    return step !== undefined && step.request >= this.lastChange[direction] && this.isInSight(direction);
  }

  /**
   * The entries of the story's history whose turn is before the newest step of a text. Those that contain the same words
   * as steps of an editor are left out, and after further typing they cannot be redone.
   */
  entriesBefore(direction: UndoDirection, entries: UndoHistoryEntry[]): UndoHistoryEntry[] {
    const held = [...this.steps.undo, ...(direction === 'redo' ? this.steps.redo : [])];
    const editors = [...new Set(held.map(({ editor }) => this.editors.get(editor)!))];
    const isOther = (entry: UndoHistoryEntry) =>
      this.restored.has(entry.id) || !editors.some((isTyped) => isTyped(entry));
    const others = entries.filter(isOther);
    this.lastChange[direction] = Math.max(0, ...others.map(({ request = 0 }) => request));
    const step = this.newest(direction);
    return step ? others.filter(({ request = 0 }) => request > step.request) : others;
  }

  /** Whether the writer sees the place that the newest step changes. */
  isInSight(direction: UndoDirection): boolean {
    const { view, state } = this.newest(direction)!.editor;
    if (view.dom.contains(document.activeElement)) return true;
    if (!view.dom.checkVisibility({ contentVisibilityAuto: true })) return false;
    let place: number | null = null;
    commands[direction](state, ({ doc }) => {
      place = state.doc.content.findDiffStart(doc.content);
    });
    if (place === null) return true;
    const { top, bottom } = view.coordsAtPos(place);
    return bottom > heightOfBars() && top < window.innerHeight;
  }

  /**
   * Undoes or redoes the newest step. Returns false if that has changed no text, because a rewriting has replaced the
   * words of the step.
   */
  take(direction: UndoDirection): boolean {
    const step = this.newest(direction)!;
    const { editor } = step;
    const { doc } = editor.state;
    const hadFocus = containsFocus(editor);
    editor.commands[direction]();
    const hasChanged = !editor.state.doc.eq(doc);
    if (hasChanged) {
      // `moveStep` has moved the step.
      if (!hadFocus) goToChange(editor, doc);
      // The step may have removed the field for the title of a section.
      if (!containsFocus(editor)) editor.view.focus();
      announce('tamberlyn:undoneOnPage');
    } else this.steps[direction] = this.steps[direction].filter((other) => other !== step);
    this.onChange();
    return hasChanged;
  }

  /** Notes that an editor has undone or redone its last step, for the undo key or for a button of its toolbar. */
  private moveStep(direction: UndoDirection, editor: Editor) {
    const step = this.steps[direction].findLast((other) => other.editor === editor);
    if (!step) return;
    this.steps[direction] = this.steps[direction].filter((other) => other !== step);
    this.steps[opposite[direction]].push({ ...step, request: lastRequest() });
    this.onChange();
  }

  private readonly addStep = ({ editor, transaction }: EditorEvents['transaction']) => {
    if (!transaction.docChanged || transaction.getMeta('addToHistory') === false) return;
    const { undo: steps } = this.steps;
    const isHere = (step: TextStep) => step.editor === editor;
    const knownDepth = steps.filter(isHere).length;
    const depth = undoDepth(editor.state);
    if (isHistoryTransaction(transaction)) return this.moveStep(depth < knownDepth ? 'undo' : 'redo', editor);
    // The letter belongs to the last step.
    if (depth === knownDepth) return;
    // An editor that has too many steps drops the oldest ones.
    const droppedCount = knownDepth + 1 - depth;
    for (let count = 0; count < droppedCount; count += 1) steps.splice(steps.findIndex(isHere), 1);
    const last = steps.at(-1);
    // A click can change a text while the focus stays in another one, whose words are not stored yet.
    if (last && last.editor !== editor) {
      last.editor.emit('keepStep', { editor: last.editor });
      endStep(last);
    }
    steps.push({ editor, request: lastRequest() });
    this.endRedo();
  };
}
