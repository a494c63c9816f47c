import type { TokenEstimate } from '#shared/records/chat';
import type { TokenEstimateRequest } from './generation';

/**
 * Estimates four bytes to a token, which fits prose in most models. A Cyrillic letter has two bytes, and a Ukrainian text
 * twice as many tokens as an English one of its length.
 */
function estimateTokenCount(text?: string | null): number {
  return Math.ceil(Buffer.byteLength(text ?? '') / 4);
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
