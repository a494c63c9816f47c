import type { NovelViewPosition } from '#shared/records/novels';
import { bridge } from '../kit/bridge';
import { dropPrerenderedPage, prerenderPage } from '../kit/frame/prerendered-page';

type Position = Pick<NovelViewPosition, 'entryType' | 'entryId' | 'sceneId'>;

/** The path of the manuscript at a saved position, or of the whole novel. */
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
  const query = new URLSearchParams({ entryType, nodeId: entryId, ...(sceneId && { sceneId }) });
  return `${manuscript}/all${sceneId ? `/${sceneId}` : ''}?${query}`;
}

interface NovelOpening {
  novelId: string;
  fallbackViewPosition?: Position | null;
  useSavedPosition?: boolean;
}

/**
 * The path at which a novel opens. It reads the saved position, since the one from a list of novels may be outdated.
 */
export async function resolveNovelOpenPath({
  novelId,
  fallbackViewPosition,
  useSavedPosition = true,
}: NovelOpening): Promise<string> {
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

const openings = new Map<string, Promise<string>>();

/**
 * Loads the data of a novel and returns the path at which it opens. Call it early, for example when the pointer is on
 * the novel. Calls during the load share its result.
 */
export function prepareNovel(opening: NovelOpening): Promise<string> {
  const { novelId } = opening;
  const path = openings.get(novelId) ?? prepare(opening).finally(() => openings.delete(novelId));
  openings.set(novelId, path);
  return path;
}

async function prepare(opening: NovelOpening): Promise<string> {
  const { novelId } = opening;
  const { readAhead, unchangedPath } = await import('./read-ahead');
  // The path and data of an earlier call are still valid if the program has written nothing since.
  const writes = await bridge.story.countWrites();
  const cachedPath = unchangedPath(novelId, writes);
  if (cachedPath) return cachedPath;
  const path = resolveNovelOpenPath(opening);
  // After a failure, the page of the novel reads the data itself and shows the error.
  await readAhead(novelId, path, writes).catch(() => dropPrerenderedPage(novelId));
  return path;
}

let prerenderedNovelId: string | null = null;
let dropTimer: ReturnType<typeof setTimeout> | undefined;
/** The time before an unused page is dropped, in milliseconds. The pointer may return to the novel. */
const dropDelay = 5000;

/** Renders the page of a novel before the writer opens it. */
export async function prerenderNovel(opening: NovelOpening) {
  clearTimeout(dropTimer);
  prerenderedNovelId = opening.novelId;
  const path = await prepareNovel(opening);
  if (prerenderedNovelId === opening.novelId) prerenderPage(path);
}

export function cancelPrerender(novelId: string) {
  // The pointer may be on another novel by now.
  if (prerenderedNovelId !== novelId) return;
  prerenderedNovelId = null;
  clearTimeout(dropTimer);
  dropTimer = setTimeout(dropPrerenderedPage, dropDelay);
}
