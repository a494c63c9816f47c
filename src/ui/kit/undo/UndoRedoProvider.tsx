import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { useNotify } from 'react-admin';
import { bridge } from '../bridge';
import { useNovelSidebar } from '../frame/NovelSidebarProvider';
import { setShortcutHandler } from '../keys/input';
import { beforeChange } from '../records/pending-changes';
import { createRequiredContext } from '../required-context';
import { useSavingRegister } from '../saving/SavingStatusProvider';
import { useWindowListeners } from '../window-events';
import { UndoRedo } from './undo-redo';

const [UndoRedoContext, useActions] = createRequiredContext<UndoRedo>(
  'useUndoRedo must be used within UndoRedoProvider',
);

export function UndoRedoProvider({ children }: { children: ReactNode }) {
  const saving = useSavingRegister();
  const client = useQueryClient();
  const notify = useNotify();
  const [undoRedo] = useState(() => new UndoRedo(saving, client, notify));
  const { activeNoteId } = useNovelSidebar();
  useEffect(() => {
    undoRedo.activeNoteId = activeNoteId;
  }, [undoRedo, activeNoteId]);
  useEffect(() => beforeChange.subscribe(undoRedo.beginChange), [undoRedo]);
  useFreshLists(undoRedo);
  useEffect(() => setShortcutHandler(undoRedo.handleInput), [undoRedo]);
  return <UndoRedoContext.Provider value={undoRedo}>{children}</UndoRedoContext.Provider>;
}

/**
 * Reads the history again after each save and after changes by chats and other windows, which may add entries. If that
 * fails, the page keeps the old entries until the next time.
 */
function useFreshLists({ refreshHistory }: UndoRedo) {
  const saving = useSavingRegister();
  useWindowListeners({ focus: () => refreshHistory().catch(() => undefined) });
  useEffect(() => {
    const refresh = () => void refreshHistory().catch(() => undefined);
    refresh();
    const unsubscribe = saving.subscribe(() => {
      if (saving.globalStatus === 'saved') refresh();
    });
    const news = [bridge.noteEvents, bridge.novelStructureEvents, bridge.prompts];
    const ends = news.map((events) => events.onChange(refresh));
    // Mentions are no part of the history, and the program reports them many times in a row.
    ends.push(bridge.loreEvents.onChange(({ entity }) => entity !== 'lore_match' && refresh()));
    return () => {
      unsubscribe();
      for (const end of ends) end();
    };
  }, [refreshHistory, saving]);
}

/**
 * Undo and redo for editors; null outside a novel. Unlike `useUndoRedo`, it does not render when the history changes.
 */
export const useOptionalUndoActions = (): UndoRedo | null => useContext(UndoRedoContext);

/** Undo, redo and the entries of the history. Renders again whenever the entries change. */
export function useUndoRedo() {
  const undoRedo = useActions();
  const state = useSyncExternalStore(undoRedo.subscribe, () => undoRedo.state);
  const { undoEntries, redoEntries, menu, underWay } = state;
  return {
    ...undoRedo,
    ...state,
    // A slow redo can already be undone while it is under way.
    canUndo: undoEntries.length > 0 || state.editorCanUndo || underWay === 'redo',
    canRedo: redoEntries.length > 0 || state.editorCanRedo || underWay === 'undo',
    undoAnchorEl: menu?.direction === 'undo' ? menu.anchor : null,
    redoAnchorEl: menu?.direction === 'redo' ? menu.anchor : null,
    isMenuOpenedByKey: menu?.isOpenedByKey ?? false,
  };
}
