import type { NovelViewPosition } from '#shared/records/novels';
import { bridge } from '../kit/bridge';
import { prerenderedPage, prerenderPage } from '../kit/frame/prerendered-page';
import { placeInNovel } from '../manuscript/line-in-address';

type Position = Pick<NovelViewPosition, 'entryType' | 'entryId' | 'sceneId'>;

/** The path of the manuscript at a saved position, or of the whole novel. */
export function novelOpenPath({
  novelId,
  viewPosition,
}: {
  novelId: string;
  viewPosition?: Position | null;
}): string {
  const manuscript = `/novels/${novelId}/manuscript`;
  if (!viewPosition) return `${manuscript}/all`;
  const { entryType, entryId, sceneId } = viewPosition;
  if (entryType !== 'node') return `${manuscript}/${entryType}/${entryId}`;
  const query = new URLSearchParams({ entryType, nodeId: entryId, ...(sceneId && { sceneId }) });
  const { view = 'all' } = placeInNovel(novelId);
  return `${manuscript}/${view}${sceneId ? `/${sceneId}` : ''}?${query}`;
}

interface NovelOpening {
  novelId: string;
  fallbackViewPosition?: Position | null;
}

/**
 * The path at which a novel opens. It reads the saved position, since the one from a list of novels may be outdated.
 */
export async function resolveNovelOpenPath({ novelId, fallbackViewPosition }: NovelOpening): Promise<string> {
  let viewPosition = fallbackViewPosition;
  try {
    const [preferences, saved] = await Promise.all([
      bridge.novelPreferences.get(novelId),
      bridge.novelViewPositions.get(novelId),
    ]);
    const isRemembered = preferences.data?.rememberViewPosition !== false;
    viewPosition = isRemembered ? (saved.data ?? viewPosition) : null;
  } catch (error) {
    console.warn('Failed to resolve latest novel view position', error);
  }
  return novelOpenPath({ novelId, viewPosition });
}

/** Reads the data of a novel and returns the path at which it opens. */
async function readNovel(opening: NovelOpening): Promise<string> {
  const path = resolveNovelOpenPath(opening);
  const { readAhead } = await import('./read-ahead');
  // After a failure, the page of the novel reads the data itself and shows the error.
  await readAhead(opening.novelId, path).catch(() => undefined);
  return path;
}

/** The novel under the pointer or the focus. Its page is rendered hidden as soon as its data has been read. */
let prerendered: { novelId: string; path: Promise<string> } | undefined;

/** Returns the path at which a novel opens, when all data for its page has been read. */
export const prepareNovel = (opening: NovelOpening): Promise<string> =>
  prerendered?.novelId === opening.novelId ? prerendered.path : readNovel(opening);

/** Renders the page of a novel that the writer is probably about to open. */
export async function prerenderNovel(opening: NovelOpening) {
  const { novelId } = opening;
  if (prerendered?.novelId === novelId) return;
  const current = { novelId, path: readNovel(opening) };
  prerendered = current;
  const path = await current.path;
  if (prerendered === current) prerenderPage(path);
}

export function cancelPrerender(novelId: string) {
  // The pointer may be on another novel by now.
  if (prerendered?.novelId !== novelId) return;
  prerendered = undefined;
  prerenderedPage.set(null);
}
