/*
 * Gives the components below the provider the stored choices of the interface, each with its
 * setter. A setter changes React state, and the storage hooks then write the new value.
 */
import type { ReactNode } from 'react';
import { createRequiredContext } from '../required-context';
import { useLocalStorageState, useSessionStorageState } from './stored-state';

export type PromptWarningsMode = 'all' | 'moderated' | 'nsfw' | 'none';

type UIState = ReturnType<typeof useStoredChoices>;

export const [UIStateContext, useUIState] = createRequiredContext<UIState>(
  'useUIState must be used within a UIStateProvider',
);

export function UIStateProvider({ children }: { children: ReactNode }) {
  return <UIStateContext.Provider value={useStoredChoices()}>{children}</UIStateContext.Provider>;
}

function useStoredChoices() {
  // The sidebar's choices are kept per window, whereas the prompt warnings below are shared
  // through local storage. The last argument applies until something is stored.
  const [sidebarWidth, setSidebarWidth] = useSessionStorageState('sidebar.width', 440);
  const [isSidebarOpen, setIsSidebarOpen] = useSessionStorageState('sidebar.open', true);
  // The type argument is needed because `'all'` alone would not give the setter the four modes.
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
