import { useQuery } from '@tanstack/react-query';
import type { ChatConversation } from '#shared/records/chat';
import {
  CHARACTER_CHAT_PROMPT_LIBRARY_ID,
  CHAT_SYSTEM_PROMPT_LIBRARY_ID,
} from '#shared/records/chat-defaults';
import type { Prompt } from '#shared/records/prompts';
import { bridge } from '../../kit/bridge';
import { useWholeList } from '../../kit/records/whole-list';

const standardPrompts = {
  chat: CHAT_SYSTEM_PROMPT_LIBRARY_ID,
  character_chat: CHARACTER_CHAT_PROMPT_LIBRARY_ID,
};
const byName = { sort: { field: 'name', order: 'ASC' } } as const;

function defaultOf(prompts: Prompt[], type: keyof typeof standardPrompts): Prompt | undefined {
  const ofType = prompts.filter((prompt) => prompt.type === type);
  return ofType.find(({ libraryPromptId }) => libraryPromptId === standardPrompts[type]) ?? ofType[0];
}

/**
 * The prompt of a chat, and all others that can be chosen. `sessionPromptId` is the writer's last choice in any chat.
 */
export function useChatPrompt(
  conversation: ChatConversation | null | undefined,
  sessionPromptId: string | null,
) {
  const { data: all = [], isLoading, isSuccess } = useWholeList('prompts', byName);
  const type = conversation?.kind === 'character' ? 'character_chat' : 'chat';
  const prompts = all.filter((prompt) => prompt.type === type);
  const ownId = conversation?.promptId ?? null;
  const ownPrompt = prompts.find(({ id }) => id === ownId);

  // A prompt that is not in the list was deleted, or its type was changed. Only for a deleted one, the writer has to
  // choose another; otherwise the chat uses the usual prompt. A character's chat always does, as it offers no choice.
  const { data: unlistedPrompt } = useQuery({
    queryKey: ['prompts', 'getOne', ownId],
    queryFn: async () => (await bridge.prompts.getOne(ownId!)).data,
    enabled: type === 'chat' && isSuccess && ownId !== null && !ownPrompt,
  });
  const isMissing = type === 'chat' && isSuccess && !ownPrompt && unlistedPrompt === null;

  const lastChosen = all.find((prompt) => prompt.id === sessionPromptId && prompt.type === 'chat');
  const usualPrompt = (type === 'chat' ? lastChosen : undefined) ?? defaultOf(all, type);
  return {
    prompts,
    isLoading,
    prompt: isMissing ? null : (ownPrompt ?? usualPrompt ?? null),
    /** Whether the chat's prompt was deleted, so that the writer must choose another one. */
    isMissing,
  };
}
