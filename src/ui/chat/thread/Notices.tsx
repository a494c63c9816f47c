import { Alert, AlertTitle, Box, Button, Typography } from '@mui/material';
import { visuallyHidden } from '@mui/utils';
import { useEffect, useRef, useState } from 'react';
import type { ChatMessage } from '#shared/records/chat';
import { useTexts } from '../../i18n/use-texts';
import type { AiJobView } from '../../jobs/job';
import { useAiJobs } from '../../jobs/queue';
import { ProvidersDialog } from '../../models/providers-dialog';
import { returnToQuestion } from '../composer/MessageField';
import { chatRoleLabel } from '../role-label';
import { getChatStreamState } from '../streaming-store';
import type { Thread } from './use-thread';

/** Shown in place of the messages of a new chat. */
export function EmptyThread() {
  const translate = useTexts();
  return (
    <Box sx={{ m: 'auto', textAlign: 'center', p: 2 }}>
      <Typography variant="subtitle1">{translate('chat.thread.emptyTitle')}</Typography>
      <Typography variant="body2" color="text.secondary">
        {translate('chat.thread.emptyDescription')}
      </Typography>
    </Box>
  );
}

export function PromptMissing() {
  const translate = useTexts();
  return (
    <Alert severity="warning">
      <AlertTitle>{translate('chat.thread.promptMissingTitle')}</AlertTitle>
      {translate('chat.thread.promptMissingDescription')}
    </Alert>
  );
}

/** Tells why the last question has no complete answer, and offers to ask again. */
export function ReplyMissing({ thread }: { thread: Thread }) {
  const {
    conversation,
    branchId,
    branchContent,
    messages,
    isStreaming,
    replyId,
    editing,
    choices,
    sendMessage,
  } = thread;
  const { jobs } = useAiJobs();
  const last = messages.at(-1);
  if (!last || branchContent?.branchId !== branchId) return null;
  const { id, conversationId, role, content: text, metadataJson } = last;
  /**
   * Asks with the model and prompt that are chosen now, because the writer may have changed them after a failure. The
   * program uses a stored question again, with its attachments.
   */
  const askAgain = () =>
    role === 'user'
      ? sendMessage({ conversationId, branchId: branchContent.branchId, text })
      : thread.messageActions.onRegenerate(last);

  const lastQuestion = messages.findLast((message) => message.role === 'user');
  const latest = jobs
    .filter(({ source }) => source.kind === 'chat_reply' && source.conversationId === conversation?.id)
    .toSorted((one, other) => other.createdAt - one.createdAt)[0];
  if (latest?.status === 'failed' && isReplyTo(lastQuestion, latest))
    return <ReplyFailed job={latest} isDisabled={choices.isPromptMissing} onAsk={askAgain} />;
  const isIdle = !isStreaming && !replyId && !editing.editSession && !choices.isPromptMissing;
  if (!isIdle) return null;
  if (role === 'user') return <AskAgain reason="unanswered" onAsk={askAgain} />;
  // A model may have stopped after its reasoning, without having written or done anything.
  const isEmpty = !text.trim() && !branchContent.toolInvocations.some(({ messageId }) => messageId === id);
  return metadataJson?.isUnfinished || isEmpty ? <AskAgain reason="brokenOff" onAsk={askAgain} /> : null;
}

/** Whether the job belongs to this question, which may have been deleted after its reply failed. */
const isReplyTo = (question: ChatMessage | undefined, { source }: AiJobView) =>
  source.kind === 'chat_reply' && source.question === question?.content;

/** Shown when a reply was stopped, or when all windows that showed its chat were closed. */
function AskAgain({ reason, onAsk }: { reason: 'unanswered' | 'brokenOff'; onAsk: () => void }) {
  const translate = useTexts();
  return (
    <Alert
      severity="info"
      action={
        <Button color="inherit" size="small" {...returnToQuestion} onClick={onAsk}>
          {translate('chat.thread.retryFailedSend')}
        </Button>
      }
    >
      {translate(`chat.thread.${reason}`)}
    </Alert>
  );
}

interface ReplyFailedProps {
  job: AiJobView;
  isDisabled: boolean;
  onAsk: () => void;
}

/** The error of the last reply. It is shown until something else is asked. */
function ReplyFailed({ job, isDisabled, onAsk }: ReplyFailedProps) {
  const translate = useTexts();
  const [isManaging, setManaging] = useState(false);
  return (
    <Alert
      severity="error"
      action={
        <>
          {job.isAboutConnections && (
            <Button color="inherit" size="small" onClick={() => setManaging(true)}>
              {translate('prompts.selector.manageProviders')}
            </Button>
          )}
          <Button color="inherit" size="small" disabled={isDisabled} {...returnToQuestion} onClick={onAsk}>
            {translate('chat.thread.retryFailedSend')}
          </Button>
        </>
      }
    >
      <AlertTitle>{translate('chat.thread.failureBannerTitle')}</AlertTitle>
      {job.errorMessage}
      {/* The window of a single chat has no menu bar from which this dialog could be opened. */}
      <ProvidersDialog open={isManaging} onClose={() => setManaging(false)} />
    </Alert>
  );
}

interface ReplyAnnouncementProps {
  conversationId: string;
  isStreaming: boolean;
  characterName: string | null;
  /** The last message that is stored. */
  stored: ChatMessage | undefined;
}

/** Tells screen readers that a reply has arrived. */
export function ReplyAnnouncement({
  conversationId,
  isStreaming,
  characterName,
  stored,
}: ReplyAnnouncementProps) {
  const translate = useTexts();
  const name = chatRoleLabel('assistant', translate, characterName);
  const isReplyExpected = useRef(isStreaming || getChatStreamState(conversationId).pendingRefresh);
  const [announcement, setAnnouncement] = useState('');
  useEffect(() => {
    if (isStreaming) {
      isReplyExpected.current = true;
      setAnnouncement('');
      return;
    }
    if (!isReplyExpected.current) return;
    const { pendingRefresh: isStreamedHere, streamingContent } = getChatStreamState(conversationId);
    // The last message may be an earlier answer, if a new one was asked for and has failed.
    const hasReply = isStreamedHere
      ? streamingContent.trim()
      : stored?.role === 'assistant' && stored.content;
    // The reply of another window may be loaded a moment after it has ended.
    isReplyExpected.current = !isStreamedHere && !hasReply;
    if (hasReply) setAnnouncement(translate('chat.message.arrived', { name }));
  });
  return (
    <Box role="status" sx={visuallyHidden}>
      {announcement}
    </Box>
  );
}

/** The name of the character who answers. */
export function CharacterIdentity({ name }: { name: string }) {
  const translate = useTexts();
  return (
    <Box sx={{ display: 'flex', alignItems: 'baseline', gap: 1, px: 0.5 }}>
      <Typography variant="caption" color="text.secondary">
        {translate('chat.thread.characterIdentityLabel')}
      </Typography>
      <Typography variant="subtitle2" noWrap>
        {name}
      </Typography>
    </Box>
  );
}
