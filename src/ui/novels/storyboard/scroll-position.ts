import { useContext, useLayoutEffect } from 'react';
import { NearestFirstContext } from '../../novel/nearest-first';

/** A card of each novel's storyboard, and how far down the window it stood when the writer left. */
const places = new Map<string, { sceneId: string; top: number }>();

/** Who comes back from a scene's text finds the storyboard where they left it. */
export function useStayingPlace(novelId: string) {
  const queue = useContext(NearestFirstContext);
  useLayoutEffect(() => {
    const goBack = () => {
      const place = places.get(novelId);
      const card = place && document.querySelector(`.scene-card[data-scene-id="${place.sceneId}"]`);
      if (card) window.scrollBy(0, card.getBoundingClientRect().top - place.top);
    };
    goBack();
    // The cards that are in view now take their full height before the page is drawn.
    queue.runInView();
    requestAnimationFrame(goBack);
    return () => remember(novelId);
  }, [novelId, queue]);
}

function remember(novelId: string) {
  places.delete(novelId);
  if (window.scrollY === 0) return;
  for (const card of document.querySelectorAll<HTMLElement>('.scene-card')) {
    const { top } = card.getBoundingClientRect();
    if (top > 0) return void places.set(novelId, { sceneId: card.dataset.sceneId!, top });
  }
}
