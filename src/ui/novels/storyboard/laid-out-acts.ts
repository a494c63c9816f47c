import { useCallback, useState } from 'react';
import { useIsCarrying } from '../../kit/sorting/carrying';
import type { StructureAct } from '../../novel/novel-structure';

/**
 * The acts as they lie on the table. A card that was put down stays where it is while its new place is saved; then the
 * table shows again what is stored, also when that failed.
 */
export function useLaidOutActs(stored: StructureAct[]) {
  const [table, setTable] = useState({ acts: stored, stored });
  const [movesUnderWay, setMovesUnderWay] = useState(0);
  const isCarrying = useIsCarrying();
  if (movesUnderWay === 0 && !isCarrying && table.stored !== stored) setTable({ acts: stored, stored });

  const layOut = useCallback((change: (acts: StructureAct[]) => StructureAct[]) => {
    // Whatever is stored afterwards counts as new.
    setTable(({ acts }) => ({ acts: change(acts), stored: [] }));
  }, []);
  const whileSaving = useCallback(async (saving: Promise<unknown>) => {
    setMovesUnderWay((count) => count + 1);
    await saving;
    // The page hears of what was read again only after this turn.
    setTimeout(() => setMovesUnderWay((count) => count - 1));
  }, []);
  return { acts: table.acts, layOut, whileSaving };
}
