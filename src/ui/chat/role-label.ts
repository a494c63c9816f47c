import type { TranslateFunction } from 'react-admin';
import type { ChatMessageRole } from '#shared/records/chat';

/** The name of a sender. A character has its own name. */
export function chatRoleLabel(
  role: ChatMessageRole,
  translate: TranslateFunction,
  assistantLabel?: string | null,
): string {
  if (role === 'user') return translate('chat.message.you');
  if (role !== 'assistant') return translate('chat.message.system');
  return assistantLabel?.trim() || translate('chat.message.assistant');
}
