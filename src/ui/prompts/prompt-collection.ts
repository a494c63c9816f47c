import { part } from '../kit/frame/lazy-parts';

/** The dialog with the collection of prompts. Its code is not loaded with the first screen. */
export const PromptCollectionDialog = part(
  () => import('./collection/PromptCollectionDialog'),
  'PromptCollectionDialog',
);
