import { Box, Stack } from '@mui/material';
import { useLayoutEffect, useMemo, useRef } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { useArrowKeyList } from '../../kit/lists/arrow-key-list';
import { ChatMessageRow } from '../message/ChatMessageRow';
import { ChatTypingIndicator } from '../message/ChatTypingIndicator';
import { useChatSearcher } from '../search/ChatSearchProvider';
import { useMessageRange } from './message-range';
import { ReplyAnnouncement } from './Notices';
import { ScrollAnchor } from './scroll-anchor';
import type { Thread } from './use-thread';

interface MessageListProps {
  thread: Thread;
  conversationId: string;
  characterName: string | null;
}

export function MessageList({ thread, conversationId, characterName }: MessageListProps) {
  const { messages, isStreaming, replyId, branchContent, editing } = thread;
  const translate = useTexts();
  const { from, to, isEndRendered } = useMessageRange(conversationId, messages.length);
  const scroller = useScrollAnchor(thread, conversationId, from, isEndRendered);
  const slotsOf = useGroupedByMessage(branchContent?.slots ?? none, 'anchorMessageId');
  const callsOf = useGroupedByMessage(branchContent?.toolInvocations ?? none, 'messageId');
  const lastId = messages.at(-1)?.id;
  // The Tab key reaches the newest message, and the arrow keys reach the others.
  const { list, stopOf } = useArrowKeyList([lastId ?? '', ...messages.map(({ id }) => id)]);
  const firstQuestionIndex = messages.findIndex(({ role }) => role === 'user');
  const firstAnswerId = messages.find(({ role }) => role === 'assistant')?.id;
  /** The index of the edited message. Without one it is past the end, so that no message counts as affected. */
  const editedIndex = editing.editSession ? editing.editSession.messageNumber - 1 : messages.length;
  return (
    <Box
      ref={scroller}
      sx={{
        flexGrow: 1,
        // Two lines. If the window has no room for them, all around the messages scrolls too.
        minHeight: 48,
        mr: -1,
        pr: 1,
        overflowY: 'auto',
        overflowAnchor: 'none',
        // Otherwise each paragraph of a growing reply, and some letters typed elsewhere, would lay out all messages again.
        contain: 'strict',
      }}
    >
      <ReplyAnnouncement {...{ conversationId, isStreaming, characterName }} stored={messages.at(-1)} />
      <Stack
        {...list}
        role="feed"
        aria-label={translate('chat.sidebar.conversationLabel')}
        aria-busy={replyId !== null}
      >
        {messages.slice(from, to).map((message, index) => (
          <ChatMessageRow
            // Not the id: a new message gets its final id when it is loaded. It would be drawn again and lose the
            // focus.
            key={from + index}
            message={message}
            assistantLabel={characterName}
            isBeingWritten={message.id === replyId}
            isLast={message.id === lastId}
            isEditing={from + index === editedIndex}
            isFirstAffected={from + index === editedIndex + 1}
            isAffectedDownstream={from + index > editedIndex}
            canRegenerate={
              message.role === 'assistant' && firstQuestionIndex >= 0 && firstQuestionIndex < from + index
            }
            showCharacterBadge={characterName !== null && message.id === firstAnswerId}
            toolInvocations={callsOf(message.id)}
            branchSlots={slotsOf(message.id)}
            tabIndex={stopOf(message.id).tabIndex}
          />
        ))}
      </Stack>
      {thread.isStreamedElsewhere && (
        <Box sx={{ px: 2, pb: 1 }}>
          <ChatTypingIndicator label={translate('chat.message.generating')} />
        </Box>
      )}
    </Box>
  );
}

/** Keeps the scroll position while the messages change. */
function useScrollAnchor(thread: Thread, conversationId: string, from: number, isEndRendered: boolean) {
  const { scrollAnchor, branchContent, branchId } = thread;
  const scroller = useRef<HTMLDivElement>(null);
  const search = useChatSearcher();
  useLayoutEffect(() => {
    const anchor = new ScrollAnchor(conversationId, scroller.current!);
    scrollAnchor.current = anchor;
    const unsubscribers = [anchor.watch(), search.attach(scroller.current!, anchor)];
    return () => {
      for (const unsubscribe of unsubscribers) unsubscribe();
      scrollAnchor.current = null;
    };
  }, [conversationId, scrollAnchor, search]);
  useLayoutEffect(() => {
    Object.assign(scrollAnchor.current!, { from, isEndRendered });
    scrollAnchor.current!.restore();
  });
  // While another branch loads, the data still belongs to the previous one.
  const requestedAt = branchContent?.branchId === branchId ? branchContent.requestedAt : 0;
  useLayoutEffect(() => scrollAnchor.current!.release(requestedAt), [scrollAnchor, requestedAt]);
  return scroller;
}

const none: readonly never[] = [];

/** Groups items by the message to which they belong. */
function useGroupedByMessage<Name extends string, Item extends { [name in Name]: string }>(
  items: readonly Item[],
  name: Name,
): (messageId: string) => readonly Item[] {
  return useMemo(() => {
    const groups = new Map<string, Item[]>();
    for (const item of items) groups.set(item[name], [...(groups.get(item[name]) ?? []), item]);
    return (messageId) => groups.get(messageId) ?? none;
  }, [items, name]);
}
