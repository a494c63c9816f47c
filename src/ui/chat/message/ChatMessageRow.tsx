/*
 * Draws one message of a thread: tool calls and reasoning first, then the bubble, then a bar with
 * actions and branch switches. The row itself is memoized with its own comparison and tracks
 * whether the pointer or the focus is near. Its content subscribes to the stream of the
 * conversation, so text that arrives redraws the inner part without new props for the row. When
 * the stream has no value, the stored message is used.
 */
import { Box, Chip, Typography } from '@mui/material';
import type { Theme } from '@mui/material/styles';
import { memo, useState } from 'react';
import { useLocale } from 'react-admin';
import type { ChatBranchSlot, ChatMessage, ChatToolInvocation } from '#shared/records/chat';
import { useTexts } from '../../i18n/use-texts';
import { Tooltip } from '../../kit/look/Tooltip';
import { Reasoning } from '../../models/Reasoning';
import { chatRoleLabel } from '../role-label';
import { useSearchMarks } from '../search/ChatSearchProvider';
import { useChatStream } from '../streaming-store';
import { BranchNavigator } from './BranchNavigator';
import { ChatMessageMarkdown } from './ChatMessageMarkdown';
import { ChatTypingIndicator } from './ChatTypingIndicator';
import { MessageActions } from './MessageActions';
import { reasoningOf } from './metadata';
import { ToolCalls } from './ToolCalls';

interface ChatMessageRowProps {
  message: ChatMessage;
  /** The name of the character in a character chat. */
  assistantLabel: string | null;
  /** Whether the message is the reply that is being written. Its content comes from the stream then. */
  isBeingWritten: boolean;
  /**
   * Hides the action buttons of this message, and gives its bubble a ring and a badge.
   */
  isEditing: boolean;
  /** Whether the message follows the one that is being edited. */
  isAffectedDownstream: boolean;
  /**
   * Puts the notice about affected messages above this row, so the caller should set it for just
   * one row.
   */
  isFirstAffected: boolean;
  /** The last message always shows its buttons. The others show them on hover or focus. */
  isLast: boolean;
  canRegenerate: boolean;
  showCharacterBadge: boolean;
  /**
   * The stored calls, used when the stream supplies none of its own.
   */
  toolInvocations: readonly ChatToolInvocation[];
  branchSlots: readonly ChatBranchSlot[];
  /** 0 for the message that the Tab key reaches. The arrow keys reach the others. */
  tabIndex: 0 | -1;
}

/** A message with its buttons. It renders again only when its own data changes. */
export const ChatMessageRow = memo((props: ChatMessageRowProps) => {
  const { message, isBeingWritten, isEditing, isLast, canRegenerate } = props;
  const translate = useTexts();
  // True while the pointer or the focus is in the row, and the action buttons are mounted only
  // then or in the last row. When the focus moves between elements inside the row, it stays true;
  // when the focus leaves, it stays true only if the pointer is still over the row. The bar below
  // keeps a minimum height, so the messages do not jump when the buttons appear.
  const [isNear, setNear] = useState(false);
  const isUser = message.role === 'user';
  return (
    <Box
      component="article"
      data-stop={message.id}
      data-chat-message-id={message.id}
      data-chat-message-role={message.role}
      aria-label={chatRoleLabel(message.role, translate, props.assistantLabel)}
      tabIndex={props.tabIndex}
      onPointerEnter={() => setNear(true)}
      onPointerLeave={() => setNear(false)}
      onFocus={() => setNear(true)}
      onBlur={({ currentTarget, relatedTarget }) =>
        currentTarget.contains(relatedTarget) || setNear(currentTarget.matches(':hover'))
      }
      sx={{
        display: 'flex',
        flexDirection: 'column',
        alignItems: isUser ? 'flex-end' : 'stretch',
        opacity: props.isAffectedDownstream ? 0.72 : undefined,
        p: 0.5,
        // The browser skips the layout of messages outside the view, which would be slow in a long chat.
        contentVisibility: 'auto',
        containIntrinsicHeight: 'auto 240px',
      }}
    >
      {props.isFirstAffected && (
        <Typography variant="caption" color="text.secondary" sx={{ alignSelf: 'center' }}>
          {translate('chat.message.affectedBelow')}
        </Typography>
      )}
      <Content {...props} />
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', minHeight: 32 }}>
        {(isNear || isLast) && !isEditing && (
          <MessageActions {...{ message, isBeingWritten, canRegenerate }} />
        )}
        {props.branchSlots.map((slot) => (
          <BranchNavigator key={slot.slotId} slot={slot} />
        ))}
      </Box>
    </Box>
  );
}, isSameRow);

