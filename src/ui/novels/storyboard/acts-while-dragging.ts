import { useState } from 'react';
import { useIsDragging } from '../../kit/sorting/dragging';
import type { StructureAct } from '../../novel/novel-structure';

/** The acts that the storyboard shows. While the writer drags a card, they do not change. */
export function useActsWhileDragging(acts: StructureAct[]) {
  const [laidOut, setLaidOut] = useState(acts);
  const isDragging = useIsDragging();
  if (!isDragging && laidOut !== acts) setLaidOut(acts);
  return laidOut;
}
