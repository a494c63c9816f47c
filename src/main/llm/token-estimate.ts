import type { TokenEstimate } from '#shared/records/chat';
import type { TokenEstimateRequest } from './generation';

/** Estimates four characters to a token, which fits prose in most models. */
function estimateTokenCount(text?: string | null): number {
  return Math.ceil((text?.length ?? 0) / 4);
}

/** Estimates the tokens of a request without asking a model. */
export function estimateByLength(request: TokenEstimateRequest): TokenEstimate {
  const countPart = (text?: string | null) => estimateTokenCount(text?.trim());
  const toolTokens = countPart(request.toolText);
  const prompt = request.messages.map(({ content }) => content).join('\n');
  return {
    promptTokens: estimateTokenCount(prompt) + toolTokens,
    messageTokens: countPart(request.messageText),
    attachmentTokens: countPart(request.attachmentText),
    systemTokens: countPart(request.systemText),
    toolTokens,
    isEstimate: true,
  };
}