/** Compares lists by their items. The lists themselves are new after each load. */
function isSameRow(before: ChatMessageRowProps, after: ChatMessageRowProps): boolean {
  // Merges the names from both sides, so that an optional prop that was added or dropped is
  // compared too.
  const names = Object.keys({ ...before, ...after }) as (keyof ChatMessageRowProps)[];
  return names.every((name) => {
    // Items and other values are compared by identity. A reloaded list with the same two slot
    // objects counts as equal, but a list with a copy of one slot does not. A message must
    // therefore be replaced and not changed in place, or the row keeps its old text.
    const [one, other] = [before[name], after[name]];
    if (!Array.isArray(one) || !Array.isArray(other)) return one === other;
    return one.length === other.length && one.every((item, index) => item === other[index]);
  });
}

/**
 * The bubble is left out if the text is blank and nothing is being written, for instance for an
 * answer that consists only of tool calls. While a reply grows, the bubble is there from the start
 * and holds the typing indicator.
 */
function Content(props: ChatMessageRowProps) {
  const { message, isBeingWritten, toolInvocations } = props;
  const translate = useTexts();
  // Only the row of the reply being written names a stream. The others pass null, so that they do
  // not take over the text of a reply in the same conversation.
  const streamId = isBeingWritten ? message.conversationId : null;
  // Each value has a selector of its own, so the hook is asked for single fields and not for the
  // whole stream object.
  const streamedContent = useChatStream(streamId, ({ streamingContent }) => streamingContent);
  const streamedReasoning = useChatStream(streamId, ({ reasoning }) => reasoning);
  const streamedInvocations = useChatStream(streamId, (stream) => stream.toolInvocations);
  const isGrowing = useChatStream(streamId, ({ isStreaming }) => isStreaming);
  const marks = useSearchMarks(message.id);

  // Only null or undefined falls back to the stored message. An empty text from the stream is
  // kept, so a reply that has just begun does not show older stored content.
  const content = streamedContent ?? message.content;
  const reasoning = streamedReasoning ?? reasoningOf(message);
  const invocations = streamedInvocations ?? toolInvocations;
  // Every role other than user is treated as an answer here and may show tool calls and reasoning.
  const isAssistant = message.role !== 'user';
  return (
    <>
      {isAssistant && invocations.length > 0 && <ToolCalls invocations={invocations} />}
      {isAssistant && <Reasoning key={message.id} text={reasoning} />}
      {(content.trim() || isGrowing) && (
        <Box sx={bubble(props)}>
          <Header {...props} />
          <div data-chat-message-content={message.id}>
            <ChatMessageMarkdown content={content} tone={message.role} marks={marks} />
          </div>
          {isGrowing && <ChatTypingIndicator label={translate('chat.message.generating')} />}
        </Box>
      )}
    </>
  );
}

/**
 * At most one badge is shown. Editing comes before edited, and edited before the character badge,
 * so an edited message in a character chat shows only that it was edited.
 */
function Header({ message, assistantLabel, isEditing, showCharacterBadge }: ChatMessageRowProps) {
  const translate = useTexts();
  const locale = useLocale();
  // The metadata may be missing. If the edit record exists, it also supplies the time for the
  // tooltip.
  const edited = message.metadataJson?.edited;
  const when = (time: string) =>
    new Date(time).toLocaleString(locale, { dateStyle: 'medium', timeStyle: 'short' });
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, mb: 0.25, opacity: 0.85 }}>
      <Typography variant="caption" sx={{ fontWeight: 600 }}>
        {chatRoleLabel(message.role, translate, assistantLabel)}
      </Typography>
      {isEditing ? (
        <Badge label={translate('chat.message.editingBadge')} />
      ) : edited ? (
        <Tooltip title={translate('chat.message.editedTooltip', { timestamp: when(edited.editedAt) })}>
          <Badge label={translate('chat.message.editedBadge')} />
        </Tooltip>
      ) : (
        showCharacterBadge && <Badge label={translate('chat.message.inCharacterBadge')} />
      )}
    </Box>
  );
}

/**
 * Spreads all props onto the chip, so that handlers and attributes which a wrapping element adds
 * besides the label reach it too. The inherited colour keeps the badge readable in both kinds of
 * bubble.
 */
const Badge = (props: { label: string }) => (
  <Chip
    {...props}
    size="small"
    variant="outlined"
    sx={{ height: 18, color: 'inherit', fontSize: '0.7rem' }}
  />
);

/**
 * Takes the row's props first and the theme second, because sx accepts a function of the theme.
 */
const bubble =
  ({ message, isEditing }: ChatMessageRowProps) =>
  ({ palette }: Theme) => {
    const isUser = message.role === 'user';
    // Messages that are being edited and those edited earlier get the same ring. It is drawn as a
    // shadow, which takes no room in the layout, so the text does not shift when editing starts.
    const isMarked = isEditing || Boolean(message.metadataJson?.edited);
    return {
      maxWidth: isUser ? '92%' : 1,
      px: 1.5,
      py: 1,
      borderRadius: 2,
      fontSize: '0.9rem',
      color: isUser ? palette.primary.contrastText : palette.text.primary,
      backgroundColor: isUser ? palette.primary.main : palette.action.hover,
      boxShadow: isMarked ? `0 0 0 2px ${palette.primary.light}` : undefined,
    };
  };
