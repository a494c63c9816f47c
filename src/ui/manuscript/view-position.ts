import { useEffect, useRef } from 'react';
import type { NovelViewPosition } from '#shared/records/novels';
import { bridge } from '../shell/bridge';
import { useSavingRegister } from '../shell/SavingStatusProvider';

/** What stands at the top of the manuscript: a heading, or one block of a scene's text. */
export type ViewPosition = Pick<NovelViewPosition, 'entryType' | 'entryId' | 'sceneId'> & {
  /** How much of the block is scrolled away, in pixels. */
  offset?: number;
};

const usualHeader = 88;
const saveAfter = 400;

/** Where the text comes out from under the bars. The anchors of the manuscript keep the same distance. */
export const headerBottom = (): number =>
  document.querySelector('[data-tamberlyn-context-bar]')?.getBoundingClientRect().bottom ?? usualHeader;

/** Null while the scene at the top has not come to life. */
export function findTopViewPosition(): ViewPosition | null {
  const line = headerBottom();
  const parts = document.querySelectorAll<HTMLElement>(
    '[data-top-entry-type][data-entry-id], [data-scene-id]',
  );
  for (const part of parts) {
    if (part.getBoundingClientRect().bottom <= line) continue;
    const { topEntryType, entryId, sceneId } = part.dataset;
    if (topEntryType && entryId) {
      return { entryType: topEntryType === 'chapter' ? 'chapter' : 'act', entryId, sceneId: null };
    }
    const text = part.querySelector('.ProseMirror');
    if (!text) return null;
    const block = [...text.children].find((child) => child.getBoundingClientRect().bottom > line);
    const blockId = block && blockIdOf(block);
    if (!blockId) continue;
    const offset = Math.max(0, Math.round(line - block.getBoundingClientRect().top));
    return { entryType: 'node', entryId: blockId, sceneId: sceneId ?? null, offset };
  }
  return null;
}

/** Sections and beats are drawn into an element that carries no id itself. */
const blockIdOf = (block: Element) =>
  block.getAttribute('data-id') ?? block.querySelector('[data-id]')?.getAttribute('data-id');

export async function saveViewPosition(novelId: string | null | undefined, position: ViewPosition | null) {
  if (!novelId || !position) return null;
  const { offset = 0, ...place } = position;
  localStorage.setItem(offsetKey, JSON.stringify([position.entryId, offset]));
  return (await bridge.novelViewPositions.save({ novelId, ...place })).data;
}

const offsetKey = 'manuscript.view.offset';

/** The line within a long paragraph, for the place that was saved last. */
export function savedOffset(entryId: string): number {
  const [savedId, offset] = JSON.parse(localStorage.getItem(offsetKey) ?? '[]') as [string?, number?];
  return savedId === entryId ? (offset ?? 0) : 0;
}

/** Whether there was something to scroll to. */
export function scrollToViewPosition(
  position: ViewPosition | null,
  { behavior = 'auto' }: { behavior?: ScrollBehavior } = {},
): boolean {
  if (!position) return false;
  const { entryType, entryId, sceneId, offset = 0 } = position;
  if (entryType !== 'node') return scrollTo(document.getElementById(`${entryType}-${entryId}`), behavior);
  const scene = sceneId ? document.getElementById(`scene-${sceneId}`) : document;
  const named = scene?.querySelector(`.ProseMirror [data-id="${CSS.escape(entryId)}"]`);
  const block = named?.closest('.ProseMirror > *');
  if (block) {
    const top = block.getBoundingClientRect().top - headerBottom() + offset;
    window.scrollBy({ top, behavior });
    return true;
  }
  return scene instanceof Element && scrollTo(scene, behavior);
}

function scrollTo(element: Element | null, behavior: ScrollBehavior): boolean {
  element?.scrollIntoView({ block: 'start', behavior });
  return Boolean(element);
}

const keyOf = (position: ViewPosition) => Object.values(position).join(':');

/** Remembers where the writer is while they scroll. A changed `structureKey` has the same place saved again. */
export function useViewPositionTracking(isEnabled: boolean, structureKey: string, novelId?: string) {
  const { registerSaveHandler } = useSavingRegister();
  const savedKey = useRef('');
  // biome-ignore lint/correctness/useExhaustiveDependencies: the structure only starts it anew
  useEffect(() => {
    savedKey.current = '';
    if (!isEnabled || !novelId) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const save = async () => {
      clearTimeout(timer);
      timer = undefined;
      const position = findTopViewPosition();
      if (!position || keyOf(position) === savedKey.current) return;
      savedKey.current = keyOf(position);
      await saveViewPosition(novelId, position).catch((error) =>
        console.warn('Failed to persist novel view position', error),
      );
    };
    // One save for a stretch of scrolling, not one for every line that passes.
    const onScroll = () => {
      timer ??= setTimeout(save, saveAfter);
    };
    onScroll();
    window.addEventListener('scroll', onScroll, { passive: true });
    const unregister = registerSaveHandler('view-position', save);
    return () => {
      clearTimeout(timer);
      window.removeEventListener('scroll', onScroll);
      unregister();
    };
  }, [isEnabled, structureKey, novelId, registerSaveHandler]);
}
