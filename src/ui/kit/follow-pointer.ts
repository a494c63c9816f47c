/** Follows a drag until the mouse is released, also outside of the dragged element. Returns a function that ends it. */
export function followPointer(move: (event: PointerEvent) => void, release: () => void): () => void {
  const following = new AbortController();
  const { signal } = following;
  const end = () => {
    following.abort();
    release();
  };
  window.addEventListener('pointermove', move, { signal });
  for (const name of ['pointerup', 'pointercancel'] as const) window.addEventListener(name, end, { signal });
  return () => following.abort();
}
