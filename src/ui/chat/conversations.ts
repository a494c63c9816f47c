import type { ChatConversation } from '#shared/records/chat';
import { texts } from '../i18n';
import { shownTitle } from '../kit/names-of-new';

/** Of a chat that neither the writer nor a model has named. */
export const DEFAULT_CHAT_TITLE = 'New chat';

/** A title that the program has given is shown in the language of the page. */
export function shownChatTitle({
  title,
  userRenamed,
  characterName: name,
}: Pick<ChatConversation, 'title' | 'userRenamed' | 'characterName'>): string {
  if (userRenamed) return title;
  return name && title === `Chat with ${name}`
    ? texts.translate('novels.manuscript.floaterChat.chatWith', { name })
    : shownTitle('chat', title);
}

/** The newest first. */
export function sortChatConversations(conversations: readonly ChatConversation[]): ChatConversation[] {
  return conversations.toSorted(
    (one, other) => Date.parse(other.updatedAt) - Date.parse(one.updatedAt) || (one.id < other.id ? -1 : 1),
  );
}

/** Where a window of its own shows the chat. */
export function chatWindowPath({ id, novelId }: Pick<ChatConversation, 'id' | 'novelId'>): string {
  return `/chat-window/${novelId ? `${encodeURIComponent(novelId)}/` : ''}${encodeURIComponent(id)}`;
}
