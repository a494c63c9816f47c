import { part } from '../kit/frame/lazy-parts';

/** The dialog with the collection of prompts. It is loaded when it is first opened. */
export const PromptCollectionDialog = part(
  () => import('./collection/PromptCollectionDialog'),
  'PromptCollectionDialog',
);
