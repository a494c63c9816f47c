import type { ChatConversation } from '#shared/records/chat';
import { texts } from '../i18n';
import { shownTitle } from '../kit/records/default-names';

/** Translates a title that the program has given. That of a chat with a character follows the character's name. */
export function shownChatTitle({
  title,
  userRenamed,
  characterName: name,
}: Pick<ChatConversation, 'title' | 'userRenamed' | 'characterName'>): string {
  if (userRenamed) return title;
  return name
    ? texts.translate('novels.manuscript.floaterChat.chatWith', { name })
    : shownTitle('chat', title);
}

/** Sorts the newest chat first. */
export function sortChatConversations(conversations: readonly ChatConversation[]): ChatConversation[] {
  return conversations.toSorted(
    (one, other) => Date.parse(other.updatedAt) - Date.parse(one.updatedAt) || (one.id < other.id ? -1 : 1),
  );
}

/** The address of a chat in its own window. */
export function chatWindowPath({ id, novelId }: Pick<ChatConversation, 'id' | 'novelId'>): string {
  return `/chat-window/${novelId ? `${encodeURIComponent(novelId)}/` : ''}${encodeURIComponent(id)}`;
}
