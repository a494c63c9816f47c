import { useEffect, useState } from 'react';
import type {
  ChatDraftTokenEstimateRequest,
  ChatTokenEstimateRequest,
  TokenEstimate,
} from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import type { ChatDraft } from './drafts';

/** The request for an estimate, without the draft. */
export type EstimateConfig = (
  | Omit<ChatTokenEstimateRequest, keyof ChatDraft>
  | Omit<ChatDraftTokenEstimateRequest, keyof ChatDraft>
) & {
  /** Changes whenever the estimate must be repeated. */
  revision: string;
};

const DEBOUNCE_MS = 450;

/** Estimates the tokens of the next request while the writer types. */
export function useTokenEstimate(config: EstimateConfig | null, { text, attachments }: ChatDraft) {
  const [estimate, setEstimate] = useState<TokenEstimate | null>(null);
  const [isEstimating, setEstimating] = useState(false);
  const asked = config && JSON.stringify({ ...config, text: text.trim(), attachments });
  useEffect(() => {
    setEstimating(asked !== null);
    if (asked === null) return setEstimate(null);
    let isLatest = true;
    const timer = setTimeout(async () => {
      const answer = await measure(JSON.parse(asked)).catch(() => null);
      if (!isLatest) return;
      setEstimate(answer);
      setEstimating(false);
    }, DEBOUNCE_MS);
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [asked]);
  return { estimate, isEstimating };
}

async function measure({ revision, ...request }: EstimateConfig & ChatDraft): Promise<TokenEstimate | null> {
  const { chat } = bridge;
  const answer =
    'conversationId' in request ? chat.estimateTokens(request) : chat.estimateDraftTokens(request);
  return (await answer).data;
}
