import type { TokenEstimate } from '#shared/records/chat';
import type { TokenEstimateRequest } from './generation';

/** Four letters to a token, which holds for prose in most models. */
export function estimateTokenCount(text?: string | null): number {
  return Math.ceil((text?.length ?? 0) / 4);
}

/** What a prompt takes, without asking a model. */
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
