let region: HTMLElement | undefined;

/** Has a screen reader speak a text at once, or after what it is reading. */
export function tellScreenReader(text: string, when: 'at once' | 'afterwards' = 'at once') {
  region ??= createRegion();
  region.ariaLive = when === 'at once' ? 'assertive' : 'polite';
  region.textContent = text;
}

function createRegion(): HTMLElement {
  const element = document.createElement('div');
  element.style.cssText = 'position: fixed; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%)';
  document.body.append(element);
  return element;
}
