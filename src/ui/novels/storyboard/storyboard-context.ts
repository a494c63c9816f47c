/*
 * Shares the card actions of the storyboard through a context, so that nested cards need no props
 * for them.
 */
import { createRequiredContext } from '../../kit/required-context';
import type { Storyboard } from './use-storyboard';

type StoryboardActions = Storyboard['cardActions'];

export const [StoryboardProvider, useStoryboardContext] = createRequiredContext<StoryboardActions>(
  'useStoryboardContext must be used within a StoryboardProvider',
);
