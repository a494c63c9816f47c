import type { ChangedBlocks, TextUpdate } from '../documents/changed-blocks';
import { area, message, push } from './define';

/** A save that a page will send at the next pause in typing. */
export interface UnsentRequest {
  channel: string;
  payload: { id?: string; data?: TextUpdate };
}

/** Copies of saves that pages have not sent yet. If a page crashes, the program saves them itself. */
export const unsentRequests = area('unsent-requests', {
  /** Tells that the page has loaded again and has no unsent requests. */
  begin: message<void>(),
  /** `change` stands for the text, as its difference to the last one that the page has sent with this key. */
  keep: message<UnsentRequest & { key: string; change?: ChangedBlocks }>(),
  /** Removes a request that was sent or is no longer wanted. */
  forget: message<string>(),
  /** Asks a page to save now, with the id of its answer. The page closes the records that a model is about to delete. */
  onWanted: push<{ id: string; deletedIds: string[] }>('unsent-requests:wanted'),
  answer: message<{ id: string; isSaved: boolean }>(),
});
