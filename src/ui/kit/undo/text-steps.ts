import type { Editor } from '@tiptap/core';
import { redoDepth, undoDepth } from '@tiptap/pm/history';
import { coveredByBars } from '../bars/keep-focus';
import type { Direction } from './direction';
import { focusedSceneId } from './focus-scope';

const depthOf = { undo: undoDepth, redo: redoDepth };

export const stepsIn = (editor: Editor, direction: Direction): number =>
  editor.isDestroyed ? 0 : depthOf[direction](editor.state);

/** When each step was made that a text can take back by itself, or make again. */
export class TextSteps {
  private readonly times = new Map<Editor, Record<Direction, number[]>>();

  /** The last step of a text has just been made, or undone. */
  note(editor: Editor, direction: Direction) {
    const times = this.times.get(editor) ?? { undo: [], redo: [] };
    times[direction][stepsIn(editor, direction)] = Date.now();
    this.times.set(editor, times);
  }

  timeOfNext(editor: Editor, direction: Direction): number {
    return this.times.get(editor)?.[direction][stepsIn(editor, direction)] ?? 0;
  }

  take(editor: Editor, direction: Direction) {
    editor.commands[direction]();
    this.note(editor, direction === 'undo' ? 'redo' : 'undo');
  }

  /** The scenes on the screen are one text for the writer: the last step in any of them is the next. */
  latestBeside(focused: Editor, direction: Direction): Editor {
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
  return bottom > coveredByBars() && top < window.innerHeight;
}
