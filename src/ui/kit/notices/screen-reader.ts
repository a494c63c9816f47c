let region: HTMLElement | undefined;

/** Has a screen reader speak a text at once, or after what it is reading. */
export function tellScreenReader(text: string, when: 'at once' | 'afterwards' = 'at once') {
  region ??= createRegion();
  const element = region;
  element.ariaLive = when === 'at once' ? 'assertive' : 'polite';
  // Screen readers speak only what changes in a region that they know already. The first text would be lost.
  setTimeout(() => {
    element.textContent = text;
  }, 100);
}

function createRegion(): HTMLElement {
  const element = document.createElement('div');
  element.style.cssText = 'position: fixed; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%)';
  document.body.append(element);
  return element;
}
