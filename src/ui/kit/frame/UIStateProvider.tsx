import { createContext, type ReactNode, useContext } from 'react';
import { useLocalStorageState, useSessionStorageState } from './stored-state';

export type PromptWarningsMode = 'all' | 'moderated' | 'nsfw' | 'none';

type UIState = ReturnType<typeof useStoredChoices>;

const UIStateContext = createContext<UIState | null>(null);

export function UIStateProvider({ children }: { children: ReactNode }) {
  return <UIStateContext.Provider value={useStoredChoices()}>{children}</UIStateContext.Provider>;
}

function useStoredChoices() {
  const [sidebarWidth, setSidebarWidth] = useSessionStorageState('sidebar.width', 440);
  const [isSidebarOpen, setIsSidebarOpen] = useSessionStorageState('sidebar.open', true);
  const [promptWarnings, setPromptWarnings] = useLocalStorageState<PromptWarningsMode>(
    'promptWarnings',
    'all',
  );
  return {
    sidebarWidth,
    setSidebarWidth,
    isSidebarOpen,
    setIsSidebarOpen,
    promptWarnings,
    setPromptWarnings,
  };
}

export function useUIState(): UIState {
  const state = useContext(UIStateContext);
  if (!state) throw new Error('useUIState must be used within a UIStateProvider');
  return state;
}
