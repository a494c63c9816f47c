import type { Request } from '#shared/channels/define';
import type { UnsentRequest } from '#shared/channels/unsent-requests';
import type { ChangedBlocks, SavedTexts } from '#shared/documents/changed-blocks';
import type { EditorDocument } from '#shared/documents/index';
import { bridge } from '../bridge';
import { isSameValue } from '../records/same-value';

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
  const change = changeOfText(kept.get(key)?.payload, request.payload);
  kept.set(key, request);
  if (change) return bridge.unsentRequests.change({ key, ...change });
  const { data, ...payload } = request.payload as TextUpdate;
  const sent = data ? { ...payload, data: withoutSharedBlocks(data) } : request.payload;
  bridge.unsentRequests.keep({ key, channel: request.channel, payload: sent });
}

export function forgetRequest(key: string) {
  if (kept.delete(key)) bridge.unsentRequests.forget(key);
}

interface TextUpdate {
  data?: SavedTexts;
}

/** Finds the changed blocks of two updates that differ only in their text. */
function changeOfText(before: unknown, now: unknown): ChangedBlocks | undefined {
  const { content: old, ...oldData } = (before as TextUpdate | undefined)?.data ?? {};
  const { content: text, ...data } = (now as TextUpdate).data ?? {};
  return isSameValue(oldData, data) ? changedBlocks(old, text) : undefined;
}

/** Prepares a save for sending. Of the known text, only the blocks that differ from the new one are sent. */
export function withoutSharedBlocks<Save extends SavedTexts>(save: Save): Save {
  const __knownBlocks = changedBlocks(save.content, save.__known);
  return __knownBlocks ? { ...save, __known: undefined, __knownBlocks } : save;
}

const blocksOf = (text: unknown) => (text as EditorDocument | null | undefined)?.content;

/** Compares two texts. Unchanged blocks are usually the same objects. */
function changedBlocks(before: unknown, now: unknown): ChangedBlocks | undefined {
  const [was, is] = [blocksOf(before), blocksOf(now)];
  if (!was || !is) return undefined;
  let from = 0;
  while (from < Math.min(was.length, is.length) && isSameValue(was[from], is[from])) from += 1;
  let [to, end] = [was.length, is.length];
  while (to > from && end > from && isSameValue(was[to - 1], is[end - 1])) {
    to -= 1;
    end -= 1;
  }
  return { from, to, blocks: is.slice(from, end) };
}
