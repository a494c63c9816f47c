import { part } from '../kit/parts';

/** Opens wherever a prompt is chosen. */
export const PromptCollectionDialog = part(
  () => import('./collection/PromptCollectionDialog'),
  'PromptCollectionDialog',
);
