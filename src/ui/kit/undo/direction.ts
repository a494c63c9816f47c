/*
 * Turns a key press with Ctrl or Meta held into undo (Z) or redo (Y, Shift+Z), otherwise null.
 */
import { letterOf } from '#shared/keyboard';
import type { UndoDirection } from '#shared/records/undo';

export function directionOf(event: KeyboardEvent): UndoDirection | null {
  if (!event.ctrlKey && !event.metaKey) return null;
  const letter = letterOf(event);
  if (letter === 'y') return 'redo';
  if (letter !== 'z') return null;
  return event.shiftKey ? 'redo' : 'undo';
}
