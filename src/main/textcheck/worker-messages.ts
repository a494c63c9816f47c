/*
 * Runs one request of the worker protocol through the runner and hands the outcome to a reply
 * callback under the id of the request, so that the sender can match the two. An error of the
 * runner becomes a reply with its message as text.
 */
import type { TextCheckWorkerReply, TextCheckWorkerRequest } from './protocol';
import { resetRunnerCaches, runTextCheck, warmUpTextCheck } from './runner';

type Done = Pick<Extract<TextCheckWorkerReply, { ok: true }>, 'output'>;

/** Handles a message to the worker and sends one reply. Invalid messages are ignored. */
export async function handleTextCheckWorkerMessage(
  request: TextCheckWorkerRequest | null | undefined,
  reply: (reply: TextCheckWorkerReply) => void,
): Promise<void> {
  if (typeof request?.id !== 'number') return;
  const { id, type } = request;
  try {
    const result = await execute(request);
    // Replying inside the try means that a reply which throws is followed by an error reply. An
    // unknown type yields no result, so nothing is sent.
    if (result) reply({ id, ok: true, type, ...result });
  } catch (error) {
    reply({ id, ok: false, error: error instanceof Error ? error.message : String(error) });
  }
}

async function execute(request: TextCheckWorkerRequest): Promise<Done | undefined> {
  switch (request.type) {
    case 'warmup':
      await warmUpTextCheck(request.locale, request.level);
      return {};
    case 'resetCaches':
      await resetRunnerCaches();
      return {};
    case 'runTextCheck':
      return { output: await runTextCheck(request.input) };
    default:
      return undefined;
  }
}
