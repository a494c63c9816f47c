let region: HTMLElement | undefined;

export function tellScreenReader(text: string) {
  region ??= createRegion();
  region.textContent = text;
}

function createRegion(): HTMLElement {
  const element = document.createElement('div');
  element.ariaLive = 'assertive';
  element.style.cssText = 'position: fixed; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%)';
  document.body.append(element);
  return element;
}
