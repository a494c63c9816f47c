/** What most machines give a model when nobody asks for more. What does not fit is cut off without a word. */
const USUAL_CONTEXT = 4096;
const ROOM_FOR_ANSWER = 2048;

/** Enough for prose in any script: a token has seldom more than three bytes. */
const countGenerously = (text: string) => Math.ceil(Buffer.byteLength(text) / 3);

/**
 * The context to ask for, or nothing when the usual one is enough. Every other size makes Ollama load the model
 * again, so there are few of them.
 */
export function contextFor(
  request: object,
  maxTokens = ROOM_FOR_ANSWER,
  modelLength = Number.POSITIVE_INFINITY,
) {
  const needed = countGenerously(JSON.stringify(request)) + Math.max(maxTokens, ROOM_FOR_ANSWER);
  if (needed <= USUAL_CONTEXT) return undefined;
  return Math.min(2 ** Math.ceil(Math.log2(needed)), modelLength);
}
