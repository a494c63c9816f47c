import { createContext, useContext } from 'react';
import type { Table } from './use-storyboard';

type StoryboardActions = Table['cardActions'];

const StoryboardContext = createContext<StoryboardActions | null>(null);
export const StoryboardProvider = StoryboardContext.Provider;

export function useStoryboardContext(): StoryboardActions {
  const actions = useContext(StoryboardContext);
  if (!actions) throw new Error('useStoryboardContext must be used within a StoryboardProvider');
  return actions;
}
