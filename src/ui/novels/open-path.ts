import type { NovelViewPosition } from '#shared/records/novels';
import { bridge } from '../shell/bridge';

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

/** Every way into a novel asks this: the saved place is newer than the one that came with a list. */
export async function resolveNovelOpenPath({
  novelId,
  fallbackViewPosition,
  useSavedPosition = true,
}: {
  novelId: string;
  fallbackViewPosition?: Position | null;
  useSavedPosition?: boolean;
}): Promise<string> {
  let viewPosition = fallbackViewPosition;
  let isRemembered = useSavedPosition;
  try {
    if (isRemembered) {
      const { data: preferences } = await bridge.novelPreferences.get(novelId);
      isRemembered = preferences?.rememberViewPosition !== false;
    }
    if (isRemembered) viewPosition = (await bridge.novelViewPositions.get(novelId)).data ?? viewPosition;
  } catch (error) {
    console.warn('Failed to resolve latest novel view position', error);
  }
  return novelOpenPath({ novelId, viewPosition, useSavedPosition: isRemembered });
}
