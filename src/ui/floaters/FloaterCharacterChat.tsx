/*
 * Shows a chat with one character as a card, with the title, the messages and a field for the next
 * question. `useCharacterChat` supplies the conversation and the streaming reply, while the id of
 * the conversation is kept on the floater and changed through the overlay. The unsent text lives
 * in a draft store outside the component, so it survives unmounting. Sending passes the draft to
 * the hook and empties the field, and the message list then follows the reply as it grows.
 */
import Person from '@mui/icons-material/Person';
import { Alert, Box, Button, Chip, CircularProgress, Stack, TextField, Typography } from '@mui/material';
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from 'react';
import { ChatChangeRefresher } from '../chat/ChatChangeRefresher';
import { shownChatTitle } from '../chat/conversations';
import { createDraftStore, useStoredDraft } from '../chat/draft-store';
import { ChatMessageMarkdown } from '../chat/message/ChatMessageMarkdown';
import { ChatTypingIndicator } from '../chat/message/ChatTypingIndicator';
import { ReplyAnnouncement } from '../chat/thread/Notices';
import { useTexts } from '../i18n/use-texts';
import { messageOf } from '../kit/errors';
import { cardSx } from './card-sx';
import { useCharacterChat } from './character-chat';
import { type OverlayFloater, unnamedEntry } from './floaters';
import type { FloaterRect } from './layout';
import type { FloaterOverlay } from './overlay';
import { rectStyle } from './rect-style';

interface FloaterCharacterChatProps {
  /**
   * `sourceId` is required here, though optional on a floater. The page checks it first and shows
   * the preview card when it is missing.
   */
  floater: OverlayFloater & { sourceId: string };
  novelId: string | null;
  card: FloaterRect;
  overlay: FloaterOverlay;
}

/** Unsent questions. They are kept when the card or the program is closed. */
const drafts = createDraftStore<{ text: string }>((stored) => {
  // `Object()` turns null or undefined into an empty object, so destructuring a missing draft
  // cannot throw. `text` is then undefined and the result is null.
  const { text } = Object(stored) as { text?: unknown };
  return typeof text === 'string' ? { text } : null;
});

/** A chat with a character, in a card over the manuscript. */
export function FloaterCharacterChat({ floater, novelId, card, overlay }: FloaterCharacterChatProps) {
  const text = useTexts('novels.manuscript.floaterChat');
  const name = floater.label?.trim() || unnamedEntry();
  const chat = useCharacterChat({
    novelId,
    characterId: floater.sourceId,
    conversationId: floater.characterChatConversationId ?? null,
    canCreate: floater.allowChatCreate,
    // The hook gets its `conversationId` from the floater, so a new one has to be reported to the
    // overlay to be used on later renders.
    onConversation: (id) => overlay.setConversation(floater.id, id),
    onMissing: () => overlay.fallBackToPreview(floater.id),
  });
  // The draft belongs to the character, not to the floater or the conversation: a floater that is
  // removed and added again finds its question. Changing this string leaves stored drafts behind
  // under the old key.
  const draftKey = `tamberlyn.floater.chat.draft.v1.${floater.sourceId}`;
  // The field is controlled, so a missing draft becomes an empty string rather than undefined.
  const draft = useStoredDraft(drafts, draftKey, (stored) => stored?.text ?? '');
  // An emptied field writes null instead of an empty draft. The text is not trimmed here, so a
  // draft of two spaces is kept, although it cannot be sent.
  const setDraft = (text: string) => drafts.write(draftKey, text ? { text } : null);
  const { conversation, isReady, isStreaming } = chat;
  const canSend = isReady && !isStreaming && draft.trim() !== '';
  const submit = () => {
    // The send button is disabled in this case, but the shortcut also ends up here and needs its
    // own check.
    if (!canSend) return;
    // The promise is not awaited: the field is emptied at once, not when the reply is complete.
    void chat.send(draft.trim());
    setDraft('');
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Enter alone falls through and makes a new line in the multiline field. Ctrl or Cmd with
    // Enter sends.
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
    // Runs before `submit` decides, so the shortcut does not alter the text even when nothing can
    // be sent, for instance during a reply.
    event.preventDefault();
    submit();
  };
  // `data-floater-chat` is what the chat button of the bubble looks for when it moves the focus to
  // the field, so the two must change together. The description gives way to the messages when the
  // container is at most 300px high.
  return (
    <Box
      role="region"
      aria-label={text('chatWith', { name })}
      data-floater-chat={floater.id}
      style={rectStyle(card)}
      sx={cardSx}
    >
      <ChatChangeRefresher />
      <Stack direction="row" spacing={1} sx={{ alignItems: 'center' }}>
        <Typography variant="subtitle1" noWrap sx={{ flex: 1 }}>
          {conversation ? shownChatTitle(conversation) : text('chatWith', { name })}
        </Typography>
        <Chip size="small" icon={<Person />} label={text('characterChat')} />
      </Stack>
      <Typography
        variant="caption"
        color="text.secondary"
        sx={{ '@container (max-height: 300px)': { display: 'none' } }}
      >
        {text('description')}
      </Typography>
      <Messages name={name} chat={chat} />
      {conversation && (
        <ReplyAnnouncement
          conversationId={conversation.id}
          isStreaming={isStreaming}
          characterName={name}
          stored={chat.messages.at(-1)}
        />
      )}
      <TextField
        label={text('replyLabel_action_command')}
        placeholder={text('writeToPlaceholder_action_command', { name })}
        multiline
        minRows={2}
        maxRows={6}
        value={draft}
        disabled={!isReady}
        onChange={({ target }) => setDraft(target.value)}
        onKeyDown={onKeyDown}
        sx={{ mt: 1 }}
      />
      <Stack direction="row" spacing={1} sx={{ alignItems: 'center', mt: 0.5 }}>
        <Typography variant="caption" color="text.secondary" sx={{ flex: 1 }}>
          {text('sendWithShortcut_action_instruction')}
        </Typography>
        {isStreaming && (
          <Button size="small" onClick={chat.abort}>
            {text('abort')}
          </Button>
        )}
        <Button size="small" variant="contained" disabled={!canSend} onClick={submit}>
          {text('send_action_command')}
        </Button>
      </Stack>
    </Box>
  );
}

