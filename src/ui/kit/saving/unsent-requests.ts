import type { Request } from '#shared/channels/define';
import type { UnsentRequest } from '#shared/channels/unsent-requests';
import { compareBlocks, packKnownText } from '#shared/documents/changed-blocks';
import { bridge } from '../bridge';

const kept = new Set<string>();
/** The last text of each request. The program has it too. */
const texts = new Map<string, unknown>();

/** `requestOf(scenes.update, id, { summary })`: the request that the bridge would send. */
export const requestOf = <Args extends unknown[]>(
  // biome-ignore lint/suspicious/noExplicitAny: any payload and any answer
  { channel, pack }: Request<Args, any, any>,
  ...args: Args
): UnsentRequest => ({ channel, payload: pack(...args) });

/** Gives the program a copy of an unsent request. It is called for every key, so only changed blocks of a text are sent. */
export function keepRequest(key: string, request: UnsentRequest | undefined) {
  if (!request) return forgetRequest(key);
  kept.add(key);
  const { data } = request.payload;
  const change = compareBlocks(texts.get(key), data?.content);
  texts.set(key, data?.content);
  const packed = data && { ...packKnownText(data), ...(change && { content: undefined }) };
  const payload = { ...request.payload, ...(packed && { data: packed }) };
  bridge.unsentRequests.keep({ ...request, key, payload, change });
}

export function forgetRequest(key: string) {
  if (kept.delete(key)) bridge.unsentRequests.forget(key);
}
