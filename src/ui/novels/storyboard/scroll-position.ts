import { useContext, useLayoutEffect } from 'react';
import { RenderQueueContext } from '../../novel/render-queue';

/** The first visible card of each storyboard when the writer left it, and its distance from the top of the window. */
const savedPositions = new Map<string, { sceneId: string; top: number }>();

/** Restores the scroll position of the storyboard when the writer returns to it. */
export function useScrollPosition(novelId: string) {
  const queue = useContext(RenderQueueContext);
  useLayoutEffect(() => {
    const goBack = () => {
      const saved = savedPositions.get(novelId);
      const card = saved && document.querySelector(`.scene-card[data-scene-id="${saved.sceneId}"]`);
      if (card) window.scrollBy(0, card.getBoundingClientRect().top - saved.top);
    };
    goBack();
    // The visible cards get their full height before the browser paints.
    queue.runInView();
    requestAnimationFrame(goBack);
    return () => remember(novelId);
  }, [novelId, queue]);
}

function remember(novelId: string) {
  savedPositions.delete(novelId);
  if (window.scrollY === 0) return;
  for (const card of document.querySelectorAll<HTMLElement>('.scene-card')) {
    const { top } = card.getBoundingClientRect();
    if (top > 0) return void savedPositions.set(novelId, { sceneId: card.dataset.sceneId!, top });
  }
}
