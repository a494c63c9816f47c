import { keepPreviousData, useQuery } from '@tanstack/react-query';
import type { ChatDraftTokenEstimateRequest, ChatTokenEstimateRequest } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';

const DEBOUNCE_MS = 450;

/** Estimates the tokens of the next request while the writer types. A new `revision` repeats the estimate. */
export function useTokenEstimate(
  request: ChatTokenEstimateRequest | ChatDraftTokenEstimateRequest | null,
  revision: string,
) {
  const { data, isFetching } = useQuery({
    queryKey: ['tokenEstimate', request, revision],
    async queryFn({ signal }) {
      await new Promise((resolve) => setTimeout(resolve, DEBOUNCE_MS));
      signal.throwIfAborted();
      const { estimateTokens, estimateDraftTokens } = bridge.chat;
      const answer = 'conversationId' in request! ? estimateTokens(request) : estimateDraftTokens(request!);
      return (await answer).data;
    },
    enabled: request !== null,
    placeholderData: keepPreviousData,
    // Estimating takes the program some time, so it is not repeated with every change of the story.
    staleTime: 'static',
    gcTime: 0,
  });
  return { estimate: (request && data) ?? null, isEstimating: isFetching };
}
