import { Alert, Box, Typography } from '@mui/material';
import { useRef } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import type { ChatBranchSlot } from '#shared/records/chat';
import { messageOf } from '../../shell/errors';
import { Waiting } from '../../shell/lists/Waiting';
import { ChatComposer } from '../composer/ChatComposer';
import { useConversation, useTalk } from '../known-chats';
import { askInChat, stopReply } from '../replies';
import { MessageList } from './MessageList';
import type { ReadingPlace } from './reading-place';
import { useShownMessages } from './shown-messages';

interface PlaceInChat {
  conversationId: string;
  branchId: string;
}

export interface ChatThreadProps {
  /** None for a chat that begins with its first message. */
  conversationId: string | null;
  branchId: string | null;
  onSelectBranch: (branchId: string) => void;
  /** Begins the chat. Null when that has failed. */
  onEnsureConversation?: () => Promise<PlaceInChat | null>;
}

/** The talk of one chat, and the field in which it goes on. */
export function ChatThread(props: ChatThreadProps) {
  const { conversationId, branchId, onSelectBranch, onEnsureConversation } = props;
  const translate = useTranslate();
  const notify = useNotify();
  const { data: talk, isLoading, error } = useTalk(conversationId, branchId);
  const { data: conversation } = useConversation(conversationId);
  const { messages, isStreaming, replyId } = useShownMessages(conversationId, branchId, talk);
  const place = useRef<ReadingPlace>(null);
  const characterName = (conversation?.kind === 'character' && conversation.characterName) || null;

  const send = async (text: string) => {
    const chat = conversationId && branchId ? { conversationId, branchId } : await onEnsureConversation?.();
    if (!chat) return false;
    askInChat(
      { ...chat, text },
      {
        onError: (failure) =>
          notify(translate('chat.sendError', { message: messageOf(failure) }), { type: 'warning' }),
      },
    );
    return true;
  };
  const stepBranch = ({ variantBranchIds, selectedVariantBranchId }: ChatBranchSlot, step: 1 | -1) => {
    const next = variantBranchIds[variantBranchIds.indexOf(selectedVariantBranchId) + step];
    if (next) onSelectBranch(next);
  };
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', flexGrow: 1, minHeight: 0, gap: 1 }}>
      {error && <Alert severity="error">{translate('chat.loadError', { message: messageOf(error) })}</Alert>}
      {isLoading ? (
        <Box sx={{ flexGrow: 1 }}>
          <Waiting />
        </Box>
      ) : conversationId && messages.length > 0 ? (
        <MessageList
          key={conversationId}
          conversationId={conversationId}
          messages={messages}
          slots={talk?.slots ?? []}
          toolInvocations={talk?.toolInvocations ?? []}
          replyId={replyId}
          characterName={characterName}
          onStepBranch={stepBranch}
          placeRef={place}
        />
      ) : (
        <NothingSaid />
      )}
      <ChatComposer
        isStreaming={isStreaming}
        onSend={send}
        onAbort={() => conversationId && stopReply(conversationId)}
      />
    </Box>
  );
}

function NothingSaid() {
  const translate = useTranslate();
  return (
    <Box sx={{ m: 'auto', textAlign: 'center', p: 2 }}>
      <Typography variant="subtitle1">{translate('chat.thread.emptyTitle')}</Typography>
      <Typography variant="body2" color="text.secondary">
        {translate('chat.thread.emptyDescription')}
      </Typography>
    </Box>
  );
}
