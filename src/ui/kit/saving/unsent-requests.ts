import type { Request } from '#shared/channels/define';
import type { UnsentRequest } from '#shared/channels/unsent-requests';
import { compareBlocks, packKnownText } from '#shared/documents/changed-blocks';
import { isSameValue } from '#shared/same-value';
import { bridge } from '../bridge';

const kept = new Map<string, UnsentRequest>();

/** `requestOf(scenes.update, id, { summary })`: the request that the bridge would send. */
export const requestOf = <Args extends unknown[]>(
  // biome-ignore lint/suspicious/noExplicitAny: any payload and any answer
  { channel, pack }: Request<Args, any, any>,
  ...args: Args
): UnsentRequest => ({ channel, payload: pack(...args) });

/** Gives the program a copy of an unsent request. It is called for every key, so only changed blocks of a text are sent. */
export function keepRequest(key: string, request: UnsentRequest | undefined) {
  if (!request) return forgetRequest(key);
  const { channel, payload } = request;
  const { content: before, ...othersBefore } = kept.get(key)?.payload.data ?? {};
  const { content: now, ...others } = payload.data ?? {};
  kept.set(key, request);
  const change = isSameValue(othersBefore, others) && compareBlocks(before, now);
  if (change) return bridge.unsentRequests.change({ key, ...change });
  const data = payload.data && packKnownText(payload.data);
  bridge.unsentRequests.keep({ key, channel, payload: { ...payload, ...(data && { data }) } });
}

export function forgetRequest(key: string) {
  if (kept.delete(key)) bridge.unsentRequests.forget(key);
}
