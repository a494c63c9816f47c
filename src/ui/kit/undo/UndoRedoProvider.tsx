import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { useNotify } from 'react-admin';
import { bridge } from '../bridge';
import { setShortcutHandler } from '../keys/input';
import { beforeChange } from '../records/pending-changes';
import { createRequiredContext } from '../required-context';
import { useSavingRegister } from '../saving/SavingStatusProvider';
import { UndoRedo } from './undo-redo';

const [UndoRedoContext, useActions] = createRequiredContext<UndoRedo>(
  'useUndoRedo must be used within UndoRedoProvider',
);

export function UndoRedoProvider({ children }: { children: ReactNode }) {
  const saving = useSavingRegister();
  const client = useQueryClient();
  const notify = useNotify();
  const [undoRedo] = useState(() => new UndoRedo(saving, client, notify));
  useEffect(() => beforeChange.subscribe(undoRedo.beginChange), [undoRedo]);
  useEffect(() => {
    undoRedo.refreshHistory();
    return bridge.undoHistory.onChange(undoRedo.refreshHistory);
  }, [undoRedo]);
  useEffect(() => setShortcutHandler(undoRedo.handleInput), [undoRedo]);
  return <UndoRedoContext.Provider value={undoRedo}>{children}</UndoRedoContext.Provider>;
}

/**
 * Undo and redo for editors; null outside a novel. Unlike `useUndoRedo`, it does not render when the history changes.
 */
export const useOptionalUndoActions = (): UndoRedo | null => useContext(UndoRedoContext);

/** Undo and redo, and whether there is anything to undo or redo. Renders again whenever that changes. */
export function useUndoRedo() {
  const undoRedo = useActions();
  const state = useSyncExternalStore(undoRedo.subscribe, () => undoRedo.state);
  const { underWay } = state;
  return {
    ...undoRedo,
    ...state,
    // A slow redo can already be undone while it is under way.
    canUndo: state.canUndo || state.editorCanUndo || underWay === 'redo',
    canRedo: state.canRedo || state.editorCanRedo || underWay === 'undo',
  };
}
