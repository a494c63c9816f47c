import { useState } from 'react';
import { isDragging } from '../../kit/sorting/dragging';
import { useStore } from '../../kit/store';
import type { StructureAct } from '../../novel/novel-structure';

/** The acts that the storyboard shows. While the writer drags a card, they do not change. */
export function useActsWhileDragging(acts: StructureAct[]) {
  const [laidOut, setLaidOut] = useState(acts);
  if (!useStore(isDragging) && laidOut !== acts) setLaidOut(acts);
  return laidOut;
}
