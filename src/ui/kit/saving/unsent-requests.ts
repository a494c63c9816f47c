import type { Request } from '#shared/channels/define';
import type { ChangedBlocks, UnsentRequest } from '#shared/channels/unsent-requests';
import type { DocumentNode } from '#shared/documents/index';
import { bridge } from '../bridge';
import { isSameValue } from '../records/same-value';

const kept = new Map<string, UnsentRequest>();

/** `requestOf(scenes.update, id, { summary })`: the request that the bridge would send. */
export const requestOf = <Args extends unknown[]>(
  // biome-ignore lint/suspicious/noExplicitAny: any payload and any answer
  { channel, pack }: Request<Args, any, any>,
  ...args: Args
): UnsentRequest => ({ channel, payload: pack(...args) });

/** Gives the program a copy of an unsent request, with every key. Of a long text, only the changed blocks are sent. */
export function keepRequest(key: string, request: UnsentRequest | undefined) {
  if (!request) return forgetRequest(key);
  const change = changedBlocks(kept.get(key)?.payload, request.payload);
  kept.set(key, request);
  if (change) bridge.unsentRequests.change({ key, ...change });
  else bridge.unsentRequests.keep({ key, ...request });
}

export function forgetRequest(key: string) {
  if (kept.delete(key)) bridge.unsentRequests.forget(key);
}

interface TextUpdate {
  data?: { content?: { content?: DocumentNode[] } | null };
}

/** Finds the changed blocks of two updates that differ only in their text. Unchanged blocks are the same objects. */
function changedBlocks(before: unknown, now: unknown): ChangedBlocks | undefined {
  const { content: old, ...oldData } = (before as TextUpdate | undefined)?.data ?? {};
  const { content: text, ...data } = (now as TextUpdate).data ?? {};
  const [was, is] = [old?.content, text?.content];
  if (!was || !is || !isSameValue(oldData, data)) return undefined;
  let from = 0;
  while (from < Math.min(was.length, is.length) && was[from] === is[from]) from += 1;
  let [to, end] = [was.length, is.length];
  while (to > from && end > from && was[to - 1] === is[end - 1]) {
    to -= 1;
    end -= 1;
  }
  return { from, to, blocks: is.slice(from, end) };
}
