import type { DocumentNode } from '../documents/document';
import { area, tell } from './define';

/** A request that a page will send when the writer pauses. */
export interface UnsentRequest {
  channel: string;
  payload: unknown;
}

/** Instead of blocks `from` to `to` of the request's text, these. */
export interface ChangedBlocks {
  from: number;
  to: number;
  blocks: DocumentNode[];
  /** The text as it was before them is the one from which the writer has gone on. */
  isBasedOnLast: boolean;
}

/** What is typed and not saved yet. When a page is gone all at once, the program saves it by itself. */
export const lastWords = area('last-words', {
  /** The page has been loaded, and knows nothing of what it held before. */
  begin: tell<void>(),
  keep: tell<UnsentRequest & { key: string }>(),
  change: tell<ChangedBlocks & { key: string }>(),
  /** It is saved, or the writer does not want it. */
  forget: tell<string>(),
});
