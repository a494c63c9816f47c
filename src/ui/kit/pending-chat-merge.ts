import type { ChatMergeRequest } from '#shared/records/windows';
import { announce } from './window-events';

const storageKey = 'chat.merge.pending';

/** The chat that came back from a window of its own and waits for its novel to show it. */
export function readPendingChatMerge(): ChatMergeRequest | null {
  try {
    const merge = JSON.parse(sessionStorage.getItem(storageKey) ?? 'null');
    const isWhole = merge?.conversationId && (merge.novelId === null || typeof merge.novelId === 'string');
    return isWhole ? { conversationId: merge.conversationId, novelId: merge.novelId } : null;
  } catch (error) {
    console.warn('Failed to read pending chat merge.', error);
    return null;
  }
}

export function storePendingChatMerge(merge: ChatMergeRequest) {
  sessionStorage.setItem(storageKey, JSON.stringify(merge));
}

export function clearPendingChatMerge() {
  try {
    sessionStorage.removeItem(storageKey);
  } catch (error) {
    console.warn('Failed to clear pending chat merge.', error);
  }
}

/** Has the sidebar of the chat's novel show it, at once or when that novel is open. */
export function showInSidebar(chat: ChatMergeRequest) {
  storePendingChatMerge(chat);
  announce('chat:pending-merge');
}
