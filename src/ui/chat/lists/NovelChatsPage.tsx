/*
 * Shows the chats of the novel in the editor and decides where each one opens: in the sidebar if
 * it belongs to this novel, otherwise in a window. The outer component waits for the novel, so the
 * inner one can rely on its id. A switch widens the query to chats without a novel. A conversation
 * id in the address goes through the same opening functions once the list contains it.
 */
import { Box, FormControlLabel, Switch } from '@mui/material';
import { useEffect, useState } from 'react';
import { useSearchParams } from 'react-router';
import type { ChatConversationInput, ChatConversationSummary } from '#shared/records/chat';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { useNovelSidebar } from '../../kit/frame/NovelSidebarProvider';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { LoadFailure, NovelNotFound } from '../../kit/notices/Notices';
import { showInSidebar } from '../../kit/pending-chat-merge';
import { useNovelEditor } from '../../novel/NovelEditorProvider';
import { typeInNewChat, useChatActions, useOpenWindow } from '../chat-actions';
import { useConversationSummaries } from '../chat-queries';
import { useLoadWarning } from '../notify-failures';
import { CharacterChatDialog } from '../panel/CharacterChatDialog';
import { NewChatSplitButton } from '../panel/NewChatSplitButton';
import { questionField } from '../question-field';
import { ChatConversationList } from './ChatConversationList';

/** The list of the open novel's chats. They open in the sidebar. */
export function NovelChatsPage() {
  // The order of the checks matters: a missing structure means that the novel was not found only
  // when there is neither an error nor a running load.
  const { novelStructure, isLoading, error } = useNovelEditor();
  if (error) return <LoadFailure text="chat.list.loadError" error={error} />;
  if (isLoading) return <LoadingIndicator />;
  return novelStructure ? <NovelChats novelId={novelStructure.id} /> : <NovelNotFound />;
}

function NovelChats({ novelId }: { novelId: string }) {
  const translate = useTexts();
  const [withNovelLess, setWithNovelLess] = useState(false);
  const [isChoosing, setChoosing] = useState(false);
  // With undefined the query is not limited to one novel, so its result can also hold chats of
  // other novels.
  const { data, isLoading, error } = useConversationSummaries(withNovelLess ? undefined : novelId);
  useLoadWarning(error);
  // Drops the chats of other novels that the wider query brings in. For novel A, chats with the id
  // of A or with no novel stay, and a chat of novel B goes.
  const chats = (data ?? []).filter((chat) => !chat.novelId || chat.novelId === novelId);
  // The active id is needed for deletion: if the deleted chat is the active one in the sidebar, a
  // callback sets the id to null. For other chats no callback is passed.
  const { activeChatConversationId, setActiveChatConversationId } = useNovelSidebar();
  const openWindow = useOpenWindow();
  const show = (chat: Pick<ChatConversationSummary, 'id' | 'novelId'>) =>
    chat.novelId === novelId ? showInSidebar({ conversationId: chat.id, novelId }) : openWindow(chat);
  // Adds to show a request for the focus in the question field. It applies only to chats of this
  // novel, because the selector looks inside the aside of this page, and other chats open in a
  // window.
  const open = (chat: Pick<ChatConversationSummary, 'id' | 'novelId'>) => {
    show(chat);
    if (chat.novelId === novelId) focusFieldWhenReady(`aside ${questionField(chat.id)}`);
  };
  // The actions get show and not open, so they do not carry its focus request. For new chats,
  // create hands the result of begin to typeInNewChat instead.
  const { begin, clone, remove, dialog } = useChatActions(show);
  const create = (chat: ChatConversationInput) => typeInNewChat(begin(chat));
  // Asks for the detached chats at this moment, because a chat that already has a window should be
  // shown there. Otherwise the novelId of this page is passed along, which makes open choose the
  // sidebar.
  useChatInAddress(chats, async (id) => {
    const { data: detachedIds } = await bridge.chat.listDetached();
    if (detachedIds.includes(id)) await openWindow({ id });
    else open({ id, novelId });
  });
  return (
    <Box sx={{ width: 1, maxWidth: 980, mx: 'auto', pt: 'var(--tamber-appbar-height, 70px)', pb: 6 }}>
      <ChatConversationList
        subtitle={translate(`chat.list.${withNovelLess ? 'subtitleWithNovelLess' : 'subtitle'}`)}
        conversations={chats}
        isLoading={isLoading}
        error={error}
        showNovelName={withNovelLess}
        disableWhenDetached
        onConversationClick={open}
        onOpenDetached={openWindow}
        onCloneConversation={clone}
        onDeleteConversation={(chat) =>
          remove(
            chat,
            chat.id === activeChatConversationId ? () => setActiveChatConversationId(null) : undefined,
          )
        }
      >
        <FormControlLabel
          control={<Switch checked={withNovelLess} onChange={(_, isOn) => setWithNovelLess(isOn)} />}
          label={translate('chat.list.includeNovelLess')}
          sx={{ mr: 0 }}
        />
        <NewChatSplitButton
          onCreateStandard={() => create({ novelId })}
          onCreateCharacter={() => setChoosing(true)}
        />
      </ChatConversationList>
      {isChoosing && (
        <CharacterChatDialog novelId={novelId} onClose={() => setChoosing(false)} onCreate={create} />
      )}
      {dialog}
    </Box>
  );
}

/** Opens the chat that is named in the address of this page. */
function useChatInAddress(chats: readonly ChatConversationSummary[], show: (id: string) => void) {
  const [searchParams, setSearchParams] = useSearchParams();
  const askedId = searchParams.get('conversationId');
  // On the first render the list is usually still empty, so the link has to wait. When the chat
  // appears in the list, this value turns true and the effect runs again. An id that is not listed
  // stays in the address without effect.
  const isListed = chats.some(({ id }) => id === askedId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once for each link
  useEffect(() => {
    if (!askedId || !isListed) return;
    show(askedId);
    // Clearing the address lets the same link work a second time, since the asked id becomes null
    // in between. Replacing the history entry keeps the Back button from returning to the link and
    // opening the chat again.
    setSearchParams({}, { replace: true });
  }, [askedId, isListed]);
}
