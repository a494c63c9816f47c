import { Box, Stack } from '@mui/material';
import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useTranslate } from 'react-admin';
import type { ChatBranchSlot, ChatMessage, ChatToolInvocation } from '#shared/records/chat';
import { useListStops } from '../../shell/lists/stops';
import { ChatMessageRow } from '../message/ChatMessageRow';
import { useMessageRange } from './message-range';
import { ReadingPlace } from './reading-place';

interface MessageListProps {
  conversationId: string;
  messages: readonly ChatMessage[];
  slots: readonly ChatBranchSlot[];
  toolInvocations: readonly ChatToolInvocation[];
  replyId: string | null;
  characterName: string | null;
  onStepBranch: (slot: ChatBranchSlot, step: 1 | -1) => void;
  /** Told of the reader's place as long as the list is there. */
  placeRef: { current: ReadingPlace | null };
}

export function MessageList(props: MessageListProps) {
  const { conversationId, messages, replyId, characterName, onStepBranch } = props;
  const translate = useTranslate();
  const { from, to, isEndThere } = useMessageRange(conversationId, messages.length);
  const scroller = useReadingPlace(props, from, isEndThere);
  const slotsOf = useGrouped(props.slots, 'anchorMessageId');
  const callsOf = useGrouped(props.toolInvocations, 'messageId');
  const lastId = messages.at(-1)?.id;
  // The Tab key comes to the newest message, and the arrows lead to the others.
  const { list, stopOf } = useListStops([lastId ?? '', ...messages.map(({ id }) => id)], null);
  const firstQuestion = messages.findIndex(({ role }) => role === 'user');
  const firstAnswerId = messages.find(({ role }) => role === 'assistant')?.id;
  return (
    <Box ref={scroller} sx={{ flexGrow: 1, minHeight: 0, overflowY: 'auto', overflowAnchor: 'none' }}>
      <Stack
        {...list}
        role="feed"
        aria-label={translate('chat.sidebar.conversationLabel')}
        aria-busy={replyId !== null}
        sx={{ px: 0.5, py: 1 }}
      >
        {messages.slice(from, to).map((message, index) => (
          <ChatMessageRow
            key={message.id}
            message={message}
            assistantLabel={characterName}
            isReply={message.id === replyId}
            isLast={message.id === lastId}
            canRegenerate={message.role === 'assistant' && firstQuestion >= 0 && firstQuestion < from + index}
            showCharacterBadge={characterName !== null && message.id === firstAnswerId}
            toolInvocations={callsOf(message.id)}
            branchSlots={slotsOf(message.id)}
            onStepBranch={onStepBranch}
            tabIndex={stopOf(message.id).tabIndex}
          />
        ))}
      </Stack>
    </Box>
  );
}

function useReadingPlace(props: MessageListProps, from: number, isEndThere: boolean) {
  const { conversationId, placeRef } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const [first] = useState(from);
  useLayoutEffect(() => {
    const place = new ReadingPlace(conversationId, scroller.current!);
    place.from = first;
    placeRef.current = place;
    const end = place.watch();
    return () => {
      end();
      placeRef.current = null;
    };
  }, [conversationId, placeRef, first]);
  useLayoutEffect(() => {
    const place = placeRef.current!;
    place.from = from;
    place.isEndThere = isEndThere;
    place.keep();
  });
  return scroller;
}

const none: readonly never[] = [];

/** What belongs to each message. */
function useGrouped<Name extends string, Item extends { [name in Name]: string }>(
  items: readonly Item[],
  name: Name,
): (messageId: string) => readonly Item[] {
  return useMemo(() => {
    const groups = new Map<string, Item[]>();
    for (const item of items) groups.set(item[name], [...(groups.get(item[name]) ?? []), item]);
    return (messageId) => groups.get(messageId) ?? none;
  }, [items, name]);
}
