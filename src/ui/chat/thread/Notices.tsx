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

/** In the place of a talk that is still to begin. */
export function NothingSaid() {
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

/** Why the last question has no answer, and the way to one. */
export function ReplyMissing({ thread }: { thread: Thread }) {
  const { conversation, branchId, talk, messages, isStreaming, replyId, editing, choices, say } = thread;
  const asked = messages.findLast(({ role }) => role === 'user');
  const latest = useAiJobs()
    .jobs.filter(({ source }) => source.kind === 'chat_reply' && source.conversationId === conversation?.id)
    .toSorted((one, other) => other.createdAt - one.createdAt)[0];
  if (latest?.status === 'failed' && isOf(asked, latest)) return <ReplyFailed job={latest} />;
  const last = messages.at(-1);
  const isQuiet = !isStreaming && !replyId && !editing.session && !choices.isPromptMissing;
  if (!last || talk?.branchId !== branchId || !isQuiet) return null;
  const { conversationId, content: text, metadataJson } = last;
  if (last.role === 'user')
    return <AskAgain why="unanswered" onAsk={() => say({ conversationId, branchId: talk.branchId, text })} />;
  if (!metadataJson?.isUnfinished) return null;
  return <AskAgain why="brokenOff" onAsk={() => thread.changes.regenerate(last)} />;
}

/** A question can be deleted after its reply has failed. */
const isOf = (question: ChatMessage | undefined, { source }: AiJobView) =>
  source.kind === 'chat_reply' && source.question === question?.content;

/** The reply was stopped, or nobody was there to read it. */
function AskAgain({ why, onAsk }: { why: 'unanswered' | 'brokenOff'; onAsk: () => void }) {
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
      {translate(`chat.thread.${why}`)}
    </Alert>
  );
}

/** Shows until something else is asked. */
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
      {/* A chat in a window of its own has no bar with this dialog. */}
      <ProvidersDialog open={isManaging} onClose={() => setManaging(false)} />
    </Alert>
  );
}

interface ReplyNewsProps {
  conversationId: string;
  isStreaming: boolean;
  characterName: string | null;
  /** The newest message, as far as it is stored. */
  stored: ChatMessage | undefined;
}

/** Tells who does not see it that a reply has come. */
export function ReplyNews({ conversationId, isStreaming, characterName, stored }: ReplyNewsProps) {
  const translate = useTranslate();
  const name = chatRoleLabel('assistant', translate, characterName);
  const isAwaited = useRef(isStreaming);
  const [news, setNews] = useState('');
  useEffect(() => {
    if (isStreaming) {
      isAwaited.current = true;
      setNews('');
      return;
    }
    // A reply may be read from the store a moment after its stream has ended.
    const hasReply =
      getChatStreamState(conversationId).streamingContent.trim() ||
      (stored?.role === 'assistant' && stored.content.trim());
    if (!isAwaited.current || !hasReply) return;
    isAwaited.current = false;
    setNews(translate('chat.message.arrived', { name }));
  });
  return (
    <Box role="status" sx={visuallyHidden}>
      {news}
    </Box>
  );
}

/** Who answers here, and no one else. */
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
