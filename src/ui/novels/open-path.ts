import type { NovelViewPosition } from '#shared/records/novels';
import { bridge } from '../kit/bridge';
import { dropPrerenderedPage, prerenderPage } from '../kit/frame/prerendered-page';

type Position = Pick<NovelViewPosition, 'entryType' | 'entryId' | 'sceneId'>;

/** The manuscript route that shows a remembered place, or the whole novel. */
export function novelOpenPath({
  novelId,
  viewPosition,
  useSavedPosition = true,
}: {
  novelId: string;
  viewPosition?: Position | null;
  useSavedPosition?: boolean;
}): string {
  const manuscript = `/novels/${novelId}/manuscript`;
  if (!useSavedPosition || !viewPosition) return `${manuscript}/all`;
  const { entryType, entryId, sceneId } = viewPosition;
  if (entryType !== 'node') return `${manuscript}/${entryType}/${entryId}`;
  const place = new URLSearchParams({ entryType, nodeId: entryId, ...(sceneId && { sceneId }) });
  return `${manuscript}/all${sceneId ? `/${sceneId}` : ''}?${place}`;
}

interface WayIn {
  novelId: string;
  fallbackViewPosition?: Position | null;
  useSavedPosition?: boolean;
}

/** Every way into a novel asks this: the saved place is newer than the one that came with a list. */
export async function resolveNovelOpenPath({
  novelId,
  fallbackViewPosition,
  useSavedPosition = true,
}: WayIn): Promise<string> {
  let viewPosition = fallbackViewPosition;
  let isRemembered = useSavedPosition;
  try {
    if (isRemembered) {
      const [preferences, saved] = await Promise.all([
        bridge.novelPreferences.get(novelId),
        bridge.novelViewPositions.get(novelId),
      ]);
      isRemembered = preferences.data?.rememberViewPosition !== false;
      viewPosition = saved.data ?? viewPosition;
    }
  } catch (error) {
    console.warn('Failed to resolve latest novel view position', error);
  }
  return novelOpenPath({ novelId, viewPosition, useSavedPosition: isRemembered });
}

const underWay = new Map<string, Promise<string>>();

/**
 * The same once the novel can be shown there without a wait. Whoever is about to ask, with the pointer on a novel, may
 * do so before; who asks again before there is an answer gets the same one.
 */
export function prepareNovel(wayIn: WayIn): Promise<string> {
  const { novelId } = wayIn;
  const path = underWay.get(novelId) ?? prepare(wayIn).finally(() => underWay.delete(novelId));
  underWay.set(novelId, path);
  return path;
}

async function prepare(wayIn: WayIn): Promise<string> {
  const { novelId } = wayIn;
  const { readAhead, unchangedWay } = await import('../novel/read-ahead');
  const writes = await bridge.story.countWrites();
  const known = unchangedWay(novelId, writes);
  if (known) return known;
  const path = resolveNovelOpenPath(wayIn);
  // The novel's own page tells what cannot be read.
  await readAhead(novelId, path, writes).catch(() => dropPrerenderedPage(novelId));
  return path;
}

let lookedAt: string | null = null;
let forgetting: ReturnType<typeof setTimeout> | undefined;
/** In milliseconds. The writer may come back to the novel at once. */
const forgetAfter = 5000;

/** For a novel that the writer is looking at: its page is drawn before they open it. */
export async function drawNovelAhead(wayIn: WayIn) {
  clearTimeout(forgetting);
  lookedAt = wayIn.novelId;
  const path = await prepareNovel(wayIn);
  if (lookedAt === wayIn.novelId) prerenderPage(path);
}

export function lookAway(novelId: string) {
  // They may look at another one by now.
  if (lookedAt !== novelId) return;
  lookedAt = null;
  clearTimeout(forgetting);
  forgetting = setTimeout(dropPrerenderedPage, forgetAfter);
}
