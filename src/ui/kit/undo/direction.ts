import { letterOf } from '#shared/keyboard';

export type Direction = 'undo' | 'redo';

export function directionOf(event: KeyboardEvent): Direction | null {
  if (!event.ctrlKey && !event.metaKey) return null;
  const letter = letterOf(event);
  if (letter === 'y') return 'redo';
  if (letter !== 'z') return null;
  return event.shiftKey ? 'redo' : 'undo';
}
