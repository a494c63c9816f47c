import { useEffect, useState } from 'react';
import type {
  ChatDraftTokenEstimateRequest,
  ChatTokenEstimateRequest,
  TokenEstimate,
} from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import type { ChatDraft } from './drafts';

/** Of what the next message is a part. */
export type EstimateConfig = (
  | Omit<ChatTokenEstimateRequest, keyof ChatDraft>
  | Omit<ChatDraftTokenEstimateRequest, keyof ChatDraft>
) & {
  /** Another text when the same message has to be measured anew. */
  revision: string;
};

/** In milliseconds after the last change. */
const PAUSE = 450;

/** How much a model would be given to read, told while the writer still writes. */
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
    }, PAUSE);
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
