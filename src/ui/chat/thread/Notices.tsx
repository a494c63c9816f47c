import { Alert, AlertTitle, Box, Button, Typography } from '@mui/material';
import { visuallyHidden } from '@mui/utils';
import { useEffect, useRef, useState } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import type { ChatMessage } from '#shared/records/chat';
import type { AiJobView } from '../../jobs/job';
import { retryAiJob, useAiJobs } from '../../jobs/queue';
import { ProvidersDialog } from '../../models/providers-dialog';
import { chatRoleLabel } from '../role-label';
import { getChatStreamState } from '../streaming-store';
import type { Thread } from './use-thread';

/** Shown in place of the messages of a new chat. */
export function EmptyThread() {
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

export function PromptMissing() {
  const translate = useTranslate();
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
  const lastQuestion = messages.findLast(({ role }) => role === 'user');
  const latest = useAiJobs()
    .jobs.filter(({ source }) => source.kind === 'chat_reply' && source.conversationId === conversation?.id)
    .toSorted((one, other) => other.createdAt - one.createdAt)[0];
  if (latest?.status === 'failed' && isReplyTo(lastQuestion, latest)) return <ReplyFailed job={latest} />;
  const last = messages.at(-1);
  const isIdle = !isStreaming && !replyId && !editing.editSession && !choices.isPromptMissing;
  if (!last || branchContent?.branchId !== branchId || !isIdle) return null;
  const { conversationId, content: text, metadataJson } = last;
  if (last.role === 'user')
    return (
      <AskAgain
        reason="unanswered"
        onAsk={() => sendMessage({ conversationId, branchId: branchContent.branchId, text })}
      />
    );
  if (!metadataJson?.isUnfinished) return null;
  return <AskAgain reason="brokenOff" onAsk={() => thread.messageActions.onRegenerate(last)} />;
}

/** Whether the job belongs to this question, which may have been deleted after its reply failed. */
const isReplyTo = (question: ChatMessage | undefined, { source }: AiJobView) =>
  source.kind === 'chat_reply' && source.question === question?.content;

/** Shown when a reply was stopped, or when all windows that showed its chat were closed. */
function AskAgain({ reason, onAsk }: { reason: 'unanswered' | 'brokenOff'; onAsk: () => void }) {
  const translate = useTranslate();
  return (
    <Alert
      severity="info"
      action={
        <Button color="inherit" size="small" onClick={onAsk}>
          {translate('chat.thread.retryFailedSend')}
        </Button>
      }
    >
      {translate(`chat.thread.${reason}`)}
    </Alert>
  );
}

/** The error of the last reply. It is shown until something else is asked. */
function ReplyFailed({ job }: { job: AiJobView }) {
  const translate = useTranslate();
  const notify = useNotify();
  const [isManaging, setManaging] = useState(false);
  const retry = async () => {
    if (!(await retryAiJob(job.id))) notify('ai.jobs.drawer.retryUnavailable', { type: 'warning' });
  };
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
          <Button color="inherit" size="small" disabled={!job.canRetry} onClick={retry}>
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
  const translate = useTranslate();
  const name = chatRoleLabel('assistant', translate, characterName);
  const isReplyExpected = useRef(isStreaming);
  const [announcement, setAnnouncement] = useState('');
  useEffect(() => {
    if (isStreaming) {
      isReplyExpected.current = true;
      setAnnouncement('');
      return;
    }
    // The reply may be loaded a moment after its stream has ended.
    const hasReply =
      getChatStreamState(conversationId).streamingContent.trim() ||
      (stored?.role === 'assistant' && stored.content.trim());
    if (!isReplyExpected.current || !hasReply) return;
    isReplyExpected.current = false;
    setAnnouncement(translate('chat.message.arrived', { name }));
  });
  return (
    <Box role="status" sx={visuallyHidden}>
      {announcement}
    </Box>
  );
}

/** The name of the character who answers. */
export function CharacterIdentity({ name }: { name: string }) {
  const translate = useTranslate();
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
