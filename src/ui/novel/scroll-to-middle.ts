/** The distance from which the page jumps instead of scrolling smoothly, in heights of the window. */
const longWay = 2;

/**
 * Scrolls a place of the novel to the middle of the window and keeps it there. Returns a function that releases it. The
 * mouse wheel releases it too.
 */
export function scrollToMiddle(rectOfPlace: () => { top: number; bottom: number }): () => void {
  let isHeld = true;
  const release = () => {
    isHeld = false;
  };
  const distance = () => {
    const { top, bottom } = rectOfPlace();
    return (top + bottom - window.innerHeight) / 2;
  };
  /** Keeps the place visible until the page is still. Scenes that are rendered on the way change their height. */
  const holdInSight = (stillFrames = 0, scrolled = window.scrollY) => {
    requestAnimationFrame(() => {
      if (!isHeld) return;
      const isStill = window.scrollY === scrolled;
      if (!isStill || stillFrames < 3) holdInSight(isStill ? stillFrames + 1 : 0);
      else if (Math.abs(distance()) > window.innerHeight / 4) {
        window.scrollBy({ top: distance(), behavior: 'instant' });
      }
    });
  };
  const isNear = Math.abs(distance()) < longWay * window.innerHeight;
  window.scrollBy({ top: distance(), behavior: isNear ? 'smooth' : 'instant' });
  window.addEventListener('wheel', release, { once: true, passive: true });
  holdInSight();
  return release;
}
