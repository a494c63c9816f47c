import { useQueryClient } from '@tanstack/react-query';
import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react';
import { useNotify, useTranslate } from 'react-admin';
import { bridge } from '../bridge';
import { useNovelSidebar } from '../frame/NovelSidebarProvider';
import { setShortcutHandler } from '../keys/input';
import { readStoryAgain } from '../records/refreshers';
import { useSavingRegister } from '../saving/SavingStatusProvider';
import { usePageEvent, useWindowListeners } from '../window-events';
import type { Direction } from './direction';
import { UndoRedo, type UndoSurroundings } from './undo-redo';

const UndoRedoContext = createContext<UndoRedo | null>(null);

export function UndoRedoProvider({ children }: { children: ReactNode }) {
  const surroundings = useSurroundings();
  const [undoRedo] = useState(() => new UndoRedo(surroundings));
  useEffect(() => {
    undoRedo.surroundings = surroundings;
  });
  useEffect(() => () => undoRedo.dispose(), [undoRedo]);
  useFreshLists(undoRedo);
  useEffect(() => setShortcutHandler(undoRedo.handleInput), [undoRedo]);
  usePageEvent('tamberlyn:sceneAiApplied', undoRedo.rememberAiApply);
  return <UndoRedoContext.Provider value={undoRedo}>{children}</UndoRedoContext.Provider>;
}

function useSurroundings(): UndoSurroundings {
  const { ensureSaved } = useSavingRegister();
  const { activeNoteId } = useNovelSidebar();
  const client = useQueryClient();
  const notify = useNotify();
  const translate = useTranslate();
  const onFailure = (direction: Direction, error: unknown) => {
    console.error(`Failed to ${direction}`, error);
    notify(translate(`history.errors.${direction}Failed`, { context: 'undo_redo' }), { type: 'warning' });
  };
  const onLostModel = () => notify(translate('history.promptWithoutModel'), { type: 'warning' });
  return {
    saveAll: ensureSaved,
    activeNoteId,
    refreshPage: () => readStoryAgain(client),
    onFailure,
    onLostModel,
  };
}

/** Reads the history again after each save and after changes by chats and other windows, which may add entries. */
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
  const undoRedo = useContext(UndoRedoContext);
  if (!undoRedo) throw new Error('useUndoRedo must be used within UndoRedoProvider');
  return useHistories(undoRedo);
}

function useHistories(undoRedo: UndoRedo) {
  const state = useSyncExternalStore(undoRedo.subscribe, () => undoRedo.state);
  return useMemo(() => {
    const { undoEntries, redoEntries, menu, underWay } = state;
    return {
      undoEntries,
      redoEntries,
      // A slow redo can already be undone while it is under way.
      canUndo: undoEntries.length > 0 || state.editorCanUndo || underWay === 'redo',
      canRedo: redoEntries.length > 0 || state.editorCanRedo || underWay === 'undo',
      undoAnchorEl: menu?.direction === 'undo' ? menu.anchor : null,
      redoAnchorEl: menu?.direction === 'redo' ? menu.anchor : null,
      isMenuOpenedByKey: menu?.isOpenedByKey ?? false,
      underWay,
      openUndoMenu: undoRedo.openUndoMenu,
      openRedoMenu: undoRedo.openRedoMenu,
      closeMenu: undoRedo.closeMenu,
      refreshHistory: undoRedo.refreshHistory,
      handleUndoRequest: undoRedo.handleUndoRequest,
      handleRedoRequest: undoRedo.handleRedoRequest,
      undoById: undoRedo.undoById,
      redoById: undoRedo.redoById,
      setActiveEditor: undoRedo.setActiveEditor,
      registerUndoAnchor: undoRedo.registerUndoAnchor,
      registerRedoAnchor: undoRedo.registerRedoAnchor,
    };
  }, [state, undoRedo]);
}
