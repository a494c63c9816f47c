import type { ChatMergeRequest } from '#shared/records/windows';
import { announce } from './window-events';

const storageKey = 'chat.merge.pending';

/** The chat whose own window was closed and that will be shown in the sidebar of its novel. */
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

function storePendingChatMerge(merge: ChatMergeRequest) {
  sessionStorage.setItem(storageKey, JSON.stringify(merge));
}

export function clearPendingChatMerge() {
  try {
    sessionStorage.removeItem(storageKey);
  } catch (error) {
    console.warn('Failed to clear pending chat merge.', error);
  }
}

/** Shows a chat in the sidebar of its novel, now or when that novel is next opened. */
export function showInSidebar(chat: ChatMergeRequest) {
  storePendingChatMerge(chat);
  announce('chat:pending-merge');
}
