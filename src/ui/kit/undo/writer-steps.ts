import type { Editor, EditorEvents } from '@tiptap/core';
import { isHistoryTransaction, redo, redoDepth, undo, undoDepth } from '@tiptap/pm/history';
import type { UndoHistoryEntry } from '#shared/records/undo';
import { heightOfBars } from '../bars/keep-focus';
import type { Direction } from './direction';
import { focusedSceneId } from './focus-scope';

/** Finds the entries of a step among those of the program's history, which are sorted from the newest. */
export type StoryStep = (entries: UndoHistoryEntry[]) => UndoHistoryEntry[] | Promise<UndoHistoryEntry[]>;
/** A step in the own history of an editor, or one that the program has stored. */
type Step = Editor | StoryStep;

const directions = ['undo', 'redo'] as const;
const commands = { undo, redo };
const depths = { undo: undoDepth, redo: redoDepth };
const isEditor = (step: Step): step is Editor => typeof step !== 'function';

export const canStep = (editor: Editor, direction: Direction): boolean =>
  !editor.isDestroyed && depths[direction](editor.state) > 0;

/** All that the writer has done on this page and what they have undone, in order, whichever editor or button did it. */
export class WriterSteps {
  private readonly lists: Record<Direction, Step[]> = { undo: [], redo: [] };
  private readonly editors = new WeakSet<Editor>();

  constructor(private readonly onChange: () => void) {}

  /** Adds the steps of an editor from now on. */
  readonly follow = (editor: Editor) => {
    if (this.follows(editor)) return;
    this.editors.add(editor);
    editor.on('transaction', this.addTextSteps);
    editor.on('forget', () => this.replace(editor, [lastChangeIn(focusedSceneId(editor.view.dom))]));
    editor.on('destroy', () => this.replace(editor, []));
  };

  readonly follows = (editor: Editor) => this.editors.has(editor);

  add(direction: Direction, step: StoryStep) {
    this.lists[direction].push(step);
    this.onChange();
  }

  isNewest(step: StoryStep | undefined): boolean {
    return step !== undefined && step === this.lists.undo.at(-1);
  }

  /** Whether an editor of the page can take a step. */
  hasText(direction: Direction): boolean {
    return this.lists[direction].some(isEditor);
  }

  /** The editor whose step comes next, unless a change of the story may come before it. */
  textToStep(direction: Direction, focused: Editor): Editor | undefined {
    const editor = this.nextText(direction, focused);
    const steps = this.lists[direction];
    return editor && steps.slice(steps.lastIndexOf(editor)).every(isEditor) ? editor : undefined;
  }

  /**
   * The next step: an editor, or an entry of the program's history. What the writer does not see comes before a step in
   * another text, but not before one in the focused text.
   */
  async next(
    direction: Direction,
    focused: Editor,
    entries: UndoHistoryEntry[],
    isSeen: (entry: UndoHistoryEntry) => boolean,
  ): Promise<{ text?: Editor; entry?: UndoHistoryEntry }> {
    const text = this.nextText(direction, focused);
    // The program knows the order of its own steps, also of those that were made elsewhere.
    if (!text) return {};
    for (const step of this.lists[direction].toReversed()) {
      if (step === text) return { text };
      if (isEditor(step)) continue;
      const found = await step(entries);
      if (!found.length) this.remove(direction, step);
      const entry = text === focused ? found.find(isSeen) : found[0];
      if (entry) return { entry };
    }
    return {};
  }

  /** The visible scenes count as one text, so the next step may be in another scene than the focused one. */
  private nextText(direction: Direction, focused: Editor): Editor | undefined {
    const editors = new Set(this.lists[direction].filter(isEditor).toReversed());
    const isWithScenes = Boolean(focusedSceneId(focused.view.dom));
    return [...editors].find(
      (editor) =>
        canStep(editor, direction) && (editor === focused || (isWithScenes && isInSight(editor, direction))),
    );
  }

  private readonly addTextSteps = ({ editor, transaction }: EditorEvents['transaction']) => {
    if (!transaction.docChanged) return;
    for (const direction of directions) {
      const steps = this.lists[direction];
      const count = depths[direction](editor.state);
      let held = steps.filter((step) => step === editor).length;
      for (; held < count; held += 1) steps.push(editor);
      // An undo takes the newest step. Otherwise the editor has dropped its oldest ones, because it had too many.
      const isStep = isHistoryTransaction(transaction);
      for (; held > count; held -= 1)
        steps.splice(isStep ? steps.lastIndexOf(editor) : steps.indexOf(editor), 1);
    }
    this.onChange();
  };

  private remove(direction: Direction, step: Step) {
    const steps = this.lists[direction];
    steps.splice(steps.indexOf(step), 1);
    this.onChange();
  }

  private replace(editor: Editor, steps: Step[]) {
    for (const direction of directions)
      this.lists[direction] = this.lists[direction].flatMap((step) => (step === editor ? steps : step));
    this.onChange();
  }
}

/**
 * The step in place of those that an editor has forgotten, because its text was changed elsewhere. The program still has
 * them.
 */
const lastChangeIn =
  (sceneId: string | null): StoryStep =>
  ([newest]) =>
    newest?.entityId === sceneId ? [newest] : [];

/** Whether the writer sees the place that the next step of an editor changes. */
function isInSight({ view, state }: Editor, direction: Direction): boolean {
  if (!focusedSceneId(view.dom) || !view.dom.checkVisibility({ contentVisibilityAuto: true })) return false;
  let place: number | null = null;
  commands[direction](state, ({ doc }) => {
    place = state.doc.content.findDiffStart(doc.content);
  });
  if (place === null) return false;
  const { top, bottom } = view.coordsAtPos(place);
  return bottom > heightOfBars() && top < window.innerHeight;
}
