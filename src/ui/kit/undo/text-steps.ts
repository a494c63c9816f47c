import type { Editor } from '@tiptap/core';
import { redoDepth, undoDepth } from '@tiptap/pm/history';
import { heightOfBars } from '../bars/keep-focus';
import type { Direction } from './direction';
import { focusedSceneId } from './focus-scope';

const depthOf = { undo: undoDepth, redo: redoDepth };

export const stepsIn = (editor: Editor, direction: Direction): number =>
  editor.isDestroyed ? 0 : depthOf[direction](editor.state);

/** Remembers when each step in the editors' own histories was made, to compare it with steps of the story. */
export class TextSteps {
  private readonly times = new Map<Editor, Record<Direction, number[]>>();

  /** Call it right after a step. */
  rememberTime(editor: Editor, direction: Direction) {
    const times = this.times.get(editor) ?? { undo: [], redo: [] };
    times[direction][stepsIn(editor, direction)] = Date.now();
    this.times.set(editor, times);
  }

  timeOfNext(editor: Editor, direction: Direction): number {
    return this.times.get(editor)?.[direction][stepsIn(editor, direction)] ?? 0;
  }

  /**
   * Undoes or redoes steps of an editor until its text changes. A step changes nothing if a rewriting has replaced its
   * words. Returns false if no step changed the text.
   */
  undoOrRedo(editor: Editor, direction: Direction): boolean {
    const { doc } = editor.state;
    while (editor.state.doc === doc && editor.commands[direction]())
      this.rememberTime(editor, direction === 'undo' ? 'redo' : 'undo');
    return editor.state.doc !== doc;
  }

  /**
   * The editor whose step comes next. The visible scenes count as one text, so it may be another scene than the focused
   * one.
   */
  editorOfNextStep(focused: Editor, direction: Direction): Editor {
    if (!focusedSceneId(focused.view.dom)) return focused;
    let latest = focused;
    for (const editor of this.times.keys()) {
      if (editor.isDestroyed) this.times.delete(editor);
      else if (this.timeOfNext(editor, direction) > this.timeOfNext(latest, direction) && isInSight(editor))
        latest = editor;
    }
    return latest;
  }
}

function isInSight({ view, state }: Editor): boolean {
  if (!focusedSceneId(view.dom) || !view.dom.checkVisibility({ contentVisibilityAuto: true })) return false;
  const { top, bottom } = view.coordsAtPos(state.selection.head);
  return bottom > heightOfBars() && top < window.innerHeight;
}
