/**
 * Runs in the page. Copies all that the page shows, and returns the time until the copy is drawn. This is the floor of what
 * the writer waits for in the page. A slow or busy machine needs more time for both.
 */
export async function copyPage() {
  const start = performance.now();
  const copy = document.getElementById('root')!.cloneNode(true) as HTMLElement;
  copy.style.cssText = 'position: fixed; inset: 0; z-index: 9999';
  document.body.append(copy);
  await new Promise(requestAnimationFrame);
  await scheduler.postTask(() => {}, { priority: 'user-blocking' });
  const time = performance.now() - start;
  copy.remove();
  return time;
}
