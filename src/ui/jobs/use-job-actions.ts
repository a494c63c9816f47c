/*
 * Connects the buttons of a job in the drawer to the queue, the router and the chat window.
 * Cancelling and retrying go straight to the queue by the job's id. A jump first asks for a page
 * path; without one, a chat reply opens its chat through the bridge, and anything else ends in a
 * warning. The id of the job last jumped to is kept here briefly, so that its entry can be
 * highlighted.
 */
import { useEffect, useState } from 'react';
import { useNotify } from 'react-admin';
import { useNavigate } from 'react-router';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { returnToWriting } from '../kit/keys/focus-new-field';
import type { AiJobView } from './job';
import { jobSourcePath } from './job-texts';
import { cancelAiJob, retryAiJob } from './queue';

const HIGHLIGHT_MS = 1200;

/** The actions on a job in the drawer. `close` closes the drawer, when a job leads to another page. */
export function useJobActions(close: () => void) {
  const translate = useTexts();
  const notify = useNotify();
  const navigate = useNavigate();
  const [highlightedId, setHighlightedId] = useState<string | null>(null);
  useEffect(() => {
    if (!highlightedId) return;
    // A jump to another job within the 1200 ms changes the id, so the cleanup drops the old timer
    // and the new highlight gets its full time.
    const timer = setTimeout(() => setHighlightedId(null), HIGHLIGHT_MS);
    return () => clearTimeout(timer);
  }, [highlightedId]);
  const warn = (text: string) => notify(text, { type: 'warning' });

  const showChat = async (conversationId: string) => {
    try {
      await bridge.chat.openDetached({ conversationId });
      return true;
    } catch (error) {
      warn(translate('chat.loadError', { message: messageOf(error) }));
      return false;
    }
  };
  return {
    highlightedId,
    onCancel: ({ id }: AiJobView) => void cancelAiJob(id),
    async onRetry({ id }: AiJobView) {
      // A null id has several causes with one warning: the job is no longer in the queue, has not
      // finished, has no `retry`, or its `retry` returned nothing.
      if (!(await retryAiJob(id))) warn(translate('ai.jobs.drawer.retryUnavailable'));
    },
    async onJump({ id, source }: AiJobView) {
      const path = jobSourcePath(source);
      if (path) {
        if (source.kind !== 'chat_reply') returnToWriting();
        navigate(path, { state: { isChosen: true } });
        close();
      } else if (source.kind === 'chat_reply') {
        const isShown = await showChat(source.conversationId);
        if (!isShown) return;
      } else return warn(translate('ai.jobs.drawer.jumpSourceUnavailable'));
      // Reached only after a jump that worked, since both failures return earlier.
      setHighlightedId(id);
    },
  };
}
