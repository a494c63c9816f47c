/*
 * Answers a chat without a real model, with output that follows entirely from the messages. It
 * checks the connections, runs the tool command of the latest user message if there is one, and
 * then sends the command's outcome and all messages back word by word. Failures are reported
 * through onError instead of a rejected promise, and onComplete is called only when the last word
 * has been written.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { toError } from '#shared/errors';
import type { LlmMessage } from '#shared/records/generation';
import type { ModelConfig } from '#shared/records/models';
import type { LlmProvidersModel } from '../llm/connections';
import type {
  CompletionOpts,
  GenerateOptions,
  GenerationCallbacks,
  LlmService,
  TokenEstimateRequest,
} from '../llm/generation';
import { enabledConnections } from '../llm/missing-settings';
import { estimateByLength } from '../llm/token-estimate';
import { logger } from '../storage/logging';
import { parseE2ECommand, parseE2EStreamConfig, stripE2EDirectives } from './directives';
import { runE2EToolCommand } from './tool-commands';

const log = logger.child('LLM_SERVICE');

/**
 * A model for scripted runs. It first runs the tool command in the user's message, and then repeats all messages word
 * by word.
 */
export class MockLlmService implements LlmService {
  constructor(private readonly connections: Pick<LlmProvidersModel, 'list'>) {}

  async generate(
    messages: LlmMessage[],
    callbacks: GenerationCallbacks,
    _modelSelection?: ModelConfig | null,
    { abortSignal }: CompletionOpts = {},
    { plugins: toolProviders = [] }: GenerateOptions = {},
  ): Promise<void> {
    log.info('Using MockLlmService for E2E test.');
    // Like the real service, it fails when the writer has set up no connection.
    try {
      // Called just for the error it throws when no connection can be used; the result is not
      // needed.
      enabledConnections(this.connections.list());
    } catch (error) {
      return callbacks.onError(toError(error));
    }
    // Blank user messages are passed over, so an empty one at the end does not hide the command
    // before it.
    const question =
      messages.findLast(({ role, content }) => role === 'user' && content.trim())?.content ?? '';
    try {
      const command = parseE2ECommand(question);
      // Runs before any word is sent, so a failing command produces an error and no text. Just the
      // first tool provider is used.
      const outcome = command ? await runE2EToolCommand(command, toolProviders[0], callbacks) : '';
      // Only the delay directives are removed; a tool directive is repeated as part of the text.
      const text = [outcome, ...messages.map(({ content }) => stripE2EDirectives(content))].join(' ');
      await write(text.trim().split(/\s+/), parseE2EStreamConfig(question), callbacks, abortSignal);
      callbacks.onThinking?.(false);
      callbacks.onComplete();
    } catch (error) {
      callbacks.onThinking?.(false);
      // Whatever was thrown, an aborted signal turns it into the same AbortError, so callers can
      // tell cancelling from failure.
      callbacks.onError(
        abortSignal?.aborted ? new DOMException('Chat generation aborted.', 'AbortError') : toError(error),
      );
    }
  }

  async estimateTokens(request: TokenEstimateRequest) {
    return request.messages.length > 0 ? estimateByLength(request) : null;
  }
}

async function write(
  words: string[],
  { firstChunkDelay, chunkDelay }: ReturnType<typeof parseE2EStreamConfig>,
  { onData }: GenerationCallbacks,
  signal?: AbortSignal,
) {
  // When the signal aborts, the wait rejects; that error leaves the loop and ends up in the catch
  // block of generate.
  await wait(firstChunkDelay, undefined, { signal });
  for (const [index, word] of words.entries()) {
    onData({ text: index < words.length - 1 ? `${word} ` : word });
    // Also waits after the last word. With both delays at 20, two words arrive at about 20 and 40
    // ms, and the answer completes at about 60.
    await wait(chunkDelay, undefined, { signal });
  }
}
