import { useState } from 'react';
import { useIsDragging } from '../../kit/sorting/dragging';
import type { StructureAct } from '../../novel/novel-structure';

/** The acts as they lie on the table. While the writer carries a card nothing moves under their hands. */
export function useLaidOutActs(acts: StructureAct[]) {
  const [laidOut, setLaidOut] = useState(acts);
  const isDragging = useIsDragging();
  if (!isDragging && laidOut !== acts) setLaidOut(acts);
  return laidOut;
}
