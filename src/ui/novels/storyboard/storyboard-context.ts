import { createRequiredContext } from '../../kit/required-context';
import type { Table } from './use-storyboard';

type StoryboardActions = Table['cardActions'];

export const [StoryboardProvider, useStoryboardContext] = createRequiredContext<StoryboardActions>(
  'useStoryboardContext must be used within a StoryboardProvider',
);