interface MessagesProps {
  name: string;
  /**
   * The whole result of the hook, so the type follows it.
   */
  chat: ReturnType<typeof useCharacterChat>;
}

/**
 * A spinner stands in the list until the chat is ready or an error arrives. An error is put below
 * the messages and does not replace them.
 */
function Messages({ name, chat }: MessagesProps) {
  const text = useTexts('novels.manuscript.floaterChat');
  const list = useRef<HTMLDivElement>(null);
  // The message with the id `replyId` shows `replyText` instead of its own `content`. While it
  // streams with no text yet, the indicator says "thinking", and after the first text
  // "generating".
  const { messages, isReady, isStreaming, replyId, replyText, error } = chat;
  // The effect depends on the number, not on the array, so a new array of the same length does not
  // scroll the list.
  const count = messages.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls down when any of these changes
  useLayoutEffect(() => {
    // `scrollHeight` is more than can be scrolled, and the browser stops at the end. As a layout
    // effect, this happens before painting, so the new text is not first seen at the old position.
    list.current?.scrollTo({ top: list.current.scrollHeight });
  }, [count, replyText, error]);
  return (
    <Stack
      ref={list}
      spacing={1}
      sx={{ flex: 1, minHeight: 0, overflowY: 'auto', overscrollBehavior: 'contain', py: 1 }}
    >
      {!isReady && !error && <CircularProgress size={20} sx={{ alignSelf: 'center' }} />}
      {isReady && count === 0 && (
        <Typography variant="body2" color="text.secondary">
          {text('emptyState', { name })}
        </Typography>
      )}
      {messages.map(({ id, role, content }) => (
        <Message key={id} from={role} name={name}>
          <ChatMessageMarkdown content={id === replyId ? replyText : content} tone={role} />
          {id === replyId && isStreaming && (
            <ChatTypingIndicator label={text(replyText ? 'generatingAria' : 'thinkingAria', { name })} />
          )}
        </Message>
      ))}
      {error !== null && (
        <Alert severity="error" sx={{ py: 0, flexShrink: 0 }}>
          {messageOf(error)}
        </Alert>
      )}
    </Stack>
  );
}

function Message({ from, name, children }: { from: string; name: string; children: ReactNode }) {
  // Called without a namespace, because the text for the writer belongs to the general chat texts.
  const translate = useTexts();
  // Any role other than `user` is shown on the left under the character's name. The bubble allows
  // text selection, which also keeps the page from cancelling the mouse press on it.
  const isOwn = from === 'user';
  return (
    <Box sx={{ alignSelf: isOwn ? 'end' : 'start', maxWidth: '85%' }}>
      <Typography
        variant="caption"
        color="text.secondary"
        component="div"
        sx={{ textAlign: isOwn ? 'right' : 'left' }}
      >
        {isOwn ? translate('chat.message.you') : name}
      </Typography>
      <Box
        sx={{
          px: 1.5,
          py: 0.75,
          borderRadius: 2,
          userSelect: 'text',
          backgroundColor: isOwn ? 'primary.main' : 'action.hover',
          color: isOwn ? 'primary.contrastText' : 'text.primary',
        }}
      >
        {children}
      </Box>
    </Box>
  );
}
