/*
 * Draws a list of chats under a heading, together with its loading, error and empty states. The
 * caller owns the data and decides what a click, a copy or a deletion does; the rows only pass
 * their chat back through the callbacks. Which chats are open in windows comes from
 * useDetachedChats and is worked out once in the list for its rows. Arrow key movement is shared
 * as well: one hook supplies the props of the card and a stop for each row.
 */
import OpenInNew from '@mui/icons-material/OpenInNew';
import { Alert, Box, Card, List, ListItem, ListItemButton, Typography } from '@mui/material';
import type { ReactNode } from 'react';
import { useLocale } from 'react-admin';
import type { ChatConversationSummary } from '#shared/records/chat';
import { useTexts } from '../../i18n/use-texts';
import { messageOf } from '../../kit/errors';
import { type ListStop, useArrowKeyList } from '../../kit/lists/arrow-key-list';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { useDetachedChats } from '../chat-queries';
import { shownChatTitle } from '../conversations';
import { IconAction } from '../IconAction';
import { CopyAndDelete } from '../panel/ChatButtons';

interface ChatConversationListProps {
  subtitle: string;
  conversations: readonly ChatConversationSummary[];
  isLoading: boolean;
  /** The reason why the list could not be loaded. */
  error: unknown;
  onConversationClick: (chat: ChatConversationSummary) => void;
  onOpenDetached: (chat: ChatConversationSummary) => void;
  onCloneConversation: (chat: ChatConversationSummary) => void;
  onDeleteConversation: (chat: ChatConversationSummary) => void;
  /** Buttons at the end of the heading. */
  children: ReactNode;
  /**
   * When this is left out, the row captions do not mention a novel, not even the label for a chat
   * without one.
   */
  showNovelName?: boolean;
  /** Disables the chats that are open in their own windows. */
  disableWhenDetached?: boolean;
}

/**
 * The states are not exclusive. An error replaces the empty notice, so a failed load is not
 * mistaken for an empty list, but rows that are present stay. With an error and three chats, the
 * alert stands above the three rows; with an error and none, it stands alone.
 */
export function ChatConversationList(props: ChatConversationListProps) {
  const { subtitle, conversations, isLoading, error, children } = props;
  const translate = useTexts();
  const detachedIds = useDetachedChats();
  // The ids go in in the order in which the rows are drawn. The returned props belong on the card
  // around the rows, and each row button needs the stop for its own id.
  const { list, stopOf } = useArrowKeyList(conversations.map(({ id }) => id));
  return (
    <>
      <Box
        component="header"
        sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', justifyContent: 'end', gap: 2, py: 3 }}
      >
        <Box sx={{ flexGrow: 1 }}>
          <Typography variant="h5" component="h1">
            {translate('chat.list.title')}
          </Typography>
          <Typography variant="body2" color="text.secondary">
            {subtitle}
          </Typography>
        </Box>
        {children}
      </Box>
      {isLoading && <LoadingIndicator />}
      {error ? (
        <Alert severity="error" sx={{ mb: 2 }}>
          {translate('chat.list.loadError', { message: messageOf(error) })}
        </Alert>
      ) : (
        !isLoading && conversations.length === 0 && <NoChats />
      )}
      {conversations.length > 0 && (
        <Card variant="outlined" {...list} sx={{ containerType: 'inline-size' }}>
          <List disablePadding>
            {conversations.map((chat) => (
              <ChatRow
                key={chat.id}
                chat={chat}
                stop={stopOf(chat.id)}
                isDetached={detachedIds.includes(chat.id)}
                {...props}
              />
            ))}
          </List>
        </Card>
      )}
    </>
  );
}

function NoChats() {
  const translate = useTexts();
  return (
    <Box sx={{ py: 8, textAlign: 'center' }}>
      <Typography variant="h6" component="p">
        {translate('chat.list.emptyTitle')}
      </Typography>
      <Typography color="text.secondary">{translate('chat.list.emptyDescription')}</Typography>
    </Box>
  );
}

/**
 * A row takes the props of the whole list, because the list spreads them onto it. They are spread
 * after the row's own props, so a new list prop must not be called chat, stop or isDetached, or it
 * would replace the row's value.
 */
interface ChatRowProps extends ChatConversationListProps {
  chat: ChatConversationSummary;
  stop: ListStop;
  /** Whether the chat is open in its own window. */
  isDetached: boolean;
}

function ChatRow({ chat, stop, isDetached, ...list }: ChatRowProps) {
  const translate = useTexts();
  const { novelTitle } = chat;
  const title = shownChatTitle(chat);
  // A detached chat is disabled only if the list asks for it. This blocks the row and its window
  // button, while copying and deleting stay possible.
  const isDisabled = isDetached && (list.disableWhenDetached ?? false);
  const novel = novelTitle
    ? translate('chat.list.novelLabel', { name: novelTitle })
    : translate('chat.list.noNovelLabel');
  // Parts that do not apply are false or undefined here and are filtered out before joining, so no
  // stray separator appears. A detached chat with showNovelName gets both parts with a dot between
  // them; a chat that is not detached, in a list without novel names, gets an empty caption.
  const captions = [list.showNovelName && novel, isDetached && translate('chat.sidebar.detachedLabel')];
  return (
    <ListItem disablePadding divider>
      <ListItemButton
        {...stop}
        disabled={isDisabled}
        onClick={() => list.onConversationClick(chat)}
        sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr) auto auto', columnGap: 3 }}
      >
        <Box sx={{ minWidth: 0 }}>
          <Typography noWrap>{title}</Typography>
          <Typography variant="caption" color="text.secondary" noWrap component="p">
            {captions.filter(Boolean).join(' • ')}
          </Typography>
        </Box>
        <Time label={translate('chat.list.createdAt')} time={chat.createdAt} />
        <Time label={translate('chat.list.lastMessageAt')} time={chat.lastMessageAt} />
      </ListItemButton>
      <Box sx={{ display: 'flex', flexShrink: 0, px: 1 }}>
        <IconAction
          icon={OpenInNew}
          label={translate('chat.list.openInWindow')}
          disabled={isDisabled}
          onClick={() => list.onOpenDetached(chat)}
        />
        <CopyAndDelete
          title={title}
          onCopy={() => list.onCloneConversation(chat)}
          onDelete={() => list.onDeleteConversation(chat)}
        />
      </Box>
    </ListItem>
  );
}

/**
 * Shows a labelled date. The width in its container query is that of the card, which declares
 * itself an inline-size container, and not that of the window. Both dates of a row therefore
 * vanish once the card is 640px wide or less.
 */
function Time({ label, time }: { label: string; time: string | null }) {
  const locale = useLocale();
  // A null or empty time passes through unformatted, and the fallback below then draws a dash.
  // Without this check, new Date(null) would give a date in 1970.
  const date = time && new Date(time).toLocaleDateString(locale, { dateStyle: 'medium' });
  return (
    // The title needs the room in a small window with the sidebar.
    <Box sx={{ minWidth: 110, '@container (max-width: 640px)': { display: 'none' } }}>
      <Typography variant="caption" color="text.secondary" component="p">
        {label}
      </Typography>
      <Typography variant="body2">{date || '—'}</Typography>
    </Box>
  );
}
