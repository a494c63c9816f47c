/** From here a quick look at the way helps nobody; in heights of the window. */
const longWay = 2;

/**
 * Brings a place of the open novel to the middle of the window: gently when it is near, at once when a long way lies
 * between. Returns what lets go of it; the mouse wheel does that too.
 */
export function bringToMiddle(rectOfPlace: () => { top: number; bottom: number }): () => void {
  let isHeld = true;
  const letGo = () => {
    isHeld = false;
  };
  const distance = () => {
    const { top, bottom } = rectOfPlace();
    return (top + bottom - window.innerHeight) / 2;
  };
  /** Scenes that come into view for the first time take their real height, and may push the place away. */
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
  window.addEventListener('wheel', letGo, { once: true, passive: true });
  holdInSight();
  return letGo;
}
