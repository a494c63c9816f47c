import { useQuery } from '@tanstack/react-query';
import type { ChatConversation } from '#shared/records/chat';
import type { Prompt } from '#shared/records/prompts';
import { bridge } from '../../kit/bridge';
import { useWholeList } from '../../kit/records/whole-list';

const standardPrompts = {
  chat: 'prompt_lib_chat_system_default',
  character_chat: 'prompt_lib_chat_character_default',
};
const byName = { sort: { field: 'name', order: 'ASC' } } as const;

function defaultOf(prompts: Prompt[], type: keyof typeof standardPrompts): Prompt | undefined {
  const ofType = prompts.filter((prompt) => prompt.type === type);
  return ofType.find(({ libraryPromptId }) => libraryPromptId === standardPrompts[type]) ?? ofType[0];
}

/** The prompt of a chat, and all others that can be chosen. */
export function useChatPrompt(
  conversation: ChatConversation | null | undefined,
  sessionPromptId: string | null,
) {
  const { data: all = [], isLoading, isSuccess } = useWholeList('prompts', byName);
  const type = conversation?.kind === 'character' ? 'character_chat' : 'chat';
  const prompts = all.filter((prompt) => prompt.type === type);
  const isOffered = (id: string | null | undefined) => prompts.some((prompt) => prompt.id === id);

  const ownId = conversation?.promptId ?? null;
  const isUnlisted = isSuccess && ownId !== null && !isOffered(ownId);
  const { data: found } = useQuery({
    queryKey: ['prompts', 'getOne', ownId],
    queryFn: async () => (await bridge.prompts.getOne(ownId!)).data,
    enabled: isUnlisted,
  });
  const isRemoved = isUnlisted && found === null;

  const fallback = defaultOf(all, type)?.id ?? null;
  const isOfSession = (prompt: Prompt) => prompt.id === sessionPromptId && prompt.type === 'chat';
  const fromSession = type === 'chat' ? prompts.find(isOfSession)?.id : undefined;
  const isMissing = isRemoved && type === 'chat';
  const promptId = isMissing ? null : isOffered(ownId) ? ownId : (fromSession ?? fallback);
  return {
    prompts,
    isLoading,
    prompt: prompts.find(({ id }) => id === promptId) ?? null,
    /** Whether the chat's prompt was deleted, so that the writer must choose another one. */
    isMissing,
    /** The prompt for new chats. */
    sessionPromptId: (all.find(isOfSession) ?? defaultOf(all, 'chat'))?.id ?? null,
  };
}
